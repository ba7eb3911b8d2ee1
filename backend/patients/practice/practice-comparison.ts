import { fullName } from '#shared/documents/people.ts';
import { groupBy } from '#shared/group-by.ts';
import { shownIdentity } from '#shared/patients/card.ts';
import { foldName, nameKeys, type PersonName } from '#shared/patients/names.ts';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import type { Database } from '../../core/database.ts';
import type { OfPractice } from '../../core/operation.ts';
import { countConsultations, countPrescriptions } from '../search/lists.ts';

/** One doctor's card of a person. */
interface Occurrence {
  doctorCode: DoctorCode;
  patientId: number;
  surname: string | null;
  fullName: string;
  /** The name as it is compared. */
  folded: string;
  /** Only of somebody who has a maiden name, and so may have a card under another one. */
  married: PersonName | null;
  /** Empty for a person without a national number. */
  matricule: string;
  birthDate: string | null;
  phone: string | null;
  prescriptionsCount: number;
  consultationsCount: number;
}

type Text = string | null;

interface Summary {
  cards: [
    id: number,
    surname: Text,
    maidenName: Text,
    name: Text,
    matricule: string,
    noMatricule: 1 | null,
    birthDate: Text,
    phone: Text,
  ][];
  prescriptions: [patientId: number, count: number][];
  consultations: [patientId: number, count: number][];
}

/** Serialises what a comparison needs of one doctor's cards. The main thread only passes the text on. */
export function summarizePatients(db: Database): string {
  const cards = db.value<string>`SELECT json_group_array(json_array(id,
      surname, maiden_name, name, CAST(matricule AS TEXT), no_matricule, birth_date, phone))
    FROM patients WHERE deleted_at IS NULL`;
  const [prescriptions, consultations] = [countPrescriptions(db), countConsultations(db)].map((counts) =>
    JSON.stringify([...counts]),
  );
  return `{"cards":${cards},"prescriptions":${prescriptions},"consultations":${consultations}}`;
}

export type Summaries = OfPractice<string>['answers'];

function occurrencesIn({ doctor: doctorCode, answer }: Summaries[0]): Occurrence[] {
  const summary = JSON.parse(answer) as Summary;
  const [prescriptions, consultations] = [new Map(summary.prescriptions), new Map(summary.consultations)];
  return summary.cards.map(
    ([patientId, surname, maidenName, name, matricule, no_matricule, birth_date, phone]) => {
      const nameInFull = fullName({ surname, maidenName, name });
      const shown = shownIdentity({ matricule, no_matricule, birth_date });
      return {
        doctorCode,
        patientId,
        surname: surname ?? null,
        fullName: nameInFull,
        folded: foldName(nameInFull),
        married: maidenName ? { surname, maidenName, name } : null,
        phone,
        matricule: shown.no_matricule ? '' : matricule,
        birthDate: shown.birth_date,
        prescriptionsCount: prescriptions.get(patientId) ?? 0,
        consultationsCount: consultations.get(patientId) ?? 0,
      };
    },
  );
}

/** A line of a comparison: a person, or several whose cards contradict each other. */
export interface ComparedPerson {
  fullNames: string[];
  /** The surname of each of `fullNames`. */
  surnames: (string | null)[];
  /** An empty one for cards without a national number. */
  matricules: string[];
  birthDate: string | null;
  phone: string | null;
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
}

/** Lays the cards of all doctors of a practice side by side. */
export function comparePatients(summaries: Summaries): Comparison {
  const cards = summaries.flatMap(occurrencesIn);
  return {
    // Cards of one name and one number are one person's; without a number, those of one birth date.
    all: inOrder([...groupBy(cards, ({ folded }) => folded)])
      .flatMap((group) => [
        ...groupBy(group, ({ matricule, birthDate }) => matricule || `${birthDate}`).values(),
      ])
      .map(personOf),
    conflicts: inOrder(
      [...groupBy(cards, ({ matricule }) => matricule)].filter(
        ([matricule, group]) => matricule && hasSeveral(group, 'folded'),
      ),
    ).map(personOf),
    duplicates: inOrder([...namesakesOf(cards)].filter(([name, group]) => name && group.length > 1))
      .flatMap(bornTogether)
      .filter((group) => hasSeveral(group, 'matricule') || !hasOneAtEach(group))
      .map(personOf),
  };
}

const inOrder = (groups: [key: string, Occurrence[]][]): Occurrence[][] =>
  groups.sort(([one], [other]) => (one < other ? -1 : 1)).map(([, group]) => group);

/** By name. A married woman's cards come together under either of her names, where the birth date is hers. */
function namesakesOf(cards: readonly Occurrence[]): Map<string, Occurrence[]> {
  const marriedNames = new Map<string, string>();
  for (const { married, birthDate } of cards) {
    const names = married ? nameKeys(married) : [];
    for (const name of names) marriedNames.set(`${name} ${birthDate}`, names[0]!);
  }
  return groupBy(cards, ({ folded, birthDate }) => marriedNames.get(`${folded} ${birthDate}`) ?? folded);
}

/** Namesakes by their birth dates, where these tell them apart. */
function bornTogether(namesakes: Occurrence[]): Occurrence[][] {
  const byBirthDate = groupBy(namesakes, ({ birthDate }) => birthDate ?? '');
  byBirthDate.delete('');
  return byBirthDate.size > 1 ? [...byBirthDate.values()] : [namesakes];
}

const hasSeveral = (cards: readonly Occurrence[], key: 'folded' | 'matricule'): boolean =>
  cards.some((card) => card[key] !== cards[0]![key]);

const hasOneAtEach = (cards: readonly Occurrence[]): boolean =>
  new Set(cards.map(({ doctorCode }) => doctorCode)).size === cards.length;

function personOf(cards: readonly Occurrence[]): ComparedPerson {
  const spellings = [...groupBy(cards, ({ folded }) => folded).values()].map(([first]) => first!);
  return {
    fullNames: spellings.map(({ fullName }) => fullName),
    surnames: spellings.map(({ surname }) => surname),
    matricules: [...new Set(cards.map(({ matricule }) => matricule))],
    birthDate: cards.find(({ birthDate }) => birthDate)?.birthDate ?? null,
    phone: cards.find(({ phone }) => phone)?.phone ?? null,
    prescriptionsCount: cards.reduce((sum, card) => sum + card.prescriptionsCount, 0),
    consultationsCount: cards.reduce((sum, card) => sum + card.consultationsCount, 0),
    cards: cards.map(({ doctorCode, patientId }) => ({ doctorCode, patientId })),
  };
}
