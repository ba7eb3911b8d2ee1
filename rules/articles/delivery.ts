/*
 * Works out what a delivery forfait on the invoice already covers. Without a delivery code there
 * are no findings. Otherwise the other rows that have nomenclature data go through a chain of
 * tests in which the first match decides: uterus evacuation, codes admitted beside a delivery,
 * consultation or visit, then technical act. Caesarean rows add an informational finding after
 * those.
 */
import { isConsultationOrVisit, isTechnicalAct } from '../acts.ts';
import { COMPLICATION_CODES, codes, DELIVERY_CODES, UTERUS_EVACUATION_CODES } from '../codes.ts';
import { type PointFinding, tell } from '../points.ts';
import type { Act, RuleContext } from '../types.ts';

const deliveries = codes(DELIVERY_CODES);
const evacuations = codes(UTERUS_EVACUATION_CODES);
const besideDelivery = codes(`NVQ11 ${COMPLICATION_CODES}`);
const caesareans = ['NVA11', 'NVA12', 'NVA13'];

/** What the delivery forfait already pays. */
export function deliveryForfait(acts: Act[], context: RuleContext): PointFinding[] {
  if (!acts.some(({ code }) => deliveries.includes(code))) return [];
  const caesarean = acts.filter(({ code }) => caesareans.includes(code));
  const others = acts.filter((act) => act.info && !deliveries.includes(act.code));
  return [
    ...others.flatMap((act) => judge(act, caesarean.length > 0, context)),
    ...tell(
      caesarean,
      "{code} : césarienne — l'article 19 al. 5 écarte la mise en compte des forfaits d'accouchement ; le non-cumul avec NVD11-NVD15 est contrôlé par la REMARQUE de la sous-section 5 (pt 2).",
      context,
      { sev: 'info' },
    ),
  ];
}

function judge(act: Act, besideCaesarean: boolean, context: RuleContext): PointFinding[] {
  // Comes first and passes no severity, so the default of tell applies here, whereas the later
  // branches ask for a warning.
  if (evacuations.includes(act.code)) {
    const message =
      "{code} : évacuation de l'utérus gravide — le forfait d'accouchement ne peut pas être mis en compte (Art. 19 al. 5).";
    return tell([act], message, context);
  }
  // NZC12 is let through when a caesarean is on the same invoice; beside other delivery codes it
  // goes on to the tests below.
  if (besideDelivery.includes(act.code) || (act.code === 'NZC12' && besideCaesarean)) return [];
  if (isConsultationOrVisit(act)) {
    const message =
      "{code} : les consultations et visites pendant le séjour de la mère sont comprises dans le forfait d'accouchement (Art. 19 al. 3). Également comprises : les consultations ambulatoires des 5 jours suivant l'accouchement (al. 4).";
    return tell([act], message, context, { sev: 'warning' });
  }
  const message =
    "{code} : les actes nécessaires le jour de l'accouchement sont compris dans le forfait (Art. 19 al. 2) — seules exceptions : NVQ11 et la sous-section 6 « complications immédiates ». À retirer si l'acte a bien été presté le jour de l'accouchement.";
  // An act that isn't technical hands tell an empty list, so it is named in no finding.
  return tell(isTechnicalAct(act) ? [act] : [], message, context, { sev: 'warning' });
}
