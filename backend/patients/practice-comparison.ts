import { foldName } from '#shared/patients/names.ts';
import type { DoctorCode } from '../core/doctor-code.ts';
import type { Database } from '../db/database.ts';
import { listPatientsWithCounts } from './lists.ts';

/** One doctor's card of a person. */
export interface Occurrence {
  doctorCode: DoctorCode;
  patientId: number;
  fullName: string;
  /** Empty for a person without a national number. */
  matricule: string;
  birthDate: string | null;
  phone: string | null;
  updatedAt: string | null;
  prescriptionsCount: number;
  consultationsCount: number;
}

/** What a comparison needs of one doctor's cards, as a text: it only passes through the back end. */
export function summarizePatients(db: Database, doctorCode: DoctorCode): string {
  const cards = listPatientsWithCounts(db).map(
    (card): Occurrence => ({
      doctorCode,
      patientId: card.id,
      fullName: card.fullName.replace(/\s+/g, ' ').trim(),
      matricule: card.no_matricule ? '' : String(card.matricule),
      birthDate: card.birth_date,
      phone: card.phone,
      updatedAt: card.updated_at,
      prescriptionsCount: card.prescriptionsCount,
      consultationsCount: card.consultationsCount,
    }),
  );
  return JSON.stringify(cards);
}

/** Lays the cards of all doctors of a practice side by side. */
export function comparePatients(summaries: readonly string[]) {
  const cards = summaries.flatMap((summary) => JSON.parse(summary) as Occurrence[]);
  const byName = grouped(cards, ({ fullName }) => foldName(fullName));
  return { persons: personsOf(byName), conflicts: conflictsOf(cards), duplicates: duplicatesOf(byName) };
}

/** Everybody once: cards of one name and one number are one person's; without a number, of one birth date. */
function personsOf(byName: Map<string, Occurrence[]>) {
  return [...byName.values()]
    .flatMap((namesakes) => [
      ...grouped(namesakes, ({ matricule, birthDate }) => matricule || `${birthDate}`).values(),
    ])
    .map((occurrences) => ({
      fullName: occurrences[0]!.fullName,
      matricule: occurrences[0]!.matricule,
      birthDate: occurrences.find(({ birthDate }) => birthDate)?.birthDate ?? null,
      phone: occurrences.find(({ phone }) => phone)?.phone ?? null,
      prescriptionsCount: occurrences.reduce((sum, card) => sum + card.prescriptionsCount, 0),
      consultationsCount: occurrences.reduce((sum, card) => sum + card.consultationsCount, 0),
      occurrences: occurrences.map(({ doctorCode, patientId }) => ({ doctorCode, patientId })),
    }))
    .sort((one, other) => inOrder.compare(one.fullName, other.fullName));
}

/** One number under several names. The card that was changed last is likely to be right. */
function conflictsOf(cards: readonly Occurrence[]) {
  const numbered = cards.filter(({ matricule }) => matricule);
  return [...grouped(numbered, ({ matricule }) => matricule)]
    .map(([matricule, occurrences]) => ({
      matricule,
      newest: occurrences.reduce((newest, next) =>
        (next.updatedAt ?? '') > (newest.updatedAt ?? '') ? next : newest,
      ),
      variants: variantsOf(occurrences, ({ fullName }) => foldName(fullName)),
    }))
    .filter(({ variants }) => variants.length > 1)
    .sort((one, other) => (one.matricule < other.matricule ? -1 : 1));
}

/** One name under several numbers or twice at one doctor, unless the birth dates tell the persons apart. */
function duplicatesOf(byName: Map<string, Occurrence[]>) {
  return [...byName]
    .filter(([name]) => name)
    .flatMap(([, namesakes]) => {
      const byBirthDate = grouped(namesakes, ({ birthDate }) => birthDate ?? '');
      byBirthDate.delete('');
      return byBirthDate.size > 1 ? [...byBirthDate.values()] : [namesakes];
    })
    .map((occurrences) => ({
      fullName: occurrences[0]!.fullName,
      isTwice: grouped(occurrences, ({ doctorCode }) => doctorCode).size < occurrences.length,
      variants: variantsOf(occurrences, ({ matricule }) => matricule),
    }))
    .filter(({ variants, isTwice }) => variants.length > 1 || isTwice)
    .sort((one, other) => inOrder.compare(one.fullName, other.fullName));
}

function variantsOf(occurrences: readonly Occurrence[], keyOf: (card: Occurrence) => string) {
  return [...grouped(occurrences, keyOf)]
    .sort(([one], [other]) => (one < other ? -1 : 1))
    .map(([, cards]) => ({
      fullName: cards[0]!.fullName,
      matricule: cards[0]!.matricule,
      occurrences: cards,
    }));
}

const inOrder = new Intl.Collator('fr');

function grouped<Item>(items: readonly Item[], keyOf: (item: Item) => string): Map<string, Item[]> {
  const groups = new Map<string, Item[]>();
  for (const item of items) {
    const group = groups.get(keyOf(item));
    if (group) group.push(item);
    else groups.set(keyOf(item), [item]);
  }
  return groups;
}
