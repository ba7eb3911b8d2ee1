import { Loader, type TextInputProps } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { fullName } from '#shared/documents/people.ts';
import { notifyError } from '../../data/notifications.ts';
import { SearchSelect } from '../../ui/forms/search-select.tsx';
import { usePatient } from '../current-patient.ts';
import {
  type FoundPatient,
  usePatientSearch,
  usePinnedAndRecentPatients,
  useResolvePatient,
} from './find.ts';
import { NotAllAnswered } from './not-all-answered.tsx';
import { PatientLine } from './patient-line.tsx';

interface Props extends Omit<TextInputProps, 'value' | 'onChange'> {
  /** The id of a card. */
  value: number | null;
  /** Whose card the value is, if the choice is made at another doctor. */
  valueDoctor?: string;
  onChange(patientId: number | null): void;
  /** Searches for this name as soon as the field is there. */
  initialSearch?: string;
  /** For a form that is saved later: a name from which nobody was chosen must not pass for the patient before. */
  keepsText?: boolean;
  /** Tells whether nobody is chosen yet for what was typed. */
  onOpen?(isOpen: boolean): void;
  /** For a field that is narrower than a patient's line. */
  listWidth?: string;
  /** Offers to make a card of what was typed. */
  onCreate?(typed: string): void;
}

/**
 * Chooses a patient of the practice by name, number or phone. One whom only a colleague knows gets his card here
 * first, so that the choice always is a card of the window's doctor, or of the one whom a `WindowDoctor` names.
 */
export function PatientPicker({ value, valueDoctor, onChange, ...input }: Props) {
  const { t } = useTranslation();
  const [isBringing, setBringing] = useState(false);
  const card = usePatient(value, valueDoctor).data;
  const resolve = useResolvePatient();

  const choose = async (patient: FoundPatient | null) => {
    if (!patient) return onChange(null);
    setBringing(true);
    try {
      onChange(await resolve(patient));
    } catch (error) {
      notifyError(error);
    } finally {
      setBringing(false);
    }
  };
  return (
    <SearchSelect<FoundPatient>
      placeholder={t('patients.searchBy', 'Nom, matricule ou téléphone')}
      rightSection={isBringing && <Loader size="xs" />}
      {...input}
      value={card ? { key: String(card.id), card, patientId: card.id } : null}
      onChange={choose}
      useFound={useChoices}
      keyOf={({ key }) => key}
      nameOf={(patient) => fullName(patient.card)}
      show={(patient) => <PatientLine {...patient} />}
    />
  );
}

/** The suggestions before anything is typed: pinned and recent patients. */
function useChoices(typed: string) {
  const { found, isCurrent, error, failed: missing } = usePatientSearch(typed);
  const { pinned, recent, isComing, failed } = usePinnedAndRecentPatients();
  if (!typed) {
    const proposed = [...pinned, ...recent];
    const failure = proposed.length === 0 ? failed[0]?.error : null;
    return { data: isComing ? undefined : proposed, error: failure ?? null };
  }
  return { data: isCurrent ? found : undefined, error, notice: <NotAllAnswered failed={missing} /> };
}
