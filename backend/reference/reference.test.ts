/*
 * Tests the reference lists through the operations that the application calls, each test on a
 * practice of its own. Lists go in as small files in their real layouts, and the answers show what
 * a doctor would then find. The steps within a test build on each other: a later load replaces the
 * list of an earlier one, while prescriptions and typed names stay in the database.
 */
import { Readable } from 'node:stream';
import { zipSync } from 'fflate';
import { expect, test } from 'vitest';
import { fuzzySearch } from '#shared/fuzzy-search.ts';
import type { ListProblem, LoadableList } from '#shared/reference/entries.ts';
import { dispatch } from '../app/dispatch.ts';
import { addDoctor, type TestDoctor, testPractice } from '../app/testing.ts';

/**
 * Sends the content as an upload stream through dispatch and returns the problems, so an empty
 * array means that the list was replaced. A string goes out as UTF-8; for other encodings, pass
 * bytes.
 */
async function load({ doctor }: TestDoctor, list: LoadableList, content: string | Uint8Array) {
  const transfer = { upload: Readable.from([Buffer.from(content)]) };
  const caller = { window: 'test', address: null, doctor, password: null, transfer };
  const answer = await dispatch('load-reference-list', { list, fileName: 'list.txt' }, caller);
  return (answer as { problems: ListProblem[] }).problems;
}

const header = 'esante_id;nom;vmp_id;cns_id;conditionnement;prix;taux\n';
const latin = (text: string) => Buffer.from(text, 'latin1');
/**
 * Five columns of 40 characters put the locality at 120, the street at 160 and the postal code at
 * 200, where the parser cuts them out. The first three values are mere filling.
 */
const street = (locality: string, name: string, code: string) =>
  `${['D', 'C', 'Commune', locality, name].map((part) => part.padEnd(40)).join('')}${code} \r\n`;

/**
 * The tests below expect places in this array, so a name inserted in the middle shifts the numbers
 * after it.
 */
const products = [
  'Bisoprolol 10 mg, comprimés',
  'Bisoprolol 5 mg, comprimés',
  'Bisoprolol 2,5 mg, comprimés sécables',
  'Digoxine 0,25 mg, comprimés',
  'Digoxine 0,125 mg, comprimés sécables',
  'Digoxine 0,125 mg, comprimés',
  'Clopidogrel 75 mg, 168 comprimés',
  'Clopidogrel 75 mg, 60 comprimés',
  'Paracétamol 80 mg, suppositoires',
  'Paracétamol 500 mg, comprimés',
  'Paracétamol 1 g, comprimés',
  'Périndopril 5 mg, comprimés pelliculés',
  'Périndopril/indapamide 2,5 mg/0,625 mg, comprimés',
  'Ibuprofène 20 mg/ml, sirop',
  'Ibuprofène 400 mg, comprimés pelliculés',
  'Humalog Mix 25 KwikPen 100 U/ml, suspension injectable',
  'Humalog 100 U/ml, solution injectable',
  'EpiPen Jr 0,15 mg, solution injectable',
  'EpiPen 0,3 mg, solution injectable',
  'Augmentin 1 g/100 mg, poudre pour solution injectable',
  'Augmentin 500 mg/125 mg, comprimés pelliculés',
  'Aciclovir 5 %, crème',
  'Aciclovir 200 mg, comprimés',
  'Fucidin 30 mg, compresses imprégnées',
  'Fucidin 250 mg, comprimés pelliculés',
  'Tramadol 40 mg, flacon compte-gouttes',
  'Tramadol 50 mg, gélules',
  'Dafalgan 80 mg supp.',
  'Dafalgan 1 g compr.',
  'Dafalgan 500 mg compr.',
  'Gabapentine 600 mg compr.',
  'Gabapentine 100 mg gél.',
  'Diprosone 0,05 %, lotion, 30 ml',
  'Diprosone 0,05 %, crème, 30 g',
  'Bepanthen, solution, 100 ml',
  'Bepanthen, pommade, 30 g',
  'Priorix Tetra, vaccin, 1 seringue',
  'Priorix, vaccin, 1 seringue',
  'Dafalgan Codeine compr. efferv., 20 compr.',
  'Perdolan Compositum, comprimés, 30 comprimés',
  'Perdolan 500 mg, comprimés, 30 comprimés',
  'Insuline Mix25 100 unités/ml, stylo',
  'Insuline 100 unités/ml, stylo',
  'Efferalgan Codeine comp. efferv. 16',
  'Efferalgan 500 mg comp. efferv. 20',
  'Alprazolam AB 2 comp. 50',
  'Alprazolam EG 0,25 comp. 50',
];

test('a medicine that is typed without its strength is the one with the smallest strength', async () => {
  const here = testPractice();
  await load(here, 'drugs', header + products.map((name, index) => `${index + 1};${name}`).join('\n'));
  const search = fuzzySearch(await here.ask('get-drugs'), ({ full_name }) => full_name, { kind: 'product' });
  // Gives the place of the best match, or -1 if nothing was found, since no product has an empty
  // name.
  const taken = (typed: string) => products.indexOf(search(typed, 0.5).items[0]?.full_name ?? '');
  const typed = ['bisoprolol', 'biso 5', 'digox', 'clopidogrel', 'paracetamol', 'perindopril', 'ibuprofene'];
  // "digox" takes 5 and not 4, which has the same strength but divisible tablets; "clopidogrel"
  // takes the package of 60, not of 168; "perindopril" takes the single substance, although the
  // combination has a smaller number.
  expect(typed.map(taken)).toEqual([2, 1, 5, 7, 9, 11, 14]);
  // A small number that is no strength, another form and what is made for children don't come first.
  const others = ['humalog', 'epipen', 'augmentin', 'aciclovir', 'fucidin', 'tramadol'];
  // The 25 of "Mix 25" is part of a name, so "humalog" gives 16 and not 15.
  expect(others.map(taken)).toEqual([16, 18, 20, 22, 24, 26]);
  // Nor do abbreviated suppositories, a smaller amount than that of the tube or package, or a longer name.
  const names = ['dafalgan', 'gabapentine', 'diprosone', 'bepanthen', 'priorix', 'perdolan', 'insuline'];
  names.push('efferalgan', 'alprazolam');
  const meant = names.map(taken);
  // Compares names instead of places, so that a failure shows which product was taken.
  expect(meant.map((index) => products[index])).toEqual([
    'Dafalgan 500 mg compr.',
    'Gabapentine 100 mg gél.',
    'Diprosone 0,05 %, crème, 30 g',
    'Bepanthen, pommade, 30 g',
    'Priorix, vaccin, 1 seringue',
    'Perdolan 500 mg, comprimés, 30 comprimés',
    'Insuline 100 unités/ml, stylo',
    'Efferalgan 500 mg comp. efferv. 20',
    'Alprazolam EG 0,25 comp. 50',
  ]);
});

test('a loaded list of medicines serves every doctor, and old prescriptions keep their names', async () => {
  const here = testPractice();
  const { ask, db } = here;
  const patientId =
    db.run`INSERT INTO patients (title, address, surname, name, matricule) VALUES ('', '', 'Muller', 'Léa', '1985031512345')`
      .id;
  // Takes the first product whose name starts with the given text, and throws if there is none.
  const prescribe = async (start: string) => {
    const { full_name, medication_id } = (await ask('get-drugs')).find(({ full_name }) =>
      full_name.startsWith(start),
    )!;
    await ask('add-medications-list', {
      patientId,
      medicationBlocks: [{ line1: full_name, medicationId: medication_id }],
    });
  };
  // No list is loaded yet, so this medicine comes from the sample and has an id of the sample's
  // range.
  await prescribe('Ramipril');
  // Typed freely, without a medicationId. It is spelled just as the list loaded next will name one
  // of its packages.
  await ask('add-medications-list', { patientId, medicationBlocks: [{ line1: 'Alpha, 30 cp' }] });

  // Two packages of one product, told apart by cns_id 11 and 12, and a short row whose missing
  // cells count as empty.
  expect(
    await load(here, 'drugs', `${header}1;Alpha;7;11;30 cp;12,5;80\n1;Alpha;7;12;90 cp;30;80\n2;Bêta`),
  ).toEqual([]);
  await prescribe('Alpha, 90');
  // The array must match in length too: the sample is gone, and the name that was both typed and
  // loaded appears once. The price 12,5 comes back as 1250 cents.
  expect(await addDoctor().ask('get-drugs')).toMatchObject([
    { full_name: 'Alpha, 30 cp', price: 1250, coverage: 80, vmp_id: 7 },
    { full_name: 'Alpha, 90 cp', price: 3000 },
    { full_name: 'Bêta', price: null, vmp_id: null },
  ]);

  await load(here, 'drugs', `${header}2;Bêta`);
  // What somebody typed can still be searched, although the product of that name is gone.
  expect((await ask('get-drugs')).map(({ full_name }) => full_name)).toEqual(['Alpha, 30 cp', 'Bêta']);
  // The newest line comes first. "Alpha, 90 cp" and the sample's Ramipril are no longer in the
  // search list, yet their prescriptions still show the names.
  const lines = await ask('get-medications-list-by-patient-id', { patientId });
  expect(lines.map(({ full_name }) => full_name)).toEqual([
    'Alpha, 90 cp',
    'Alpha, 30 cp',
    'Ramipril 5 mg, comprimés',
  ]);
  // Counts the entries of the file, so 1, although the search also offers the typed name.
  expect((await ask('get-reference-lists')).drugs).toMatchObject({
    entries: 1,
    sample: false,
    fileName: 'list.txt',
  });
});

test('the official layouts of diagnoses and addresses are read as they are', async () => {
  const here = testPractice();
  // The code is written without a dot and padded with blanks. The row with "B24+0" must be skipped
  // without being reported, or the whole file would be refused.
  await load(
    here,
    'icd10-fr',
    latin('J069  |0|NNNNNN|0|INF.|Infection aiguë\r\nB24+0 |0|N|0|X|Extension\r\n'),
  );
  // Asked for German while just the French list is loaded: the official list wins over the German
  // sample.
  expect(await here.ask('fetch-icd10-codes-data', { language: 'de' })).toEqual([
    { code: 'J06.9', label: 'Infection aiguë' },
  ]);
  // From here on both languages are loaded, and the German list answers. This file is UTF-8, which
  // is accepted beside Latin-1.
  await load(here, 'icd10-de', '4;T;X;07;H65;H66.9;H66.9;H669;Mittelohrentzündung;x\n');
  expect(await here.ask('fetch-icd10-codes-data', { language: 'de' })).toEqual([
    { code: 'H66.9', label: 'Mittelohrentzündung' },
  ]);

  // The repeated row collapses into one entry, the same street with another postal code stays
  // separate, and the street with a blank code is passed over.
  const register = latin(
    street('Pétange', 'Rue Une', '4701').repeat(2) +
      street('Pétange', 'Rue Une', '4702') +
      street('Pétange', 'Rue Deux', '    '),
  );
  // The archive holds a second member, which must not be taken for the register.
  await load(here, 'addresses', zipSync({ RUE: latin('other'), 'TR.DICACOLO.RUCP': register }));
  expect(await here.ask('fetch-addresses-data')).toEqual([
    'Pétange, 4701, Rue Une',
    'Pétange, 4702, Rue Une',
  ]);
});

test('a bad file changes nothing, and says which line is wrong', async () => {
  const here = testPractice();
  // Among the less obvious cases, the blank line is counted, so the wrong price is in row 4. The
  // German case is a file in the French layout: without semicolons it has no field for a code. The
  // last one starts with the two letters of a ZIP file but can't be unpacked.
  const cases: [LoadableList, string | Uint8Array, Partial<ListProblem>][] = [
    ['drugs', 'nom\nAlpha', { row: 1, column: 'esante_id', rule: 'column' }],
    ['drugs', `${header}1;Alpha\n\n2;Bêta;;5;10 cp;cher;80`, { row: 4, column: 'prix', value: 'cher' }],
    ['drugs', `${header}1;Alpha\n1;Bêta`, { row: 3, rule: 'once' }],
    ['drugs', latin(`${header}1;Bêta`), { rule: 'utf8' }],
    ['drugs', header, { rule: 'empty' }],
    ['icd10-fr', 'J069|0|N|0|x|Infection\nJ070|0', { row: 2, rule: 'filled' }],
    ['icd10-de', 'J069|0|N|0|x|Infection', { row: 1, rule: 'icd10' }],
    [
      'addresses',
      street('Wiltz', 'Rue Une', '9530') + street('Wiltz', 'Rue Deux', '95'),
      { row: 2, rule: 'postalCode' },
    ],
    ['addresses', 'PK and no archive', { rule: 'register' }],
  ];
  const before = await here.ask('get-reference-lists');
  // Matching an array of one also proves that a single fault isn't reported twice.
  for (const [list, content, problem] of cases)
    expect(await load(here, list, content)).toMatchObject([problem]);
  expect(await here.ask('get-reference-lists')).toEqual(before);
});

test('the analyses follow the acts in use, and a code keeps its id', async () => {
  const { ask, db } = testPractice();
  const [first, second] = await ask('get-cns-codes-official-analyses');
  // Leaves out the first analysis, renames the second, and adds one act with nomenclature 60 and
  // one with 90. The latter must not turn up among the analyses.
  const text = `version;1\nvalable_depuis;2026-01-01\ncode;libelle;coefficient;nomenclature\n${second!.code};Renamed;1;60\nZZ1;New;1;60\nC1;Visit;1;90`;
  expect(await ask('load-nomenclature', { text })).toEqual({ problems: [] });

  expect(await ask('get-cns-codes-official-analyses')).toMatchObject([
    { id: second!.id, label: 'Renamed' },
    { code: 'ZZ1' },
  ]);
  // The first analysis is no longer offered, but its row must survive, since an earlier request
  // may still point to its id.
  expect(db.value`SELECT label FROM cns_codes_official WHERE id = ${first!.id}`).toBe(first!.label);
});

test('a list of the doctors’ acts alone leaves the analyses as they are, also where none was ever asked for', async () => {
  const { ask } = testPractice();
  // Hides the helper of the same name above: acts are loaded as text by an operation of their own.
  const load = (acts: string) =>
    ask('load-nomenclature', {
      text: `version;1\nvalable_depuis;2026-01-01\ncode;libelle;coefficient;nomenclature\n${acts}`,
    });
  const analyses = () => ask('get-cns-codes-official-analyses');
  await load('C1;Visit;1;90');
  // Nobody has asked for the analyses before this load, so the sample has to appear even though
  // the acts came first.
  expect(await analyses()).not.toEqual([]);
  expect(await ask('get-reference-lists')).toMatchObject({ analyses: { sample: true, loadedAt: null } });

  await load('ZZ1;Official;1;60\nC1;Visit;1;90');
  const official = await analyses();
  expect(official).toMatchObject([{ code: 'ZZ1' }]);
  // Two loads without any analysis follow the official one, and neither may empty the list or
  // bring back the sample.
  await load('C1;Visit;1;90');
  await load('C1;Visit;2;90');
  expect(await analyses()).toEqual(official);
  const colleague = addDoctor();
  // A doctor who is added afterwards gets the official analyses too, not the sample.
  expect(await colleague.ask('get-cns-codes-official-analyses')).toMatchObject([{ code: 'ZZ1' }]);
  expect(await ask('get-reference-lists')).toMatchObject({ analyses: { entries: 1, sample: false } });
});
