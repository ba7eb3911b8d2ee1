import { trustOfNumber } from '#shared/patients/card.ts';
import { isZeroMatricule } from '#shared/patients/matricule.ts';
import { areOnePerson } from '#shared/patients/same-person.ts';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import { getDoctorName } from '../../core/data/installation.ts';
import { cardOf, columnsOf, type PatientCard, type PatientRow } from '../cards/card.ts';
import { trustOf, whatToTake } from '../cards/imports.ts';
import { searchRow } from './search.ts';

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
  /** The card as it will open. */
  shown: FoundCard;
  /** The card to copy with `needsSync`, else the one that is shown. */
  bestRecord: FoundCard;
  bestDoctorCode: DoctorCode;
  bestDoctorName: string;
  localPatientId: number | null;
  /** The doctor who asks has no card of the person, or a colleague's would change it: `bring-patient` settles that. */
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
  const local = cards.find(({ doctor }) => doctor === own);
  const surestFirst = cards.toSorted(bySurety);
  const update = local && surestFirst.find(({ card }) => Object.keys(changesBy(card, local.card)).length);
  const best = update ?? local ?? surestFirst[0]!;
  const shown =
    local && update
      ? searchRow({ ...rowOf(local.card), ...columnsOf(changesBy(update.card, local.card)) })
      : best.card;
  const [first] = cards as [Found];
  return {
    key: `${first.doctor} ${first.card.id}`,
    label: shown.value,
    matricule: isZeroMatricule(shown.matricule) ? null : String(shown.matricule),
    shown,
    bestRecord: best.card,
    bestDoctorCode: best.doctor,
    bestDoctorName: getDoctorName(best.doctor) ?? best.doctor,
    localPatientId: local?.card.id ?? null,
    needsSync: own !== null && best !== local,
    updatedAt: shown.updatedAt,
  };
}

/** A valid national number first, then what was typed last. */
const bySurety = ({ card: one }: Found, { card: other }: Found): number =>
  trustOfNumber(other) - trustOfNumber(one) || (other.editedAt ?? '').localeCompare(one.editedAt ?? '');

/** What `bring-patient` would change in the card of the doctor who asks. */
function changesBy(card: FoundCard, own: FoundCard): PatientCard {
  if (card === own) return {};
  const stored = rowOf(own);
  const offered = { ...cardOf(rowOf(card)), matricule: String(card.matricule), editedAt: card.editedAt };
  const { taken } = whatToTake(stored, offered, own.answers?.[card.uuid ?? '']);
  return trustOf(offered) > trustOfNumber(stored) ? { ...taken, matricule: offered.matricule } : taken;
}

/** Older servers don't tell when a card was edited. */
const rowOf = ({ postalCode, updatedAt, editedAt = null, ...card }: FoundCard) =>
  ({ ...card, postal_code: postalCode, updated_at: updatedAt, edited_at: editedAt }) as unknown as PatientRow;
