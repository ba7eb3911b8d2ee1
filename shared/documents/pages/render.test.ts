/*
 * Checks the printed words of documents rather than their markup. `sheetsOf` turns a request body
 * into a row, renders it for the sample patient and doctor, and strips each sheet to plain text,
 * which the tests then search or compare. Some tests call `renderRecord` themselves, because they
 * need a row or a context that the helper doesn't give. One test walks through the columns of
 * every document kind, so a new column is covered as soon as it is in a layout.
 */
import { expect, test } from 'vitest';
import { renderPrescription } from '../../prescriptions/pages.ts';
import { headOf } from '../../prescriptions/prescription.ts';
import { type DocumentKind, documentKinds } from '../kinds/kinds.ts';
import { fieldOf } from './columns.ts';
import type { PageContext } from './context.ts';
import { fitTextToLines } from './fit-lines.ts';
import { doctor, patient } from './people.fixture.ts';
import { loadPage, renderRecord } from './render.ts';
import { type BodyOf, layoutOf, rowOf } from './row-of.ts';

/** The words of each sheet. */
async function sheetsOf<Kind extends DocumentKind>(
  kind: Kind,
  body: BodyOf<Kind>,
  context: Partial<PageContext> = {},
) {
  // The two defaults come before the body, so a test can override them. The preview flag lets a
  // row without an id be printed, and it can be overridden through the context.
  const { sheets } = await renderRecord(
    kind,
    rowOf(kind, { protocole: 'repatha', formType: 'general', ...body }, patient),
    { patient, doctor, isPreview: true, ...context },
  );
  // Tags and white space shrink to single spaces, so the words of neighbouring cells follow each
  // other directly.
  return sheets.map((sheet) => String(sheet).replace(/(<[^>]+>|\s)+/g, ' '));
}

test('only the fund’s copy names the diagnosis, and copies come in order', async () => {
  const body = { icd10Code: 'F32.9', diagnosisCode: '74', thirdPartyInvolvement: true };
  const sheets = await sheetsOf('certTravail', body);
  // Either the code or the date label on a later copy would turn its false into true.
  expect(sheets.map((sheet) => /F32\.9|Date de l’acte/.test(sheet))).toEqual([true, false, false]);
  // The copies are asked for as 3, 1 and still come as 1, 3.
  expect(await sheetsOf('certTravail', body, { copies: [3, 1] })).toEqual([sheets[0], sheets[2]]);
  await expect(sheetsOf('certTravail', body, { copies: [] })).rejects.toThrow('nothing to print');
});

test('each sheet of a certificate that the CNS has cancelled says so, and so does its title', async () => {
  // Set on the row itself, since it isn't part of what a form sends.
  const row = { ...rowOf('certTravail', {}, patient), revoked_at: '2026-03-02 10:00:00' };
  const { title, sheets } = await renderRecord('certTravail', row, { patient, doctor });
  expect(title).toMatch(/ \(annulé\)$/);
  expect(sheets.map((sheet) => String(sheet).includes('ANNULÉ'))).toEqual([true, true, true]);
});

test('a document from another database bears the number that its author gave it', async () => {
  const context = { patient, doctor, originalId: 12 };
  // The row's own id is 345. Printing KI12 and TE12 shows that `originalId` wins over it, for a
  // rendered record and for a medicine prescription alike.
  const kine = await renderRecord('kine', { ...rowOf('kine', {}, patient), id: 345 } as never, context);
  const head = headOf({ created_at: null, incident_date: null, incident_number: null, meta: null });
  const medicines = renderPrescription(345, head, { blocks: [], text: 'Repos' }, context);
  // Skips the padding zeros, so "000000KI12" is read as "KI12".
  const numberOn = ({ sheets }: { sheets: readonly object[] }) =>
    /ordonnance : 0+(\w+)/.exec(String(sheets[0]))?.[1];
  expect([kine, medicines].map(numberOn)).toEqual(['KI12', 'TE12']);
});

// Undefined means that the sheet doesn't mention going out at all. Sport alone leaves it
// unmentioned, unless leave is granted or another activity is named; school forbids it, with or
// without sport.
test.each<[object, string | undefined]>([
  [{ consultationDate: '2026-03-01' }, undefined],
  [{ isIncapSchool: true }, 'interdite'],
  [{ isIncapSport: true }, undefined],
  [{ isIncapSport: true, sortieAutorisee: true }, 'autorisée'],
  [{ isIncapSport: true, isIncapSchool: true }, 'interdite'],
  [{ isIncapSport: true, other: 'Piscine' }, 'interdite'],
])('a school certificate forbids going out only to who stays at home: %j', async (body, leave) => {
  const [sheet] = await sheetsOf('certScolaire', body);
  expect(/Sortie (\S+)/.exec(sheet!)?.[1]).toBe(leave);
});

// In the last case, "examiné" stands right before the surname, which proves that no title was
// printed between them.
test.each([
  ['male', 'le patient susmentionné', 'Monsieur MULLER'],
  ['female', 'la patiente susmentionnée', 'Madame MULLER'],
  ['', 'la personne susmentionnée', 'examiné MULLER'],
])('a certificate takes nobody for a man or a woman: "%s"', async (sex, present, examined) => {
  const context = { patient: { ...patient, sex } };
  expect((await sheetsOf('certPresence', {}, context))[0]).toContain(present);
  // The examined person is looked for on the second sheet.
  expect((await sheetsOf('certDriving', {}, context))[1]).toContain(examined);
});

// The expected words often run from one label to the next, and this is how an empty value is
// checked: "Durée : Remarque" means that no duration was printed. Other cases check clean-up: the
// equipment codes 21, 06, 99, 3 and 06 print as 06 and 21, sorted, without the repeat and without
// the two that have no label. A journey from 1 to 10 March counts both ends and gives 10 days,
// while one that ends before it starts prints nothing.
test.each<[DocumentKind, object, string]>([
  ['certTravail', { incidentDate: '2026-03-01' }, 'N° Accident : Date Accident : 01/03/2026'],
  ['certTravail', { authorizedLeave: true }, 'Hospitalisation : OUI NON X jusqu'],
  [
    'certFamiliales',
    { extension: true, hospitalization: true, startDateOfIncapacity: '2026-03-01' },
    'du : Hospitalisation : OUI NON au : B)',
  ],
  ['certFamiliales', { minorPatientMatricule: '20200506' }, ': 06/05/2020 Assuré : Muller Léa'],
  [
    'certScolaire',
    { fromDate: '2026-03-01', other: ' ', consultationFromHour: '09:00' },
    'du / vom au / bis',
  ],
  ['certPresence', { consultation_from_hour: '08:00', consultationFromHour: '09:00' }, 'de 08:00 à __:__.'],
  ['certPresence', { consultation_to_hour: '', consultationToHour: '09:00' }, 'à 09:00.'],
  ['certScolaire', { reasonAccident: true }, 'accident wegen Unfall'],
  ['certDriving', { categoriePermis: 'B,C' }, 'B, BE, A, A1, A2, AM, F / C, D, CE'],
  ['kine', { typeTraitement: 1, pathologie: 'L9' }, 'Code pathologie : Date'],
  [
    'kine',
    { traitement: 'ZB10', number: 8, zk10BodyPart: 'Dos' },
    'Nombre : Fréquence : semaine Partie(s) du corps : Fiche',
  ],
  ['sageFemme', { actes: JSON.stringify(Array(8).fill({ code: 'V', nombre: 2 })) }, 'Page 2/2 Matricule'],
  [
    'ortho',
    { actes: '[{"frequence":"2","frequenceIntervalle":"2","dureeIntervalle":"9"}]' },
    'Fréquence : 2 par semaine Durée : Remarque',
  ],
  [
    'compression',
    { lines: [{ model: 'x' }, { model: 'tete', side: 'gauche' }] },
    '02 Prescription : Tête Partie latérale du corps concernée : sans objet',
  ],
  ['compression', { lines: [{ model: 'x' }] }, 'Code et libellé : enregistré comme « x »'],
  ['compression', { lines: Array(3).fill({ model: 'tete' }) }, 'P.ord. 4 5 6'],
  ['aidesVisuelles', { data: '{"isAccident":true,"accidentNumber":"U1"}' }, 'N° Accident : U1'],
  ['imagerie', { isPregnant: 1, renalDFG: '45' }, 'X Insuffisance rénale DFG : 45'],
  [
    'demandesTransfertEtranger',
    { data: { equipements: ['21', '06', '99', 3, '06'] } },
    'coûteux 06 - Prone-table ; 21 - Équipement de mammographie 4)',
  ],
  ['imagerie', { previousExams: 1, others: 1 }, 'X Examens antérieurs X Autres'],
  ['certForeigner', {}, 'X Médecin généraliste'],
  ['certForeigner', {}, 'Adresse : 4, rue du Moulin, L-9010 Ettelbruck'],
  [
    'demandesAdapto',
    {},
    'Personne examinée Nom et prénom MULLER Léa Matricule 1985 03 15 12345 Médecin Claire Hoffmann',
  ],
  ['certCureMondorf', {}, 'Téléphone : 621 000 000 Profession'],
  [
    'certSchengen',
    { data: { voyageDebut: '2026-03-01', voyageFin: '2026-03-10' } },
    '10 jours (du 01/03/2026 au 10/03/2026)',
  ],
  [
    'certSchengen',
    { data: { voyageDebut: '2026-03-02', voyageFin: '2026-03-01' } },
    'Durée du voyage Validité',
  ],
])('%s prints %j as "%s"', async (kind, body, words) => {
  // Sheets are joined, so the words may stand on any of them.
  expect((await sheetsOf(kind, body)).join()).toContain(words);
});

/** The columns that print only with a value of their own, or beside other fields. */
const conditions: Record<string, object> = {
  third_party_incident_date: { thirdPartyInvolvement: true },
  patient_type: { patientType: 'minor' },
  minor_no_matricule: { minorPatientMatricule: '2020050612345' },
  parent_no_matricule: { parentPatientMatricule: '1960010112345' },
  parent_patient_maiden_name: { patientType: 'minor' },
  parent_birth_date: { patientType: 'minor' },
  from_date: { isIncapWork: true },
  to_date: { isIncapWork: true },
  consultation_from_hour: { consultationDate: '2026-03-02' },
  consultation_to_hour: { consultationDate: '2026-03-02' },
  avis_specialise_type: { avisSpecialise: true, avisSpecialiseType: 'autre' },
  avis_specialise_details: { avisSpecialise: true },
  aptitude: { aptitude: 'inapte' },
  data: { data: '{"remarque":"Z"}' },
  pathologie: { typeTraitement: 2 },
  traitement: { traitement: 'ZK12' },
  date_intervention: { typeTraitement: 3 },
  zk10_body_part: { traitement: 'ZK10' },
  zk11_body_parts: { traitement: 'ZK11' },
  signature_date: { signatureDate: '2020-01-05' },
  sortie_autorisee: { isIncapSchool: true },
};

// Prints each column twice, once with a value and once with null, and expects different words. A
// column that prints only beside other fields needs an entry in `conditions`, or both prints are
// the same and the test fails.
test.each(Object.keys(documentKinds) as DocumentKind[])(
  'every column of %s reaches the paper',
  async (kind) => {
    // A kind without a layout has no columns to compare and passes.
    const layout = layoutOf(kind) ?? { columns: {} };
    // One sample value for each column type. An entry in `conditions` replaces it where a column
    // accepts only certain values.
    const values = {
      flag: true,
      answer: true,
      text: 'Z',
      textOrEmpty: 'Z',
      day: '2020-01-05',
      digits: 2,
      json: '[{"code":"Z"}]',
      list: [],
    };
    for (const [column, type] of Object.entries(layout.columns)) {
      if (column === 'type_ordonnance') continue; // The CNS's form has no place for it.
      const field = fieldOf(layout, column);
      const sections = { melanocytaireActive: true, inflammatoireActive: true };
      // The order matters: conditions come last, so they can override both the sample value and
      // the sections.
      const body = { ...sections, [field]: values[type], ...conditions[column] };
      // One copy is enough, and the first is the one that names the diagnosis.
      const print = (body: object) => sheetsOf(kind, body, { copies: [1] });
      // Only the tested field is emptied; its conditions stay, so a difference can come from this
      // column alone. The second argument names the column when the check fails.
      expect(await print(body), column).not.toEqual(await print({ ...body, [field]: null }));
    }
  },
);

test('a prescription bears its stored id, and is not printed without one', async () => {
  const row = rowOf('kine', {});
  // Rendered without the preview flag, which `sheetsOf` would have set.
  await expect(renderRecord('kine', row, { patient, doctor })).rejects.toThrow('no number');
  const stored = { ...row, id: 12 };
  const { sheets } = await renderRecord('kine', stored, { patient, doctor });
  expect(sheets.map((sheet) => String(sheet).includes('000000KI12'))).toEqual([true]);
});

test('a generated matricule is never printed', async () => {
  const context = { patient: { ...patient, no_matricule: 1 } };
  // Spaces are removed first, because a matricule can print in groups, such as "1985 03 15 12345",
  // and would otherwise be missed.
  for (const kind of Object.keys(documentKinds) as DocumentKind[])
    expect((await sheetsOf(kind, {}, context)).join().replaceAll(' ', ''), kind).not.toContain(
      patient.matricule,
    );
});

test('each medication has its own Schengen sheet, and a text that has no room is named', async () => {
  const data = {
    medicaments: [{ substance: 'A' }, { substance: ' ' }, { modeEmploi: 'un comprimé '.repeat(20) }],
  };
  // The medication whose substance is a mere space gets no sheet, so three entries give two.
  expect(await sheetsOf('certSchengen', { data })).toHaveLength(2);
  // The path keeps the index from the stored list, 2, although the blank entry before it is
  // skipped in print.
  expect((await loadPage('certSchengen')).tooLong?.({ created_at: null, data })).toEqual([
    'medicaments.2.modeEmploi',
  ]);
});

// In turn: paragraphs that fit keep their own lines; three paragraphs on two lines run on, with a
// semicolon only where no punctuation ends them; a dose moves down whole with its unit; and of 40
// letters, 14 fit on each line at 7 pt, so the last 12 are left out.
test.each([
  ['Asthme\nGoutte', { size: 10, lines: ['Asthme', 'Goutte'], fits: true }],
  ['A\nB.\nC', { size: 10, lines: ['A\u00a0; B. C'], fits: true }],
  ['Paracétamol 500 mg', { size: 10, lines: ['Paracétamol', '500\u00a0mg'], fits: true }],
  ['m'.repeat(40), { size: 7, lines: ['m'.repeat(14), 'm'.repeat(14)], fits: false }],
])('%j is spread over two ruled lines', (text, fitted) => {
  expect(fitTextToLines(text, [30, 30])).toEqual(fitted);
});
