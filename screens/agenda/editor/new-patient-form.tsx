/*
 * Collects the details of a patient the search didn't find and hands the result to the caller as a
 * chosen patient. The typed search is split into names once to fill the form; after that the
 * form's own state counts. Saving goes to one of two actions, depending on whether the patient
 * must also exist at Doctena, and both end in `finish`. The plain action may answer with the
 * holders of the same number instead of an id; the user then takes an existing card or sends the
 * details again with a confirmation.
 */
import { Autocomplete, Button, NativeSelect, TextInput } from '@mantine/core';
import { IconPlus } from '@tabler/icons-react';
import { type ChangeEvent, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { splitFullName } from '#shared/agenda/full-name.ts';
import { agendaPatientName } from '#shared/agenda/patients.ts';
import { additionalInsurances, insurances, storedAdditionalInsurance } from '#shared/patients/insurance.ts';
import { notifyError, notifySuccess } from '../../data/notifications.ts';
import { useAction, useRequest } from '../../data/operations.ts';
import { AddressFields } from '../../patients/form/address-fields.tsx';
import { type CardValues, emptyCard, valuesFromSearch } from '../../patients/form/card-values.ts';
import { MatriculeField } from '../../patients/form/matricule-field.tsx';
import { NumberInUse } from '../../patients/form/number-in-use.tsx';
import { DateField } from '../../ui/forms/date-field.tsx';
import { Form } from '../../ui/forms/form.tsx';
import { FormRow } from '../../ui/forms/form-row.tsx';
import { Dialog } from '../../ui/pages/dialog.tsx';
import type { ChosenPatient } from './editor-values.ts';

interface Props {
  /** The search that found nobody. */
  typed: string;
  /** Set if the patient must also be known at Doctena, for an appointment of this person there. */
  doctenaPerson: number | null;
  onClose(): void;
  /**
   * Gets either the patient just added or an existing card that was chosen instead; `source` tells
   * them apart.
   */
  onCreated(patient: ChosenPatient): void;
}

/** Enters a caller into the agenda. His names are enough; with a matricule he also gets a card. */
export function CalendarNewPatientForm({ typed, doctenaPerson, onClose, onCreated }: Props) {
  const { t } = useTranslation();
  // Computed once and never set again. The choice of the focused field below depends on it, so the
  // focus mark doesn't wander while the user fills in the names.
  const [start] = useState(() => startValues(typed.trim()));
  const [values, setValues] = useState(start);
  const [hasAdditional, setHasAdditional] = useState(false);
  const request = useRequest();
  const other = t('addOrUpdatePatient.additionalInsuranceOther', 'Autre');

  // The displayed name is put together from the form, since the actions' answers are used for the
  // id alone. Surname and first name are required fields, which is why a name is expected here.
  const finish = (id: number) => {
    notifySuccess(t('calendar.patientAdded', 'Patient ajouté à l’agenda'));
    const [surname, name, maidenName] = [values.surname, values.name, values.maidenName];
    const displayName = agendaPatientName(surname.trim(), name.trim(), maidenName.trim())!;
    onCreated({ source: 'patients_temp', id, displayName, email: values.email.trim() });
  };
  // A successful request doesn't always mean an added patient: a number is the new id, while an
  // object lists conflicts and must not finish the form.
  const add = useAction('add-temp-patient', {
    onSuccess: (id) => typeof id === 'number' && finish(id),
  });
  const addAtDoctena = useAction('create-doctena-patient', {
    onSuccess: ({ tempPatientId }) => finish(tempPatientId),
  });
  // Also gets the translated "Autre", because that very text is in the field when the last
  // suggestion is picked.
  const additionalInsurance = storedAdditionalInsurance(values.additionalInsurance, other);
  const patient = { ...values, additionalInsurance };
  // Without Doctena the promise resolves to false if the answer was a conflict, so it can be told
  // from a real save.
  const save = () => {
    if (doctenaPerson) return addAtDoctena.mutateAsync({ personId: doctenaPerson, patient });
    return add.mutateAsync(patient).then((answer) => typeof answer === 'number');
  };
  // Null before the first answer and after a reset. "Unreadable" sends the same patient again with
  // `confirmSameNumberOwner`; an id in that answer runs through `onSuccess` to `finish`.
  const holders = typeof add.data === 'object' ? add.data.conflicts : null;
  // Takes over the existing card without adding a patient, so the details typed into the form are
  // not used.
  const takeCard = async (id: number) => {
    const [card] = await request('get-patients-by-ids', { ids: [id] });
    const displayName = agendaPatientName(card!.surname, card!.name, card!.maiden_name) ?? '?';
    // Who has the patient app already isn't invited.
    const email = card!.backend_patient_id ? null : card!.email;
    onCreated({ source: 'patients_local', id, displayName, email });
  };

  // Builds on the latest state, so several changes within one event add up.
  const change = (changed: Partial<CardValues>) => setValues((before) => ({ ...before, ...changed }));
  // With more than two words, only capitals or a comma tell for sure where the surname ends.
  const isSure = typed.includes(',') || isMarked(typed) || typed.trim().split(/\s+/).length <= 2;
  // The focus goes to the first name field the search left empty, or to the phone if both are
  // filled. "Da Silva Maria" has three words and no mark, so the split is a guess and the user
  // starts at the surname to check it. "Maria DA SILVA" is marked and counts as sure.
  const first = isSure ? ((['surname', 'name'] as const).find((key) => !start[key]) ?? 'phone') : 'surname';
  const text = (key: keyof CardValues) => ({
    name: key,
    autoComplete: 'off',
    'data-autofocus': key === first || undefined,
    value: values[key],
    // The autocomplete fields pass the text itself, the inputs and the select an event.
    onChange: (entered: string | ChangeEvent<HTMLInputElement | HTMLSelectElement>) =>
      change({ [key]: typeof entered === 'string' ? entered : entered.currentTarget.value }),
  });
  // The `onChange` below has to come after the spread, as it replaces the one from `text`.
  const capitals = (key: 'surname' | 'maidenName') => ({
    ...text(key),
    // Capitals can be longer than the letters typed: in "weiß" with the caret at 4, the text
    // becomes "WEISS" and the caret must go to 5. So the part before the caret is converted and
    // measured.
    onChange({ currentTarget: field }: ChangeEvent<HTMLInputElement>) {
      // Changed in the field itself, or the caret would jump to the end.
      const caret = field.value.slice(0, field.selectionStart ?? undefined).toUpperCase().length;
      field.value = field.value.toUpperCase();
      // Has to follow the assignment, which moves the caret. The state then gets the same text as
      // the field, so React has nothing to rewrite.
      field.setSelectionRange(caret, caret);
      change({ [key]: field.value });
    },
  });
  const required = {
    required: true,
    'data-required-message': t('calendar.validation.fullNameRequired', 'Nom et prénom sont requis'),
  };
  return (
    <Dialog title={t('addOrUpdatePatient.addTitle', 'Nouveau patient')} size="wide" onClose={onClose}>
      <Form submit={t('ui.save', 'Enregistrer')} onCancel={onClose} onSubmit={save}>
        <FormRow spans={[2, 4, 3, 3]}>
          <NativeSelect
            label={t('addOrUpdatePatient.title', 'Titre')}
            data={['', 'Madame', 'Monsieur']}
            {...text('title')}
          />
          <TextInput label={t('addOrUpdatePatient.surname', 'Nom')} {...required} {...capitals('surname')} />
          <TextInput label={t('addOrUpdatePatient.name', 'Prénom')} {...required} {...text('name')} />
          <TextInput
            label={t('addOrUpdatePatient.maidenName', 'Nom de naissance')}
            {...capitals('maidenName')}
          />
        </FormRow>
        <FormRow spans={[3, 3, 3]}>
          <TextInput label={t('addOrUpdatePatient.phone', 'Téléphone')} {...text('phone')} />
          <MatriculeField
            name="matricule"
            label={t('addOrUpdatePatient.matricule', 'Matricule')}
            value={values.matricule}
            error={holders !== null}
            onChange={(matricule) => {
              change({ matricule });
              // The holders belong to the number that was sent. Once it is edited, the reset
              // clears the error and the list of holders.
              if (holders) add.reset();
            }}
          />
          <DateField
            means="lifetime"
            label={t('addOrUpdatePatient.birthDate', 'Date de naissance')}
            value={values.birthDate || null}
            onChange={(day) => change({ birthDate: day ?? '' })}
          />
        </FormRow>
        {holders && (
          <NumberInUse
            isNumbered
            holders={holders}
            onChosen={(id) => takeCard(id).catch(notifyError)}
            onUnreadable={() => add.mutate({ ...patient, confirmSameNumberOwner: true })}
          />
        )}
        <AddressFields value={values} onChange={change} />
        <FormRow spans={[6, 3, 3]}>
          <TextInput type="email" label={t('addOrUpdatePatient.email', 'E-mail')} {...text('email')} />
          <Autocomplete
            label={t('addOrUpdatePatient.insurance', 'Caisse de maladie')}
            data={insurances}
            {...text('insurance')}
          />
          {hasAdditional ? (
            <Autocomplete
              autoFocus
              label={t('addOrUpdatePatient.additionalInsurance', 'Assurance complémentaire')}
              data={[...additionalInsurances, other]}
              maxLength={255}
              {...text('additionalInsurance')}
            />
          ) : (
            <Button
              variant="subtle"
              mt="1.45rem"
              leftSection={<IconPlus size={16} />}
              onClick={() => setHasAdditional(true)}
            >
              {t('addOrUpdatePatient.additionalInsurance', 'Assurance complémentaire')}
            </Button>
          )}
        </FormRow>
      </Form>
    </Dialog>
  );
}

/** Whether capitals tell the surname: "Maria DA SILVA". A comma tells it better. */
const isMarked = (typed: string): boolean =>
  /\p{Lu}{2}/u.test(typed) && /\p{Ll}/u.test(typed) && !typed.includes(',');

/** A search starts with the surname, unless capitals mark it. */
function startValues(typed: string): CardValues {
  // `emptyCard` comes first so that fields the search says nothing about still have a value.
  const values = { ...emptyCard, ...(isMarked(typed) ? splitFullName(typed) : valuesFromSearch(typed)) };
  // Matches the surname field, which turns only what is typed into it to capitals.
  return { ...values, surname: values.surname.toUpperCase() };
}
