import { localDay } from '#shared/dates.ts';
import { demoAccess } from '#shared/demo-access.ts';
import { fullName } from '#shared/documents/people.ts';
import { type DemoPractice, Dice } from '../../core/data/demo-practice.ts';
import type { DoctorData } from '../../core/database.ts';
import { setPatientBackendId } from '../cards/app-account.ts';
import { cardOf, type PatientCard, type PatientRow, readCard } from '../cards/card.ts';
import { syncPatientCard } from '../cards/imports.ts';
import { addPatient } from '../cards/registration.ts';
import { addPatientRelation } from '../family/relations.ts';
import { addRecentPatient, pinPatient } from '../search/recent-patients.ts';
import { demoHouseholds, type Household } from './people.ts';

/** The patients of the demo practice. Some households go to both doctors. */
export function* seedDemo({ doctors: [first, second], dietitian }: DemoPractice): Iterable<number> {
  const household = demoHouseholds(new Dice(14), Number(localDay().slice(0, 4)));
  const households = (count: number) => Array.from({ length: count }, household);

  const shared = households(40);
  const cards = settle(first, shared, (card) => addPatient(first, card));
  yield 0.2;
  const own = settle(first, households(150), (card) => addPatient(first, card));
  yield 0.6;
  const copies = cards.values();
  settle(second, shared, () => {
    const card = readCard(first.db, copies.next().value!)!;
    return sendOn(second, card, misheard(cardOf(card)));
  });
  settle(second, households(70), (card) => addPatient(second, card));
  for (const turn of [20, 61, 97]) addPatient(second, asToldByPhone(readCard(first.db, own[turn]!)!));
  dietitian.db.transaction(() => {
    for (const id of own.slice(0, 120)) sendOn(dietitian, readCard(first.db, id)!);
  });
  yield 0.9;
  for (const here of [first, second, dietitian]) seedPinnedAndRecent(here);
  seedAppPatient(first);
  yield 1;
}

/** The patient goes to this doctor too. */
function sendOn(to: DoctorData, card: PatientRow, asHeard?: PatientCard): number | undefined {
  const { updated_at: updatedAt, edited_at: editedAt } = card;
  const copy = { ...cardOf(card), matricule: String(card.matricule), updatedAt, editedAt };
  return syncPatientCard(to, { ...copy, ...asHeard })?.id;
}

/** Creates a card for each person, and relates the cards of a household. Returns the cards' ids. */
function settle(
  here: DoctorData,
  households: readonly Household[],
  add: (card: PatientCard) => unknown,
): number[] {
  return here.db.transaction(() =>
    households.flatMap(({ people, ties }) => {
      const ids = people.map((card) => {
        const id = add(card);
        if (typeof id !== 'number') throw new Error(`the demo has ${fullName(card)} twice`);
        return id;
      });
      for (const [person, relative, type] of ties)
        addPatientRelation(here, ids[person]!, ids[relative]!, type);
      return ids;
    }),
  );
}

const otherSpellings: Record<string, string> = {
  Hoffmann: 'Hofmann',
  Kayser: 'Kaiser',
  Kieffer: 'Kiefer',
  Schmit: 'Schmitt',
  Thill: 'Till',
  Weis: 'Weiss',
  Wolff: 'Wolf',
};

/** The colleague's secretary misspelled some names, so that the demo has cards to reconcile. */
function misheard({ surname, maidenName }: PatientCard): PatientCard {
  const spelling = maidenName ? undefined : otherSpellings[surname ?? ''];
  return spelling ? { surname: spelling } : {};
}

/** A card entered by phone, without the national number, so that the demo has duplicates. */
function asToldByPhone(row: PatientRow): PatientCard {
  const { title, surname, name, maidenName, birthDate, phone } = cardOf(row);
  return { title, surname, name, maidenName, birthDate, phone };
}

/** Once the doctor's agenda is online, this patient gets her documents in the patient app. */
function seedAppPatient(here: DoctorData): void {
  const { account, ...person } = demoAccess.appPatient;
  const home = { address: 'rue de la Démonstration', houseNumber: '8', postalCode: '4000' };
  const card = {
    ...person,
    ...home,
    title: 'Madame',
    city: 'Esch-sur-Alzette',
    country: 'LU',
    insurance: 'CNS',
  };
  const id = addPatient(here, card);
  if (typeof id !== 'number') throw new Error(`the demo has ${fullName(card)} twice`);
  setPatientBackendId(here, id, account);
  pinPatient(here, id);
}

/** Seeds the pinned and recent patients, which the search shows before anything is typed. */
function seedPinnedAndRecent(here: DoctorData): void {
  const ids = here.db.all<{ id: number }>`SELECT id FROM patients ORDER BY id LIMIT 31`.map(({ id }) => id);
  for (const index of [0, 8, 30]) pinPatient(here, ids[index]!);
  for (const index of [24, 13, 28, 5, 2])
    addRecentPatient(here.doctor, ids[index]!, fullName(readCard(here.db, ids[index]!)!));
}
