/*
 * Checks the patient list against a practice database that holds only the cards a test writes,
 * each a variation of `jean`. What hangs on a card is inserted by plain SQL, and the first test
 * then compares the counts of the list with those of the usage functions. The second test runs the
 * word search and the sorting through one small helper. Ids grow in the order of writing, and the
 * expected orders rest on that.
 */
import { expect, test } from 'vitest';
import { testPractice } from '../../app/testing.ts';
import { writeCard } from '../cards/card.ts';
import { usageCategories } from '../cards/patient-tables.ts';
import { getPatientUsage, getPatientUsageDetails } from '../cards/usage.ts';
import { jean } from '../testing.ts';
import { findListedPatients, listPatientsWithCounts, type PatientOrder } from './lists.ts';

test('what hangs on a card is counted, and told in words', () => {
  const here = testPractice();
  const id = writeCard(here.db, null, jean);
  writeCard(here.db, null, { ...jean, matricule: '1990010112345' });
  // One text and one certificate are removed, one consultation isn't JSON, and the treatment lines
  // and payers are inserted against their `position`. So the orders expected below can't come from
  // the order of insertion.
  here.db.script(`
    INSERT INTO texts (patient_id, text, created_at, deleted_at) VALUES
      (${id}, 'Paracétamol', '2026-01-02 10:00:00', NULL), (${id}, 'old', '2026-01-03 10:00:00', '2026-01-04');
    INSERT INTO consultation_data (patient_id, data, created_at) VALUES
      (${id}, '{"1": "Toux", "2": " ", "999": "Repos"}', '2026-02-01 10:00:00'), (${id}, 'damaged', '2025-01-01');
    INSERT INTO fixed_data (patient_id, fixed_data_type_id, text) VALUES (${id}, 3, 'Pénicilline');
    INSERT INTO medications_extra_registry (id, name) VALUES (1, 'Bisoprolol 5 mg');
    INSERT INTO medications (id, extra_id) VALUES (1, 1);
    INSERT INTO medication_instructions_text (id, instructions) VALUES (1, '1 le matin');
    INSERT INTO medication_instructions (id, medication_id, instruction_text_id) VALUES (1, 1, 1);
    INSERT INTO chronic_treatment_lists (id, patient_id, name) VALUES (1, ${id}, 'Coeur');
    INSERT INTO chronic_treatment_lines (list_id, position, medication_instruction_id, text)
      VALUES (1, 2, NULL, 'Marcher'), (1, 1, 1, NULL);
    INSERT INTO certificates_armee (patient_id, deleted_at) VALUES (${id}, NULL), (${id}, '2026-01-01');
    INSERT INTO payer_organizations (id, name) VALUES (1, 'Caritas'), (2, 'ASTI');
    INSERT INTO patient_payer_organizations (patient_id, organization_id, position) VALUES (${id}, 1, 1), (${id}, 2, 0);
  `);

  const rows = listPatientsWithCounts(here.db);
  expect(rows).toHaveLength(2);
  // The newest card comes first, so the one with the rows above is second. It has 2 prescriptions
  // here because the list counts removed texts too; the usage below counts 1.
  expect(rows[1]).toMatchObject({
    id,
    value: `Müller Jean (1985071412345) ${jean.phone}`,
    birth_date: '1985-07-14',
    sex: 'male',
    no_matricule: 0,
    prescriptionsCount: 2,
    consultationsCount: 2,
    payerOrganizations: 'ASTI, Caritas',
  });
  expect(getPatientUsage(here, id)).toEqual({
    invoices: 0,
    invoicesLastAt: null,
    invoiceIds: [],
    openAmount: 0,
    prescriptions: 1,
    prescriptionsLastAt: '2026-01-02 10:00:00',
    consultations: 2,
    consultationsLastAt: '2026-02-01 10:00:00',
    files: 0,
    filesLastAt: null,
    fixedData: 1,
    fixedDataSeenBy: [],
    fixedDataKeepers: [],
    chronicTreatmentLists: 1,
    autoSavings: 0,
    documents: 1,
    memos: 0,
    other: 0,
  });
  const type = here.db.value<string>`SELECT name FROM consultation_data_types WHERE id = 1`;
  // Takes the first detail of each category, in the order of `usageCategories`: undefined where
  // there is none, null where an entry has no text. Of the consultation, the blank field 2 is left
  // out and 999 appears under its bare number.
  const told = usageCategories.map((category) => getPatientUsageDetails(here.db, id, category)[0]?.text);
  expect(told).toEqual([
    undefined,
    'Paracétamol',
    `${type}:\nToux\n\n999:\nRepos`,
    undefined,
    'Pénicilline',
    undefined,
    'Bisoprolol 5 mg 1 le matin\nMarcher',
    null,
    undefined,
    undefined,
  ]);
});

test('a long list is narrowed by any word of its rows, and what has no value comes last', () => {
  const here = testPractice();
  const write = (card: object) => writeCard(here.db, null, { ...jean, ...card });
  const [ana, luc, eva] = [
    write({ name: 'Ana', matricule: '1990010112345', phone: '' }),
    write({ name: 'Luc', surname: 'Özil', city: 'Esch-sur-Alzette', phone: '691 1' }),
    write({
      name: 'Éva',
      surname: 'adam',
      matricule: '1985071400000',
      noMatricule: true,
      birthDate: '1985-07-14',
    }),
  ];
  const find = (q: string, order: PatientOrder = 'newest', descending = true) =>
    findListedPatients(here.db, { q, order, descending });
  expect(find('')).toEqual([eva, luc, ana]);
  expect(find('ozil ESCH-SUR')).toEqual([luc]);
  // Luc keeps the birth date of `jean`, the same day, so the date alone would find both cards.
  expect(find('14/07/1985 eva')).toEqual([eva]);
  expect(find('muller luxembourg')).toEqual([ana]);
  // Sorted by folded names: unfolded, the small "adam" would come behind "Müller".
  expect(find('', 'name', false)).toEqual([eva, ana, luc]);
  // Ana's empty phone is sorted as NULL and stays last in both directions; the other two change
  // places.
  expect(find('', 'phone', false)).toEqual([eva, luc, ana]);
  expect(find('', 'phone')).toEqual([luc, eva, ana]);
});
