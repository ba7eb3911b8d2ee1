import { Loader, type TextInputProps } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { fullName } from '#shared/documents/people.ts';
import { tellFailed } from '../ui/notice.ts';
import { SearchSelect } from '../ui/search-select.tsx';
import { usePatient } from './current-patient.ts';
import { type FoundPatient, resolvePatient, usePatientSearch, usePatientsAtHand } from './find.ts';
import { PatientLine } from './patient-line.tsx';

interface Props extends Omit<TextInputProps, 'value' | 'onChange'> {
  /** The id of a card with this doctor. */
  value: number | null;
  onChange(patientId: number | null): void;
  /** Whose patient it is to be, when not of the window's doctor. */
  doctor?: string;
}

/**
 * Chooses a patient of the practice by name, number or phone. One whom only a colleague knows gets his card here
 * first, so that the choice always is a card of this doctor.
 */
export function PatientPicker({ value, onChange, doctor, ...input }: Props) {
  const { t } = useTranslation();
  const [isBringing, setBringing] = useState(false);
  const card = usePatient(value, doctor).data;

  const choose = async (patient: FoundPatient | null) => {
    if (!patient) return onChange(null);
    setBringing(true);
    try {
      onChange(await resolvePatient(patient, doctor));
    } catch (error) {
      tellFailed(error);
    } finally {
      setBringing(false);
    }
  };
  return (
    <SearchSelect<FoundPatient>
      placeholder={t('patients.searchBy', 'Nom, matricule ou téléphone')}
      {...input}
      value={card ? { key: String(card.id), card, patientId: card.id } : null}
      onChange={choose}
      useFound={(typed) => {
        const search = usePatientSearch(typed, doctor);
        const { pinned, recent } = usePatientsAtHand(doctor);
        if (!typed) return { data: [...pinned, ...recent], error: null };
        return { data: search.isCurrent ? search.found : undefined, error: search.error };
      }}
      keyOf={({ key }) => key}
      nameOf={(patient) => fullName(patient.card)}
      show={(patient) => <PatientLine card={patient.card} from={patient.from?.doctorName} />}
      rightSection={isBringing && <Loader size="xs" />}
    />
  );
}
