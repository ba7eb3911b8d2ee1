/*
 * Runs small invented MediPro exports through staging and conversion and pins what comes out,
 * including the reasons for which something stays behind. convert writes the tables and files into
 * a temporary folder, stages it and reads the first patient's records and invoices under the given
 * choices. The test with a mother and her newborn needs several people, so it stages by hand and
 * reads them with readExport. Expected lists are compared in order, so a change in the order of
 * records fails here too.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { readLabReport } from '#shared/labs/report.ts';
import { type SampleTables, writeTables } from '../sample/write-tables.ts';
import type { ImportChoices, ImportRecord, LeftOut } from '../source.ts';
import { everything, readExport, stage, temporaryFolder } from '../testing.ts';
import { medipro } from './source.ts';

/**
 * The patient that convert puts into each archive. The cells are deliberately uneven: a title with
 * a full stop, a house number within the address, a prefixed postal code and a country in lower
 * case. There is no sexe column, and the matricule begins with the same day as date_naissance.
 */
const patient = {
  id_patients: 7,
  matricule: '1985071412345',
  Nom: 'Faber',
  Prenom: 'Léa',
  genre: 'Mlle.',
  date_naissance: '14/07/1985',
  adresse: '12a, rue Haute',
  CP: 'L-1234',
  Ville: 'Luxembourg',
  Pays: 'pays-bas',
};
/**
 * Only the first user has a practitioner's number. The second has none, but shares the patient's
 * surname.
 */
const users = [
  { id_users: 1, username: 'thill', firstname: 'Anne', lastname: 'Thill', no_practicien: '90000136' },
  { id_users: 2, username: 'accueil', firstname: 'Luc', lastname: 'Faber', no_practicien: '' },
];
/**
 * Spread into a row, this ties it to the patient above and to the first user.
 */
const owned = { PATIENT_ID_: 7, DA_OWNER: 1 };

/** What the import makes of an archive with these tables beside the patient. */
async function convert(
  tables: SampleTables,
  {
    files = {},
    own = {},
    ownerIds = [],
    form = 'csv' as 'csv' | 'xlsx' | 'xml',
  }: {
    ownerIds?: string[];
    files?: Record<string, string>;
    own?: Partial<ImportChoices['own']>;
    form?: 'csv' | 'xlsx' | 'xml';
  } = {},
) {
  const folder = temporaryFolder();
  // The test's tables come last, so one named patient or utilisateurs replaces the default and
  // doesn't add to it.
  writeTables(folder, form, { patient: [patient], utilisateurs: users, ...tables });
  // The files stand in the same folder as the tables, under the bare name given by the test.
  for (const [name, content] of Object.entries(files)) writeFileSync(join(folder, name), content);
  const staged = await stage(medipro, folder);
  // Starts from the choices that take everything. Foreign records and scanned documents are on and
  // implausible measures off, unless the test says otherwise in own.
  const choices: ImportChoices = {
    ...everything,
    ownerIds,
    own: {
      foreignRecords: true,
      scannedDocuments: true,
      implausibleMeasures: false,
      ...own,
    } as ImportChoices['own'],
  };
  // Reads the first person alone, so a test about several patients can't use this helper.
  const [person] = medipro.people(staged, choices);
  const records = [...medipro.records(staged, person!, choices)];
  return {
    person: person!,
    records,
    invoices: [...medipro.invoices!(staged, person!, choices)],
    // Narrows the records to one kind for the type checker too, so a test can reach fields such as
    // xml or versions without a cast. What was left out stands in the same list as the records and
    // is asked for in the same way.
    of: <Kind extends ImportRecord['kind'] | 'left-out'>(kind: Kind) =>
      records.filter(
        (record): record is Extract<ImportRecord | LeftOut, { kind: Kind }> => record.kind === kind,
      ),
  };
}

test('a card is read as people have typed it', async () => {
  const { person } = await convert({ consultation: [{ id_consultation: 1, ...owned }] });
  // With no sexe cell, sexOf gets an empty letter and must go by the title: "Mlle." becomes
  // Madame, and Madame gives female. The address "12a, rue Haute" is split into number and street,
  // and "L-1234" loses its prefix.
  expect(person.card).toMatchObject({
    ...{ title: 'Madame', sex: 'female', houseNumber: '12a', address: 'rue Haute', postalCode: '1234' },
    ...{ country: 'Pays-Bas', matricule: '1985071412345', birthDate: '1985-07-14' },
  });
});

test('a remark is taken apart at its dates, but not at a planned one', async () => {
  // The third date has a year of two digits that is read as lying ahead, so it is part of the
  // remark and doesn't open a new entry.
  const Remarque = '01/02/2020 CRP 12\n03/04/2020 CRP 5\n15/01/49 contrôle prévu';
  const { of } = await convert({ biologie: [{ id_biologie: 1, ...owned, Remarque }] });
  // Three lines with dates give two texts. The planned check-up stays in the text of 3 April 2020,
  // the entry it was written under.
  expect(of('text')).toMatchObject([
    { at: '2020-02-01 00:00:00' },
    { at: '2020-04-03 00:00:00', text: expect.stringContaining('contrôle prévu') },
  ]);
});

test('a consultation keeps its measures, its accident and its sick leave', async () => {
  // One row fills several parts of a visit, in the units people have typed: a pressure of 12 over
  // 8 stands for 120 over 80, a weight of 7500 for 75 and a height of 1.75 for 175. The pulse of
  // 500 is the one value that can't be right.
  const visit = {
    ...{
      id_consultation: 1,
      ...owned,
      ch_date: '04/03/2019',
      TA_sys: 12,
      TA_dia: 8,
      Poids: 7500,
      Taille: 1.75,
    },
    ...{ Pouls: 500, AT_Num: 'U1234', AT_Date: '01/03/2019', AT_reconnu: true, Nb_Jrs_Arret: 3 },
    ...{ Deb_Arret: '04/03/2019', Fin_Arret: '06/03/2019', CIM10_Code: 'J20.9; I10', PC: 45.5 },
  };
  // The same row must give the same visit whichever format the export has, although numbers,
  // booleans and dates are written differently in each.
  for (const form of ['csv', 'xlsx', 'xml'] as const) {
    const { of } = await convert({ consultation: [visit] }, { form });
    // The measures are compared as an exact string, so the order of their keys counts. The pulse
    // is missing from them, the sick leave has become a treatment text, and the two ICD-10 codes
    // have lost their semicolon.
    expect(of('visit')).toEqual([
      {
        kind: 'visit',
        reference: 'consultation:1',
        at: '2019-03-04 00:00:00',
        accident: { number: 'U1234', date: '2019-03-01' },
        texts: [
          { type: 'reason', text: 'Accident du travail n° U1234 du 01/03/2019, reconnu' },
          { type: 'examination', text: 'PC : 45,5 cm' },
          { type: 'treatment', text: 'Arrêt de travail : 3 jour(s), du 04/03/2019 au 06/03/2019' },
          { type: 'measures', text: '{"sys":"120","dia":"80","tai":"175","poi":"75"}' },
          { type: 'icd10', text: 'J20.9 I10' },
        ],
      },
    ]);
    // The dropped pulse is reported, not lost in silence.
    expect(of('left-out')).toEqual([expect.objectContaining({ because: 'implausible-measure' })]);
  }
  // With the choice for implausible measures, the pulse comes as it was typed and the other values
  // stay as they were.
  const kept = await convert({ consultation: [visit] }, { own: { implausibleMeasures: true } });
  expect(kept.of('visit')[0]!.texts).toContainEqual({
    type: 'measures',
    text: '{"sys":"120","dia":"80","pou":"500","tai":"175","poi":"75"}',
  });
});

test('papers become texts, or say why they stay behind', async () => {
  // Each table has a row that succeeds beside rows that fail for one reason. Certificate 2 has no
  // date and certificate 3 no text. Letter 1 names a second doctor in its template but has no
  // MED2_NOM to fill it, while letter 2 doesn't need the name and has it. The second physiotherapy
  // row lacks the remark that makes up the content of the first.
  const { of } = await convert({
    certificats: [
      {
        id_certificat: 1,
        ...owned,
        TYPE_ID_: 1,
        date_creation: '01/02/2020',
        texte_wp: 'Je certifie <<pat_prenom>> <<pat_nom>>',
      },
      { id_certificat: 2, ...owned, TYPE_ID_: 1, texte_wp: 'Sans date' },
      { id_certificat: 3, ...owned, TYPE_ID_: 1, date_creation: '01/02/2020' },
    ],
    certificattype: [{ id_certificattype: 1, nom: 'Certificat de sport' }],
    lettres: [
      {
        id_lettre: 1,
        ...owned,
        date_creation: '05/02/2020',
        texte_lettre: 'Cher <<med2_nom>>, voici <<pat_nom>>',
      },
      {
        id_lettre: 2,
        ...owned,
        date_creation: '05/02/2020',
        texte_lettre: 'Voici <<pat_nom>>',
        MED2_NOM: 'Dr Weber',
      },
    ],
    radio: [
      {
        id_radiologie: 1,
        ...owned,
        service_radio: 'kinesitherapie',
        date: '06/02/2020',
        remarque: '8 séances',
      },
      { id_radiologie: 2, ...owned, service_radio: 'kinesitherapie', date: '06/02/2020' },
    ],
    prescriptions: [
      {
        id_prescriptions: 1,
        ...owned,
        type_prescription: 'transfert',
        Titre: "Demande d'avis spécialisé",
        medecin_nom: 'Dr Weber',
        date_creation: '07/02/2020',
      },
    ],
  });
  // The references don't follow the tables' names: a row of radio comes as "prescriptions:1" and a
  // row of prescriptions as "formulaires:1". Keep them apart when looking for the source of a
  // text. A known recipient is put on top of the text.
  expect(of('text').map(({ reference, text }) => [reference, text])).toEqual([
    ['certificats:1', 'Certificat de sport\nJe certifie Léa Faber'],
    ['lettres:2', 'Destinataire : Dr Weber\n\nVoici Faber'],
    ['prescriptions:1', 'Kinésithérapie\n\n8 séances'],
    ['formulaires:1', "Demande d'avis spécialisé\n\nDestinataire : Dr Weber"],
  ]);
  // In the order of the tables: certificates 2 and 3, letter 1, then the physiotherapy without a
  // remark.
  expect(of('left-out').map(({ because }) => because)).toEqual([
    'undated',
    'empty',
    'unfilled-template',
    'empty',
  ]);
});

test('medicines keep their lines, and chronic treatments their history', async () => {
  // Prescription 1 has a medicine but no date, and prescription 2 has a date but just free text.
  // Of the four chronic lists, the first has medicine A, the second repeats A without a date, the
  // third has a date but no medicines, and the fourth changes to B.
  const { of } = await convert({
    ordonnances: [
      { id_ordonnances: 1, ...owned },
      {
        ...{ id_ordonnances: 2, ...owned, Texte_libre: 'Repos' },
        ...{ date_creation: '01/02/2020', date_expiration: '01/03/48' },
      },
    ],
    nn_ordonnance: [{ id_nn: 1, TRAITEMENT_ID_: 1, MEDICAMENT_ID_: 5, posologie: '1-0-1' }],
    medicaments: [{ id_medicament: 5, nom: 'PARACETAMOL 1 g', code_cns: '123' }],
    ttt_chronique: [
      { id_traitement_chronique: 1, ...owned, date_creation: '01/02/2019' },
      { id_traitement_chronique: 2, ...owned },
      { id_traitement_chronique: 3, ...owned, date_creation: '01/02/2020' },
      { id_traitement_chronique: 4, ...owned, date_creation: '01/02/2021' },
    ],
    nn_ttt_chron: [1, 2, 4].map((version) => ({
      id_nn: version,
      TRAITEMENT_ID_: version,
      nom: version < 4 ? 'A' : 'B',
    })),
  });
  // What a line holds when the row gives no more than a name: one piece, no code and no
  // instructions.
  const line = { quantity: 1, cnsId: null, instructions: '' };
  // Without a date of its own, the prescription is put on the patient's day of birth and marked as
  // undated, so it is kept and still has a place in time. Name and code come from the medicine
  // that the line points to.
  expect(of('medicines')).toMatchObject([
    {
      at: '1985-07-14 00:00:00',
      isDateUnknown: true,
      lines: [{ name: 'PARACETAMOL 1 g', instructions: '1-0-1', cnsId: '123' }],
    },
  ]);
  // A prescription of free text alone comes as a text. Its expiry "01/03/48" is read as 2048, not
  // as 1948.
  expect(of('text')).toMatchObject([
    { reference: 'ordonnances:2', text: 'Repos', isAnalysis: true, validUntil: '2048-03-01 00:00:00' },
  ]);
  // Two versions remain of four: A from 2019 and B from 2021. Neither the undated repetition nor
  // the empty list of 2020 makes a version.
  expect(of('chronic-list')[0]!.versions).toEqual([
    { date: '2019-02-01', lines: [{ ...line, name: 'A' }] },
    { date: '2021-02-01', lines: [{ ...line, name: 'B' }] },
  ]);
});

test('fixed texts gather what MediPro has in several tables', async () => {
  // The allergy is spread over three tables: the remark, the symptom and the name of the type. The
  // first problem has 2999 as its date, so a usable one must come from date_creation. The rows
  // marked ancienne belong to the history, each under a heading for its type.
  const { of } = await convert({
    allergie: [{ id_allergie: 1, ...owned, Remarque: 'sévère' }],
    nn_allergies: [{ ALLERGIE_ID_: 1, TYPEALLERGIES_ID_: 2, symptome: 'urticaire' }],
    type_allergies: [{ id_type_allergies: 2, nom: 'Pénicilline' }],
    pathologies: [
      {
        PATIENT_ID_: 7,
        designation: 'Hypertension',
        date_AP: '01/01/2999',
        date_creation: '02/03/2015',
        ALD: 1,
      },
      {
        PATIENT_ID_: 7,
        designation: 'Appendicectomie',
        ancienne: true,
        type: 'Chirurgie',
        date_AP: '01/06/1999',
      },
      { PATIENT_ID_: 7, designation: 'Deuil', ancienne: true, type: 'Psy' },
    ],
    tierces: [{ PATIENT_ID_: 7, nom: 'Weber', prenom: 'Luc', type: 'MT', telephone: '26 12' }],
  });
  // The date in 2999 gives way to 02/03/2015. The two old entries get a heading each, with the
  // date in front only where there is one.
  expect(Object.fromEntries(of('fixed-text').map(({ type, text }) => [type, text]))).toEqual({
    allergies: 'Pénicilline (urticaire) — sévère',
    problems: '02/03/2015 — Hypertension (ALD)',
    antecedents: 'Antécédents chirurgicaux\n01/06/1999 — Appendicectomie\n\nAntécédents (Psy)\nDeuil',
  });
  // The doctor among the third parties ends up in the memo, not in a fixed text.
  expect(of('memo').map(({ text }) => text)).toEqual(['Médecin traitant : Weber Luc (26 12)']);
});

test('documents are found by name alone, and lab values become a report', async () => {
  // Four documents, each with a trap. The first has a Windows path, the second a path that leads
  // out of the folder, and the third is marked as deleted although its file is there. The fourth
  // hangs on no record: its name has to give both the patient's matricule and the day, and the
  // file on disk ends in capital letters. The laboratory results are listed in reverse order of
  // their ids.
  const { of } = await convert(
    {
      ext_docs: [
        {
          id_ext_document: 1,
          titre: 'Radio du genou',
          nom_originale: 'C:\\scans\\genou.pdf',
          Date_Doc: '01/02/2020',
        },
        { id_ext_document: 2, nom_originale: '../../etc/passwd', Date_Doc: '01/02/2020' },
        { id_ext_document: 3, nom_originale: 'supprime.pdf', supprimer: 'True' },
        { id_ext_document: 4, nom_originale: '1985071412345_05_11_2019_1.xml' },
      ],
      nn_docs_attach: [1, 2, 3].map((id) => ({
        DOCUMENT_ID_: id,
        TABLE_ID_: 1,
        FICHE_ID_: 7,
        PATIENT_ID_: 7,
      })),
      analyses: [
        {
          ID_analyse: 77,
          PATIENT_ID_: 7,
          CodeLabUCM: 'L1',
          ReferenceValue: 'A/12 B',
          ExaminationDate: '05/11/2019',
        },
      ],
      laboratoires: [{ CodeLabUCM: 'L1', OrganisationName: 'Labo' }],
      resultats: [
        { ANALYSE_ID_: 77, ID_resultat: 2, DescriptionInternal: 'B', ResultValue: 'x < 5 & y' },
        { ANALYSE_ID_: 77, ID_resultat: 1, DescriptionInternal: 'A; a', ResultValue: '1', Alarm: 'H' },
      ],
    },
    { files: { 'genou.pdf': '%PDF', 'supprime.pdf': '%PDF', '1985071412345_05_11_2019_1.XML': '<File/>' } },
  );
  // The last part of the path is enough to find the file in the export's folder, and the title
  // comes from the document's row.
  expect(of('file')).toMatchObject([
    { reference: 'ext_docs:1', title: 'Radio du genou', file: { name: 'genou.pdf' } },
  ]);
  // Of "../../etc/passwd" nothing but "passwd" is looked for and reported. The deleted document
  // isn't mentioned at all.
  expect(of('left-out')).toEqual([{ kind: 'left-out', because: 'file-missing', what: 'passwd' }]);
  // The report made from the values comes before the file that the laboratory has sent. The latter
  // takes its day, 5 November 2019, from its name.
  const [report, sent] = of('lab-result');
  expect(sent).toMatchObject({
    at: '2019-11-05 00:00:00',
    name: 'medipro_labo_4_1985071412345_05_11_2019_1.xml',
  });
  // The slash and the space in the reference "A/12 B" become underscores, since it is part of a
  // file name. The laboratory's name is found through its code.
  expect(report).toMatchObject({
    name: 'medipro_labo_77_A_12_B.xml',
    title: 'Résultats de laboratoire — Labo',
  });
  // Reading the report back proves that the XML is well formed: "x < 5 & y" comes through only if
  // it was escaped. The results are in the order of their ids, 1 before 2.
  expect(readLabReport(report!.xml as string)).toMatchObject({
    laboratory: { name: 'Labo' },
    examinationDate: '2019-11-05',
    sections: [
      {
        results: [
          { description: 'A; a', value: '1' },
          { description: 'B', value: 'x < 5 & y' },
        ],
      },
    ],
  });
});

test('the document of a laboratory’s report comes as what it is, beside the values or alone', async () => {
  // The position in this list is the id of the document and of its analysis. Analyses 0, 2 and 4
  // have values, and all files but the last exist, which gives each case its own name.
  const names = ['beside.pdf', 'alone.pdf', 'beside.jpg', 'alone.xml', 'gone.pdf'];
  const { of } = await convert(
    {
      ext_docs: names.map((name, id) => ({ id_ext_document: id, nom_originale: name })),
      analyses: names.map((_, id) => ({
        ...{ ID_analyse: id, Doc_attach_ID: id, PATIENT_ID_: 7, ExaminationDate: '05/11/2019' },
      })),
      resultats: [0, 2, 4].map((id) => ({ ANALYSE_ID_: id, ID_resultat: id, ResultValue: '1' })),
    },
    { files: Object.fromEntries(names.slice(0, 4).map((name) => [name, name])) },
  );
  // The type of xml tells a report written from values, a string, from an XML file taken over as
  // it was. A PDF beside values is attached to the report, the picture isn't, and a missing file
  // doesn't keep the values from coming.
  expect(of('lab-result').map(({ reference, pdf, xml }) => [reference, pdf?.name, typeof xml])).toEqual([
    ['analyses:0', 'medipro_labo_0.pdf', 'string'],
    ['analyses:2', undefined, 'string'],
    ['analyses:3', undefined, 'object'],
    ['analyses:4', undefined, 'string'],
  ]);
  // A PDF without values comes as a plain file. The picture beside values comes as a file of its
  // own, with ":file" added so that its reference differs from that of the report.
  expect(of('file').map(({ reference, file }) => [reference, file.name])).toEqual([
    ['analyses:1', 'alone.pdf'],
    ['analyses:2:file', 'beside.jpg'],
  ]);
  // The reason names the missing file, although the report with its values has been imported.
  expect(of('left-out')).toEqual([{ kind: 'left-out', because: 'file-missing', what: 'gone.pdf' }]);
});

// Each case gives the first name in the laboratory's file, then one list for each person of the
// export: the mother first, the newborn second. The length of that outer list also decides whether
// the newborn has a card at all. "LEA MARIE" must still be found as "Léa". With both on file, a
// name that fits neither leaves the file out for both.
test.each([
  ['Max', [[], ['lab-result']]],
  ['LEA MARIE', [['lab-result'], []]],
  // Nobody's name, and that of a third one.
  ['', [['file-of-others'], ['file-of-others']]],
  ['Tom', [['file-of-others'], ['file-of-others']]],
  // The child has a number of his own by now, or no card.
  ['Max', [['other-person']]],
  ['', [['lab-result']]],
])(
  'a laboratory’s file for "%s" under the number of a mother, which her newborn may have too: %j',
  async (firstName, expected) => {
    const folder = temporaryFolder();
    // The newborn keeps the mother's matricule from the spread and is born four days before the
    // examination, so the number alone can't tell the two apart.
    const newborn = { ...patient, id_patients: 8, Prenom: 'Max', date_naissance: '01/11/2019' };
    writeTables(folder, 'csv', {
      patient: [patient, newborn].slice(0, expected.length),
      utilisateurs: users,
      ext_docs: [{ id_ext_document: 4, nom_originale: '1985071412345_05_11_2019_1.xml' }],
    });
    // The surname fits both of them, which leaves the first name to decide.
    writeFileSync(
      join(folder, '1985071412345_05_11_2019_1.xml'),
      `<File><Record><Header><SSNPatient>1985071412345</SSNPatient></Header><Body><Patient><Person>
      <LastName>FABER</LastName><FirstName>${firstName}</FirstName></Person></Patient></Body></Record></File>`,
    );
    const people = readExport(medipro, await stage(medipro, folder));
    // Reduces each person to the kinds of the records, or to the reason where something was left
    // out.
    expect(
      people.map(({ records }) =>
        records.map((record) => (record.kind === 'left-out' ? record.because : record.kind)),
      ),
    ).toEqual(expected);
  },
);

test('of a colleague’s patient come the laboratory reports that the chosen doctor has ordered, and no others', async () => {
  // Both analyses are alike but for the doctor who ordered them, so nothing else can explain why
  // one comes and the other doesn't.
  const report = { PATIENT_ID_: 7, ExaminationDate: '05/11/2019' };
  // The patient's one consultation belongs to doctor 1, but doctor 3 is chosen. That doctor's
  // number is typed as "900002-05" in the user table and as "90000205" in the analysis, and the
  // two must still match. The file sent by the laboratory names no doctor who ordered it.
  const { person, of } = await convert(
    {
      utilisateurs: [...users, { id_users: 3, lastname: 'Weber', no_practicien: '900002-05' }],
      consultation: [{ id_consultation: 1, ...owned, ch_date: '01/11/2019', Diagnostic: 'Angine' }],
      analyses: [
        { ID_analyse: 1, ...report, CodePhysicianUCM: '90000136' },
        { ID_analyse: 2, ...report, CodePhysicianUCM: '90000205' },
      ],
      resultats: [1, 2].map((id) => ({ ANALYSE_ID_: id, ID_resultat: id, ResultValue: '1' })),
      ext_docs: [{ id_ext_document: 4, nom_originale: '1985071412345_05_11_2019_1.xml' }],
    },
    { ownerIds: ['3'], files: { '1985071412345_05_11_2019_1.xml': '<File/>' } },
  );
  // The patient is taken along as someone else's. The count covers the one report and leaves out
  // the consultation.
  expect(person).toMatchObject({ isOwn: false, counts: { records: 0, documents: 1 } });
  // Neither the report ordered by doctor 1 nor the laboratory's file comes.
  expect(of('lab-result').map(({ reference }) => reference)).toEqual(['analyses:2']);
});

test('a document goes with the record that it hangs on, else with the patient, whoever has scanned it', async () => {
  // User 2 has scanned all four documents, while doctor 1 is chosen, so the scanner can't be what
  // decides. TABLE_ID_ tells where FICHE_ID_ points: 1 to the patient, 2 to a consultation and 3
  // to a row of radio. Document 4 hangs on the consultation of another owner, and document 2 has
  // no date.
  const { of } = await convert(
    {
      radio: [
        { id_radiologie: 3, PATIENT_ID_: 7, DA_OWNER: 1, service_radio: 'transfert', date: '06/02/2020' },
      ],
      consultation: [
        { id_consultation: 1, ...owned, ch_date: '01/02/2020', Diagnostic: 'Angine' },
        { id_consultation: 2, ...owned, DA_OWNER: 9, ch_date: '01/01/2020', Diagnostic: 'Angine' },
      ],
      ext_docs: [1, 2, 3, 4].map((id) => ({
        ...{ id_ext_document: id, DA_OWNER: 2, nom_originale: `${id}.pdf` },
        Date_Doc: id === 2 ? '' : '05/02/2020',
      })),
      nn_docs_attach: [
        { DOCUMENT_ID_: 1, TABLE_ID_: 1, FICHE_ID_: 7, PATIENT_ID_: 7 },
        { DOCUMENT_ID_: 2, TABLE_ID_: 2, FICHE_ID_: 1, PATIENT_ID_: 7 },
        { DOCUMENT_ID_: 3, TABLE_ID_: 3, FICHE_ID_: 3, PATIENT_ID_: 7 },
        { DOCUMENT_ID_: 4, TABLE_ID_: 2, FICHE_ID_: 2, PATIENT_ID_: 7 },
      ],
    },
    { ownerIds: ['1'], files: Object.fromEntries([1, 2, 3, 4].map((id) => [`${id}.pdf`, `%PDF ${id}`])) },
  );
  // Document 4 stays behind with its consultation. Document 2 takes the day of the consultation it
  // hangs on, 1 February, while the others keep their own.
  expect(of('file').map(({ reference, at }) => [reference, at.slice(0, 10)])).toEqual([
    ['ext_docs:1', '2020-02-05'],
    ['ext_docs:2', '2020-02-01'],
    ['ext_docs:3', '2020-02-05'],
  ]);
});

test('without the scanned documents, a laboratory record comes as its text', async () => {
  // The document hangs on the laboratory record itself, so both tell of the same thing.
  const tables = {
    biologie: [{ id_biologie: 1, ...owned, date_creation: '01/02/2020', titre: 'Ferritine basse' }],
    ext_docs: [{ id_ext_document: 1, titre: 'Analyse', nom_originale: 'analyse.pdf' }],
    nn_docs_attach: [{ DOCUMENT_ID_: 1, TABLE_ID_: 4, FICHE_ID_: 1, PATIENT_ID_: 7 }],
  };
  const files = { 'analyse.pdf': '%PDF' };
  // Converts the same tables anew for each setting, so that the two results differ by this choice
  // alone.
  const kinds = async (scannedDocuments: boolean) =>
    (await convert(tables, { files, own: { scannedDocuments } })).records.map(({ kind }) => kind);
  // With the scans, the file stands for the record and no text comes beside it. Without them, the
  // text takes its place, so the record isn't lost.
  expect(await kinds(true)).toEqual(['file']);
  expect(await kinds(false)).toEqual(['text']);
});

test('invoices keep who has paid what', async () => {
  // A closed invoice by default; the rows that need an open one set cloture to false after the
  // spread.
  const invoice = { ...owned, date_facture: '01/03/2020', cloture: true };
  // The payments carry the cases. F1 gets 30.00, which is taken back and paid again on 9 March.
  // For F7 and G1 a payment and its reversal add up to nothing, but F7 is closed and G1 open. F6
  // and F8 get 20.00 of 50.00, the second under third-party payment. F9 has a total price of 40.00
  // over a line of 50.00, and a payment without a date.
  const { invoices } = await convert({
    facture: [
      { id_facture: 1, ...invoice, num_facture: 'F1', TYPEFACTURE_ID_: 5, PID_statut: '1' },
      { id_facture: 2, ...invoice, num_facture: 'F2', tierspayant: true, num_accidenttravail: 'U12345' },
      { id_facture: 3, ...invoice, num_facture: 'F3', reste_a_payer: '50,00' },
      { id_facture: 4, ...invoice, num_facture: 'F4', NC: true },
      {
        id_facture: 5,
        ...invoice,
        num_facture: 'F5',
        TYPEFACTURE_ID_: 5,
        PID_statut: '1',
        PID_reponse: 'Refusé',
      },
      { id_facture: 6, ...invoice, cloture: false, num_facture: 'F6' },
      { id_facture: 7, ...invoice, num_facture: 'F7', reste_a_payer: '0,00' },
      { id_facture: 8, ...invoice, cloture: false, num_facture: 'F8', tierspayant: true },
      { id_facture: 9, ...invoice, cloture: false, num_facture: 'F9', prix_total: 40 },
      { id_facture: 10, ...invoice, cloture: false, num_facture: 'G1' },
    ],
    fact_lignes: [
      {
        id_fact_lignes: 1,
        FACTURE_ID_: 1,
        Code: 'C1',
        Total_Ligne: '42,00',
        PID_part_statutaire: '30,00',
        PID_participation_personnelle: '12,00',
        PID_memoire: 'M1',
      },
      ...[2, 3, 5, 6, 7, 8, 9, 10].map((id) => ({
        id_fact_lignes: id,
        FACTURE_ID_: id,
        Code: 'C1',
        Total_Ligne: '50,00',
      })),
    ],
    paiement: [
      {
        id_releve_compte: 1,
        FACTURE_ID_: 1,
        date_paiement: '02/03/2020',
        montant: '12,00',
        mode_paiement: 'Carte',
      },
      { id_releve_compte: 2, FACTURE_ID_: 1, date_paiement: '03/03/2020', montant: '30,00' },
      { id_releve_compte: 3, FACTURE_ID_: 6, date_paiement: '10/03/2020', montant: '20,00' },
      { id_releve_compte: 4, FACTURE_ID_: 7, date_paiement: '10/03/2020', montant: '50,00' },
      { id_releve_compte: 5, FACTURE_ID_: 7, date_paiement: '11/03/2020', montant: '-50,00' },
      { id_releve_compte: 6, FACTURE_ID_: 8, date_paiement: '12/03/2020', montant: '20,00' },
      { id_releve_compte: 7, FACTURE_ID_: 9, montant: '40,00' },
      { id_releve_compte: 8, FACTURE_ID_: 10, date_paiement: '10/03/2020', montant: '50,00' },
      { id_releve_compte: 9, FACTURE_ID_: 10, date_paiement: '11/03/2020', montant: '-50,00' },
      { id_releve_compte: 10, FACTURE_ID_: 1, date_paiement: '09/03/2020', montant: '30,00' },
      { id_releve_compte: 11, FACTURE_ID_: 1, date_paiement: '04/03/2020', montant: '-30,00' },
    ],
  });
  // Amounts are in cents, so "30,00" is 3000. The reversed payment of F1 doesn't count, which
  // makes 9 March the day of the health fund. A refused PID, as in F5, leaves the whole sum to the
  // patient. Closed invoices without money received, F3 and F7, are marked deleted on their own
  // date, while the open G1 just stays unpaid. F6 keeps its total of 5000 but has 2000 as the
  // patient's part, and F9 takes the invoice's date for its payment.
  expect(invoices).toMatchObject([
    {
      number: 'F1',
      invoice: {
        ...{ isPid: 1, cnsAmount: 3000, patientAmount: 1200, paymentMethod: 'card' },
        ...{ paidByPatientAt: '2020-03-02 00:00:00', paidByCnsAt: '2020-03-09 00:00:00' },
      },
    },
    { number: 'F2', payer: 'AAA', invoice: { isPid: 0, cnsAmount: 5000, patientAmount: 0 } },
    {
      number: 'F3',
      invoice: { patientAmount: 5000, paidByPatientAt: null, deletedAt: '2020-03-01 00:00:00' },
      notes: [{ because: 'written-off', what: 'Facture F3 2020-03-01 : 0,00 € / 50,00 €' }],
    },
    { kind: 'left-out', because: 'credit-note' },
    { number: 'F5', invoice: { isPid: 0, patientAmount: 5000 } },
    {
      number: 'F6',
      invoice: { totalAmount: 5000, patientAmount: 2000, paidByPatientAt: '2020-03-10 00:00:00' },
      notes: [{ because: 'partly-paid' }],
    },
    { number: 'F7', invoice: { deletedAt: '2020-03-01 00:00:00' } },
    {
      number: 'F8',
      invoice: { cnsAmount: 5000, paidByCnsAt: null, details: expect.stringContaining('2020-03-12') },
      notes: [{ because: 'payer-paid-partly' }],
    },
    {
      number: 'F9',
      invoice: { totalAmount: 4000, patientAmount: 4000, paidByPatientAt: '2020-03-01 00:00:00' },
    },
    { number: 'G1', invoice: { patientAmount: 5000, paidByPatientAt: null, deletedAt: null } },
  ]);
});

test('of the program before MediPro, only what MediPro lacks comes', async () => {
  // Stands in a consultation and, in capital letters, in an old visit of the same day, so the
  // comparison has to ignore case.
  const text = 'Angine érythémateuse, repos et paracétamol';
  const old = { PATIENT: 7, DATE: '01/02/2005' };
  // Both laboratory documents get the same patient, reference and day, so they are two states of
  // one report.
  const lab = (value: string) =>
    `<File><Record><Header><SSNPatient>1985071412345</SSNPatient></Header><Body><ReferenceNumber>R1</ReferenceNumber></Body>${value}</Record></File>`;
  const result = (name: string) =>
    `<Result><DescriptionInternal>${name}</DescriptionInternal><ResultValue>1</ResultValue></Result>`;
  // Breaks the tags over two lines, in the middle of their names, the way the old texts may have
  // them. The result B has to be read all the same.
  const wrapped = result('B')
    .replace('</Desc', '</Desc\n  </Desc')
    .replace('<ResultValue', '<Result\n  Value');
  // The first old visit repeats the consultation and the second is new. The first laboratory
  // document has result A, the second A and B. The code table gives the document type RAP its
  // name.
  const { of } = await convert(
    {
      consultation: [{ id_consultation: 1, ...owned, ch_date: '03/04/2005', Diagnostic: text }],
      zz_codes: [{ CODE: 'RAP', ORDRE: 'Rapport', DESCRIPT: 'TXT' }],
      zz_patients: [
        { CODE: 7, NOM: 'FABER', PRENOM: 'LEA', MATRICULE: '19850714123', REMARQUE: 'Vit seule à Esch' },
      ],
      zz_visites: [
        { PATIENT: 7, DDATE: '03/04/2005', TEXTE: text.toUpperCase() },
        { PATIENT: 7, DDATE: '04/05/2006', TEXTE: 'Lombalgie aiguë', PERIMETRE: 9500 },
      ],
      zz_documents: [
        { ...old, TYPEDOC: 'RAP', TEXTE: 'Compte rendu du cardiologue' },
        { ...old, TYPEDOC: 'LAB', TEXTE2: lab(result('A')) },
        { ...old, TYPEDOC: 'LAB', TEXTE2: lab(result('A') + wrapped) },
      ],
    },
    { form: 'xml' },
  );
  // The repeated visit is gone. The other keeps its place in the table as its number, 2, and isn't
  // counted anew.
  expect(of('visit').map(({ reference }) => reference)).toEqual(['consultation:1', 'zz_visites:2']);
  expect(of('text')).toMatchObject([
    { text: 'Rapport (ancien logiciel)\n\nCompte rendu du cardiologue', isLetter: true },
  ]);
  // One report remains, the fuller one, with the broken tags of B mended. The pattern doesn't
  // cross line ends, so it needs the two descriptions on different lines.
  expect(
    of('lab-result').map(({ xml }) => (xml as string).match(/(?<=<DescriptionInternal>).*(?=<\/D)/g)),
  ).toEqual([['A', 'B']]);
  // The year is that of the last old visit. The circumference of 9500 is read as 95, by the same
  // hundredth as the weight of 7500 in the test of measures.
  expect(of('memo').map(({ text }) => text)).toEqual([
    "Ancien logiciel (jusqu'en 2006)\n\nRemarque :\nVit seule à Esch\n\nPérimètre :\n04/05/2006 : 95",
  ]);
});
