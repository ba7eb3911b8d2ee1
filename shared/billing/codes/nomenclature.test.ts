/*
 * Takes CSV text through the parser, the table builder and the merge with a doctor's own codes,
 * checking the result of each stage. Most of the input is built from the same three opening lines,
 * so the row numbers in the expected problems depend on them. The last test leaves the literals
 * and compares the shipped tables with what the shipped list yields.
 */
import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { isCoveredByCns } from './cns-codes.ts';
import { nomenclatureFiles, withOwnCodes, withOwnCodesByName } from './code-tables.ts';
import { parseNomenclatureFile } from './nomenclature.ts';

/**
 * Version, date and a blank line fill rows 1 to 3, so the column names stand in row 4 and the
 * first act in row 5.
 */
const head = 'version;Édition 9\nvalable depuis;01/09/2026\n\n';
const list = `${head}Code;Libellé;Coefficient;Montant;Nomenclature;Sous-section;Suffixes;Marques;Remarque
C1;"Consultation ; au cabinet";11,95;;90;;EN;CAC  CAT;x
FX1;Forfait;;25,50;90;;;;
DS1;Soin dentaire;2.18;;92;;;;
ZD11;Bilan;1;;39;;;;
`;

test('an official list is read whatever its separator', () => {
  const { nomenclature, problems } = parseNomenclatureFile(`\uFEFF${list}\n`);
  expect(problems).toEqual([]);
  expect(nomenclature).toMatchObject({ version: 'Édition 9', validFrom: '2026-09-01', pdfUrl: '' });
  const files = nomenclatureFiles(nomenclature);
  // `toEqual` ignores undefined properties, so an act without an amount needs no `tarif` here.
  expect(files['cnsCodes.json']).toEqual([
    { code: 'C1', desc: 'Consultation ; au cabinet', coefficient: '11,95', nomenclatureNo: '90' },
    { code: 'FX1', desc: 'Forfait', coefficient: '', nomenclatureNo: '90', tarif: '25,50' },
    { code: 'DS1', desc: 'Soin dentaire', coefficient: '2.18', nomenclatureNo: '92' },
    { code: 'ZD11', desc: 'Bilan', coefficient: '1', nomenclatureNo: '39' },
  ]);
  // ZD11 is among the codes above but not here, because the rules take only acts of nomenclatures
  // 90 and 92.
  expect(files['cnsLivreBleu.json']).toEqual({
    meta: { version: 'Édition 9', validFrom: '2026-09-01', pdfUrl: '', sample: false },
    remarques: [],
    codes: {
      C1: { d: 'Consultation ; au cabinet', doc: 'M', c: 11.95, as: ['E', 'N'], m: ['CAC', 'CAT'] },
      FX1: { d: 'Forfait', doc: 'M', t: 25.5 },
      DS1: { d: 'Soin dentaire', doc: 'D', c: 2.18 },
    },
  });
  // The separator is read from the character after "Code" in the heading row, so the comma in this
  // label must not split it.
  const tabbed = list
    .replace('"Consultation ; au cabinet"', 'Consultation, au cabinet')
    .replaceAll(';', '\t');
  expect(parseNomenclatureFile(tabbed)).toMatchObject({
    problems: [],
    nomenclature: { acts: { length: 4 } },
  });
});

test('remarks stand in the same list, and are no acts', () => {
  const remarks = (rows: string) =>
    parseNomenclatureFile(
      `${head}code;libelle;coefficient;nomenclature;chapitre;page;regle;codes_exiges\nC1;Visite;1;90\n${rows}`,
    );
  // The quoted line break keeps the first remark in one row, and "À lire" is folded to the key
  // `a_lire`.
  const { nomenclature, problems } = remarks(
    ';"Un\nDeux";;90;Visites;12;À lire\nc1 C2;Jamais seuls;;90;Visites;;exige;C3\n',
  );
  expect(problems).toEqual([]);
  const files = nomenclatureFiles(nomenclature);
  expect(files['cnsCodes.json']).toHaveLength(1);
  expect(files['cnsLivreBleu.json'].remarques).toMatchObject([
    { kind: 'text', codes: [], doc: 'M', ch: 'Visites', text: 'Un\nDeux', page: 12 },
    { kind: 'requires', codes: ['C1', 'C2'], requires: ['C3'] },
  ]);
  // C1 fills row 5, so these are rows 6 to 9. A "non-cumul" needs two codes, and a text without
  // codes needs a chapter.
  const mistakes = 'C1;;;;;;peut-être\nC1;Seul;;;;;non-cumul\nC1;Seul;;;;p. 3;exige\n;Partout;;;;;à lire\n';
  expect(remarks(mistakes).problems.map(({ row, column }) => `${row} ${column}`)).toEqual([
    ...['6 regle', '6 libelle', '7 code', '8 codes_exiges', '8 page', '9 code'],
  ]);
});

test('every mistake is told with its row', () => {
  const told = (text: string) =>
    parseNomenclatureFile(text).problems.map(({ row, column, value }) => `${row} ${column} ${value}`.trim());
  // Row 6 is empty and skipped, yet still counted. C4 in row 8 has neither coefficient nor amount,
  // and c5 repeats C5 because case is ignored.
  const wrong = 'C 2;Visite;1;90\n;;;\nC3;;x;\nC4;Visite;;90\nC5;Visite;1;90\nc5;Visite;1;90\n';
  expect(told(`${head}code;libelle;coefficient;nomenclature\n${wrong}`)).toEqual([
    '5 code C 2',
    '7 libelle',
    '7 coefficient x',
    '7 nomenclature',
    '8 coefficient',
    '10 code c5',
  ]);
  // Problems of the opening lines are all told as row 1, even for the date in row 2. With required
  // columns missing, the acts themselves aren't checked.
  expect(told('version;\nvalable_depuis;31/02/2026\ncode;libelle;prix\nC1;Visite;5\n')).toEqual([
    '1 version',
    '1 valable_depuis 31/02/2026',
    '3 coefficient',
    '3 nomenclature',
  ]);
  // Text that is no list must yield problems instead of throwing: three for the opening lines and
  // one for each required column.
  expect(told('PK\u0003\u0004\uFFFD').length).toBeGreaterThan(3);
});

test('own codes stand in front of official ones', () => {
  const files = nomenclatureFiles(parseNomenclatureFile(list).nomenclature);
  const own = [
    { code: 'C1', desc: 'Mon tarif', coefficient: '60', send_to_cns: null },
    { code: 'R1', desc: 'Rapport', coefficient: '76', send_to_cns: 1 },
    { code: 'R2', desc: 'Rapport', coefficient: '80', send_to_cns: null },
  ];
  const byCode = withOwnCodes(files['cnsCodesIndexesByCode.json'], own);
  expect(byCode.C1).toMatchObject({
    desc: 'Mon tarif',
    nomenclatureNo: '0',
    nomenclature: { coefficient: '11,95' },
  });
  // C1 stays covered through the official act it overrides and R1 because it is sent; R2 has
  // neither.
  expect(['C1', 'R1', 'R2', 'FX1'].map((code) => isCoveredByCns(byCode, code))).toEqual([
    true,
    true,
    false,
    true,
  ]);
  const byName = withOwnCodesByName(files['cnsCodesIndexes.json'], own);
  // Four official and three own entries: the own C1 has another label, so by name it replaces
  // nothing.
  expect(Object.keys(byName)).toHaveLength(7);
  expect(byName['R1: Rapport']?.nomenclatureNo).toBe('-1');
});

test('the shipped tables are those of the shipped list, which says that it is an example', () => {
  const read = (name: string) =>
    readFileSync(new URL(`../../../resources/nomenclature/${name}`, import.meta.url), 'utf8');
  const { nomenclature, problems } = parseNomenclatureFile(read('nomenclature.csv'));
  expect(problems).toEqual([]);
  expect(nomenclature.acts.every(({ exemple }) => exemple)).toBe(true);
  for (const [name, table] of Object.entries(nomenclatureFiles(nomenclature))) {
    // Compares the text, so the order of keys counts too; only blanks around the file's content
    // are ignored.
    expect(JSON.stringify(table) === read(name).trim(), `${name}: run tools/nomenclature.mjs`).toBe(true);
  }
});
