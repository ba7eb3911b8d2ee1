import { isZeroMatricule } from '#shared/patients/matricule.ts';
import { areOnePerson } from '#shared/patients/same-person.ts';
import type { DoctorCode } from '../../core/doctor-code.ts';
import { getDoctorName } from '../../core/installation.ts';
import type { searchRow } from './search.ts';

type FoundCard = ReturnType<typeof searchRow> & { answers?: Record<string, boolean> };
interface Found {
  doctor: DoctorCode;
  card: FoundCard;
}

/** One person, whatever number of the practice's doctors have a card of his. */
export interface FoundPerson {
  key: string;
  label: string;
  matricule: string | null;
  /** The card that was changed last. */
  bestRecord: FoundCard;
  bestDoctorCode: DoctorCode;
  bestDoctorName: string;
  localPatientId: number | null;
  /** The doctor who asks has no card of the person, or an older one: `bring-patient` settles that. */
  needsSync: boolean;
  updatedAt: string | null;
}

/** Joins what the doctors of a practice found: one entry per person. A card that may be another's stands alone. */
export function mergeFoundPatients(
  answers: readonly { doctor: DoctorCode; answer: readonly FoundCard[] }[],
  own: DoctorCode | null,
  language: string,
): FoundPerson[] {
  const persons: Found[][] = [];
  for (const { doctor, answer } of answers) {
    for (const card of answer) {
      const known = persons.find((cards) => cards.every((found) => isSharedCard({ doctor, card }, found)));
      if (known) known.push({ doctor, card });
      else persons.push([{ doctor, card }]);
    }
  }
  return persons
    .map((cards) => foundPerson(cards, own))
    .sort((one, other) => one.label.localeCompare(other.label, language));
}

/** Two cards of one doctor stay apart until they are merged. */
const isSharedCard = (one: Found, other: Found): boolean =>
  one.doctor !== other.doctor && areOnePerson(one.card, other.card);

function foundPerson(cards: readonly Found[], own: DoctorCode | null): FoundPerson {
  const local = cards.find(({ doctor }) => doctor === own)?.card ?? null;
  // The doctor who asks comes first, so that his card wins where none is newer.
  const best = cards.reduce((newest, next) => (isNewer(next.card, newest.card) ? next : newest));
  const matricule = isZeroMatricule(best.card.matricule) ? null : String(best.card.matricule);
  const [first] = cards as [Found];
  return {
    key: `${first.doctor} ${first.card.id}`,
    label: best.card.value,
    matricule,
    bestRecord: best.card,
    bestDoctorCode: best.doctor,
    bestDoctorName: getDoctorName(best.doctor) ?? best.doctor,
    localPatientId: local?.id ?? null,
    needsSync: own !== null && (!local || isNewer(best.card, local)),
    updatedAt: best.card.updatedAt,
  };
}

const isNewer = (one: FoundCard, other: FoundCard): boolean =>
  (one.updatedAt ?? '') > (other.updatedAt ?? '');
