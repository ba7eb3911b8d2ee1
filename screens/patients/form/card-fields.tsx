/*
 * Draws the inputs of a patient's card as a controlled form: values come in, and each edit leaves
 * as a partial change. Most inputs are bound by spreading the result of `text`, and the required
 * names and title also spread `needed`. Whether a matricule is present decides how the birth date
 * behaves and whether a unique number can be typed. The address row is left to `AddressFields`,
 * which gets the same values and the same `onChange`.
 */
import { Autocomplete, NativeSelect, TextInput } from '@mantine/core';
import type { ChangeEvent, ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { isDay } from '#shared/dates.ts';
import { sexOfTitle } from '#shared/patients/card.ts';
import { additionalInsurances, insurances } from '#shared/patients/insurance.ts';
import { birthDateFromMatricule } from '#shared/patients/matricule.ts';
import { DateField } from '../../ui/forms/date-field.tsx';
import { FormRow } from '../../ui/forms/form-row.tsx';
import { AddressFields } from './address-fields.tsx';
import type { CardValues } from './card-values.ts';
import { MatriculeField } from './matricule-field.tsx';

interface Props {
  values: CardValues;
  /**
   * Gets only the changed keys, so the parent has to merge them into the current values. Choosing
   * a title sends two at once, `title` and `sex`.
   */
  onChange(change: Partial<CardValues>): void;
  /** The card as it was loaded. What an old card lacks isn't required, so that it can still be corrected. */
  stored?: CardValues;
  /**
   * Optional content directly below the row with the matricule and the birth date.
   */
  underNumber?: ReactNode;
  /**
   * Optional content between the address row and the insurances.
   */
  underAddress?: ReactNode;
}

/** The fields of a card, for the patient form and for a new relative. */
export function CardFields({ values, onChange, stored, underNumber, underAddress }: Props) {
  const { t } = useTranslation();
  const other = t('addOrUpdatePatient.additionalInsuranceOther', 'Autre');
  // A matricule that is still being typed may not give a date yet. Only what `isDay` accepts
  // reaches the date field; otherwise the field stays empty.
  const numbered = birthDateFromMatricule(values.matricule) ?? '';
  const bornOn = isDay(numbered) ? numbered : null;
  const text = (key: keyof CardValues) => ({
    autoComplete: 'off',
    value: values[key],
    // An Autocomplete reports the text itself, while inputs and selects report an event. Accepting
    // both lets one helper serve all of them: typing 621 as the phone sends `{ phone: '621' }`
    // either way.
    onChange: (typed: string | ChangeEvent<HTMLInputElement | HTMLSelectElement>) =>
      onChange({ [key]: typeof typed === 'string' ? typed : typed.currentTarget.value }),
  });
  // On a new card `stored` is undefined, which differs from an empty text, so the field is
  // required. A stored "Weber" keeps it required too; only a stored empty text lifts the rule.
  const needed = (key: keyof CardValues, message: string) => ({
    required: stored?.[key] !== '',
    'data-required-message': message,
  });
  // The order of the spreads matters: the title's own `onChange` stands after `text('title')` and
  // replaces its handler, so that the sex follows the title. A title that tells no sex keeps the
  // present one. The Set keeps an unusual stored title selectable without listing a usual one
  // twice. With a matricule the birth date is read-only and shows the derived day, while
  // `birthDate` itself stays untouched. Without one it is required, except on a stored card that
  // had neither matricule nor birth date. The unique number keeps digits only: "12-34a" becomes
  // "1234".
  return (
    <>
      <FormRow spans={[2, 4, 3, 3]}>
        <NativeSelect
          data-autofocus
          autoFocus
          label={t('addOrUpdatePatient.title', 'Titre')}
          data={[...new Set(['', 'Madame', 'Monsieur', stored?.title ?? ''])]}
          {...needed('title', t('addOrUpdatePatient.titleMissing', 'Le titre est requis'))}
          {...text('title')}
          onChange={({ currentTarget: { value: title } }) =>
            onChange({ title, sex: sexOfTitle(title) || values.sex })
          }
        />
        <TextInput
          label={t('addOrUpdatePatient.surname', 'Nom')}
          {...needed('surname', t('addOrUpdatePatient.surnameMissing', 'Le nom est requis'))}
          {...text('surname')}
        />
        <TextInput
          label={t('addOrUpdatePatient.name', 'Prénom')}
          {...needed('name', t('addOrUpdatePatient.nameMissing', 'Le prénom est requis'))}
          {...text('name')}
        />
        <TextInput label={t('addOrUpdatePatient.maidenName', 'Nom de naissance')} {...text('maidenName')} />
      </FormRow>
      <FormRow spans={[3, 3, 3, 3]}>
        <MatriculeField
          label={t('addOrUpdatePatient.matricule', 'Matricule')}
          onChange={(matricule) => onChange({ matricule })}
          value={values.matricule}
        />
        <DateField
          means="lifetime"
          label={t('addOrUpdatePatient.birthDate', 'Date de naissance')}
          required={!values.matricule && (!stored || !!stored.matricule || !!stored.birthDate)}
          data-required-message={t(
            'addOrUpdatePatient.birthDateMissing',
            'La date de naissance est requise quand il n’y a pas de matricule',
          )}
          {...(values.matricule && { readOnly: true, tabIndex: -1, variant: 'filled' })}
          value={values.matricule ? bornOn : values.birthDate}
          onChange={(day) => onChange({ birthDate: day ?? '' })}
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
        {!values.matricule && (
          <TextInput
            label={t('addOrUpdatePatient.uniqueNumber', 'Numéro unique')}
            placeholder={t('addOrUpdatePatient.uniqueNumberDerived', 'Automatique')}
            inputMode="numeric"
            autoComplete="off"
            maxLength={13}
            value={values.uniqueNumber}
            onChange={({ currentTarget }) =>
              onChange({ uniqueNumber: currentTarget.value.replace(/\D/g, '') })
            }
          />
        )}
      </FormRow>
      {underNumber}
      <FormRow spans={[3, 3, 6]}>
        <TextInput label={t('addOrUpdatePatient.phone', 'Téléphone')} {...text('phone')} />
        <TextInput
          label={t('addOrUpdatePatient.additionalPhone', 'Autre téléphone')}
          {...text('additionalPhone')}
        />
        <TextInput label={t('addOrUpdatePatient.email', 'E-mail')} type="email" {...text('email')} />
      </FormRow>
      <AddressFields value={values} onChange={onChange} />
      {underAddress}
      <FormRow spans={[3, 3]}>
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
    </>
  );
}
