/*
 * Judges technical acts billed beside consultations, with two separate checks. One wants the CAC
 * marker on the act; the other finds a majorated or special-tariff consultation that bars the act
 * even with CAC. Both start from the same notion of a bound act and treat 1M45 as a rheumatology
 * exception, so one act can be reported by both.
 */
import {
  ANAESTHESIA,
  CONSULTATIONS,
  isAnaesthesia,
  isConsultationForCumul,
  isMainTechnicalAct,
  isMedical,
} from '../acts.ts';
import { type PointFinding, tell } from '../points.ts';
import { specialtyMatches } from '../practice.ts';
import type { Act, RuleContext, RuleRow } from '../types.ts';

/** Technical acts beside a consultation. */

const isEmergencyOutsideHospital = ({ info }: RuleRow) =>
  info?.ch === ANAESTHESIA && info.se === 'Section 4 - Urgences extra-hospitalières';
/** Anaesthetists and emergency physicians bill their acts beside any consultation. */
const isBoundByConsultation = (act: Act) =>
  isMainTechnicalAct(act) && !isAnaesthesia(act) && !isEmergencyOutsideHospital(act);
/**
 * An unknown specialty gets the benefit of the doubt: 1M45 then draws an information instead of a
 * warning.
 */
const mayBeRheumatologist = ({ specialty }: RuleContext) =>
  !specialty || specialtyMatches(['rhumatologie'], specialty);

/** A technical act needs the CAC marker to be billed beside a consultation. */
export function consultationNeedsMarker(acts: Act[], context: RuleContext): PointFinding[] {
  const consultations = acts.filter(isConsultationForCumul);
  if (!consultations.length) return [];
  // The early return above matters here, as every() is true for an empty list. Any consultation
  // besides E8 ends the exemption of 1S31 and 1S32.
  const onlyNewbornExam = consultations.every(({ code }) => code === 'E8');
  return acts
    .filter((act) => isBoundByConsultation(act) && !act.info?.m?.includes('CAC'))
    .filter(({ code }) => !(onlyNewbornExam && ['1S31', '1S32'].includes(code)))
    .flatMap((act) => {
      if (act.code !== '1M45') {
        const message = '{code} cumulé avec consultation sans marqueur CAC — Art. 10 al. 1 pt 1.';
        return tell([act], message, context, { sev: 'warning' });
      }
      return mayBeRheumatologist(context)
        ? tell(
            [act],
            '1M45 : cumul avec la consultation autorisé pour le médecin spécialiste en rhumatologie (Art. 10 al. 1 pt 12).',
            context,
            { sev: 'info' },
          )
        : tell(
            [act],
            '1M45 cumulé avec consultation : réservé au médecin spécialiste en rhumatologie (Art. 10 al. 1 pt 12).',
            context,
            { sev: 'warning' },
          );
    });
}

const isMajoratedConsultation = ({ info }: RuleRow) => Boolean(info?.se?.startsWith('Section 2 - '));
/**
 * Section 3 labels starting with the whole word "télésuivi" are not treated as special tariffs.
 */
const isSpecialTariff = ({ info }: RuleRow) =>
  Boolean(info?.se?.startsWith('Section 3 - ')) && !/^télésuivi(?!\p{L})/iu.test(info?.d ?? '');

/** A majorated consultation, or one at a special tariff, admits no technical act beside it. */
export function besideSpecialConsultation(acts: Act[], context: RuleContext): PointFinding[] {
  const limiting = acts.filter(
    (act) =>
      isMedical(act) &&
      act.info?.ch === CONSULTATIONS &&
      (isMajoratedConsultation(act) || isSpecialTariff(act)),
  );
  return acts
    .filter((act) => isBoundByConsultation(act) && act.code !== 'NAQ12')
    .flatMap((act) => {
      // Takes the first consultation that does not exempt this act, so an exemption earned from
      // one consultation does not cover another.
      const consultation = limiting.find((candidate) => !isExempt(act, candidate, context));
      if (!consultation) return [];
      const message = isMajoratedConsultation(consultation)
        ? '{code} cumulé avec la consultation majorée {other} : pas de cumul avec un acte technique, même CAC — le pt 1 ne vise que les consultations des sections 1 et 4 du chapitre 1 ; seuls les honoraires les plus élevés sont dus (Art. 10 al. 2).'
        : '{code} cumulé avec {other} (tarif spécial, ch. 1 sect. 3) : pas de cumul avec un acte technique au cours de la même séance, même CAC ; sans examen du patient, seuls les honoraires du ou des actes techniques sont dus (Art. 10 al. 2).';
      return tell([act], message, context, { sev: 'warning' }, { others: [consultation] });
    });
}

/**
 * Exemptions exist only beside majorated consultations. There 8D01 is free, and 1M45 is free
 * beside C34 whatever the specialty, but beside C37 only if the physician may be a rheumatologist.
 */
function isExempt(act: Act, consultation: Act, context: RuleContext): boolean {
  if (!isMajoratedConsultation(consultation)) return false;
  if (act.code === '8D01') return true;
  const forRheumatology =
    consultation.code === 'C34' || (consultation.code === 'C37' && mayBeRheumatologist(context));
  return act.code === '1M45' && forRheumatology;
}
