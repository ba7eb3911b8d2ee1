/*
 * Checks two kinds of appliance charge. For the flat fee, each fee row is matched to its legal
 * article and can collect up to four independent findings: no accompanying act, a forbidden
 * majoration, a role suffix, and a doubtful place. For dental rentals, units are counted over the
 * whole session before single rows are judged.
 */
import {
  APPLIANCE_FLAT_FEE_ARTICLES,
  actUnits,
  carries,
  isApplianceFlatFee,
  isDental,
  isSupplementCode,
  MAJORATION_SUFFIXES,
  ROLE_SUFFIXES,
} from '../acts.ts';
import { type PointFinding, tell } from '../points.ts';
import { establishmentLabel } from '../practice.ts';
import type { Act, RuleContext } from '../types.ts';

/** The flat fee for using an appliance follows an act of its chapter, takes no suffix, and depends on the place. */
export function applianceFlatFee(acts: Act[], context: RuleContext): PointFinding[] {
  return acts.filter(isApplianceFlatFee).flatMap((fee) => {
    // Both assertions rest on one precondition: an act accepted by isApplianceFlatFee has info and
    // is covered by an entry of the table. Otherwise the destructuring throws. The first entry
    // that covers it wins.
    const { article, label, covers } = APPLIANCE_FLAT_FEE_ARTICLES.find(({ covers }) => covers(fee.info!))!;
    // Other flat fees are left out, so two fees of the same chapter cannot justify each other.
    const followsAct = acts.some((act) => act.info && !isApplianceFlatFee(act) && covers(act.info));
    const roles = fee.suffixes.filter((letter) => ROLE_SUFFIXES.includes(letter)).join('');
    return [
      ...tell(
        followsAct ? [] : [fee],
        `{code} : le forfait pour frais d'utilisation d'appareil ne peut être mis en compte que si un acte du ${label} impliquant l'utilisation de cet appareil est mis en compte (${article}).`,
        context,
      ),
      ...tell(
        carries(fee, MAJORATION_SUFFIXES.join('')) ? [fee] : [],
        `{code}{suffixes} : les articles 8 al. 1 et 9 ne s'appliquent pas au forfait pour frais d'utilisation d'appareil — suffixe(s) {majorations} interdit(s) (${article}).`,
        context,
      ),
      ...tell(
        roles ? [fee] : [],
        `{code}${roles} : le forfait pour frais d'utilisation d'appareil n'est pas une intervention et n'a pas de coefficient — l'assistance opératoire (P, Art. 11) et l'anesthésie (A, Art. 12) ne s'y appliquent pas.`,
        context,
      ),
      ...placeOfAppliance(fee, article, context),
    ];
  });
}

/**
 * Outside the hospital there is nothing to verify. Any other place, or none, gives only a warning,
 * because whether the hospital lacks the appliance is not in the context.
 */
function placeOfAppliance(fee: Act, article: string, context: RuleContext): PointFinding[] {
  const { establishment } = context;
  if (establishment === 'extra-hospitalier') return [];
  const message = establishment
    ? `{code} : appareil installé hors milieu extra-hospitalier (${establishmentLabel(establishment)}) — le forfait suppose un hôpital ne disposant pas de l'appareil, déclaré à la CNS ; à vérifier (${article}).`
    : `{code} : lieu d'exercice utile — le forfait n'est possible que pour un appareil installé en milieu extra-hospitalier ou dans un hôpital ne disposant pas de l'appareil, et déclaré à la CNS (${article}).`;
  return tell([fee], message, context, { sev: 'warning' });
}

/** The dentist bills one appliance rental a session. */
export function dentalApplianceRental(acts: Act[], context: RuleContext): PointFinding[] {
  const rentals = acts.filter(
    (act) => isDental(act) && isSupplementCode(act) && /^location d['’]appareil/i.test(act.info?.d ?? ''),
  );
  // Counts units and not rows, so a single row billed for two units goes on to be judged.
  if (actUnits(rentals) < 2) return [];
  return rentals.flatMap((rental, at) => {
    const again = rentals.slice(0, at).some(({ code }) => code === rental.code);
    // A repeated code or several units on one row is a certain excess. With codes A, A, B at one
    // unit each, the first A passes, the second is refused here, and B gets the milder warning
    // below.
    if (again || actUnits([rental]) > 1) {
      const message =
        "{code} : une location d'appareil ne peut être mise en compte qu'une seule fois par séance, quel que soit le nombre de clichés (Art. 16 médecin-dentiste).";
      return tell([rental], message, context);
    }
    const message =
      "{code} : une location d'appareil ne peut être mise en compte qu'une seule fois par séance et {other} l'est déjà (Art. 16 médecin-dentiste) — à retirer, en tout cas si les deux examens ont été faits sur le même appareil.";
    return tell(at > 0 ? [rental] : [], message, context, { sev: 'warning' }, { others: rentals });
  });
}
