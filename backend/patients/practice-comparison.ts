import { shownIdentity } from '#shared/patients/card.ts';
import { foldName } from '#shared/patients/names.ts';
import type { DoctorCode } from '../core/doctor-code.ts';
import type { OfPractice } from '../core/operation.ts';
import type { Database } from '../db/database.ts';
import { countConsultations, countPrescriptions } from './lists.ts';

/** One doctor's card of a person. */
interface Occurrence {
  doctorCode: DoctorCode;
  patientId: number;
  fullName: string;
  /** The name as it is compared. */
  folded: string;
  /** Empty for a person without a national number. */
  matricule: string;
  birthDate: string | null;
  prescriptionsCount: number;
  consultationsCount: number;
}

interface Summary {
  cards: [id: number, fullName: string, matricule: string, noMatricule: 1 | null, birthDate: string | null][];
  prescriptions: [patientId: number, count: number][];
  consultations: [patientId: number, count: number][];
}

/** What a comparison needs of one doctor's cards, as a text: it only passes through the back end. */
export function summarizePatients(db: Database): string {
  const cards = db.value<string>`SELECT json_group_array(json_array(id,
      concat_ws(' ', surname, nullif(maiden_name, ''), name), CAST(matricule AS TEXT), no_matricule, birth_date))
    FROM patients WHERE deleted_at IS NULL`;
  const [prescriptions, consultations] = [countPrescriptions(db), countConsultations(db)].map((counts) =>
    JSON.stringify([...counts]),
  );
  return `{"cards":${cards},"prescriptions":${prescriptions},"consultations":${consultations}}`;
}

function occurrencesIn({ doctor: doctorCode, answer }: OfPractice<string>['answers'][0]): Occurrence[] {
  const summary = JSON.parse(answer) as Summary;
  const [prescriptions, consultations] = [new Map(summary.prescriptions), new Map(summary.consultations)];
  return summary.cards.map(([patientId, name, matricule, no_matricule, birth_date]) => {
    const shown = shownIdentity({ matricule, no_matricule, birth_date });
    return {
      doctorCode,
      patientId,
      fullName: name.replace(/\s+/g, ' ').trim(),
      folded: foldName(name),
      matricule: shown.no_matricule ? '' : matricule,
      birthDate: shown.birth_date,
      prescriptionsCount: prescriptions.get(patientId) ?? 0,
      consultationsCount: consultations.get(patientId) ?? 0,
    };
  });
}

/** A line of a comparison: a person, or several whose cards contradict each other. */
interface ComparedPerson {
  fullNames: string[];
  /** An empty one for cards without a national number. */
  matricules: string[];
  birthDate: string | null;
  prescriptionsCount: number;
  consultationsCount: number;
  cards: { doctorCode: DoctorCode; patientId: number }[];
}

export interface Comparison {
  /** Everybody once. */
  all: ComparedPerson[];
  /** One number under several names. */
  conflicts: ComparedPerson[];
  /** One name under several numbers, or twice at one doctor, unless the birth dates tell the persons apart. */
  duplicates: ComparedPerson[];
  failed: OfPractice<string>['failed'];
}

/** Lays the cards of all doctors of a practice side by side. */
export function comparePatients({ answers, failed }: OfPractice<string>): Comparison {
  const cards = answers.flatMap(occurrencesIn);
  const namesakes = [...grouped(cards, ({ folded }) => folded)]
    .sort(([one], [other]) => (one < other ? -1 : 1))
    .map(([, group]) => group);
  return {
    // Cards of one name and one number are one person's; without a number, those of one birth date.
    all: namesakes
      .flatMap((group) => [
        ...grouped(group, ({ matricule, birthDate }) => matricule || `${birthDate}`).values(),
      ])
      .map(personOf),
    conflicts: [...grouped(cards, ({ matricule }) => matricule)]
      .filter(([matricule, group]) => matricule && hasSeveral(group, 'folded'))
      .sort(([one], [other]) => (one < other ? -1 : 1))
      .map(([, group]) => personOf(group)),
    duplicates: namesakes
      .filter((group) => group.length > 1 && group[0]!.folded)
      .flatMap(bornTogether)
      .filter((group) => hasSeveral(group, 'matricule') || !hasOneAtEach(group))
      .map(personOf),
    failed,
  };
}

/** Namesakes by their birth dates, where these tell them apart. */
function bornTogether(namesakes: Occurrence[]): Occurrence[][] {
  const byBirthDate = grouped(namesakes, ({ birthDate }) => birthDate ?? '');
  byBirthDate.delete('');
  return byBirthDate.size > 1 ? [...byBirthDate.values()] : [namesakes];
}

const hasSeveral = (cards: readonly Occurrence[], key: 'folded' | 'matricule'): boolean =>
  cards.some((card) => card[key] !== cards[0]![key]);

const hasOneAtEach = (cards: readonly Occurrence[]): boolean =>
  new Set(cards.map(({ doctorCode }) => doctorCode)).size === cards.length;

function personOf(cards: readonly Occurrence[]): ComparedPerson {
  return {
    fullNames: [...grouped(cards, ({ folded }) => folded).values()].map(([first]) => first!.fullName),
    matricules: [...new Set(cards.map(({ matricule }) => matricule))],
    birthDate: cards.find(({ birthDate }) => birthDate)?.birthDate ?? null,
    prescriptionsCount: cards.reduce((sum, card) => sum + card.prescriptionsCount, 0),
    consultationsCount: cards.reduce((sum, card) => sum + card.consultationsCount, 0),
    cards: cards.map(({ doctorCode, patientId }) => ({ doctorCode, patientId })),
  };
}

function grouped<Item>(items: readonly Item[], keyOf: (item: Item) => string): Map<string, Item[]> {
  const groups = new Map<string, Item[]>();
  for (const item of items) {
    const group = groups.get(keyOf(item));
    if (group) group.push(item);
    else groups.set(keyOf(item), [item]);
  }
  return groups;
}
