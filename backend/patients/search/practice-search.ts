import { isZeroMatricule } from '#shared/patients/matricule.ts';
import { areStrangers, foldName } from '#shared/patients/names.ts';
import type { DoctorCode } from '../../core/doctor-code.ts';
import { getDoctorName } from '../../core/installation.ts';
import type { searchRow } from './search.ts';

type FoundCard = ReturnType<typeof searchRow>;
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

/** Joins what the doctors of a practice found: one entry per person, by name. */
export function mergeFoundPatients(
  answers: readonly { doctor: DoctorCode; answer: readonly FoundCard[] }[],
  own: DoctorCode | null,
  language: string,
): FoundPerson[] {
  const persons = new Map<string, Found[]>();
  for (const { doctor, answer } of answers) {
    for (const card of answer) {
      const key = personKey(doctor, card, persons.get(String(card.matricule))?.[0]?.card);
      persons.set(key, [...(persons.get(key) ?? []), { doctor, card }]);
    }
  }
  return [...persons]
    .map(([key, cards]) => foundPerson(key, cards, own))
    .sort((one, other) => one.label.localeCompare(other.label, language));
}

/** The name counts where a number may stand for several: one that a practice made up, or that a stranger holds. */
function personKey(doctor: DoctorCode, card: FoundCard, holder: FoundCard | undefined): string {
  const { id, matricule, no_matricule, surname, name } = card;
  if (isZeroMatricule(matricule)) return `__${doctor}_${id}`;
  const isAmbiguous = no_matricule || (holder && areStrangers(holder, card));
  return isAmbiguous ? `${matricule} ${foldName(`${surname} ${name}`)}` : String(matricule);
}

function foundPerson(key: string, cards: readonly Found[], own: DoctorCode | null): FoundPerson {
  const local = cards.find(({ doctor }) => doctor === own)?.card ?? null;
  // The doctor who asks comes first, so that his card wins where none is newer.
  const best = cards.reduce((newest, next) => (isNewer(next.card, newest.card) ? next : newest));
  const matricule = key.startsWith('__') ? null : String(best.card.matricule);
  return {
    key,
    label: best.card.value,
    matricule,
    bestRecord: best.card,
    bestDoctorCode: best.doctor,
    bestDoctorName: getDoctorName(best.doctor) ?? best.doctor,
    localPatientId: local?.id ?? null,
    needsSync: own !== null && matricule !== null && (!local || isNewer(best.card, local)),
    updatedAt: best.card.updatedAt,
  };
}

const isNewer = (one: FoundCard, other: FoundCard): boolean =>
  (one.updatedAt ?? '') > (other.updatedAt ?? '');
