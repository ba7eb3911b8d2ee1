/*
 * Ranks technical acts by coefficient and compares each place with the suffix R on the row. Acts
 * are split by role, exempt ones drop out, and the rest divide into a derogatory set, which counts
 * as one act, and ordinary acts with a position per unit. A wholly dental set stands beside the
 * ranking; radiographs, or no set, go through a ranking where the set takes a place by its summed
 * coefficients. Places count from 0, and equal coefficients are ordered so that suffixes already
 * correct draw no finding.
 */
import { actUnits, IMAGING, isDental, isMainTechnicalAct, isMedical, ROLES } from '../acts.ts';
import { FULL_RATE_PARTNERS } from '../codes.ts';
import { type PointFinding, tell } from '../points.ts';
import type { Act, RuleContext, RuleRow } from '../types.ts';
import { isCumulExempt } from './cumul-exemptions.ts';
import { withHospitalDayRule } from './hospital-days.ts';

/**
 * The order of technical acts billed together: the first in full, the second and third at half with suffix R,
 * further ones not at all, save for polytrauma. Operator, assistant and anaesthetist each have their own order.
 */
export const cumulationOrder = withHospitalDayRule((acts, context) =>
  ROLES.flatMap((role) => {
    const group = acts.filter(role);
    return [...reducedFullRateActs(group, context), ...rank(group, context)];
  }),
);

/** Dental care and radiographs are paid in full among themselves and rank together as one act. */
const DENTAL_DEROGATION_CHAPTERS = [
  'Chapitre 1 - Soins gingivaux et dentaires',
  'Chapitre 2 - Avulsions dentaires',
  "Chapitre 4 - Pose d'implant(s) osseux sur le crâne et la face",
  'Chapitre 5 - Prothèse dentaire adjointe',
  'Chapitre 6 - Traitement non terminé pour prothèse adjointe',
  'Chapitre 7 - Prothèse conjointe',
  'Chapitre 8 - Traitement non terminé pour prothèse conjointe',
  'Chapitre 9 - Orthodontie',
  'Chapitre 10 - Radiodiagnostic',
  "Chapitre 11 - Prestations réservées à l'assurance accident",
];

const isReduced = (row: RuleRow) => row.suffixes.includes('R');
/**
 * An act without a coefficient counts as 0 and so ranks last.
 */
const coefficient = (row: RuleRow) => row.info?.c ?? 0;
/** Whole numbers, so that sums compare exactly. */
const hundredths = (row: RuleRow) => Math.round(coefficient(row) * 100);

function inDerogatorySet(row: RuleRow): boolean {
  return isDental(row)
    ? DENTAL_DEROGATION_CHAPTERS.includes(row.info?.ch ?? '')
    : isMedical(row) && row.info?.ch === IMAGING && row.info.se === 'Section 1 - Radiodiagnostic';
}

function reducedFullRateActs(acts: Act[], context: RuleContext): PointFinding[] {
  return acts.filter(isReduced).flatMap((act) => {
    const partners = FULL_RATE_PARTNERS.get(act.code);
    // The partner must be in the same role group. Such an act is also exempt from ranking through
    // the same table, so rank() does not report its R a second time.
    if (!partners || !acts.some(({ code }) => partners.codes.has(code))) return [];
    const message = `{code}R : cumulable à plein tarif avec l'acte principal — suffixe R interdit (${partners.ref}).`;
    return tell([act], message, context);
  });
}

function rank(acts: Act[], context: RuleContext): PointFinding[] {
  // Exemption is looked up within the role's group, so a partner billed under another role does
  // not free the act. Acts marked CAT take no place either.
  const ranked = acts.filter(
    (act) => isMainTechnicalAct(act) && !isCumulExempt(act, acts) && !act.info?.m?.includes('CAT'),
  );
  const set = ranked.filter(inDerogatorySet);
  // One position for each unit; of equal acts, the one that is already reduced comes first.
  const positions = ranked
    .filter((act) => !set.includes(act))
    .sort((a, b) => coefficient(b) - coefficient(a) || Number(isReduced(b)) - Number(isReduced(a)))
    .flatMap((act) => Array.from({ length: Math.ceil(actUnits([act])) }, () => act));
  // The length test is needed because every() is true for an empty set. A set mixing dental and
  // medical acts is ranked as radiographs.
  return set.length && set.every(isDental)
    ? rankBesideDentalSet(set, positions, context)
    : rankWithRadiographs(set, positions, context);
}

function rankBesideDentalSet(set: Act[], positions: Act[], context: RuleContext): PointFinding[] {
  // The dental set takes none of these places: the first other act is due in full, the second at
  // half, and the third already counts as further.
  const [first, second, ...further] = fullRateFirst(positions);
  const warning = { sev: 'warning' } as const;
  return [
    ...reducedInSet(set, context),
    ...tell(
      first && isReduced(first) ? [first] : [],
      '{code} : 1er des autres actes (hors ensemble dérogatoire) — à 100%, suffixe R interdit — Art. 9 al. 3 (médecin-dentiste).',
      context,
      warning,
    ),
    ...tell(
      second && !isReduced(second) ? [second] : [],
      '{code} : 2e des autres actes (hors ensemble dérogatoire) — ajouter suffixe R (-50%) — Art. 9 al. 3 (médecin-dentiste).',
      context,
      warning,
    ),
    ...(context.isPolytrauma
      ? tell(
          further.filter((act) => !isReduced(act)),
          '{code} : polytraumatisé — actes au-delà du 2e à 50% (suffixe R) sous accord CMSS — Art. 9 al. 1.',
          context,
          warning,
        )
      : tell(
          further,
          '{code} : avec ensemble dérogatoire dentaire, seuls les 2 premiers autres actes sont mis en compte (1er à 100%, 2e à 50%) — Art. 9 al. 3 (PDF l. 9005-9011).',
          context,
        )),
  ];
}

function rankWithRadiographs(set: Act[], positions: Act[], context: RuleContext): PointFinding[] {
  // Infinity means no set: no index reaches it, so no act is shifted below.
  const setPlace = set.length ? placeOfSet(set, positions) : Infinity;
  // If the set comes first, the other acts start at half rate, and reduced ones should stay ahead
  // among equals. Otherwise one of them holds the full-rate place and should not carry R.
  const order = setPlace === 0 ? positions : fullRateFirst(positions);
  // Acts from the set's place onward move down by one. With the set at place 1, the acts at
  // indexes 0, 1 and 2 are judged at places 0, 2 and 3.
  return [
    ...judgeSet(set, setPlace, context),
    ...order.flatMap((act, at) => judge(act, at >= setPlace ? at + 1 : at, set.length > 0, context)),
  ];
}

/** Where the set ranks by the sum of its coefficients; among equals, who carries R comes second. */
function placeOfSet(set: Act[], positions: Act[]): number {
  const sum = set.reduce((total, act) => total + hundredths(act), 0);
  const higher = positions.filter((act) => hundredths(act) > sum).length;
  const equal = positions.filter((act) => hundredths(act) === sum);
  // With nothing higher, the set leads unless it carries R and an equal act can take the full
  // rate. A set of 40 with R beside an act of 40 therefore goes second.
  if (higher === 0) return set.some(isReduced) && equal.length ? 1 : 0;
  // Behind a higher act, a reduced set goes ahead of its equals, and an unreduced one goes behind
  // those that carry R. With one higher act and one equal act carrying R, the set lands at place 1
  // or 2 respectively.
  return set.some(isReduced) ? higher : higher + equal.filter(isReduced).length;
}

function judgeSet(set: Act[], place: number, context: RuleContext): PointFinding[] {
  if (place === 0) return reducedInSet(set, context);
  const full = set.filter((act) => !isReduced(act));
  if (place < 3) {
    const message = `{code} : l'ensemble radiodiag se classe ${place + 1}e acte technique par coefficient — ajouter suffixe R (-50%) — Art. 9 al. 1 et 3.`;
    return tell(full, message, context, { sev: 'warning' });
  }
  // Polytrauma asks for R only on the unreduced rows; without it the whole set is refused, R or
  // not. An absent set also ends up here, with an empty list.
  return context.isPolytrauma
    ? tell(
        full,
        "{code} : polytraumatisé — l'ensemble radiodiag au-delà du 3e acte est à 50% (suffixe R) sous accord CMSS — Art. 9 al. 1 et 3.",
        context,
        { sev: 'warning' },
      )
    : tell(
        set,
        "{code} : l'ensemble radiodiag se classe au-delà du 3e acte technique (par coefficient), non honoré sauf polytraumatisé avec accord CMSS — Art. 9 al. 1 et 3.",
        context,
      );
}

/**
 * The place counts from 0, so 1 and 2 are the half-rate places. An act with several units is
 * judged once for each position it fills.
 */
function judge(act: Act, place: number, besideSet: boolean, context: RuleContext): PointFinding[] {
  const warning = { sev: 'warning' } as const;
  if (place === 0) {
    const message =
      '{code} : acte avec coefficient le plus élevé — suffixe R ne doit pas être appliqué (1er acte à 100%) — Art. 9 al. 1.';
    return tell(isReduced(act) ? [act] : [], message, context, warning);
  }
  if (place < 3) {
    const note = besideSet ? ' (ensemble radiodiag classé par coefficient — Art. 9 al. 3)' : '';
    const message = `{code} : 2e/3e acte technique par coefficient — ajouter suffixe R (-50%) — Art. 9 al. 1${note}.`;
    return tell(isReduced(act) ? [] : [act], message, context, warning);
  }
  if (context.isPolytrauma) {
    const message =
      '{code} : polytraumatisé — actes au-delà du 3e à 50% (suffixe R) sous accord CMSS — Art. 9 al. 1.';
    return tell(isReduced(act) ? [] : [act], message, context, warning);
  }
  const note = besideSet ? " (l'ensemble radiodiag occupe une position de l'al. 1 — Art. 9 al. 3)" : '';
  const message = `{code} : au-delà du 3e acte technique (par coefficient), non honoré sauf polytraumatisé avec accord CMSS — Art. 9 al. 1${note}.`;
  return tell([act], message, context);
}

function reducedInSet(set: Act[], context: RuleContext): PointFinding[] {
  const message =
    '{code} : suffixe R interdit — cet acte relève de la dérogation Art. 9 al. 3 (cumul à plein tarif entre eux, considérés comme un seul acte technique).';
  return tell(set.filter(isReduced), message, context);
}

/** Of equal acts, the one billed in full is the first act. */
function fullRateFirst(positions: Act[]): Act[] {
  const [first] = positions;
  if (!first || !isReduced(first)) return positions;
  // Only an equal coefficient allows the swap. Acts of 30 with R, 30 and 20 become 30, 30 with R,
  // 20, so the R is accepted at second place. Without such an equal the order stands and the
  // leading R is reported.
  const full = positions.find((act) => !isReduced(act) && coefficient(act) === coefficient(first));
  if (!full) return positions;
  const at = positions.indexOf(full);
  return [full, ...positions.slice(0, at), ...positions.slice(at + 1)];
}
