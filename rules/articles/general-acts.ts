/*
 * Checks two cumulation rules for general acts. One takes the hospital forfaits of physicians and
 * flags the consultations and visits beside them, with a night exception that depends on the
 * forfait's section. The other compares general acts of different codes and flags those whose pair
 * isn't tolerated. Both recognise acts by the chapter, section and label texts of the
 * nomenclature, so a change in that wording changes the result.
 */
import {
  CONSULTATIONS,
  HOSPITAL_TREATMENT,
  isConsultationOrVisit,
  isDental,
  isMedical,
  isReportAct,
  isVisit,
} from '../acts.ts';
import { CONTRACEPTION_VISIT_CODES, codes } from '../codes.ts';
import { type PointFinding, tell } from '../points.ts';
import type { Act, RuleContext, RuleRow } from '../types.ts';

/**
 * A prefix match, wider than the strict equality in besideHospitalForfait: a chapter text that
 * continues after the constant counts here but not there.
 */
const isHospitalTreatment = ({ info }: RuleRow) => Boolean(info?.ch?.startsWith(HOSPITAL_TREATMENT));
/**
 * "Section 12 - …" gives 12. A missing or differently worded section gives 0, which is in neither
 * list of sections below.
 */
const sectionNumber = ({ info }: RuleRow) => Number(/^Section (\d+) - /.exec(info?.se ?? '')?.[1] ?? 0);

/** The physician who bills a hospital forfait bills no consultation or visit, save a visit by night. */
export function besideHospitalForfait(acts: Act[], context: RuleContext): PointFinding[] {
  const forfaits = acts.filter(
    (act) => isMedical(act) && act.info?.ch === HOSPITAL_TREATMENT && ![6, 7].includes(sectionNumber(act)),
  );
  if (!forfaits.length) return [];
  // One forfait from a section outside this list, such as 8 or 12, withdraws the night exception
  // for the whole invoice. The early return above keeps the list from being empty, where every
  // would be true.
  const admitsNightVisit = forfaits.every((forfait) => [1, 2, 3, 4, 5, 9].includes(sectionNumber(forfait)));
  const isNightVisit = (act: Act) =>
    isVisit(act) && /nuit demandée et faite entre 22 et 7 heures/i.test(act.info?.d ?? '');
  return tell(
    acts.filter(
      (act) => isMedical(act) && isConsultationOrVisit(act) && !(admitsNightVisit && isNightVisit(act)),
    ),
    '{code} : le médecin qui applique le forfait hospitalier {other} ne met en compte ni consultation ni visite, à la seule exception de la visite de nuit entre 22 et 7 heures (Art. 7 al. 2 et Art. 10 al. 1er pt 10).',
    context,
    { voids: 'row' },
    { others: forfaits },
  );
}

/**
 * General acts can't be cumulated in one session: the first row of each code gets a finding that names a conflicting
 * one.
 */
export function generalActsTogether(acts: Act[], context: RuleContext): PointFinding[] {
  const general = acts.filter(isBoundGeneralAct);
  // Rows A, B, A leave the first A and B, so a repeated code isn't reported twice.
  const firstOfEachCode = general.filter(
    (act, at) => general.findIndex(({ code }) => code === act.code) === at,
  );
  return firstOfEachCode.flatMap((act) => {
    // The search covers rows before and after the act, so when A and B conflict both get a
    // finding, A naming B and B naming A. Repeats of the same code are no conflict here.
    const other = general.find((candidate) => candidate.code !== act.code && !isTolerated(act, candidate));
    const article = isDental(act) ? 'Art. 10 dentaire' : 'Art. 10 al. 2';
    const message = `{code} cumulé avec {other} : les actes généraux ne se cumulent pas entre eux au cours de la même séance, seuls les honoraires les plus élevés sont dus (${article}).`;
    return other ? tell([act], message, context, { sev: 'warning' }, { others: [other] }) : [];
  });
}

/**
 * Without nomenclature data partie is undefined and the act is not bound.
 */
function isBoundGeneralAct(act: Act): boolean {
  const { ch, se, d, partie } = act.info ?? {};
  if (partie !== 'ACTES GENERAUX' || isReportAct(act) || ['MR03', 'PAP11'].includes(act.code)) return false;
  // The lookahead rejects longer words that merely begin with "télésuivi"; \p{L} also recognises
  // accented letters, which \b would not.
  if (ch?.startsWith('Chapitre 3 - Déplacements') || /^télésuivi(?!\p{L})/iu.test(d ?? '')) return false;
  if (ch === CONSULTATIONS && se?.startsWith('Section 5 - ')) return false;
  return !(ch === HOSPITAL_TREATMENT && /^Section [67] - /.test(se ?? ''));
}

const contraceptionVisits = codes(CONTRACEPTION_VISIT_CODES);

/** Another rule judges these, or the nomenclature admits them. */
function isTolerated(one: Act, other: Act): boolean {
  const visits = [one, other].filter(isConsultationOrVisit).length;
  const stays = [one, other].filter(isHospitalTreatment).length;
  // Two visits, two stays, or one of each end here. What remains is a pair with at most one of
  // them, beside another kind of general act.
  if (visits === 2 || stays === 2 || (visits && stays)) return true;
  const pair = [one.code, other.code];
  if (visits && pair.some((code) => contraceptionVisits.includes(code))) return true;
  return pair.includes('FD45') && pair.includes('FD46');
}
