import { keepPreviousData } from '@tanstack/react-query';
import { use } from 'react';
import { type AnswerOf, makeRequest, useAnswer, WindowDoctor } from '../ui/data.ts';
import { wordRefusals } from '../ui/refusals.ts';
import { text } from '../ui/text.ts';
import type { NamedCard } from './patient-line.tsx';

type Person = AnswerOf<'search-practice-patients'>['persons'][0];

/** Somebody who can be chosen: by his card here, or by a colleague's that is newer or the only one. */
export interface FoundPatient {
  key: string;
  card: NamedCard;
  patientId: number | null;
  /** Where the card has to be brought from. */
  from?: { doctor: string; doctorName: string; patientId: number };
}

/** Patients of the whole practice by name, number or phone. What was found before stays until the answer is here. */
export function usePatientSearch(typed: string, doctor?: string) {
  const q = typed.trim();
  const { data, error, isPlaceholderData } = useAnswer(
    'search-practice-patients',
    { q },
    { enabled: q !== '', placeholderData: keepPreviousData, doctor },
  );
  const found = q === '' ? [] : data?.persons.map(foundPatient);
  return { found, error, isCurrent: q === '' || !isPlaceholderData, failed: data?.failed ?? [] };
}

const foundPatient = (person: Person): FoundPatient => ({
  key: person.key,
  card: person.bestRecord,
  patientId: person.localPatientId,
  from:
    person.needsSync || person.localPatientId === null
      ? {
          doctor: person.bestDoctorCode,
          doctorName: person.bestDoctorName,
          patientId: person.bestRecord.id,
        }
      : undefined,
});

/** Those whom the doctor pinned, and those whose records were open last on this computer. */
export function usePatientsAtHand(doctor = use(WindowDoctor)) {
  const pinned = useAnswer('get-pinned-patients', {}, { doctor }).data ?? [];
  const recent = useAnswer('get-recent-patients', {}).data ?? [];
  const pinnedIds = pinned.map((patient) => patient.patient_id);
  const recentIds = recent
    .filter((patient) => patient.doctorCode === doctor && !pinnedIds.includes(patient.patientId))
    .slice(0, 8)
    .map((patient) => patient.patientId);
  const ids = [...pinnedIds, ...recentIds];
  const { data: cards = [] } = useAnswer(
    'get-patients-by-ids',
    { ids },
    { doctor, enabled: ids.length > 0, placeholderData: keepPreviousData },
  );
  const inOrder = (wanted: readonly number[]): FoundPatient[] =>
    wanted.flatMap((id) => {
      const card = cards.find((each) => each.id === id);
      return card ? { key: String(id), card, patientId: id } : [];
    });
  return { pinned: inOrder(pinnedIds), recent: inOrder(recentIds) };
}

/** The id of the person's card with this doctor, after bringing the newest one here. */
export async function resolvePatient({ patientId, from }: FoundPatient, doctor?: string): Promise<number> {
  if (!from) return patientId!;
  const input = { fromDoctor: from.doctor, patientId: from.patientId };
  return (await makeRequest('bring-patient', input, doctor)).patientId;
}

wordRefusals({
  patient_missing: text('patients.missing', 'Ce patient n’a plus de fiche.'),
  patient_removed: text(
    'patients.removed',
    'La fiche de ce patient a été supprimée. Restaurez-la dans les réglages des patients.',
  ),
  patient_number_taken: text(
    'patients.numberTaken',
    'Un autre patient porte déjà ce numéro ici. Corrigez d’abord l’une des deux fiches.',
  ),
});
