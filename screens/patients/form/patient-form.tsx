/*
 * Opens a dialog in which a patient's card is made or changed. A stored card is first loaded with
 * its relatives and payers, and the form then copies them into its own state, so later answers
 * don't overwrite what is being typed. Saving hands over both the starting and the current values
 * and gets back a patient id or the holders of a conflicting card. With an id the dialog closes
 * and the caller is told; with holders a notice offers ways to go on, some of which save again.
 */
import { Alert, Button, Group } from '@mantine/core';
import { useDisclosure } from '@mantine/hooks';
import { type MouseEvent, type ReactNode, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { useTranslation } from 'react-i18next';
import { compareFirstNames } from '#shared/patients/names.ts';
import { notifyError } from '../../data/notifications.ts';
import { useAnswer, useRequest } from '../../data/operations.ts';
import { Form } from '../../ui/forms/form.tsx';
import { FormRow } from '../../ui/forms/form-row.tsx';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { Answered } from '../../ui/pages/states.tsx';
import { type Patient, usePatient } from '../current-patient.ts';
import { removedText } from '../removed-text.ts';
import { CardFields } from './card-fields.tsx';
import {
  addressOf,
  type CardValues,
  emptyCard,
  isSameAddress,
  valuesFromSearch,
  valuesOf,
} from './card-values.ts';
import { useMarkAsEdited } from './edited-cards.ts';
import { MovingRelatives } from './moving-relatives.tsx';
import { NewRelative } from './new-relative.tsx';
import { NumberInUse } from './number-in-use.tsx';
import { PayersField } from './payers-field.tsx';
import {
  RelativesField,
  relativeOf,
  relativeOfCard,
  relativeOfValues,
  withRelative,
} from './relatives-field.tsx';
import { useRestoreCard } from './restore-card.ts';
import { type FullCard, type Holders, useSaveCard } from './save-card.ts';

interface Start {
  /** The card to change; without one, a new card begins with the given values. */
  patientId?: number;
  /**
   * Used for a new card alone; a stored card takes its values from what is loaded.
   */
  values?: Partial<CardValues>;
}

/**
 * The card of a patient, to be made or changed: `const [form, openForm] = usePatientForm((patientId) => …)`, with
 * `form` somewhere in the page. Keep it out of rows: somebody else's change would take them away, and what was typed with
 * them. Inside another `WindowDoctor` it is a card of that doctor.
 */
export function usePatientForm(onSaved?: (patientId: number) => void): [ReactNode, (start: Start) => void] {
  // The count is the key of the modal, so each opening mounts a fresh form. Nothing typed in an
  // earlier opening comes back, even for the same patient.
  const [{ start, count }, setOpening] = useState<{ start: Start; count: number }>({ start: {}, count: 0 });
  const [isOpen, { open, close }] = useDisclosure();
  const openForm = (next: Start) => {
    // Of equally high dialogs, the one that was mounted last covers the others, such as the document it is opened from.
    setOpening(({ count }) => ({ start: next, count: count + 1 }));
    open();
  };
  const saved = (patientId: number) => {
    // Closed at once, so that its fields don't hold back a step to another page.
    flushSync(close);
    onSaved?.(patientId);
  };
  return [
    <PatientFormModal key={count} {...start} opened={isOpen} onClose={close} onSaved={saved} />,
    openForm,
  ];
}

interface Props extends Start {
  opened: boolean;
  onClose(): void;
  onSaved(patientId: number): void;
}

/**
 * The id decides between loading a stored card and starting from an empty one. A new card begins
 * with no relatives and no payers, whatever the given values are.
 */
export function PatientFormModal(props: Props) {
  const { t } = useTranslation();
  return (
    <Dialog
      opened={props.opened}
      onClose={props.onClose}
      centered={false}
      yOffset="6vh"
      size="wide"
      title={
        props.patientId
          ? t('addOrUpdatePatient.updateTitle', 'Fiche du patient')
          : t('addOrUpdatePatient.addTitle', 'Nouveau patient')
      }
    >
      {props.patientId ? (
        <StoredCard key={props.patientId} {...props} patientId={props.patientId} />
      ) : (
        <CardForm
          {...props}
          stored={null}
          start={{ ...emptyCard, ...props.values, relatives: [], payers: [] }}
        />
      )}
    </Dialog>
  );
}

/**
 * The form is nested inside all three answers because it takes its start values once, when it
 * mounts; a part that came later would never reach its fields.
 */
function StoredCard(props: Props & { patientId: number }) {
  const { t } = useTranslation();
  const other = t('addOrUpdatePatient.additionalInsuranceOther', 'Autre');
  const input = { id: props.patientId };
  const card = usePatient(props.patientId);
  const last = useRef<Patient>(undefined);
  // The data turns null when the card is deleted. The last card seen is then passed on instead,
  // which keeps the form and its typed values mounted while isGone brings up the notice.
  if (card.data) last.current = card.data;
  useMarkAsEdited(props.patientId);
  const relations = useAnswer('get-patient-relations', input);
  const payers = useAnswer('get-patient-payer-organizations', input);
  return (
    <Answered by={{ ...card, data: card.data ?? last.current }}>
      {(stored) => (
        <Answered by={relations}>
          {(family) => (
            <Answered by={payers}>
              {(organizations) => (
                <CardForm
                  {...props}
                  isGone={card.data === null}
                  stored={stored}
                  start={{
                    ...valuesOf(stored, other),
                    relatives: family.map(relativeOf),
                    payers: [...organizations],
                  }}
                />
              )}
            </Answered>
          )}
        </Answered>
      )}
    </Answered>
  );
}

function CardForm({
  patientId,
  onClose,
  onSaved,
  isGone = false,
  ...loaded
}: Props & { stored: Patient | null; start: FullCard; isGone?: boolean }) {
  const { t } = useTranslation();
  const saveCard = useSaveCard(patientId);
  const request = useRequest();
  const [isSaving, setSaving] = useState(false);
  // The holders found by the last save that was turned down; null hides the notice.
  const [inUse, setInUse] = useState<Holders | null>(null);
  const [chosenMovers, setMovers] = useState<number[]>([]);
  const [isChecked, setChecked] = useState(false);
  const [newRelative, setNewRelative] = useState<Partial<CardValues> | null>(null);
  // The card as it was when editing began. Others may change it meanwhile.
  const [{ stored, start }] = useState(loaded);
  // Begins as the same object as start, and that identity is how the form knows that it is
  // unchanged. Each change makes a new object, so typing the old value back still counts as a
  // change.
  const [values, setValues] = useState(start);
  const change = (changed: Partial<FullCard>) => {
    setValues((before) => ({ ...before, ...changed }));
    // The holders were found for the earlier values, so the notice goes with any change.
    setInUse(null);
  };
  const hasMoved = !isSameAddress(values, start);
  // A relative without a card id gives an empty array, which flatMap drops: ids 7, none and 9
  // become [7, 9].
  const family = values.relatives.flatMap(({ relatedPatientId }) => relatedPatientId ?? []);

  // Gives true when the card was written, and false if nothing was sent, a conflict came back or
  // the call failed.
  const save = async ({ isNamesake = false, isSamePerson = false } = {}) => {
    setChecked(true);
    // Stops a second save while one is running, and a save with a relative whose relation type is
    // not chosen yet. The flag above is set first, so the relatives field learns of the attempt
    // even then.
    if (isSaving || values.relatives.some(({ relationType }) => !relationType)) return false;
    setSaving(true);
    // Ticks outlive later edits, so they are narrowed down here: with [3, 8] ticked and 3 no
    // longer a relative, [8] is sent. If the old address has been put back, nobody moves.
    const movers = hasMoved ? chosenMovers.filter((id) => family.includes(id)) : [];
    const saved = await saveCard({ stored, start, values, movers, isNamesake }, isSamePerson).catch(
      notifyError,
    );
    setSaving(false);
    // A number is the id of the saved card, any other answer is the list of holders. After an
    // error there is neither, and the form stays open as it was.
    if (typeof saved === 'number') onSaved(saved);
    else if (saved) setInUse(saved);
    return typeof saved === 'number';
  };
  // Another person's card can be made only from a new form. If a number was typed, it must also
  // hold that compareFirstNames matches no holder with the typed first name; without a number,
  // namesakes are always allowed.
  const canBeAnother =
    !patientId && (!values.matricule || !inUse?.some(({ name }) => compareFirstNames(name, values.name)));
  const createAnother = ({ currentTarget: { form } }: MouseEvent<HTMLButtonElement>) => {
    if (!values.matricule) return save({ isNamesake: true });
    // A newborn's result bears his mother's number. Without it, the form asks for the birth date.
    flushSync(() => change({ matricule: '' }));
    // Submitting through the form runs the browser's checks and then the submit handler. The flush
    // above has to come first, or that handler would still save the values with the number.
    form?.requestSubmit();
  };
  return (
    <>
      <Form
        submit={t('ui.save', 'Enregistrer')}
        isChanged={values !== start}
        isBusy={isSaving}
        onSubmit={() => save()}
        onCancel={onClose}
      >
        {patientId && isGone && <GoneNotice patientId={patientId} />}
        <CardFields
          values={values}
          onChange={change}
          stored={patientId ? start : undefined}
          underNumber={
            inUse && (
              <NumberInUse
                holders={inUse}
                isNumbered={values.matricule !== ''}
                onChosen={patientId ? undefined : onSaved}
                onSamePerson={patientId ? undefined : () => save({ isSamePerson: true })}
                onNamesake={canBeAnother ? createAnother : undefined}
              />
            )
          }
          underAddress={
            patientId &&
            hasMoved &&
            family.length > 0 && (
              <MovingRelatives relatives={family} before={start} value={chosenMovers} onChange={setMovers} />
            )
          }
        />
        <FormRow>
          <RelativesField
            value={values.relatives}
            onChange={(relatives) => change({ relatives })}
            patientId={patientId}
            isChecked={isChecked}
            onCreate={(typed) => setNewRelative({ ...valuesFromSearch(typed), ...addressOf(values) })}
          />
          <PayersField value={values.payers} onChange={(payers) => change({ payers })} />
        </FormRow>
      </Form>
      {newRelative && (
        <NewRelative
          start={newRelative}
          patient={values}
          onClose={() => setNewRelative(null)}
          onEntered={(card, isHolder) => {
            setNewRelative(null);
            const relative = relativeOfValues(card, isHolder);
            change({ relatives: withRelative(values.relatives, relative, patientId) });
          }}
          onChosen={async (id) => {
            // A failed request counts as no card: the dialog closes and the relatives stay as they
            // were.
            const [card] = await request('get-patients-by-ids', { ids: [id] }).catch(() => []);
            setNewRelative(null);
            if (card)
              change({ relatives: withRelative(values.relatives, relativeOfCard(id, card), patientId) });
          }}
        />
      )}
    </>
  );
}

/** Somebody has deleted the card meanwhile. What was typed stays, and can be saved once the card is back. */
function GoneNotice({ patientId }: { patientId: number }) {
  const { t } = useTranslation();
  // Restoring is offered if a deleted card is found that names no survivorId; otherwise the text
  // stands alone.
  const removed = useAnswer('get-deleted-patient', { id: patientId });
  const restore = useRestoreCard();
  // Without this wait, removedText would get null while the answer is still on its way, just as if
  // no deleted card existed.
  if (removed.isPending) return null;
  return (
    <Alert color="yellow" role="alert">
      <Group justify="space-between">
        {removedText(t, removed.data ?? null)}
        {removed.data && !removed.data.survivorId && (
          <Button variant="default" onClick={() => restore(patientId).catch(notifyError)}>
            {t('deletedPatients.restore', 'Restaurer')}
          </Button>
        )}
      </Group>
    </Alert>
  );
}
