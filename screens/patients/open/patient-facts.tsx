/*
 * Supplies what the patient tabs and the patient header have in common: the display settings, with
 * defaults for as long as there is no answer, and the icon for a patient's sex.
 */
import { IconGenderFemale, IconGenderMale } from '@tabler/icons-react';
import { useTranslation } from 'react-i18next';
import { type PatientHeaderDisplay, patientHeaderDisplayDefaults } from '#shared/records/header-display.ts';
import { useAnswer } from '../../data/operations.ts';

/** The doctor's choice of what the patient tabs and the patient header show. */
export const useHeaderDisplay = (): PatientHeaderDisplay =>
  useAnswer('get-patient-header-display', {}).data ?? patientHeaderDisplayDefaults;

export function SexIcon({ sex, size }: { sex: string; size: number }) {
  const { t } = useTranslation();
  if (sex === 'male')
    return <IconGenderMale size={size} role="img" aria-label={t('patientTabs.male', 'Homme')} />;
  // Any value other than the two known ones shows no icon at all.
  if (sex !== 'female') return null;
  return <IconGenderFemale size={size} role="img" aria-label={t('patientTabs.female', 'Femme')} />;
}
