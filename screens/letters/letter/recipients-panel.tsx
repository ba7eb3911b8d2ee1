/*
 * Renders the group in which a letter gets its recipients: the number of copies for the patient,
 * the list of colleagues and, where there is another way than paper, how each colleague gets the
 * letter. The panel holds none of this itself. Changes go up through the callbacks as new objects
 * or sets and come back as props. While the address is null, a directory search and a button for
 * another recipient are shown; otherwise the field for a typed address stands in their place. Both
 * ways of adding end in setDoctors, which passes on the new list and then moves the focus.
 */
import { ActionIcon, Button, CloseButton, Group, Stack, Text, Textarea } from '@mantine/core';
import { IconMinus, IconPlus } from '@tabler/icons-react';
import { useMemo, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { printedMoment } from '#shared/dates.ts';
import { joined } from '#shared/documents/people.ts';
import { recipientLines } from '#shared/letters/letter.ts';
import {
  hasManualAddress,
  type LetterDoctorRecipient,
  type LetterReceipt,
  type LetterRecipients,
  MOST_ADDRESS_LINES,
  MOST_COPIES,
  manualAddressState,
  normalizeLetterDoctorRecipient,
} from '#shared/records/letter-recipients.ts';
import { useAnswer } from '../../data/operations.ts';
import { SearchSelect } from '../../ui/forms/search-select.tsx';
import { SegmentedControl } from '../../ui/forms/segmented-control.tsx';
import { askToGiveUp } from '../../ui/pages/unsaved.ts';

interface Props {
  patientName: string;
  recipients: LetterRecipients;
  onChange(recipients: LetterRecipients): void;
  /** The address that is being typed by hand; null while its field is closed. */
  address: string | null;
  /**
   * Only null closes the field, so an empty string opens an empty one. The button passes '' when
   * nothing was searched; after a search for 'abc' it passes 'abc' with a line break, so that the
   * caret starts on the line below the name.
   */
  onAddressChange(address: string | null): void;
  /** What was typed to find a colleague, until one is chosen. */
  searched: string;
  /** The other way than paper, if the doctor has one, and the colleagues who get the letter by it. */
  delivery: string | undefined;
  /**
   * Holds the ids of doctors; one whose id is not in it gets the letter on paper. The choice is
   * shown only if there is another way and the doctor has no address typed by hand.
   */
  sentTo: ReadonlySet<number>;
  onSentToChange(sentTo: ReadonlySet<number>): void;
  /** Who has a stored letter already. */
  receipts: readonly LetterReceipt[];
}

/** To whom a letter goes: copies for the patient, and colleagues from the directory or typed by hand. */
export function LetterRecipientsPanel({
  patientName,
  recipients,
  onChange,
  address,
  onAddressChange,
  searched,
  delivery,
  sentTo,
  onSentToChange,
  receipts,
}: Props) {
  const { t } = useTranslation();
  const { patient_copies: copies, doctors } = recipients;
  const panel = useRef<HTMLDivElement>(null);
  const title = t('printOrdonnanceModal.recipients', 'Destinataires');
  // The control that had the focus is about to go.
  const focusAdding = () =>
    requestAnimationFrame(() =>
      panel.current?.querySelector<HTMLElement>('input, textarea, [data-other]')?.focus(),
    );
  // Adding, removing and cancelling all go through here, because each takes away the control that
  // was just used. The focus is moved one frame later, when the new controls can be found inside
  // the panel; without it, keyboard users would lose their place.
  const setDoctors = (doctors: LetterDoctorRecipient[]) => {
    onChange({ ...recipients, doctors });
    focusAdding();
  };

  return (
    <Stack ref={panel} gap="xs" role="group" aria-label={title}>
      <Text fw={600}>{title}</Text>
      <Group justify="space-between" wrap="nowrap">
        <Text c={copies ? undefined : 'dimmed'} td={copies ? undefined : 'line-through'} truncate>
          {patientName}
        </Text>
        <PatientCopiesStepper
          value={copies}
          onChange={(patient_copies) => onChange({ ...recipients, patient_copies })}
        />
      </Group>
      {doctors.map((doctor) => {
        // The first line serves as the name, also in the labels for screen readers; the others are
        // shown below it, separated by commas.
        const [name, ...rest] = recipientLines(doctor);
        const receipt = receipts.find(({ id }) => id === doctor.id);
        return (
          <Group key={doctor.id} justify="space-between" wrap="nowrap" align="start">
            <div style={{ overflowWrap: 'anywhere' }}>
              <Text fw={600}>{name}</Text>
              <Text size="xs" c="dimmed">
                {rest.join(', ')}
              </Text>
              {delivery && !hasManualAddress(doctor) && (
                <SegmentedControl
                  size="xs"
                  mt={4}
                  aria-label={t('printOrdonnanceModal.deliveryOf', 'Envoi à {{name}}', { name })}
                  data={[
                    { value: 'paper', label: t('printOrdonnanceModal.onPaper', 'Papier') },
                    { value: 'sent', label: delivery },
                  ]}
                  value={sentTo.has(doctor.id) ? 'sent' : 'paper'}
                  onChange={(way) => {
                    // The doctor is taken out first and put back only for 'sent', and the result
                    // goes into a new set because the one in the props is read-only. With 3 and 5
                    // in the set, choosing paper for 5 leaves 3; choosing the other way for 8
                    // gives 3, 5 and 8.
                    const others = [...sentTo].filter((id) => id !== doctor.id);
                    onSentToChange(new Set(way === 'sent' ? [...others, doctor.id] : others));
                  }}
                />
              )}
              {receipt && (
                <Text size="xs">
                  {t('printOrdonnanceModal.sentOn', 'Envoyée le {{moment}}', {
                    moment: printedMoment(receipt.at),
                  })}
                </Text>
              )}
            </div>
            <CloseButton
              aria-label={t('printOrdonnanceModal.removeRecipient', 'Retirer {{name}}', { name })}
              onClick={() => setDoctors(doctors.filter((other) => other !== doctor))}
            />
          </Group>
        );
      })}
      {address === null ? (
        <>
          <DirectorySearch chosen={doctors} onChoose={(doctor) => setDoctors([...doctors, doctor])} />
          <Button
            data-other
            variant="subtle"
            w="fit-content"
            leftSection={<IconPlus size={16} />}
            onClick={() => onAddressChange(searched.trim() && `${searched.trim()}\n`)}
          >
            {t('printOrdonnanceModal.otherDoctor', 'Autre destinataire')}
          </Button>
        </>
      ) : (
        <ManualAddress
          value={address}
          onChange={onAddressChange}
          onEnd={(lines) => {
            // A typed recipient has no id from the directory, so it gets one below zero and below
            // those in the list. With no doctors this is 0 - 1 = -1; with the ids 12 and -1 the
            // minimum is -1 and the new id -2. It must be unique in the list, since it serves as
            // the React key and finds the receipt.
            const id = Math.min(0, ...doctors.map(({ id }) => id)) - 1;
            // Null lines mean that the user cancelled. The unchanged list is passed on even then,
            // for the sake of the focus. The non-null assertion relies on the field ending with
            // lines only when its text can be added.
            setDoctors(lines ? [...doctors, normalizeLetterDoctorRecipient({ id, lines })!] : doctors);
            onAddressChange(null);
          }}
        />
      )}
    </Stack>
  );
}

/**
 * Counts from 0 to MOST_COPIES by disabling the button at either end, so a value that starts
 * within the range cannot leave it. At 0 the panel strikes out the patient's name.
 */
function PatientCopiesStepper({ value, onChange }: { value: number; onChange(copies: number): void }) {
  const { t } = useTranslation();
  return (
    <Group gap="xs" wrap="nowrap">
      <ActionIcon
        aria-label={t('printOrdonnanceModal.fewerCopies', 'Un exemplaire de moins pour le patient')}
        disabled={value <= 0}
        onClick={() => onChange(value - 1)}
      >
        <IconMinus size={16} />
      </ActionIcon>
      <output>{value}</output>
      <ActionIcon
        aria-label={t('printOrdonnanceModal.moreCopies', 'Un exemplaire de plus pour le patient')}
        disabled={value >= MOST_COPIES}
        onClick={() => onChange(value + 1)}
      >
        <IconPlus size={16} />
      </ActionIcon>
    </Group>
  );
}

interface SearchProps {
  chosen: readonly LetterDoctorRecipient[];
  onChoose(doctor: LetterDoctorRecipient): void;
}

function DirectorySearch({ chosen, onChoose }: SearchProps) {
  const { t } = useTranslation();
  // A hook handed to SearchSelect, which supplies the typed text. Colleagues who are already in
  // the list are left out, so that none can be added twice. A null answer becomes an empty list,
  // while undefined, for an answer that is not there yet, is passed on as it is.
  function useFound(q: string) {
    const { data, error } = useAnswer('search-doctor-directory', { q });
    const found = useMemo(
      () => (data === null ? [] : data?.filter(({ id }) => !chosen.some((doctor) => doctor.id === id))),
      [data, chosen],
    );
    return { data: found, error };
  }
  // Without a directory, every recipient is typed by hand.
  if (useAnswer('search-doctor-directory', { q: '' }).data === null) return null;
  // The field t is renamed because it would otherwise hide the translation function of the same
  // name.
  const nameOf = ({ t: title, s, n }: LetterDoctorRecipient) => joined(' ', title, s, n);
  const label = t('printOrdonnanceModal.addDoctor', 'Ajouter un médecin');
  return (
    <SearchSelect<LetterDoctorRecipient>
      aria-label={label}
      placeholder={label}
      keepsText
      value={null}
      onChange={(doctor) => doctor && onChoose(doctor)}
      useFound={useFound}
      keyOf={({ id }) => id}
      nameOf={nameOf}
      show={(doctor) => (
        <>
          {nameOf(doctor)}
          <Text size="xs" c="dimmed">
            {doctor.sp.join(', ')}
          </Text>
        </>
      )}
    />
  );
}

interface AddressProps {
  value: string;
  onChange(text: string): void;
  /** Null if the user cancels. */
  onEnd(lines: string[] | null): void;
}

/**
 * A controlled field: its text lives in the parent, and it reports its end once through onEnd,
 * with the lines to add or with null.
 */
function ManualAddress({ value, onChange, onEnd }: AddressProps) {
  const { t } = useTranslation();
  const { lines, tooManyLines, pending } = manualAddressState(value);
  // Guards both the button and the keyboard shortcut, so that an address with too many lines
  // cannot be added either way.
  const canAdd = pending && !tooManyLines;
  const max = MOST_ADDRESS_LINES;
  // Blank text is given up at once. Anything else is first put to the user, and if the answer is
  // no, nothing happens and the field stays open with its text.
  const cancel = async () => (!value.trim() || (await askToGiveUp())) && onEnd(null);
  return (
    <>
      <Textarea
        autoFocus
        autosize
        minRows={3}
        maxRows={max}
        aria-label={t('printOrdonnanceModal.manualDoctor', 'Nom et adresse')}
        placeholder={t('printOrdonnanceModal.manualDoctor', 'Nom et adresse')}
        error={tooManyLines}
        value={value}
        // Escape closes this field, not the dialog.
        data-mantine-stop-propagation
        onChange={(event) => onChange(event.currentTarget.value)}
        onFocus={({ currentTarget }) => currentTarget.setSelectionRange(value.length, value.length)}
        onKeyDown={({ key, ctrlKey, metaKey }) => {
          if (key === 'Escape') void cancel();
          // Enter alone must stay free, since it starts the next line of the address; only with
          // Ctrl or Cmd does it add the recipient.
          if (key === 'Enter' && (ctrlKey || metaKey) && canAdd) onEnd(lines);
        }}
      />
      <Text
        size="xs"
        c={tooManyLines ? 'var(--mantine-color-error)' : 'dimmed'}
        role={tooManyLines ? 'alert' : undefined}
      >
        {t('printOrdonnanceModal.manualDoctorLines', '{{lines}} / {{max}} lignes', {
          lines: lines.length,
          max,
        })}
        {tooManyLines && <br />}
        {tooManyLines &&
          t(
            'printOrdonnanceModal.manualDoctorTooManyLines',
            'L’adresse ne tient pas dans la fenêtre de l’enveloppe : {{max}} lignes au maximum.',
            { max },
          )}
      </Text>
      <Group gap="xs" grow>
        <Button variant="light" disabled={!canAdd} onClick={() => onEnd(lines)}>
          {t('printOrdonnanceModal.addManualDoctor', 'Ajouter')}
        </Button>
        <Button variant="default" onClick={cancel}>
          {t('ui.cancel', 'Annuler')}
        </Button>
      </Group>
    </>
  );
}
