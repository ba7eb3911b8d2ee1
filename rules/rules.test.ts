/*
 * Runs the rules on invoices written as short text and compares the findings with those noted
 * beside them in cases.txt. The cases are read and parsed once while the file loads, then become a
 * group of tests per rule id, and contextOf turns an invoice line into the context that the engine
 * takes. The constants supply chapter, section and label for the codes that need them. Two closing
 * tests look at the whole set: that rules have cases for both speaking and staying silent, and
 * that scope codes do not hide a finding.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, describe, expect, test, vi } from 'vitest';
import {
  initNomenclature,
  type NomenclatureEntry,
  RULES_LEVEL1,
  RULES_LEVEL2,
  type RuleContext,
  runAllChecks,
} from './rules.ts';

/** The cases stand in cases.txt, which says how to read it. Codes that need more than their name are here. */

const medical = { doc: 'M', partie: 'ACTES TECHNIQUES' } as const;
const dental = { doc: 'D', partie: 'ACTES TECHNIQUES' } as const;
const general = { doc: 'M', partie: 'ACTES GENERAUX' } as const;
/**
 * Has a chapter but no section, which suits acts where only the chapter matters. The constants
 * below add a section where a rule reads it.
 */
const surgery = { ...medical, ch: 'Chapitre 2 - Chirurgie' };
const thorax = { ...surgery, se: 'Section 5 - Chirurgie du thorax et du cou' };
const digestive = { ...surgery, se: "Section 6 - Chirurgie de l'appareil digestif" };
const imaging = {
  ...medical,
  ch: 'Chapitre 8 - Imagerie médicale, radiologie interventionnelle, radiothérapie',
};
const radiograph = { ...imaging, se: 'Section 1 - Radiodiagnostic' };
const echography = {
  ...imaging,
  se: 'Section 3 - Imagerie médicale utilisant les agents physiques',
  ss: 'Sous-section 1 - Echographies',
  d: 'Echographie',
};
const interventional = { ...imaging, se: 'Section 5 - Radiologie interventionnelle' };
const consultation = {
  ...general,
  ch: 'Chapitre 1 - Consultations',
  se: 'Section 1 - Consultations normales',
};
const hospital = { ...general, ch: 'Chapitre 4 - Traitement hospitalier' };
const visit = { ...general, ch: 'Chapitre 2 - Visites' };
const gynaecology = { ...medical, ch: 'Chapitre 6 - Gynécologie' };
/**
 * Without a section, such an act does not count as lying outside the bladder sections. MZZ01 in
 * Section 2 does, MZZ02 in Section 5 does not.
 */
const urology = { ...medical, ch: 'Chapitre 5 - Urologie' };
const ent = { ...medical, ch: 'Chapitre 3 - Oto-Rhino-Laryngologie' };
const eyes = { ...medical, ch: 'Chapitre 4 - Ophtalmologie' };
/**
 * The section text must begin with the number, a space and a hyphen, because the ophthalmology
 * rules recognise an examination by that prefix.
 */
const eyeExamination = { ...eyes, se: 'Section 1 - Examens' };
/**
 * Also serves acts of other sections, such as YXQ26: the companion checks for YXF12 and YXQ26 read
 * the chapter, not the section. YXZ99 is in neither companion list and so plays the unlisted act.
 */
const lens = { ...eyes, se: 'Section 4 - Cristallin' };
const dentalCare = { ...dental, ch: 'Chapitre 1 - Soins gingivaux et dentaires' };
const dentalConsultation = {
  doc: 'D',
  partie: 'ACTES GENERAUX',
  ch: 'Chapitre 1 - Consultations du médecin-dentiste',
} as const;
const dentalVisit = { ...dentalConsultation, ch: 'Chapitre 2 - Visites du médecin-dentiste' };

/**
 * An entry sets only what a rule reads, and a later key replaces one from the spread, as in C34,
 * which keeps the consultation chapter but moves to Section 2. A code that is missing here is
 * still usable in a case: its row then has null as info. The capital in the label of 2V61 checks
 * that the search for its wording ignores case.
 */
const CODES: Record<string, NomenclatureEntry> = {
  // Technical acts by coefficient; TE admits suffixes, TC a consultation beside it
  T40: { ...surgery, c: 40 },
  T30: { ...surgery, c: 30 },
  T20: { ...surgery, c: 20 },
  T10: { ...surgery, c: 10 },
  T10b: { ...surgery, c: 10 },
  TE: { ...surgery, as: ['E', 'C', 'K', 'Z'], ms: ['N'], c: 5 },
  TC: { ...surgery, c: 5, m: ['CAC'] },
  TT: { ...surgery, c: 5, m: ['CAT'] },
  TP: { ...surgery, c: 5, d: 'Psychothérapie' },
  TB: { ...surgery, d: 'Cure de hernie bilatérale' },
  TS: { ...surgery, d: 'Ablation du rein, avec curage bilatéral' },
  ACM1: { ...surgery, d: 'Greffe. APCM pour une pathologie maligne ; ACM', m: ['APCM', 'ACM'] },
  T40X: { ...surgery, t: 30 },
  T40M: { ...surgery, t: 12 },
  FILM: { ...radiograph, d: 'Film 24 x 30' },
  C1: { ...consultation, c: 5 },
  C2: consultation,
  C14: consultation,
  C34: { ...consultation, se: 'Section 2 - Consultations majorées' },
  C45: { ...consultation, se: 'Section 3 - Consultations à tarif spécial' },
  V1: { ...visit, se: 'Section 1 - Visites en milieu extra-hospitalier' },
  V5: {
    ...visit,
    se: 'Section 1 - Visites en milieu extra-hospitalier',
    d: 'Visite de nuit demandée et faite entre 22 et 7 heures',
  },
  V20: { ...visit, se: 'Section 2 - Visites en milieu hospitalier' },
  K1: { ...general, ch: 'Chapitre 3 - Déplacements' },
  F29: { ...hospital, se: 'Section 2 - Gériatrie' },
  F31: { ...hospital, se: 'Section 3 - Traitement hospitalier', d: '3e jour' },
  F32: { ...hospital, se: 'Section 3 - Traitement hospitalier', d: 'du 2e au 5e jour' },
  F33: { ...hospital, se: 'Section 3 - Traitement hospitalier', d: '1er jour' },
  F34: { ...hospital, se: 'Section 12 - Soins intensifs', d: '5e jour' },
  F44: hospital,
  F45: hospital,
  F85: { ...hospital, se: 'Section 8 - Soins palliatifs' },
  R1: { ...general, ch: 'Chapitre 5 - Rapports', se: 'Section 1 - Rapports au médecin traitant' },
  E8: { ...general, ch: 'Chapitre 6 - Examens à visée préventive et de dépistage' },
  G13: { ...general, ch: 'Chapitre 7 - Forfaits médicaux pour surveillance des cures thermales' },
  HSA02: thorax,
  HQA02: thorax,
  HNQ06: thorax,
  '2C21': thorax,
  SMA13: thorax,
  SMA50: thorax,
  SZA11: thorax,
  LGQ01: digestive,
  LGR01: digestive,
  LVC01: digestive,
  LMC03: digestive,
  LCF01: digestive,
  LXX01: digestive,
  '2V61': { ...surgery, d: "Arthrodèse, Quelle que soit l'étendue" },
  '2V62': { ...surgery, d: 'Arthrodèse' },
  VAS01: { ...surgery, se: 'Section 9 - Chirurgie vasculaire' },
  HXX01: interventional,
  '8P81': interventional,
  '8V10': { ...radiograph, c: 10 },
  '8V11': { ...radiograph, c: 10 },
  '8S01': radiograph,
  '8S42': radiograph,
  '8S50': radiograph,
  '8E01': echography,
  '8E13': echography,
  '8E25': { ...echography, d: 'Contrôle par imagerie' },
  '8V95': { ...radiograph, d: 'Contrôle radioscopique' },
  '8N50': { ...imaging, se: 'Section 4 - Diagnostic par les isotopes radioactifs' },
  UE1: { ...surgery, d: 'Ponction sous contrôle échographique' },
  UR1: { ...surgery, d: 'Pose de sonde, avec contrôle par imagerie' },
  UN1: { ...surgery, d: 'Ponction échoguidée, échographie non comprise' },
  '1S31': { ...medical, ch: 'Chapitre 1 - Médecine générale - Spécialités non chirurgicales' },
  '1M45': { ...medical, ch: 'Chapitre 1 - Médecine générale - Spécialités non chirurgicales' },
  '1N51': { ...medical, ch: 'Chapitre 1 - Médecine générale - Spécialités non chirurgicales' },
  GND99: { ...ent, se: 'Section 2 - Nez et sinus' },
  GZX99: { ...ent, se: 'Section 5 - Divers' },
  MAQ12: urology,
  MAQ12X: urology,
  MGD11: urology,
  MGQ16: urology,
  MND11: urology,
  MZZ01: { ...urology, se: 'Section 2 - Rein', as: ['E'] },
  MZZ02: { ...urology, se: 'Section 5 - Vessie', as: ['E'], d: 'Cystotomie par voie ouverte' },
  MZZ03: { ...urology, se: 'Section 5 - Vessie', as: ['E'], d: 'Cystoscopie avec abord direct' },
  LZZ01: {
    ...medical,
    ch: 'Chapitre 1 - Médecine générale - Spécialités non chirurgicales',
    se: 'Section 6 - Hépato-Gastro-Entérologie',
    as: ['E'],
  },
  LWD16: digestive,
  GDE12: { ...ent, se: 'Section 2 - Nez et sinus' },
  GDE13: { ...ent, se: 'Section 2 - Nez et sinus' },
  NVD11: gynaecology,
  NTD11: gynaecology,
  NVD99: { ...gynaecology, ss: "Sous-section 5 - Actes obstétricaux pendant le travail et l'accouchement" },
  NOB01: { ...gynaecology, se: 'Section 1 - Obstétrique' },
  NXD13: { ...gynaecology, c: 10 },
  NXD14: { ...gynaecology, c: 20 },
  NXA11: { ...gynaecology, c: 5 },
  NCJ11: { ...gynaecology, t: 25 },
  YGA11: eyeExamination,
  YZQ12: eyeExamination,
  YGQ01: eyeExamination,
  YXF12: lens,
  YXQ26: lens,
  YXF13: lens,
  YXA64: lens,
  YXZ99: lens,
  A7S1: { ...medical, ch: 'Chapitre 7 - Anesthésie - Réanimation', se: 'Section 1 - Anesthésie' },
  '7A12': { ...medical, ch: 'Chapitre 7 - Anesthésie - Réanimation' },
  ISO: { ...medical, ch: 'Chapitre 7', d: 'Acte isolé uniquement cumulable avec les frais de déplacement' },
  DC1: dentalConsultation,
  DV1: dentalVisit,
  DV2: { ...dentalVisit, d: 'Visite de nuit entre 22 et 7 heures' },
  DK1: { doc: 'D', partie: 'ACTES GENERAUX', ch: 'Chapitre 3 - Déplacements du médecin-dentiste' },
  DF1: {
    doc: 'D',
    partie: 'ACTES GENERAUX',
    ch: 'Chapitre 4 - Traitement hospitalier stationnaire du médecin-dentiste',
  },
  DS10: { ...dentalCare, se: 'Section 2 - Soins', c: 10 },
  DS16: { ...dentalCare, se: 'Section 1 - Soins gingivaux', c: 16 },
  DS30: { ...dentalCare, c: 20, m: ['DSD'] },
  DS47: { ...dentalCare, m: ['DSD'] },
  DS61: { ...dental, ch: 'Chapitre 2 - Avulsions dentaires' },
  DX40: { ...dental, ch: 'Chapitre 3 - Extractions chirurgicales', c: 40 },
  DX30: { ...dental, ch: 'Chapitre 3 - Extractions chirurgicales', c: 30 },
  DX20: { ...dental, ch: 'Chapitre 3 - Extractions chirurgicales', c: 20 },
  DB40: { ...dental, ch: 'Chapitre 5 - Prothèse dentaire adjointe' },
  DB60: { ...dental, ch: 'Chapitre 7 - Prothèse conjointe' },
  DB97: { ...dental, ch: "Chapitre 4 - Pose d'implant(s) osseux sur le crâne et la face" },
  DN11: { ...dental, ch: 'Chapitre 10 - Radiodiagnostic' },
  DN11X: { ...dental, ch: 'Chapitre 10 - Radiodiagnostic', d: "Location d'appareil" },
  DN12: { ...dental, ch: 'Chapitre 10 - Radiodiagnostic' },
  DN12X: { ...dental, ch: 'Chapitre 10 - Radiodiagnostic', d: "Location d'appareil" },
};

interface Case {
  /**
   * Kept as written, since it also serves as the title of the test.
   */
  invoice: string;
  /**
   * The row indexes count from 0 here, as in the engine's findings, while cases.txt counts from 1.
   * The words need only be a part of the message.
   */
  findings: { sev: string; codeIdx: number; words: string; voids?: number[] }[];
}

function readCases(): [id: string, cases: Case[]][] {
  // Resolved from the folder of this module, so the tests do not depend on the directory they are
  // started from.
  const text = readFileSync(join(import.meta.dirname, 'cases.txt'), 'utf8');
  // Comment lines go first, together with their line break, so that a comment inside a block does
  // not leave an empty line that would split it in two.
  return text
    .replace(/^#.*\n/gm, '')
    .split(/\n\n+/)
    .filter((block) => block.trim())
    .map((block) => {
      // The first line of a block is the id of the rule, and the remaining lines are its cases.
      const [id, ...lines] = block.trim().split('\n');
      return [id!, lines.map(readCase)];
    });
}

function readCase(line: string): Case {
  // A line without a separator has no findings and states that the rule must stay silent on that
  // invoice.
  const [invoice, ...findings] = line.trim().split(' | ');
  return {
    invoice: invoice!,
    findings: findings.flatMap((finding) => {
      // Reads for example "1 3 error cancels 2: words" as two expected findings, for the rows at
      // index 0 and 2, both with voids [1] and the same words.
      const said = /^([\d ]+) (error|warning|info)(?: cancels ([\d ]+))?: (.+)$/.exec(finding);
      // Without this, a typing error in a finding would surface as an obscure failure on the next
      // line instead of showing the faulty text.
      if (!said) throw new Error(`Not a finding: ${finding}`);
      const [, rows, sev, cancelled, words] = said as unknown as [string, string, string, string?, string?];
      const indexes = (list: string) => list.split(' ').map((row) => Number(row) - 1);
      // Several row numbers before the severity are shorthand for one finding per row, in the
      // order written.
      return indexes(rows).map((codeIdx) => ({
        sev,
        codeIdx,
        words: words!,
        voids: cancelled ? indexes(cancelled) : undefined,
      }));
    }),
  };
}

function contextOf(invoice: string): RuleContext {
  const parts = invoice.split(' ');
  // Anything with an equals sign describes the circumstances, as do the two bare words; the other
  // parts are rows.
  const isCircumstance = (part: string) => part.includes('=') || ['template', 'polytrauma'].includes(part);
  // A bare word splits into a key without a value, so it ends up present but undefined. That is
  // why the flags below are tested with "in" and not by their value.
  const given = Object.fromEntries(parts.filter(isCircumstance).map((part) => part.split('=')));
  // An age below one year can be written as a fraction: age=3/12 gives 0.25. Without a slash the
  // divisor is 1, and without an age both parts lead to null. The text "0" is not empty, so age=0
  // gives 0 and not null.
  const [years, fraction = '1'] = given.age?.split('/') ?? [];
  return {
    rows: parts
      .filter((part) => !isCircumstance(part))
      .map((row) => {
        // The order of the parts is fixed: code, suffixes after a plus sign, units after an
        // asterisk, tooth after an at sign. "DS10+RE*2@11" gives code DS10, suffixes R and E,
        // quantity 2 and dent "11". Units left out stay undefined, so the rules meet a row without
        // a quantity.
        const [, code = '', suffixes = '', units, dent] =
          /^(\w+)(?:\+(\w+))?(?:\*([\d.]+))?(?:@(.+))?$/.exec(row) ?? [];
        // A part that does not match leaves the code empty, and the test stops here rather than
        // running on an invoice with a row missing.
        if (!code) throw new Error(`Not a row: ${row}`);
        const quantity = units ? Number(units) : undefined;
        return { code, suffixes: [...suffixes], info: CODES[code] ?? null, quantity, dent };
      }),
    age: years ? Number(years) / Number(fraction) : null,
    specialty: given.specialty,
    establishment: given.place,
    today: given.today,
    isPolytrauma: 'polytrauma' in given,
    toothKnown: !('template' in given),
  };
}

/**
 * Read at load time because describe.each needs the table before any test runs. A malformed
 * finding therefore fails the whole file, not a single case.
 */
const CASES = readCases();

beforeEach(() => {
  // Repeated before each test, so that the rules look codes up in this table whatever ran before.
  initNomenclature({ codes: CODES });
  // The engine only logs a rule that fails, which would pass here for one that stays silent.
  const log = vi.spyOn(console, 'error').mockImplementation((_rule, error) => {
    // Turns the logged error into a failure of the test that caused it.
    throw error;
  });
  // Vitest runs a function returned from beforeEach after the test, which puts the real
  // console.error back.
  return () => log.mockRestore();
});

describe.each(CASES)('%s', (id, cases) => {
  test.each(cases)('$invoice', ({ invoice, findings }) => {
    // Other rules may also report on the same invoice; a case speaks only for the rule that heads
    // its block.
    const found = runAllChecks(contextOf(invoice)).filter(({ ruleId }) => ruleId === id);
    // The order counts, as both sides are arrays. toEqual treats an undefined voids like a missing
    // one, but a finding that cancels rows does not match a case without "cancels".
    expect(found.map(({ sev, codeIdx, msg, voids }) => ({ sev, codeIdx, msg, voids }))).toEqual(
      findings.map(({ words, ...finding }) => ({ ...finding, msg: expect.stringContaining(words) })),
    );
  });
});

test('every rule speaks and stays silent in these cases', () => {
  // A rule qualifies with at least one case that expects a finding and one that expects none.
  const both = CASES.filter(
    ([, cases]) =>
      cases.some(({ findings }) => findings.length) && cases.some(({ findings }) => !findings.length),
  ).map(([id]) => id);
  // A newly added rule lands here by its id until cases.txt has both kinds of case for it.
  const missing = [...RULES_LEVEL1, ...RULES_LEVEL2].map(({ id }) => id).filter((id) => !both.includes(id));
  // This one reports under an id for each kind of authorisation.
  expect(missing).toEqual(['L1-ART3-AUTORISATION']);
});

test('no rule is passed over that would report something', () => {
  for (const { invoice } of CASES.flatMap(([, cases]) => cases)) {
    const context = contextOf(invoice);
    // Picks the rules whose scope codes are absent from the invoice. Those with null as scope
    // apply to any code and are not examined here.
    const passedOver = RULES_LEVEL2.filter(
      ({ scope_codes }) => scope_codes && !context.rows.some(({ code }) => scope_codes.includes(code)),
    );
    // Calls check directly, past any selection by scope, so a finding here means that a rule's
    // needs are too narrow. The invoice is part of both sides only so that a failure shows which
    // one it was.
    expect([invoice, passedOver.flatMap((rule) => rule.check(context))]).toEqual([invoice, []]);
  }
});
