import { Text } from '@mantine/core';
import { printedDay } from '#shared/dates.ts';
import { shownIdentity } from '#shared/patients/card.ts';
import { WindowDoctor } from '../../data/operations.ts';
import { usePatient } from '../../patients/current-patient.ts';
import { bringPatient } from '../../patients/practice/same-person.tsx';
import { PatientPicker } from '../../patients/search/patient-picker.tsx';

/** A card's id is somebody else's at another doctor. */
export interface ChosenCard {
  doctor: string;
  patientId: number;
}

/** Chooses a patient for something whose doctor may still change. On saving, `cardAt` gives the card there. */
export function TaskPatientField({
  label,
  doctor,
  disabled,
  value,
  onChange,
}: {
  label: string;
  doctor: string;
  disabled?: boolean;
  value: ChosenCard | null;
  onChange(card: ChosenCard | null): void;
}) {
  const card = usePatient(value?.patientId ?? null, value?.doctor).data;
  const birthDate = value && card ? printedDay(shownIdentity(card).birth_date) : '';
  return (
    <WindowDoctor value={doctor}>
      <PatientPicker
        keepsText
        {...{ label, disabled }}
        value={value?.patientId ?? null}
        valueDoctor={value?.doctor}
        // A namesake may have been chosen.
        {...(birthDate && {
          rightSection: (
            <Text size="xs" c="dimmed">
              {birthDate}
            </Text>
          ),
          rightSectionWidth: 80,
          rightSectionPointerEvents: 'none',
        })}
        onChange={(patientId) => onChange(patientId === null ? null : { doctor, patientId })}
      />
    </WindowDoctor>
  );
}

/** Returns the id of the person's card at a doctor, where it is found or made. A question left open is a failure. */
export const cardAt = async (card: ChosenCard | null, doctor: string): Promise<number | null> =>
  card && card.doctor !== doctor
    ? (await bringPatient({ fromDoctor: card.doctor, patientId: card.patientId }, doctor)).patientId
    : (card?.patientId ?? null);
