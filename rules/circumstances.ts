/*
 * Builds the points that test an invoice's circumstances: specialty, place, age, network approval
 * and programme. Each builder describes its tests as flags or reminders over the chosen rows and
 * hands them to cited, which merges them and stamps rule, reference and PDF page on their
 * findings. No act is looked at until find is called. Apart from the two reminders, a builder
 * pairs a request for the unknown circumstance with a finding for the one that breaks the rule.
 */
import { pdfPageFromLine } from './nomenclature.ts';
import { all, flag, type Point, remind } from './points.ts';
import {
  placeOtherThan,
  placeUnknown,
  specialtyMatches,
  specialtyOtherThan,
  specialtyUnknown,
} from './practice.ts';
import { choose, type Rows, where } from './rows.ts';
import type { Severity } from './types.ts';
import { isAge } from './wording.ts';

/**
 * One builder for each circumstance of an invoice. If a circumstance is unknown, the finding asks for it and is at
 * most a warning. Labels complete the sentence: "réservé à …", "doit être presté à …".
 */

const lowered = (sev: Severity) => (sev === 'error' ? 'warning' : sev);

/** The finding carries its own rule and reference. */
export function cited(ruleId: string, ref: string, rows: Rows, ...points: Point[]): Point {
  const { codes, of } = choose(rows);
  const { needs, find } = all(...points);
  return {
    needs,
    // The rows are looked up first, so the points don't run on an invoice without a matching act.
    // Findings must carry a codeIdx that points into acts, because the page is looked up by that
    // row's code.
    find: (acts, context) =>
      of(acts, context).length
        ? find(acts, context).map((finding) => ({
            ...finding,
            ruleId,
            ruleRef: ref,
            pdfPage: pageOfReference(ref, codes, acts[finding.codeIdx!]!.code),
          }))
        : [],
  };
}

/** A reference may name one line for each code: "PDF l. 1512, 1556" for V10 and V30. */
function pageOfReference(ref: string, codes: string[] | null, code: string): number | null {
  // Reads what follows the last semicolon. Commas separate the entries, while a range such as
  // "412-413" stays one entry and counts as its first number.
  const lines = /PDF\s+l\.([\d\s,–-]+)/i.exec(ref.split(';').at(-1)!)?.[1]?.split(',') ?? [];
  const numbers = lines
    .map((line) => /\d+/.exec(line)?.[0])
    .filter(Boolean)
    .map(Number);
  // Pairs codes and lines by position: with V10 and V30 against 1512 and 1556, V30 gets 1556. If
  // the counts differ, the rows weren't chosen by code, or the code isn't in the list, the first
  // line serves for all.
  const own = codes?.length === numbers.length ? numbers[codes.indexOf(code)] : undefined;
  const line = own ?? numbers[0];
  return line === undefined ? null : pdfPageFromLine(line);
}

/**
 * The severity given applies to a specialty known to be wrong. For an unknown one an error becomes
 * a warning, as nothing is proven yet.
 */
export function reservedTo(
  specialties: string[],
  rows: Rows,
  label: string,
  ref: string,
  sev: Severity = 'error',
): Point {
  return cited(
    'L2-CTX-SPECIALTY',
    ref,
    rows,
    flag(
      where(rows, specialtyUnknown),
      `{code} : spécialité du médecin obligatoire pour contrôler la règle « réservé à ${label} ».`,
      { sev: lowered(sev) },
    ),
    flag(
      where(rows, specialtyOtherThan(...specialties)),
      `{code} : réservé à ${label}. Spécialité renseignée : {specialty}.`,
      { sev },
    ),
  );
}

/**
 * The reverse of reservedTo: here a matching specialty is the breach.
 */
export function closedTo(specialty: string, rows: Rows, label: string, ref: string): Point {
  return cited(
    'L2-CTX-SPECIALTY-ART17',
    ref,
    rows,
    flag(
      where(rows, specialtyUnknown),
      `{code} : spécialité du médecin obligatoire pour vérifier l'exclusion « ${label} ».`,
      { sev: 'warning' },
    ),
    flag(
      where(rows, (_, context) => specialtyMatches([specialty], context.specialty)),
      `{code} : non utilisable par {specialty} ; ${label}.`,
    ),
  );
}

export function performedAt(place: string, rows: Rows, label: string, ref: string): Point {
  return cited(
    'L2-CTX-ESTABLISHMENT',
    ref,
    rows,
    flag(
      where(rows, placeUnknown),
      `{code} : lieu d'exercice obligatoire pour contrôler la règle « doit être presté à ${label} ».`,
      { sev: 'warning' },
    ),
    flag(
      where(rows, placeOtherThan(place)),
      `{code} : doit être presté à ${label}. Lieu renseigné : {establishment}.`,
    ),
  );
}

/**
 * Tests the place just as performedAt does, under another rule id and with another wording when
 * the place is unknown.
 */
export function requiredPlace(place: string, rows: Rows, label: string, ref: string): Point {
  return cited(
    'L2-CTX-REQUIRE-EST',
    ref,
    rows,
    flag(
      where(rows, placeUnknown),
      `{code} : lieu d'exercice obligatoire pour contrôler l'exigence ${label}.`,
      { sev: 'warning' },
    ),
    flag(
      where(rows, placeOtherThan(place)),
      `{code} : doit être presté à ${label}. Lieu renseigné : {establishment}.`,
    ),
  );
}

/**
 * Compares for equality, so any known place other than the forbidden one passes.
 */
export function forbiddenPlace(place: string, rows: Rows, label: string, ref: string): Point {
  return cited(
    'L2-CTX-FORBID',
    ref,
    rows,
    flag(
      where(rows, placeUnknown),
      `{code} : lieu d'exercice obligatoire pour vérifier l'interdiction en ${label}.`,
      { sev: 'warning' },
    ),
    flag(
      where(rows, (_, { establishment }) => establishment === place),
      `{code} : interdit en ${label}.`,
    ),
  );
}

/** Limits in years. Ages are compared in whole days. */
interface AgeLimits {
  min?: number;
  /** The last age admitted, or the first that no longer is. */
  max?: number;
  /**
   * Excludes its own value, unlike max: at exactly 14 years, max 14 admits the patient and below
   * 14 doesn't.
   */
  below?: number;
  /** Only the start of the treatment counts, which the invoice doesn't show. */
  startedBefore?: number;
}

/**
 * Limits left out default to 0 or Infinity, which no age from 0 upwards can break, so a caller
 * states just those that apply.
 */
export function aged(
  { min = 0, max = Infinity, below = Infinity, startedBefore = Infinity }: AgeLimits,
  rows: Rows,
  label: string,
  ref: string,
  sev: Severity = 'error',
): Point {
  // Rounding absorbs the error of ages held as fractions of a year: 0.0822 and 30/365 both become
  // 30 days and compare as equal.
  const days = (years: number) => Math.round(years * 365);
  const isOutside = (age: number) =>
    days(age) < days(min) || days(age) > days(max) || days(age) >= days(below);
  // A missing or invalid age triggers the first flag alone, since the other two require isAge.
  // Those two are independent: a patient past startedBefore gets a warning, and a finding at the
  // full severity as well if another limit is broken.
  return cited(
    'L2-CTX-AGE',
    ref,
    rows,
    flag(
      where(rows, (_, { age }) => !isAge(age)),
      `{code} : âge du patient obligatoire pour contrôler la règle « ${label} ».`,
      { sev: lowered(sev) },
    ),
    flag(
      where(rows, (_, { age }) => isAge(age) && age >= startedBefore),
      `{code} : patient {age} — le libellé exige un traitement commencé avant ${startedBefore} ans ; vérifier l'âge au début du traitement.`,
      { sev: 'warning' },
    ),
    flag(
      where(rows, (_, { age }) => isAge(age) && isOutside(age)),
      `{code} : patient {age} — réservé à ${label}.`,
      { sev },
    ),
  );
}

/**
 * There is no invoice field to compare, so this reminds instead of flagging. The rows serve twice,
 * to gate the point in cited and to choose what the reminder is about.
 */
export const approvedNetwork = (rows: Rows, label: string, ref: string) =>
  cited(
    'L2-CTX-NETWORK',
    ref,
    rows,
    remind(
      rows,
      `{code} : exige agrément ${label}. Cette donnée n'est pas un champ du mémoire d'honoraires ; vérifier hors mémoire.`,
    ),
  );

/**
 * Works like approvedNetwork: whether the programme applies can't be read from the invoice, so the
 * user is asked to verify it elsewhere.
 */
export const withinProgramme = (rows: Rows, label: string, ref: string) =>
  cited(
    'L2-CTX-PROGRAM',
    ref,
    rows,
    remind(
      rows,
      `{code} : utilisable uniquement dans le cadre du ${label}. Cette donnée n'est pas un champ du mémoire d'honoraires ; vérifier hors mémoire.`,
    ),
  );
