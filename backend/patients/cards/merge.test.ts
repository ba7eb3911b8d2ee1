/*
 * Merges pairs of cards, passing the one that goes first and the one that stays second, and reads
 * the remaining card back. The pairs are variants of one fixture whose number, birth date or name
 * decides whether the merge goes through or throws. After a merge, the tests look at the card's
 * content, its relations, its linked account and a colleague's copy.
 */
import { expect, test } from 'vitest';
import { addDoctor, testPractice } from '../../app/testing.ts';
import { addPatientRelation, getPatientRelations } from '../family/relations.ts';
import { jean } from '../testing.ts';
import { setPatientBackendId } from './app-account.ts';
import { readCard, writeCard } from './card.ts';
import { mergePatients } from './merge.ts';
import { listDeletedPatients } from './removal.ts';

/**
 * Both numbers begin with the same birth date, 18931201, and differ in the last five digits;
 * `noMatricule` marks the second as not being a national number.
 */
const numbered = { ...jean, matricule: '1893120105732' };
const unnumbered = { ...jean, matricule: '1893120100000', noMatricule: true, email: 'jean@beispiel.lu' };

test('two cards of one person become one, with all that either held', () => {
  const here = testPractice();
  const { db } = here;
  const [twice, id, child, wife] = [
    { ...unnumbered, additionalInsurance: 'DKV' },
    numbered,
    { ...jean, name: 'Luc', matricule: '1' },
    { ...jean, name: 'Anna', matricule: '2' },
  ].map((card) => writeCard(db, null, card)) as [number, number, number, number];
  // Anna ends up related to both cards, as 'other' to one and as spouse to the other, and the two
  // cards are related to each other.
  for (const relative of [child, wife]) addPatientRelation(here, twice, relative, 'other');
  addPatientRelation(here, wife, id, 'spouse');
  addPatientRelation(here, id, twice, 'sibling');
  db.run`INSERT INTO texts (patient_id, text, created_at) VALUES (${twice}, 'Dafalgan', '2026-01-05 09:00:00')`;
  db.run`INSERT INTO fixed_data (patient_id, fixed_data_type_id, text)
    VALUES (${id}, 1, 'Asthme'), (${twice}, 1, 'Allergie'), (${twice}, 2, 'Père diabétique')`;

  expect(mergePatients(here, twice, id)).toEqual({ patientId: id });
  expect(readCard(db, id)).toMatchObject({
    matricule: 1893120105732,
    email: 'jean@beispiel.lu',
    additional_insurance: 'DKV',
  });
  expect(listDeletedPatients(db)).toMatchObject([{ id: twice }]);
  expect(db.all`SELECT text FROM texts WHERE patient_id = ${id}`).toEqual([{ text: 'Dafalgan' }]);
  // Texts of the same type are joined by a line break, the remaining card's first; a type that
  // only the other card has moves over as it is.
  expect(db.all`SELECT text FROM fixed_data WHERE patient_id = ${id}`).toEqual([
    { text: 'Asthme\nAllergie' },
    { text: 'Père diabétique' },
  ]);
  expect(getPatientRelations(db, id).map(({ name, relationType }) => [name, relationType])).toEqual(
    expect.arrayContaining([
      ['Luc', 'other'],
      ['Anna', 'spouse'],
    ]),
  );
  // Two are left of four: Anna's 'other' gives way to 'spouse', and the sibling relation would tie
  // the card to itself.
  expect(getPatientRelations(db, id)).toHaveLength(2);
});

test('the account in the patient app that was linked last stays', () => {
  const here = testPractice();
  // The first time belongs to the card that stays, with account 501, the second to the one that
  // goes, with 502.
  const merged = (times: (string | null)[]) => {
    const [id, twice] = [numbered, unnumbered].map((card, at) => {
      const made = writeCard(here.db, null, card);
      setPatientBackendId(here, made, 501 + at);
      // Linking has just stamped the present moment on the card, so the time under test must be
      // written afterwards.
      here.db.run`UPDATE patients SET backend_patient_id_changed_at = ${times[at]} WHERE id = ${made}`;
      return made;
    }) as [number, number];
    mergePatients(here, twice, id);
    const account = readCard(here.db, id)?.backend_patient_id;
    here.db.run`DELETE FROM patients`;
    return account;
  };
  expect(merged(['2025-03-01 10:00:00', '2026-03-01 10:00:00'])).toBe(502);
  expect(merged(['2026-03-01 10:00:00', '2025-03-01 10:00:00'])).toBe(501);
  // A known time wins over none; without any, as in the next line, the remaining card keeps its
  // own account.
  expect(merged([null, '2025-03-01 10:00:00'])).toBe(502);
  expect(merged([null, null])).toBe(501);
});

test('a colleague who knows the person by the number that is gone gets the one that stays', () => {
  const [here, colleague] = [testPractice(), addDoctor()];
  const [twice, id] = [unnumbered, numbered].map((card) => writeCard(here.db, null, card)) as [
    number,
    number,
  ];
  // The colleague's database holds its own card under the number that disappears here, and the
  // merge must reach that one too.
  const theirs = writeCard(colleague.db, null, unnumbered);
  mergePatients(here, twice, id);
  expect(readCard(colleague.db, theirs)?.matricule).toBe(1893120105732);
});

// Each row differs from the numbered card in one way that rules out a single person; in the
// second, 1923-12-01 stands against the 1893-12-01 that the number tells.
test.each([
  ['two valid national numbers', { ...jean, matricule: '1985071412341' }],
  ['two birth dates', { ...unnumbered, birthDate: '1923-12-01' }],
  ['another name', { ...unnumbered, name: 'Paul' }],
])('%s mean two persons', (_, other) => {
  const here = testPractice();
  const [one, two] = [numbered, other].map((card) => writeCard(here.db, null, card)) as [number, number];
  expect(() => mergePatients(here, one, two)).toThrow('patients_differ');
  expect(readCard(here.db, two)).toBeDefined();
});
