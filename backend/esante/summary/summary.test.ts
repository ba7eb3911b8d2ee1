/*
 * Tests a patient's summary from saving to print, mostly through the operations that the
 * application itself calls. The cases cover the printed PDF, saves from several windows that
 * started from the same state, the merge of two cards, and the match between form fields and
 * places on the template. Each case with stored data opens its own practice, whose first patient
 * is expected to get id 1. The print test runs pdftotext and Java as outside programs, so both
 * must be installed.
 */
import { spawnSync } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { summarySections } from '#shared/esante/summary/fields.ts';
import { summaryValues } from '#shared/esante/summary/values.ts';
import { testPractice } from '../../app/testing.ts';
import { writeCard } from '../../patients/cards/card.ts';
import { mergePatients } from '../../patients/cards/merge.ts';
import { readTemplate } from './template.ts';

/**
 * The jar names that make up the validator's class path; they are looked up in /usr/share/java.
 */
const libraries = [
  ...['preflight', 'pdfbox2', 'fontbox2', 'xmpbox', 'commons-logging'],
  ...['javax.activation', 'jaxb-api'],
];

test('a summary prints any name and every allergy, as PDF/A-1b', async () => {
  const { ask, db, folder } = testPractice();
  db.run`UPDATE doctors SET name = 'Anna', surname = 'Weber', health_id = '9900000001'`;
  // No birth date is given: the 08/03/1961 expected in print has to come from the first eight
  // digits of the matricule.
  await ask('create-patient', {
    surname: 'Žučić',
    name: 'Mara',
    title: 'Madame',
    matricule: '1961030896098',
  });
  // The form has three numbered allergies, so Iode and Nickel go to the extra lines behind it.
  const data = {
    allergy1Agent: 'Pénicilline',
    allergy2Agent: 'Latex',
    allergy3Agent: 'Arachide',
    allergiesExtra: [{ agent: 'Iode', symptoms: 'Œdème' }, { agent: 'Nickel' }],
    flu_status: '99',
  };
  await ask('save-adult-patient-summary', { patientId: 1, data });
  const { pdf } = await ask('prepare-adult-patient-summary', { patientId: 1 });
  const file = join(folder, 'summary.pdf');
  writeFileSync(file, Buffer.from(pdf, 'base64'));
  const { stdout: text } = spawnSync('pdftotext', ['-layout', file, '-'], { encoding: 'utf8' });
  // The letter č is outside the WinAnsi encoding of the standard PDF fonts, so the name comes out
  // only with an embedded font. Agent and symptoms of an extra allergy are joined by a dot.
  for (const word of ['Žučić', '08/03/1961', 'Pénicilline', 'Latex', 'Arachide', 'Iode · Œdème', 'Nickel'])
    expect(text).toContain(word);
  const path = libraries.map((library) => `/usr/share/java/${library}.jar`).join(':');
  const check = spawnSync('java', ['-cp', path, 'org.apache.pdfbox.preflight.Validator_A1b', file], {
    encoding: 'utf8',
  });
  expect(check.stdout + check.stderr).toContain('is a valid PDF/A-1b file');
});

test('two windows fill in one summary, and neither loses what the other has saved', async () => {
  const { ask } = testPractice();
  await ask('create-patient', { surname: 'Weber', name: 'Jos', birthDate: '1961-03-08' });
  // The base holds what the window showed before its user typed, which lets the save tell the
  // user's changes from values that were merely old.
  const save = (data: Record<string, unknown>, start: object) =>
    ask('save-adult-patient-summary', { patientId: 1, data, base: { data: start } });
  const blank = { establishmentDate: null, allergy1Agent: null };
  await save({ establishmentDate: '2026-12-27T10:00', allergy1Agent: 'Latex', allergiesExtra: [] }, blank);
  // This window also started from an empty date, but 10:00 is stored by now. The save is accepted,
  // and the earlier date stays.
  await save({ establishmentDate: '2026-12-27T10:01' }, blank);
  await save(
    { allergy1Agent: 'Iode', allergiesExtra: [{ agent: 'Nickel' }] },
    { allergy1Agent: 'Latex', allergiesExtra: [] },
  );
  // The base doesn't know of Nickel yet. Pollen counts as an addition to the list, not as its new
  // content, so both remain.
  await save(
    { flu_status: '99', allergiesExtra: [{ agent: 'Pollen' }] },
    { flu_status: null, allergiesExtra: [] },
  );
  // Here both windows changed the same field: this one still believes in Latex while Iode is
  // stored, so the save is refused and Iode stays.
  await expect(save({ allergy1Agent: '' }, { allergy1Agent: 'Latex' })).rejects.toThrow('changed_meanwhile');
  expect(await ask('get-adult-patient-summary', { patientId: 1 })).toEqual({
    establishmentDate: '2026-12-27T10:00',
    allergy1Agent: 'Iode',
    allergiesExtra: [{ agent: 'Nickel' }, { agent: 'Pollen' }],
    flu_status: '99',
  });
});

test('two people who each add an allergy to one summary find both, with their own symptoms', async () => {
  const { ask } = testPractice();
  await ask('create-patient', { surname: 'Weber', name: 'Jos', birthDate: '1961-03-08' });
  const add = (data: Record<string, string>) => {
    // Every field sent is declared empty at the start, as in a window opened before anybody had
    // saved.
    const start = Object.fromEntries(Object.keys(data).map((name) => [name, null]));
    return ask('save-adult-patient-summary', { patientId: 1, data, base: { data: start } });
  };
  await add({ allergy1Agent: 'Pénicilline', allergy1Symptoms: 'Choc anaphylactique' });
  // Slot 1 is taken by Pénicilline, so Latex and Iode must move to slots 2 and 3, and Urticaire
  // must move along with Iode.
  const further = { allergy1Agent: 'Latex', allergy2Agent: 'Iode', allergy2Symptoms: 'Urticaire' };
  await add(further);
  // The answer was lost.
  await add(further);
  // The repeated save adds nothing. Latex has empty symptoms, so it hasn't picked up those of the
  // allergy that held its slot before.
  expect(await ask('get-adult-patient-summary', { patientId: 1 })).toEqual({
    ...{ allergy1Agent: 'Pénicilline', allergy1Symptoms: 'Choc anaphylactique' },
    ...{ allergy2Type: '', allergy2Agent: 'Latex', allergy2Symptoms: '' },
    ...{ allergy3Type: '', allergy3Agent: 'Iode', allergy3Symptoms: 'Urticaire' },
  });
});

test('two cards become one, whose summary says what both did', async () => {
  const { ask, db, doctor } = testPractice();
  const person = { surname: 'Weber', name: 'Jos', birthDate: '1961-03-08', title: 'Monsieur' };
  await ask('create-patient', { ...person, matricule: '1961030896098' });
  const twice = writeCard(db, null, { ...person, matricule: '1961030800000', noMatricule: true });
  const vaccine = { otherVaccin1_name: 'Hépatite A', otherVaccin1_status: '105' };
  const save = (patientId: number, data: object) =>
    ask('save-adult-patient-summary', { patientId, data: { ...data } });
  await save(twice, {
    ...{ allergy1Agent: 'Pénicilline', allergy1Symptoms: 'Choc anaphylactique', allergy2Agent: 'latex' },
    ...{
      treatment1Description: 'Aspirine',
      treatment1ProblemNumber: '1',
      treatment2Description: 'Metformine',
    },
    ...{ otherVaccin1_name: 'Rage', otherVaccin1_status: '105', flu_status: '99', flu_recall: '2027' },
    ...{ legalRepName: 'Weber', legalRepPhone: '26 12 34' },
  });
  // Only the second card has a summary so far, so this dates that one alone. The sending time must
  // survive the merge.
  db.run`UPDATE adult_patient_summary SET sent_to_esante_at = '2026-01-05 09:00:00', updated_at = '2026-01-05 09:00:00'`;
  await save(1, {
    ...{ allergy1Agent: 'Latex', allergy2Agent: 'Iode', allergy3Agent: 'Nickel' },
    ...{ treatment1Description: 'metformine', treatment1ProblemNumber: '2' },
    ...{ ...vaccine, legalRepName: 'Thill' },
  });
  mergePatients({ db, doctor }, 1, twice);
  // The entries of card 1 come first. Latex and metformine occur in both, differing only in case,
  // and are kept once. Pénicilline no longer fits the three slots and becomes an extra. Rage moves
  // to the second vaccine slot, where its status 105 turns into 108. Aspirine loses its problem
  // number, and Thill doesn't get Weber's phone number.
  const merged = {
    ...{ allergy1Agent: 'Latex', allergy1Symptoms: '' },
    allergiesExtra: [{ agent: 'Pénicilline', symptoms: 'Choc anaphylactique' }],
    ...{ treatment1ProblemNumber: '2', treatment2Description: 'Aspirine', treatment2ProblemNumber: '' },
    ...{ ...vaccine, otherVaccin2_name: 'Rage', otherVaccin2_status: '108' },
    ...{ flu_status: '99', flu_recall: '2027', legalRepName: 'Thill', legalRepPhone: '' },
  };
  const stored = () => ask('get-adult-patient-summary', { patientId: 1 });
  expect(await stored()).toMatchObject(merged);
  expect(await ask('get-adult-patient-summaries')).toMatchObject([
    { patient_id: 1, sent_to_esante_at: '2026-01-05 09:00:00', data_json: merged },
  ]);

  // Pénicilline came from the other card's summary, and must not come back from there once it has
  // been deleted.
  await save(1, { ...(await stored()), allergiesExtra: [] });
  expect(await stored()).toMatchObject({ ...merged, allergiesExtra: [] });
});

/**
 * Without a house number, the address in field 12 begins with the comma.
 */
const doctor = {
  code_prestataire: '1',
  name: 'A',
  surname: 'B',
  numeroRue: null,
  rue: 'rue X',
  codePostal: '1',
  localite: 'L',
  telephone: null,
};
const patient = {
  maiden_name: null,
  name: 'J',
  surname: 'T',
  sex: 'male',
  birth_date: '1962-11-07',
  matricule: 1962110754321,
  no_matricule: 0,
};

test('each of the 132 fields has its place, and shows only what belongs there', () => {
  const ids = summarySections.flatMap(({ rows }) => rows.flatMap(({ fields }) => fields.map(({ id }) => id)));
  const numbers = Array.from({ length: 132 }, (_, index) => index + 1);
  // Sorted as numbers, since the default sort compares text and puts 10 before 2. A missing or
  // doubled id fails here.
  expect(ids.toSorted((a, b) => a - b)).toEqual(numbers);
  // Not sorted: the field map itself must list its places from 1 to 132.
  expect(readTemplate().places.map(({ id }) => id)).toEqual(numbers);

  const form = {
    patientSummaryDepositary: '6',
    otherSpecify: 'x',
    otherIdentifier: 'ID',
    dtapIpv_status: '80',
    ipv_status: 93,
  };
  const { fields } = summaryValues(form, { doctor, patient });
  // The string '80' ticks field 80, while the number 93 leaves field 93 empty. Field 20 takes only
  // the last five digits of the matricule.
  expect(fields).toMatchObject({
    6: true,
    12: ', rue X, L-1 L',
    18: true,
    19: '07/11/1962',
    20: '54321',
    80: true,
  });
  expect([8, 17, 22, 93].map((id) => fields[id])).toEqual([undefined, undefined, undefined, undefined]);
  // The same patient marked as having no matricule loses field 20 and shows the other identifier
  // in field 22 instead.
  const foreign = summaryValues(form, { doctor, patient: { ...patient, no_matricule: 1 } }).fields;
  expect([foreign[20], foreign[22]]).toEqual([undefined, 'ID']);
});
