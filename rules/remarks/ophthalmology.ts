/*
 * Checks the acts of a session against the cumulation remarks and labels of the ophthalmology
 * chapter. A rule is a list of points that wordingRule merges and runs over the same acts and
 * context. Plain exclusions and unit limits come from the shared helpers, while cases that need
 * counting or several outcomes go to the functions below the list. Those functions select rows and
 * pass them to tell with a message, so an empty selection reports nothing. No state is kept
 * between calls.
 */
import { actUnits, distinctCodes, isMainTechnicalAct, isMedical, OPHTHALMOLOGY_CHAPTER } from '../acts.ts';
import { codes } from '../codes.ts';
import {
  beside,
  eachCode,
  firstOf,
  flag,
  type Point,
  type PointFinding,
  tell,
  unitCapByRole,
  unless,
  when,
} from '../points.ts';
import { choose } from '../rows.ts';
import { wordingRule } from '../rule.ts';
import type { Act, RuleContext, RuleRow } from '../types.ts';
import { joinFrench } from '../wording.ts';

/**
 * Feeds both the check and the sentence shown to the user, so an edit changes the two together.
 * YXA61 to YXA64 are absent, which is how anteriorChamberWash finds them among the unlisted codes
 * and adds its note on cataract surgery.
 */
const YXF12_COMPANIONS = 'YXA51 YXA66 YXF13 YXQ26 YXF15 YXF16 YXB14 YXB15 YXB16 YXB17 YXQ27 YXQ28 YXF19';
/**
 * Unlike the list for YXF12, this one holds YXA61 to YXA64, so besideYXQ26 accepts a lens
 * extraction.
 */
const YXQ26_COMPANIONS =
  'YHK11 YXA42 YXA66 YXA67 YXA54 YXA57 YXA58 YXA59 YXF12 YXA61 YXA62 YXA63 YXA64 YXF13 YXF14 YXF15 YXF16 YXA68 YXQ24 YXQ25 YXF19';
/**
 * One of these in the session satisfies the label of YXA64 and silences both points of its check.
 * Without them, YXQ22 leads to a warning, and its absence to a finding that voids the row. YXA64
 * must stay out of this list, or it would satisfy its own condition.
 */
const LENS_EXTRACTION_CODES = 'YXA61 YXA62 YXA63 YXF19';
/**
 * These fees share one allowance: oneApplianceFee adds up their units, so YCJ11 with YCJ21 already
 * makes two.
 */
const APPLIANCE_FEE_CODES = 'YCJ11 YCJ12 YCJ21 YCJ22 YCJ31 YCJ32';
const ONE_PER_EYE = 'mis en compte « par œil » (libellé) : une unité par œil';

/** Chapter 4 of the technical acts, section by section. */
export const OPHTHALMOLOGY_RULES = [
  wordingRule('OPH-S1-EXAMENS', 'REMARQUE Ophtalmologie Section 1 pt 15', [
    when(isExamination, examinationsOnce),
  ]),
  wordingRule('OPH-S2-PAUPIERES', 'REMARQUE Ophtalmologie Section 2 pt 7', [
    neverWith('YXD15', 'YXA25 YXD11 YXD12 YXD16', 'REMARQUE pt 7'),
    eachCode('YXD12 YXD14', (code) =>
      unitCapByRole(
        1,
        code,
        '« unilatérale » (libellé) : les deux côtés en une séance forment une opération bilatérale, une seule ligne avec le suffixe B (Art. 9)',
        { sev: 'warning' },
      ),
    ),
    beside(
      'YXA23 YXA24',
      'YXA19 YXA21 YXA22',
      "{code} : reconstruction « secondaire après ablation d'une tumeur » (libellé) — faite dans la même séance que l'ablation ({others}), elle est primaire ; possible seulement pour une autre paupière.",
      { sev: 'warning' },
    ),
  ]),
  wordingRule('OPH-S3-CORNEE', 'REMARQUE Ophtalmologie Section 3 pts 2, 7', [
    eachCode('YXB11 YXD17', (code) =>
      unitCapByRole(2, code, 'une seule injection par œil et par séance (REMARQUE pt 2)'),
    ),
    when('YXD17', injectionsTogether),
    neverWith('YXA46', 'YXA61 YXA62 YXA63', 'REMARQUE Section 3 pt 7 et Section 4 pt 5'),
    eachCode('YXA33 YXA35 YXA41', (code) => unitCapByRole(2, code, ONE_PER_EYE)),
    beside(
      'YXA52',
      'YXQ15 YXQ16',
      "YXA52 : « Descemetorhexis sans kératoplastie endothéliale » (libellé) — avec {others} dans la même séance, seulement si la greffe porte sur l'autre œil ou n'est pas endothéliale.",
      { sev: 'warning' },
    ),
  ]),
  wordingRule('OPH-S4-CRISTALLIN', 'REMARQUE Ophtalmologie Section 4 pts 1, 8', [
    when('YXF12', anteriorChamberWash),
    neverWith('YXF14', 'YXA65', 'REMARQUE pt 8'),
    unless(
      LENS_EXTRACTION_CODES,
      firstOf(
        beside(
          'YXA64',
          'YXQ22',
          "YXA64 : « lors d'extraction du cristallin ou phaco-émulsification » (libellé) — YXQ22 porte sur un cristallin artificiel ; à vérifier.",
          { sev: 'warning' },
        ),
        flag(
          'YXA64',
          "YXA64 : « lors d'extraction du cristallin ou phaco-émulsification » (libellé) — aucune extraction du cristallin dans la séance (YXA61, YXA62, YXA63 ou YXF19).",
          { voids: 'row' },
        ),
      ),
    ),
  ]),
  wordingRule('OPH-S5-RETINE', 'REMARQUE Ophtalmologie Section 5 pt 2', [
    when('YXQ26', besideYXQ26),
    beside(
      'YXF17',
      'YXB14 YXB15 YXB16 YXB17',
      "YXF17 : « Endotamponnement par gaz sans vitrectomie » (libellé) — avec {others} dans la même séance, seulement si la vitrectomie porte sur l'autre œil.",
      { sev: 'warning' },
    ),
  ]),
  wordingRule('OPH-S7-FORFAITS', 'REMARQUE Ophtalmologie Section 7 pt 7', [
    when(APPLIANCE_FEE_CODES, oneApplianceFee),
  ]),
];

/** The code and any of the others exclude each other: one error, which cancels them all. */
function neverWith(code: string, others: string, ref: string): Point {
  const list = codes(others);
  // The point needs only its own code: without it there is no row to report on, whatever barred
  // acts are present.
  return {
    needs: [code],
    find(acts, context) {
      const [own, barred] = [choose(code).of(acts, context), choose(others).of(acts, context)];
      // With a single barred code, as YXA65 for YXF14, the message already names it, so the list
      // of those present would repeat it.
      const present = list.length > 1 ? ` — présent : {others}` : '';
      const message = `{code} n'est pas cumulable avec ${joinFrench(list)}${present} (${ref}).`;
      const found = tell(barred.length ? own.slice(0, 1) : [], message, context, {}, { others: barred });
      // Sets the cancelled rows to those of both sides. YXD15 at index 0 with YXA25 at 2 and YXD11
      // at 3 gives one finding, on row 0, with voids 0, 2 and 3.
      return found.map((finding) => ({ ...finding, voids: [...own, ...barred].map(({ index }) => index) }));
    },
  };
}

function isOphthalmologySection(row: RuleRow, section: number): boolean {
  // The space and hyphen after the number keep a Section 10 from passing for Section 1. A row
  // without info or section gives false.
  return (
    isMedical(row) &&
    row.info?.ch === OPHTHALMOLOGY_CHAPTER &&
    Boolean(row.info.se?.startsWith(`Section ${section} - `))
  );
}

function isExamination(row: RuleRow) {
  return isOphthalmologySection(row, 1);
}

function examinationsOnce(acts: Act[], context: RuleContext): PointFinding[] {
  return distinctCodes(acts.filter(isExamination))
    .filter((code) => code !== 'YGA11')
    .flatMap((code) => {
      // The limit holds for one code at a time: two different examinations with one unit each
      // pass, two units of the same one do not. YZQ12 counts per eye and may reach two.
      const [max, text] =
        code === 'YZQ12'
          ? [2, ONE_PER_EYE]
          : [1, 'les codes de la section 1 ne sont pas cumulables avec eux-mêmes (REMARQUE pt 15)'];
      return unitCapByRole(max, (act) => act.code === code, text).find(acts, context);
    });
}

/** Two injections a session at most, if the remark means both codes together. */
function injectionsTogether(acts: Act[], context: RuleContext): PointFinding[] {
  const injections = ['YXB11', 'YXD17'].map((code) => acts.filter((act) => act.code === code));
  const units = injections.map(actUnits);
  const total = actUnits(injections.flat());
  // At 0 units there is no pair to add up, and above 2 the limit per code in the same rule already
  // applies. So 1 + 1 is silent, 2 + 1 and 2 + 2 warn, and 3 + 1 is left to that limit.
  if (total <= 2 || units.some((count) => count < 1 || count > 2)) return [];
  const message = `YXB11 + YXD17 : ${total} injections dans la séance — deux au plus si « une seule injection par oeil et par séance » (REMARQUE pt 2) vise les deux codes ensemble.`;
  return tell(injections[1]!.slice(0, 1), message, context, { sev: 'warning' });
}

/** The acts billed beside a code: those that its remark names, others of the chapter, and the rest. */
function partitionCompanionActs(acts: Act[], code: string, companions: string) {
  const allowed = new Set(codes(companions));
  const others = acts.filter((act) => act.code !== code && isMainTechnicalAct(act));
  const unlisted = others.filter((act) => !allowed.has(act.code));
  const isOfChapter = (act: Act) => isMedical(act) && act.info?.ch === OPHTHALMOLOGY_CHAPTER;
  // Listed acts come back as codes, since they are only named in a text. The two unlisted groups
  // stay acts, because the callers pass them on as the others of a finding.
  return {
    listed: distinctCodes(others.filter((act) => allowed.has(act.code))),
    chapter4: unlisted.filter(isOfChapter),
    other: unlisted.filter((act) => !isOfChapter(act)),
  };
}

function anteriorChamberWash(acts: Act[], context: RuleContext): PointFinding[] {
  const { listed, chapter4, other } = partitionCompanionActs(acts, 'YXF12', YXF12_COMPANIONS);
  const unlisted = [...distinctCodes(chapter4), ...distinctCodes(other)];
  const cataract = unlisted.filter((code) => codes('YXA61-YXA64').includes(code));
  const condition = `YXF12 : ne peut être mis en compte qu'avec ${joinFrench(codes(YXF12_COMPANIONS))} (REMARQUE pt 1)`;
  const washExcluded = cataract.length
    ? ` Le libellé exclut en outre le lavage fait lors d'une chirurgie de la cataracte (${cataract.join(', ')}), sauf sur l'autre œil.`
    : '';
  const rows = acts.filter((act) => act.code === 'YXF12');
  // Fails under both readings of the remark, as a condition and as a closed list, so both sides
  // are cancelled. YXF12 with only YXA61 ends here.
  if (!listed.length && chapter4.length) {
    const message = `${condition} — présent hors liste : ${unlisted.join(', ')}.${washExcluded}`;
    return tell(rows, message, context, { voids: 'both' }, { others: chapter4 });
  }
  // Here the verdict depends on the reading, hence a warning: YXF12 with YXF13 and YXA61 has one
  // listed companion and one unlisted. YXF12 beside nothing but an act of another chapter also
  // comes here.
  if (unlisted.length) {
    const beside = listed.length ? ` (${listed.join(', ')} y figure)` : '';
    const message = `${condition} — ${unlisted.join(', ')} n'en fait pas partie${beside} ; interdit si la liste est limitative.${washExcluded}`;
    return tell(rows, message, context, { sev: 'warning' });
  }
  // Nothing unlisted is left at this point: a listed companion keeps the rule silent, and YXF12
  // alone gets the information.
  return tell(
    listed.length ? [] : rows,
    `${condition} — lue comme une condition, cette phrase exige l'un de ces codes dans la séance ; lue comme la liste des seuls cumuls permis, YXF12 seul reste facturable.`,
    context,
    { sev: 'info' },
  );
}

function besideYXQ26(acts: Act[], context: RuleContext): PointFinding[] {
  // The listed companions are not read, so unlike for YXF12, a listed act does not soften the
  // finding about an unlisted one.
  const { chapter4, other } = partitionCompanionActs(acts, 'YXQ26', YXQ26_COMPANIONS);
  const condition = `YXQ26 : ne peut être mis en compte qu'avec ${joinFrench(codes(YXQ26_COMPANIONS))} (REMARQUE pt 2)`;
  // A row of YXQ26 can get two findings, one for unlisted acts of the chapter and one for acts
  // outside it. YXQ26 alone gets none.
  return choose('YXQ26')
    .of(acts, context)
    .flatMap((act) => [
      ...tell(
        chapter4.length ? [act] : [],
        `${condition} — présent hors liste : {others}.`,
        context,
        { voids: 'both' },
        { others: chapter4 },
      ),
      ...tell(
        other.length ? [act] : [],
        `${condition} — {others}, hors du chapitre 4, n'en fait pas partie ; à vérifier.`,
        context,
        { sev: 'warning' },
        { others: other },
      ),
    ]);
}

/** The fee for the appliance follows YCM11, which is billed once a session. */
function oneApplianceFee(acts: Act[], context: RuleContext): PointFinding[] {
  const fees = choose(APPLIANCE_FEE_CODES).of(acts, context);
  const units = actUnits(fees);
  if (units <= 1) return [];
  const message = `${distinctCodes(fees).join(' + ')} : ${units} forfaits d'utilisation d'appareil dans la séance — le forfait suit YCM11 (Section 7 pt 7), qui ne se met en compte qu'une fois par séance (Section 1 pt 15).`;
  // The first fee stands and the second row takes the warning. If a single row holds all the
  // units, there is no second one and the row takes it itself.
  return tell([fees[1] ?? fees[0]!], message, context, { sev: 'warning' });
}
