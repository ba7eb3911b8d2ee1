/*
 * Decides whether the travel allowances K1 and DK1 have a ground on the invoice. A visit outside
 * the hospital justifies both, unless the place entered says otherwise. Failing that, K1 can still
 * rest on another act, while DK1 is flagged.
 */
import { isMedical, isVisit } from '../acts.ts';
import { type PointFinding, tell } from '../points.ts';
import type { Act, RuleContext, RuleRow } from '../types.ts';

/**
 * Goes by the section text, not by the place entered for the invoice, which is compared
 * separately.
 */
const isVisitOutsideHospital = (row: RuleRow) =>
  isVisit(row) && Boolean(row.info?.se?.includes('en milieu extra-hospitalier'));
const isCancerMeeting = (row: RuleRow) =>
  isMedical(row) &&
  Boolean(
    row.info?.ch?.startsWith(
      'Chapitre 10 - Consultations dans le cadre de réunion de concertation pluridisciplinaire',
    ),
  );

/** The travel allowance follows a visit outside the hospital; the physician's also two acts of their own. */
export function travelAllowance(acts: Act[], context: RuleContext): PointFinding[] {
  const travels = acts.filter(({ code }) => code === 'K1' || code === 'DK1');
  if (!travels.length) return [];
  const visit = acts.some(isVisitOutsideHospital);
  // The place matters only beside a visit, and reading it makes the host ask for it.
  const elsewhere = visit && Boolean(context.establishment) && context.establishment !== 'extra-hospitalier';
  // Consulted for K1 alone; these acts don't help DK1.
  const otherGround = acts.some((act) => act.code === '1F11' || isCancerMeeting(act));
  return travels.flatMap((travel) => {
    // An unknown place leaves elsewhere false, so the visit's own label is then enough.
    if (visit && !elsewhere) return [];
    if (travel.code === 'K1') {
      const message =
        "{code} : indemnité horo-kilométrique uniquement pour une visite en milieu extra-hospitalier ou avec l'acte 1F11 — Art. 6 (PDF l. 412-413).";
      return tell(otherGround ? [] : [travel], message, context);
    }
    // For DK1 the message tells a visit contradicted by the place entered from the lack of any
    // such visit.
    const message = elsewhere
      ? '{code} : visite en milieu extra-hospitalier requise (lieu renseigné : {establishment}) — Art. 6 dentaire (PDF l. 9030-9031).'
      : '{code} : indemnité horo-kilométrique réservée aux visites du médecin-dentiste en milieu extra-hospitalier — Art. 6 dentaire (PDF l. 9030-9031).';
    return tell([travel], message, context);
  });
}
