/*
 * Draws the fields for a doctor's name, speciality, address and contacts, and keeps no state of
 * its own. The caller owns the values and gets back partial changes, which it must merge. The
 * speciality is held twice, as the value chosen from the list and as the text printed on
 * documents. Choosing from the list sets both, while typing in the text field leaves the choice as
 * it is.
 */
import { TextInput } from '@mantine/core';
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { doctorSpecialities, offeredSpecialities } from '#shared/doctors/specialities.ts';
import { ChoiceField } from '../ui/forms/choice-field.tsx';
import { FormRow } from '../ui/forms/form-row.tsx';
import { fieldsOf } from '../ui/forms/use-fields.ts';

/**
 * The keys and types of DoctorValues come from this object, so a field added here becomes part of
 * the type at once. All values are strings, as text inputs need them; callers convert numbers and
 * nulls first.
 */
export const emptyDoctor = {
  title: '',
  name: '',
  surname: '',
  specialty: '',
  specialty_text: '',
  numeroRue: '',
  rue: '',
  codePostal: '',
  localite: '',
  telephone: '',
  fax: '',
  email: '',
};
export type DoctorValues = typeof emptyDoctor;

/** Who a doctor is and where he is reached, as his documents print it. */
export function DoctorForm({
  values,
  onChange,
  numbers,
}: {
  values: DoctorValues;
  /**
   * Gets just the fields that changed, sometimes two at once, as when a speciality is chosen.
   */
  onChange(changes: Partial<DoctorValues>): void;
  /** The fields for the provider code and the eHealth id. */
  numbers?: ReactNode;
}) {
  const { t } = useTranslation();
  const field = fieldsOf(values, onChange);
  // Searched in the full list rather than the offered one, so a stored speciality marked as
  // removed is still found. The field then puts it in front of the offered ones, and the doctor's
  // current choice stays visible. An unknown value gives undefined, and the field shows no choice.
  const chosen = doctorSpecialities.find(({ value }) => value === values.specialty);
  // Replaces the printed text too, even one that was typed by hand. Both go out in a single
  // change, so the value and its text can't come apart on the way. A value that isn't in the list
  // gives an empty text, which is how clearing the field empties both.
  const choose = (specialty: string) => {
    const label = doctorSpecialities.find(({ value }) => value === specialty)?.label;
    onChange({ specialty, specialty_text: label ?? '' });
  };
  return (
    <>
      <FormRow spans={[2, 4, 6]}>
        <TextInput
          {...field('title')}
          required
          label={t('doctorForm.title', 'Titre')}
          data-required-message={t('doctorForm.titleMissing', 'Indiquez le titre.')}
        />
        <TextInput
          {...field('name')}
          required
          minLength={2}
          label={t('doctorForm.name', 'Prénom')}
          data-required-message={t('doctorForm.nameMissing', 'Indiquez le prénom.')}
        />
        <TextInput
          {...field('surname')}
          required
          minLength={2}
          label={t('doctorForm.surname', 'Nom')}
          data-required-message={t('doctorForm.surnameMissing', 'Indiquez le nom.')}
        />
      </FormRow>
      {numbers}
      <FormRow>
        <ChoiceField
          label={t('doctorForm.specialty', 'Spécialité')}
          placeholder={t('doctorForm.specialtyPlaceholder', 'Chercher dans la liste')}
          clearable
          nothingFoundMessage={t('ui.noneFound', 'Aucun résultat')}
          data={chosen?.removed ? [chosen, ...offeredSpecialities] : offeredSpecialities}
          value={chosen?.value ?? null}
          onChoose={choose}
          onClear={() => choose('')}
        />
        <TextInput
          {...field('specialty_text')}
          label={t('doctorForm.specialtyText', 'Spécialité sur les documents')}
        />
      </FormRow>
      <FormRow spans={[2, 4, 4, 2]}>
        <TextInput {...field('codePostal')} label={t('doctorForm.codePostal', 'Code postal')} required />
        <TextInput {...field('localite')} label={t('doctorForm.localite', 'Localité')} required />
        <TextInput {...field('rue')} label={t('doctorForm.rue', 'Rue')} required />
        <TextInput {...field('numeroRue')} label={t('doctorForm.numeroRue', 'Numéro')} />
      </FormRow>
      <FormRow>
        <TextInput {...field('telephone')} type="tel" label={t('doctorForm.telephone', 'Téléphone')} />
        <TextInput {...field('fax')} type="tel" label={t('doctorForm.fax', 'Fax')} />
      </FormRow>
      <TextInput {...field('email')} type="email" label={t('doctorForm.email', 'E-mail')} />
    </>
  );
}
