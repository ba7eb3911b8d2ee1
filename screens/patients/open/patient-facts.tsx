import { IconGenderFemale, IconGenderMale } from '@tabler/icons-react';
import { useTranslation } from 'react-i18next';
import { daysBetween, localDay } from '#shared/dates.ts';
import { monthsOn, shownIdentity } from '#shared/patients/card.ts';
import { type PatientHeaderDisplay, patientHeaderDisplayDefaults } from '#shared/records/header-display.ts';
import { useAnswer } from '../../data/operations.ts';
import type { Patient } from '../current-patient.ts';

/** The doctor's choice of what the patient tabs and the patient header show. */
export const useHeaderDisplay = (): PatientHeaderDisplay =>
  useAnswer('get-patient-header-display', {}).data ?? patientHeaderDisplayDefaults;

/** Returns "5 jours" under a month, "14 mois" under two years, "37 ans" from then on, and null without a birth date. */
export function useAge(patient: Patient | null | undefined): string | null {
  const { t } = useTranslation();
  const birthDate = patient && shownIdentity(patient).birth_date;
  if (!birthDate) return null;
  const months = monthsOn(birthDate);
  if (months < 1)
    return t('patients.ageInDays', {
      count: Math.max(0, daysBetween(birthDate, localDay())),
      defaultValue_one: '{{count}} jour',
      defaultValue_other: '{{count}} jours',
    });
  return months < 24
    ? t('patients.ageInMonths', {
        count: months,
        defaultValue_one: '{{count}} mois',
        defaultValue_other: '{{count}} mois',
      })
    : t('patients.ageInYears', '{{age}} ans', { age: Math.floor(months / 12) });
}

export function SexIcon({ sex, size }: { sex: string; size: number }) {
  const { t } = useTranslation();
  if (sex === 'male')
    return <IconGenderMale size={size} role="img" aria-label={t('patientTabs.male', 'Homme')} />;
  if (sex !== 'female') return null;
  return <IconGenderFemale size={size} role="img" aria-label={t('patientTabs.female', 'Femme')} />;
}
