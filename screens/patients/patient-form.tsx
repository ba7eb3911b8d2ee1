/*
 * Shows a patient's card in a dialog, for a new patient or a stored one, and saves it.
 * `usePatientForm` holds what to open, `PatientFormModal` guards unsaved changes, and `CardForm`
 * does the editing; for a stored card `StoredCard` first waits for the card, its relatives and its
 * payers. Saving ends in one of three ways: an id closes the dialog, holders of the same number or
 * identity are shown in the form, and a failure is notified while the form stays open. A card form
 * can open a further one for a relative who has no card yet.
 */
import { Autocomplete, Button, Checkbox, Group, NativeSelect, Stack, TextInput } from '@mantine/core';
import { useForm } from '@mantine/form';
import { useDisclosure } from '@mantine/hooks';
import { type KeyboardEvent, type ReactNode, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { isDay } from '#shared/dates.ts';
import { sexOfTitle } from '#shared/patients/card.ts';
import { additionalInsuranceLabel, additionalInsurances, insurances } from '#shared/patients/insurance.ts';
import { birthDateFromMatricule } from '#shared/patients/matricule.ts';
import { notifyError } from '../data/notifications.ts';
import { useAnswer, useRequest } from '../data/operations.ts';
import { DateField } from '../ui/date-field.tsx';
import { Dialog } from '../ui/dialog.tsx';
import { FormRow } from '../ui/form-row.tsx';
import { Answered } from '../ui/states.tsx';
import { useUnsaved } from '../ui/unsaved.ts';
import { AddressFields } from './address-fields.tsx';
import {
  addressOf,
  type CardValues,
  emptyCard,
  isSameAddress,
  valuesFromSearch,
  valuesOf,
} from './card-values.ts';
import { usePatient } from './current-patient.ts';
import { MatriculeField } from './matricule-field.tsx';
import { NumberInUse } from './number-in-use.tsx';
import { PayersField } from './payers-field.tsx';
import { RelativesField, relativeOf, relativeOfCard, withRelative } from './relatives-field.tsx';
import { type FullCard, type Holders, useSaveCard } from './save-card.ts';

interface Start {
  /** The card to change; without one, a new card begins with the given values. */
  patientId?: number;
  /**
   * Used for a new card only. A stored card takes its values from the back end, and a new one
   * begins without relatives and payers whatever is given here.
   */
  values?: Partial<CardValues>;
}

/**
 * The card of a patient, to be made or changed: `const [form, openForm] = usePatientForm((patientId) => …)`, with
 * `form` somewhere in the page. Inside another `WindowDoctor` it is a card of that doctor.
 */
export function usePatientForm(onSaved?: (patientId: number) => void): [ReactNode, (start: Start) => void] {
  // Kept after closing, so the dialog doesn't turn into another card while it disappears.
  const [start, setStart] = useState<Start>({});
  const [isOpen, { open, close }] = useDisclosure();
  const openForm = (next: Start) => {
    setStart(next);
    open();
  };
  // Closes directly rather than through the question about unsaved changes, as there is nothing
  // left to lose.
  const saved = (patientId: number) => {
    close();
    onSaved?.(patientId);
  };
  // The key is there because the pair is an array, and its first entry is an element.
  return [
    <PatientFormModal key="form" {...start} opened={isOpen} onClose={close} onSaved={saved} />,
    openForm,
  ];
}

interface Props extends Start {
  opened: boolean;
  onClose(): void;
  onSaved(patientId: number): void;
}

/**
 * Wraps either kind of card form in the dialog and stands between the form and the caller: closing
 * and cancelling both pass through `close`, saving through `saved`.
 */
export function PatientFormModal(props: Props) {
  const { t } = useTranslation();
  // Set by the form's first change and reset only when the closing transition has ended, so the
  // next opening begins unchanged.
  const [isChanged, setChanged] = useState(false);
  const unsaved = useUnsaved(props.opened && isChanged);
  // The dialog stays open when the user chooses to keep his changes. The caller's `onClose` runs
  // only after `giveUp` has agreed.
  const close = async () => {
    if (await unsaved.giveUp()) props.onClose();
  };
  // The changes are stored by now, so the unsaved mark has to go before the caller closes the
  // dialog or leads elsewhere.
  const saved = (patientId: number) => {
    unsaved.forget();
    props.onSaved(patientId);
  };
  return (
    <Dialog
      opened={props.opened}
      onClose={close}
      onExitTransitionEnd={() => setChanged(false)}
      centered={false}
      yOffset="6vh"
      size="60rem"
      title={
        props.patientId
          ? t('addOrUpdatePatient.updateTitle', 'Fiche du patient')
          : t('addOrUpdatePatient.addTitle', 'Nouveau patient')
      }
    >
      {props.patientId ? (
        <StoredCard
          key={props.patientId}
          {...props}
          patientId={props.patientId}
          onSaved={saved}
          onCancel={close}
          onChanged={setChanged}
        />
      ) : (
        <CardForm
          {...props}
          start={{ ...emptyCard, ...props.values, relatives: [], payers: [] }}
          onSaved={saved}
          onCancel={close}
          onChanged={setChanged}
        />
      )}
    </Dialog>
  );
}

/**
 * `onCancel` is the closing that asks first, and `onSaved` arrives here already wrapped by
 * `PatientFormModal`.
 */
type FormProps = Props & { onCancel(): void; onChanged(isChanged: boolean): void };

/**
 * `CardForm` reads its start values once, when it mounts. It may therefore appear only when all
 * three answers are there; relatives or payers that came later would not reach the form. The key
 * on the patient id makes another patient mount anew.
 */
function StoredCard(props: FormProps & { patientId: number }) {
  const input = { id: props.patientId };
  const card = usePatient(props.patientId);
  const relations = useAnswer('get-patient-relations', input);
  const payers = useAnswer('get-patient-payer-organizations', input);
  return (
    <Answered by={card}>
      {(stored) => (
        <Answered by={relations}>
          {(family) => (
            <Answered by={payers}>
              {(organizations) => (
                <CardForm
                  {...props}
                  start={{
                    ...valuesOf(stored),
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

/**
 * Edits one card. `start` is what the form began with and `values` what it holds now; `saveCard`
 * gets both, so that it can tell what was changed here.
 */
function CardForm({
  start: stored,
  patientId,
  onCancel,
  onSaved,
  onChanged,
}: FormProps & { start: FullCard }) {
  const { t } = useTranslation();
  const request = useRequest();
  const saveCard = useSaveCard(patientId);
  const [isSaving, setSaving] = useState(false);
  const [inUse, setInUse] = useState<Holders | null>(null);
  const [movesFamily, setMovesFamily] = useState(false);
  // Each card form holds a further closed dialog through this hook, so a closed `Dialog` must not
  // mount its children, or the nesting would have no end. The dialog is rendered beside the
  // `<form>`, since HTML forms can't be nested.
  const [newRelative, openNewRelative] = usePatientForm(async (id) => {
    // The new relative is read back from his stored card. If that fails, the error is notified and
    // the list stays as it is. The updater form of `setFieldValue` adds to the relatives as they
    // are after the wait, not as they were before it.
    const card = await request('get-patient', { id }).catch(notifyError);
    if (card)
      form.setFieldValue('relatives', (before) => withRelative(before, relativeOfCard(id, card), patientId));
  });
  const other = t('addOrUpdatePatient.additionalInsuranceOther', 'Autre');
  // The card as it was when editing began. Others may change it meanwhile.
  const [start] = useState<FullCard>({
    ...stored,
    additionalInsurance: additionalInsuranceLabel(stored.additionalInsurance, other),
  });

  /** What old cards lack doesn't keep anybody from correcting them. */
  const needed = (key: keyof CardValues, message: string) => (value: string) =>
    value.trim() === '' && (!patientId || start[key] !== '') ? message : null;
  // A required field fails when blank, except on a stored card that was already blank there. A
  // stored card with no first name can be saved without one, but a first name that was there can't
  // be emptied.
  const form = useForm<FullCard>({
    initialValues: start,
    validate: {
      title: needed('title', t('addOrUpdatePatient.titleMissing', 'Le titre est requis')),
      surname: needed('surname', t('addOrUpdatePatient.surnameMissing', 'Le nom est requis')),
      name: needed('name', t('addOrUpdatePatient.nameMissing', 'Le prénom est requis')),
      // Either a matricule or a birth date will do. With both empty a new card is refused, while a
      // stored card that began with neither passes.
      birthDate: (day, { matricule }) =>
        matricule || day || (patientId && !start.matricule && !start.birthDate)
          ? null
          : t(
              'addOrUpdatePatient.birthDateMissing',
              'La date de naissance est requise quand il n’y a pas de matricule',
            ),
      // A bare `true` marks the list as wrong without a message. `RelativesField` learns of it
      // through `isChecked`.
      relatives: (relatives) => relatives.some(({ relationType }) => !relationType),
    },
    // The holders found belong to the values last sent, so any change takes their notice away
    // until the next attempt.
    onValuesChange: () => {
      onChanged(true);
      setInUse(null);
    },
  });
  const { values } = form;
  // What a field adds after this spread wins: the title field replaces `onChange`, for instance,
  // to set the sex along with the title.
  const text = (key: keyof CardValues) => ({ autoComplete: 'off', ...form.getInputProps(key) });
  // The birth date contained in the matricule. While there is a matricule, the date field is
  // read-only and shows this one instead of `values.birthDate`.
  const numbered = birthDateFromMatricule(values.matricule) ?? '';
  // A matricule that yields no real day, such as one half typed, leaves the date field empty.
  const bornOn = isDay(numbered) ? numbered : null;
  // Measured against the address at the start of editing, so typing the old address back counts as
  // not having moved.
  const hasMoved = !isSameAddress(values, start);
  // Only relatives with a card of their own can be given the address. Ids 7, null and 9 become
  // `[7, 9]`, as `flatMap` leaves out the empty array.
  const family = values.relatives.flatMap(({ relatedPatientId }) => relatedPatientId ?? []);

  // Sends the card and sorts the results. `isNamesake` is true only when the user has answered the
  // in-use notice by saying it is somebody else, which is offered just for new cards without a
  // matricule.
  const save = async (isNamesake = false) => {
    // Ignores a second Enter while the first request is running.
    if (isSaving) return;
    setSaving(true);
    // The box may still be ticked after the address was changed back and the box has vanished,
    // hence both conditions.
    const movers = hasMoved && movesFamily ? family : [];
    const saved = await saveCard({ start, values, movers, isNamesake }).catch(notifyError);
    setSaving(false);
    // A number is the id of the saved card, and another truthy result holds the patients who
    // already have this number or identity. After a failure neither applies and the form simply
    // becomes usable again.
    if (typeof saved === 'number') onSaved(saved);
    else if (saved) setInUse(saved);
  };
  // Needed to find the first field marked invalid after a refused submit and put the focus there.
  const element = useRef<HTMLFormElement>(null);
  const submit = form.onSubmit(
    (_, event) => {
      // React events bubble along the component tree, even out of a dialog's portal, so a form
      // around this one would otherwise be submitted too.
      event?.stopPropagation();
      void save();
    },
    // The error marks are rendered in the next frame.
    () =>
      requestAnimationFrame(() =>
        element.current?.querySelector<HTMLElement>('[aria-invalid=true]')?.focus(),
      ),
  );
  return (
    <>
      <form ref={element} onSubmit={submit} onKeyDown={enterInSelect} noValidate>
        <Stack>
          <FormRow columns="7rem 1fr 1fr 1fr">
            <NativeSelect
              data-autofocus
              autoFocus
              label={t('addOrUpdatePatient.title', 'Titre')}
              data={[...new Set(['', 'Madame', 'Monsieur', start.title])]}
              {...text('title')}
              onChange={({ currentTarget: { value: title } }) =>
                form.setValues({ title, sex: sexOfTitle(title) || values.sex })
              }
            />
            <TextInput label={t('addOrUpdatePatient.surname', 'Nom')} {...text('surname')} />
            <TextInput label={t('addOrUpdatePatient.name', 'Prénom')} {...text('name')} />
            <TextInput
              label={t('addOrUpdatePatient.maidenName', 'Nom de naissance')}
              {...text('maidenName')}
            />
          </FormRow>
          <FormRow columns="1fr 1fr 1fr">
            <MatriculeField
              label={t('addOrUpdatePatient.matricule', 'Matricule')}
              {...text('matricule')}
              value={values.matricule}
            />
            <DateField
              past
              label={t('addOrUpdatePatient.birthDate', 'Date de naissance')}
              {...form.getInputProps('birthDate')}
              {...(values.matricule && { readOnly: true, tabIndex: -1, variant: 'filled', error: null })}
              value={values.matricule ? bornOn : values.birthDate}
              onChange={(day) => form.setFieldValue('birthDate', day ?? '')}
            />
            <NativeSelect
              label={t('addOrUpdatePatient.sex', 'Sexe')}
              data={[
                { value: '', label: '' },
                { value: 'female', label: t('common.female', 'Féminin') },
                { value: 'male', label: t('common.male', 'Masculin') },
              ]}
              {...text('sex')}
            />
          </FormRow>
          {inUse && (
            <NumberInUse
              holders={inUse}
              isNumbered={values.matricule !== ''}
              onChosen={patientId ? undefined : onSaved}
              onNamesake={patientId || values.matricule ? undefined : () => save(true)}
            />
          )}
          <FormRow>
            <TextInput label={t('addOrUpdatePatient.phone', 'Téléphone')} {...text('phone')} />
            <TextInput
              label={t('addOrUpdatePatient.additionalPhone', 'Autre téléphone')}
              {...text('additionalPhone')}
            />
            <TextInput label={t('addOrUpdatePatient.email', 'E-mail')} type="email" {...text('email')} />
          </FormRow>
          <AddressFields value={values} onChange={(change) => form.setValues(change)} />
          {patientId && hasMoved && family.length > 0 && (
            <Checkbox
              label={t(
                'addOrUpdatePatient.moveFamily',
                'Donner aussi cette adresse aux proches qui ont une fiche',
              )}
              checked={movesFamily}
              onChange={(event) => setMovesFamily(event.currentTarget.checked)}
            />
          )}
          <FormRow columns="1fr 1fr 1fr">
            <Autocomplete
              label={t('addOrUpdatePatient.insurance', 'Caisse de maladie')}
              data={insurances}
              {...text('insurance')}
            />
            <Autocomplete
              label={t('addOrUpdatePatient.additionalInsurance', 'Assurance complémentaire')}
              data={[...additionalInsurances, other]}
              maxLength={255}
              {...text('additionalInsurance')}
            />
          </FormRow>
          <FormRow>
            <RelativesField
              value={values.relatives}
              onChange={(relatives) => form.setFieldValue('relatives', relatives)}
              patientId={patientId}
              isChecked={form.errors.relatives !== undefined}
              onCreate={(typed) =>
                openNewRelative({ values: { ...valuesFromSearch(typed), ...addressOf(values) } })
              }
            />
            <PayersField value={values.payers} onChange={(payers) => form.setFieldValue('payers', payers)} />
          </FormRow>
          <Group justify="end">
            <Button variant="default" onClick={onCancel}>
              {t('ui.cancel', 'Annuler')}
            </Button>
            <Button type="submit" loading={isSaving}>
              {t('ui.save', 'Enregistrer')}
            </Button>
          </Group>
        </Stack>
      </form>
      {newRelative}
    </>
  );
}

/** Enter saves from a choice as well, which would open its list instead. */
function enterInSelect(event: KeyboardEvent<HTMLFormElement>): void {
  // Handles native selects only. In other fields Enter keeps its usual effect, such as choosing a
  // suggestion in an autocomplete.
  if (event.key !== 'Enter' || !(event.target instanceof HTMLSelectElement)) return;
  event.preventDefault();
  event.stopPropagation();
  // `currentTarget` is the form, the target being the select. `requestSubmit` fires the submit
  // event, so the validation in `submit` runs; `submit()` on the element would bypass it.
  event.currentTarget.requestSubmit();
}
