/*
 * Tests the rules through `runAllChecks` and a few helpers, mostly with real codes and the real
 * rule objects. The nomenclature and the rules are shared module state, so it is emptied before
 * each test and spies are removed after it. Tests that need remarks or known pages load their own
 * data with `initNomenclature`.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { blankCodeLine } from '#shared/billing/act-line.ts';
import { codes } from './codes.ts';
import {
  initNomenclature,
  isNomenclatureLoaded,
  pdfPageFromLine,
  pdfPageFromRef,
  RULES_LEVEL2,
  type RuleContext,
  runAllChecks,
} from './rules.ts';
import { requireTeeth } from './tooth-pass.ts';
import { formatAge, joinFrench } from './wording.ts';

const rowsOf = (...codes: string[]) => codes.map((code) => ({ code, suffixes: [], info: null }));
/**
 * Finds a rule by the start of its id and returns the shared object itself, so whatever a test
 * changes on it lasts into later tests.
 */
const rule = (id: string) => RULES_LEVEL2.find((one) => one.id.startsWith(id))!;

// With no codes loaded, the rules still run, but there are no textual remarks and no known pages.
beforeEach(() => initNomenclature({ codes: {} }));
afterEach(() => vi.restoreAllMocks());

test('articles speak first, then remarks, then circumstances, each with its level and reference', () => {
  const found = runAllChecks({ rows: rowsOf('PAP11'), age: 17 });
  expect(found.map(({ ruleId, level, ruleRef }) => [ruleId, level, ruleRef])).toEqual([
    ['L1-CODE-FIN-VIGUEUR', 1, 'Règlement grand-ducal du 9 janvier 2026'],
    ['L2-REM020-PAP11-CONDITIONS', 2, 'REM #20 / PDF l. 2243'],
    ['L2-REM020-PAP11-CONDITIONS', 2, 'REM #20 / PDF l. 2243'],
    ['L2-CTX-AGE', 2, 'PDF l. 2210-2211'],
  ]);
});

test('the empty suffix slots of an invoice line are no suffixes', () => {
  const { suffixes } = blankCodeLine();
  expect(runAllChecks({ rows: [{ code: 'GPD13', suffixes, info: null }] })).toEqual([]);
});

// The slips are a comma, lower case, two different letter groups, a descending range, an end
// without its letters, and spaces that leave a lone hyphen as an item.
test.each(['GXA11, GXD11', 'gxa11', 'GXD11-GXE19', 'GXD19-GXD11', 'GXD11-19', 'GXD11 - GXD19'])(
  'a slip in a list of codes is refused: %s',
  (list) => expect(() => codes(list)).toThrow('Neither a code nor a range'),
);

test('a rule that fails costs its own findings only, and the log names it', () => {
  const log = vi.spyOn(console, 'error').mockReturnValue();
  vi.spyOn(rule('L2-REM034-ALGOLOGIE-RESEAU'), 'check').mockImplementation(() => {
    throw new Error('broken');
  });
  const ids = runAllChecks({ rows: rowsOf('YVB11') }).map(({ ruleId }) => ruleId);
  // The other rule on the same remark and the context checks still report.
  expect(ids).toEqual(['L2-REM034-ALGOLOGIE-FREQ-ANNUAL', 'L2-CTX-NETWORK']);
  expect(log).toHaveBeenCalledWith('L2-REM034-ALGOLOGIE-RESEAU', expect.any(Error));
});

test('the host learns whether age and place matter to an invoice', () => {
  const readsOn = (...codes: string[]) => {
    const reads = new Set<PropertyKey>();
    const context: RuleContext = { rows: rowsOf(...codes), age: null, establishment: null, specialty: 'orl' };
    // `add` returns the set, which is truthy, so `&&` records the key and goes on to the real
    // value.
    runAllChecks(new Proxy(context, { get: (target, key) => reads.add(key) && Reflect.get(target, key) }));
    return ['age', 'establishment'].filter((field) => reads.has(field));
  };
  expect(readsOn('GPD13', 'GPD14', 'K1')).toEqual([]);
  expect(readsOn('C6')).toEqual(['age']);
  expect(readsOn('1C67')).toEqual(['establishment']);
});

test('a remark that no rule covers is shown as it stands', () => {
  const remark = (source_line: number, text?: string) => ({
    source_line,
    scope_codes: ['T1'],
    points: text === undefined ? [] : [{ text }],
  });
  // The first remark is dropped because a rule has 5992 as its `pdf_line`. The second is one
  // character too long and is cut at 200. The third has no text, and its page stays null, since
  // only exact lines count here: an estimate between 70 and 90 would have given 4.
  const remarques = [remark(5992, 'covered'), remark(70, 'a'.repeat(201)), remark(80)];
  initNomenclature({ codes: { T1: {} }, remarques, remLineToPage: { 70: 3, 90: 5 } });
  const found = runAllChecks({ rows: rowsOf('T2', 'T1') });
  expect(found).toMatchObject([
    {
      sev: 'info',
      codeIdx: 1,
      ruleId: 'L2-REM-PDF-70',
      msg: `[REMARQUE à vérifier hors mémoire] ${'a'.repeat(200)}…`,
      ruleRef: 'PDF l. 70',
      pdfPage: 3,
    },
    { msg: '[REMARQUE à vérifier hors mémoire] (règle textuelle)', pdfPage: null },
  ]);
  initNomenclature({ codes: {} });
  expect(isNomenclatureLoaded()).toBe(false);
  expect(runAllChecks({ rows: rowsOf('T1') })).toEqual([]);
});

test('lines between known pages are estimated', () => {
  initNomenclature({ codes: {}, remLineToPage: { 100: 5, 200: 7, 300: 7 } });
  const pages = [100, 150, 125, 10, 0, -900, 250, 400, Number.NaN].map(pdfPageFromLine);
  expect(pages).toEqual([5, 6, 6, 3, 3, 1, 7, 7, null]);
  initNomenclature({ codes: {}, remLineToPage: { 100: 5 } });
  // One known line gives no slope, so only that line has a page.
  expect([100, 101].map(pdfPageFromLine)).toEqual([5, null]);
});

test('a reference leads to the page of its line, or else of its remark', () => {
  rule('L2-REM136').pdf_page = 88;
  const [implant] = runAllChecks({ rows: rowsOf('DB95'), age: 17 });
  expect(implant).toMatchObject({ ruleId: 'L2-CTX-AGE', pdfPage: 88 });
  expect(pdfPageFromRef('REM #136 / PDF l. 9640')).toBe(88);
  initNomenclature({ codes: {}, remLineToPage: { 1500: 20, 1560: 26, 9640: 90 } });
  expect(pdfPageFromRef('REM #136 / PDF l. 9640')).toBe(90);
  // One line for each code of the rule
  const pages = runAllChecks({ rows: rowsOf('V10', 'V30') }).map(({ pdfPage }) => pdfPage);
  expect(pages).toEqual([21, 26]);
  // `restoreAllMocks` doesn't undo a plain assignment, so the page is reset by hand.
  rule('L2-REM136').pdf_page = null;
});

test('a reminder about a tooth is not an error where a rule is exempt', () => {
  const finding = {
    sev: 'info',
    codeIdx: 0,
    msg: 'une molaire',
    level: 1,
    ruleRef: '',
    pdfPage: null,
  } as const;
  const findings = ['L1-ART11-MIN-P', 'L2-REM135'].map((ruleId) => ({ ...finding, ruleId }));
  const severities = (toothKnown?: boolean) =>
    requireTeeth(findings, { rows: rowsOf('DS69'), toothKnown }).map(({ sev }) => sev);
  // Leaving `toothKnown` out raises the second reminder to an error; an explicit false raises
  // neither.
  expect(severities()).toEqual(['info', 'error']);
  expect(severities(false)).toEqual(['info', 'info']);
});

test('ages and lists read as French', () => {
  expect([1 / 365, 0.1, 1.5, 3.45, 70, null].map(formatAge)).toEqual([
    '1 jour',
    '37 jours',
    '18 mois',
    '3,5 ans',
    '70 ans',
    '',
  ]);
  expect([['a'], ['a', 'b', 'c']].map(joinFrench)).toEqual(['a', 'a, b et c']);
});
