/*
 * Builds the billing checks for the non-operating specialties, from injections to endocrinology,
 * as one array of rules. Nearly all are declarations: a helper gets the codes concerned, often a
 * second set they may not or must stand beside, and a message template. Limits that reach beyond
 * one invoice, such as a yearly maximum, are given as reminders, often paired with a check on what
 * the invoice itself shows. `recordingDuringOperation` alone computes its findings by hand, since
 * its messages name the acts found on the other side. The code lists come first because the array
 * reads them while the module loads.
 */
import {
  isAnaesthesia,
  isAssistance,
  isConsultationForCumul,
  isMainTechnicalAct,
  isOwnAct,
} from '../acts.ts';
import { CHRONIC_PAIN_CODES, FULL_RATE_PARTNERS, NEURO_CAC_CODES } from '../codes.ts';
import {
  all,
  among,
  asFound,
  beside,
  between,
  eachCode,
  firstOf,
  flag,
  moreThan,
  onlyOnce,
  type PointFinding,
  pastThe,
  remind,
  rowByRow,
  tell,
  unitCap,
  unitCapByRole,
  unless,
  when,
  without,
} from '../points.ts';
import { placeOtherThan, placeUnknown, specialtyOtherThan, specialtyUnknown } from '../practice.ts';
import { besideAnother, carrying, choose, except, type Rows, theFirst, where } from '../rows.ts';
import { remark, wordingRule } from '../rule.ts';
import type { Act, RuleContext } from '../types.ts';
import { isAge } from '../wording.ts';

/**
 * Shared by remarks 23 and 24, so a code added here is barred beside both chemotherapy and
 * dialysis. In both it is the day-bed row that gets the finding: F90 with 1S12 is reported on F90,
 * and so is F90 with 1S21.
 */
const DAY_BED_CODES = 'F90 F91 F92 F97';
/**
 * 1S23 and 1S24 are not in the list, though the message gives the span as 1S21-1S28; the list
 * decides. The suffix point on these codes looks for D and F only, unlike the NDF bans elsewhere
 * in the array, so an N alone raises nothing there.
 */
const EPURATION_CODES = '1S21 1S22 1S25-1S28';
/**
 * 1C75 is left out, which is why the codes are spelled out. Several of them together only raise an
 * `info`, because separate lesions justify the combination; 1C71 beside 1C67 is a different matter
 * and has its own point in the same remark.
 */
const DILATATION_CODES = '1C71 1C72 1C73 1C74 1C76 1C77';
/**
 * Remark 30 sorts these acts by suffix E and age. Without E, an unknown age or an age under 14
 * gives a warning; with E, an age of 14 or more is refused. So a 13-year-old without E and a
 * 14-year-old with E are both reported, while a 14-year-old without E is not. An act with E and no
 * known age matches none of the three points.
 */
const BRONCHOFIBROSCOPY_CODES = '1P41 1P51-1P55 1P61-1P65';
/**
 * 1N24 is not among them. Remark 32 treats two pairs apart: 1N25 with 1N26 alone gets the advice
 * to bill 1N22, but once 1N21 is there too, the `unless` blocks that advice and the general
 * exclusion at the end of `firstOf` is left to answer. That general point must stay last, or it
 * would take the place of the more precise ones.
 */
const NIGHT_RECORDING_CODES = '1N21 1N22 1N23 1N25 1N26 1N27 1N28';
/**
 * The messages call this group LZE11-LPE14 after its first and last entries, but it runs through
 * six prefixes, so no single range can replace it. LTE11 and LTE12 belong here, while the LTE
 * codes from 13 on form the next list. Remarks 37 and 41 both use it, so an added code is at once
 * barred beside the rest of the group, LDE22 and that next list.
 */
const UPPER_THERAPEUTIC_ENDOSCOPY_CODES =
  'LZE11 LZE12 LZE13 LNE11 LNE12 LNE13 LZE14 LZE15 LZE16 LZE17 LNE14 LNE15 LZE18 LTE11 LTE12 LPF11 LQE11 LQE12 LNE17 LZE19 LZE21 LNE18 LNE19 LNE21 LPE12 LPE13 LPE14';
/**
 * LTE20 is not covered. Three remarks use the list: 37 reports these rows beside an upper
 * therapeutic endoscopy, 41 beside LDE22, and 42 when more than one of them is billed.
 */
const LTE13_LTE21_CODES = 'LTE13-LTE19 LTE21';
/**
 * The codes alternate between LDE and LGE, so they are named one by one. The messages for LRE11 to
 * LRE13 name the same codes except LDE16 and LGE16, so this list must not be swapped for
 * COLONOSCOPY_PARTNERS.
 */
const LOWER_DIAGNOSTIC_ENDOSCOPY_CODES = 'LDE16 LGE16 LDE17 LGE17 LDE18 LGE18 LGE19 LDE19 LGE21 LDE21 LGE22';
/**
 * LRE20 is not covered. These codes exclude each other in remark 40 and are reported beside a
 * lower diagnostic endoscopy in remark 39, though either kind is named as a partner for LRE11,
 * LRE12 and LRE13.
 */
const LRE14_LRE25_CODES = 'LRE14-LRE19 LRE21-LRE25';
/**
 * The keys serve as the selector and the values as the caps, so one new entry brings both the
 * reminder and the check on the invoice. With YZF11 at 12, twelve rows stay within the cap and a
 * thirteenth goes past it.
 */
const ALGOLOGY_YEARLY_CAPS = { YVB11: 6, YVP11: 6, YZF11: 12, YZB11: 8, YVQ21: 5, YVB12: 5, YZP11: 24 };

/**
 * The `!` only quiets the type checker: without an LRE11 entry in the map, reading `partners`
 * would throw during import and none of these rules would load. The list works in two ways. For
 * LRE11 a partner silences the warning about the full rate, whereas LRE12 and LRE13 may not be
 * billed at all without one. CZA13 and CZA14 look up their own entries further down in the same
 * manner.
 */
const COLONOSCOPY_PARTNERS = FULL_RATE_PARTNERS.get('LRE11')!.partners;
/**
 * The whole family excludes itself, but the bar beside QFB11 and the four-year reminder concern
 * QFQ11 and QFQ12 only, so those points write out their two codes.
 */
const QFQ_CODES = 'QFQ11-QFQ15';

/**
 * `isAge` has to come first: a null age, for example, would compare as 0 and pass for a child. The
 * bound is strict, so 13 counts and 14 does not, which matches the `age >= 14` in the point that
 * refuses suffix E.
 */
const isChild = (_: Act, { age }: RuleContext) => isAge(age) && age < 14;
/**
 * The counterpart of `carrying('E', …)`. Since an act either has the suffix or lacks it, no row
 * can be asked to add E by one point and told to remove it by another.
 */
const withoutSuffixE = (rows: Rows) => where(rows, (act) => !act.suffixes.includes('E'));

/** Chapter 1 of the technical acts: general medicine and the specialties that don't operate. */
export const MEDICINE_REMARKS = [
  remark(22, 2285, 'INJECTIONS-MAX-ONE', [
    asFound('1M21-1M25 1M28 1M31-1M39', (code) =>
      moreThan(1, code, '{code} : doublon — au maximum 1 fois par jour (PDF l. 2285).'),
    ),
    beside('1M37 1M38', '1M21 1M22', '{code} : non cumulable avec 1M21 ou 1M22 (libellé PDF du code).'),
  ]),
  remark(23, 2371, 'CHIMIO-NO-LIT-JOUR', [
    beside(
      DAY_BED_CODES,
      '1S11 1S12 1S15',
      '{code} : non cumulable avec chimiothérapie 1S11/1S12/1S15 (PDF l. 2371).',
    ),
  ]),
  wordingRule('LIBELLE-1S11-1S12-DELAI', 'Libellé 1S11, 1S12', [
    eachCode('1S11 1S12', (code) =>
      all(
        remind(
          theFirst(1, code),
          '{code} : non renouvelable avant un délai de 6 jours dans le chef du patient (libellé) — vérifier la date du cycle précédent.',
        ),
        unitCap(
          1,
          code,
          '{code} : {n} cycles dans la même séance — non renouvelable avant un délai de 6 jours dans le chef du patient (libellé).',
        ),
      ),
    ),
  ]),
  remark(24, 2377, 'EPURATION', [
    flag(
      carrying('DF', EPURATION_CODES),
      "{code}{suffixes} : majoration D/F interdite pour séances de routine d'épuration (PDF l. 2377).",
      { sev: 'warning' },
    ),
    beside(
      DAY_BED_CODES,
      EPURATION_CODES,
      '{code} : non cumulable avec épuration extra-rénale 1S21-1S28 (PDF l. 2377).',
    ),
  ]),
  remark(25, 2402, 'PEDIATRIE-1S31-1S32', [
    among('1S31 1S32', '{code} : 1S31 et 1S32 non cumulables entre elles (PDF l. 2402 pt 1).'),
    flag(
      carrying('NDF', '1S35'),
      "1S35{suffixes} : les majorations art. 8 (N/D/F) ne s'appliquent pas à 1S35 (PDF l. 2402 pt 2).",
    ),
  ]),
  wordingRule('LIBELLE-1C17-1C11', 'Libellé 1C17', [
    beside(
      where('1C11', isOwnAct),
      where('1C17', isOwnAct),
      "1C11 : non cumulable avec 1C17, qui comprend l'ECG au repos (libellé du code 1C17).",
      { voids: 'all' },
    ),
  ]),
  remark(27, 2460, 'CATH-CUMUL-DISTINCT', [
    flag(
      carrying('L', DILATATION_CODES),
      '{code}L : anesthésie locale déjà comprise dans le tarif (PDF l. 2460 pt 1).',
    ),
    among('1C71 1C67', '{code} : 1C71 non cumulable avec 1C67 (libellé code 1C71, PDF l. 2448).'),
    moreThan(
      1,
      DILATATION_CODES,
      "{code} : cumul 1C71-1C77 autorisé UNIQUEMENT pour lésions distinctes (PDF l. 2463-2465 pt 2). Art. 9 al. 1 s'applique. Pour Art. 10 pt 7 : ces cumuls sont considérés comme un seul acte technique.",
      { sev: 'info' },
    ),
  ]),
  remark(28, 2537, 'PACEMAKER-ASSISTANCE-INCLUDED', [
    flag(
      carrying('P', '1B10 1B12 1B13 1B14 1B16 1B18 1B20 1B22 1B25 1B26 1B27 1B29 1B32 1B36'),
      "{code}P : suffixe P interdit — l'assistance opératoire est déjà comprise dans le tarif (PDF l. 2537 pt 2).",
    ),
  ]),
  remark(30, 2623, 'BRONCHOFIBRO-CHILD', [
    flag(
      where(withoutSuffixE(BRONCHOFIBROSCOPY_CODES), (_, { age }) => !isAge(age)),
      "{code} : âge patient non renseigné — nécessaire pour déterminer si la majoration enfant <14 ans (suffixe E) s'applique (PDF l. 2623).",
      { sev: 'warning' },
    ),
    flag(
      where(withoutSuffixE(BRONCHOFIBROSCOPY_CODES), isChild),
      '{code} : patient {age} (<14 ans) — majoration de 10% applicable via suffixe E (PDF l. 2623).',
      { sev: 'warning' },
    ),
    flag(
      where(carrying('E', BRONCHOFIBROSCOPY_CODES), (_, { age }) => isAge(age) && age >= 14),
      '{code}E : E réservé aux enfants <14 ans — patient {age} (PDF l. 2623).',
    ),
  ]),
  remark(31, 2656, 'EFR-NO-CUMUL', [
    among('1P73 1P75', '{code} : 1P73 et 1P75 non cumulables entre elles (PDF l. 2656).'),
    between('1P72', '1P73-1P75', '{code} : 1P72 non cumulable avec 1P73/1P74/1P75 (PDF l. 2656).'),
  ]),
  remark(32, 2715, 'NEURO-CAC-CUMUL-SPECIALTY', [
    beside(
      where(NEURO_CAC_CODES, specialtyOtherThan('neurologie', 'neuropsychiatrie')),
      isConsultationForCumul,
      '{code} cumulé avec la consultation (CAC) : réservé aux médecins spécialistes en neurologie et en neuro-psychiatrie. Spécialité renseignée : {specialty} (PDF l. 2715 pt 1).',
    ),
    beside(
      where(NEURO_CAC_CODES, specialtyUnknown),
      isConsultationForCumul,
      '{code} cumulé avec la consultation (CAC) : réservé aux spécialistes en neurologie / neuro-psychiatrie — renseignez la spécialité (PDF l. 2715 pt 1).',
      { sev: 'info' },
    ),
  ]),
  remark(32, 2715, 'NEURO-PEROP-NO-ASSIST-ANESTH', [
    rowByRow(
      flag(
        carrying('P', '1N15 1N45'),
        '{code}P : suffixe P interdit (non cumulable avec assistance opératoire art. 11). PDF l. 2715 pt 2.',
      ),
      flag(
        carrying('A', '1N15 1N45'),
        '{code}A : suffixe A interdit (non cumulable avec anesthésie art. 12). PDF l. 2715 pt 2.',
      ),
    ),
    when('1N15 1N45', recordingDuringOperation),
  ]),
  remark(32, 2715, 'NEURO-1N21-1N28-NIGHT', [
    flag(
      carrying('NDF', NIGHT_RECORDING_CODES),
      "{code}{suffixes} : majorations art. 8 (N/D/F) ne s'appliquent pas (PDF l. 2715 pt 3).",
    ),
    firstOf(
      unless(
        except(NIGHT_RECORDING_CODES, '1N25 1N26'),
        among(
          '1N25 1N26',
          "{code} : 1N25 et 1N26 sont mises en compte respectivement par les médecins de l'équipe, une position chacun ; un même médecin ne peut pas les cumuler — s'il réalise seul les deux enregistrements, il met en compte 1N22. PDF l. 2715 pts 3-4.",
          { sev: 'warning' },
        ),
      ),
      unless(
        except(NIGHT_RECORDING_CODES, '1N27 1N28'),
        among(
          '1N27 1N28',
          "{code} : 1N27 et 1N28 sont mises en compte respectivement par les médecins de l'équipe, une position chacun ; un même médecin ne peut pas les cumuler — s'il réalise seul les deux enregistrements, il met en compte 1N23. PDF l. 2715 pts 3-4.",
          { sev: 'warning' },
        ),
      ),
      among(
        NIGHT_RECORDING_CODES,
        '{code} : 1N21-1N28 non cumulables entre elles par le même médecin. PDF l. 2715 pt 3.',
        { sev: 'warning' },
      ),
    ),
  ]),
  remark(32, 2715, 'NEURO-X-NO-CUMUL', [
    moreThan(1, '1N32X 1N33X 1N34X', '{code} : {group} non cumulables entre elles (PDF l. 2715 pt 5).'),
    moreThan(1, '1N40X 1N41X 1N42X 1N43X', '{code} : {group} non cumulables entre elles (PDF l. 2715 pt 6).'),
  ]),
  remark(33, 2758, 'PSYCHIATRIE-SPECIALITE', [
    remind(
      'WNQ01 WLQ01 WLQ02 WLQ03 WMQ01 WMQ02 WKQ01 WUQ01 WVQ01',
      '{code} : réservé aux médecins spécialistes en psychiatrie, psychiatrie infantile ou neuropsychiatrie (PDF l. 2758 pt 1).',
    ),
  ]),
  remark(34, 2787, 'ALGOLOGIE-RESEAU', [
    remind(
      CHRONIC_PAIN_CODES,
      '{code} : réservé aux médecins agréés auprès du réseau de compétences "douleur chronique" (PDF l. 2787 pt 1).',
    ),
  ]),
  remark(34, 2787, 'ALGOLOGIE-FREQ-ANNUAL', [
    asFound(Object.keys(ALGOLOGY_YEARLY_CAPS).join(' '), (code) => {
      // The cast holds because the selector above is made from the keys of this same object. If
      // codes from elsewhere were added to that selector, `cap` would be undefined and the message
      // would say so.
      const cap = ALGOLOGY_YEARLY_CAPS[code as keyof typeof ALGOLOGY_YEARLY_CAPS];
      // The reminder applies from the first occurrence, as earlier invoices are not looked at
      // here; the second point judges this invoice alone. It counts rows, by its `count` option:
      // seven rows of YVB11 exceed the cap of 6. `cap` is written into the text at once, while
      // {code} and {n} stay as placeholders for the helpers.
      return all(
        remind(
          code,
          `{code} : maximum ${cap} fois par an pour un même patient. Vérifier l'historique. PDF l. 2787.`,
        ),
        pastThe(
          cap,
          code,
          `{code} : {n} occurrences dans cette même facture dépassent déjà le plafond annuel de ${cap} fois par an pour un même patient — interdit (PDF l. 2787).`,
          { count: 'rows' },
        ),
      );
    }),
  ]),
  remark(34, 2787, 'YMQ13-EPISODE', [
    onlyOnce(
      'YMQ13',
      "YMQ13 : 1 seule fois par épisode de soin (réseau douleur chronique). Vérifier l'historique. PDF l. 2787 pt 10.",
      'YMQ13 : doublon dans la même séance — interdit (1 seul par épisode de soin). PDF l. 2787 pt 10.',
    ),
  ]),
  remark(35, 2821, 'EXPL-FONCT-NO-CUMUL', [
    moreThan(1, 'LFQ11 LFQ12', '{code} : {group} non cumulables entre eux (PDF l. 2821 pt 1).'),
    moreThan(1, 'LBD12 LBD13', '{code} : {group} non cumulables entre eux (PDF l. 2821 pt 2).'),
    moreThan(1, 'LAD11 LAD12 LAD13', '{code} : {group} non cumulables entre eux (PDF l. 2821 pt 3).'),
  ]),
  remark(37, 2883, 'ENDO-HAUTE-THERA-NO-CUMUL', [
    moreThan(
      1,
      UPPER_THERAPEUTIC_ENDOSCOPY_CODES,
      '{code} : codes LZE11-LPE14 non cumulables entre eux (PDF l. 2883).',
    ),
    beside(
      'LDE22',
      UPPER_THERAPEUTIC_ENDOSCOPY_CODES,
      'LDE22 : non cumulable avec LZE11-LPE14 (endoscopie haute thérapeutique) — PDF l. 2883.',
    ),
    beside(
      LTE13_LTE21_CODES,
      UPPER_THERAPEUTIC_ENDOSCOPY_CODES,
      '{code} : non cumulable avec LZE11-LPE14 (endoscopie haute thérapeutique) — PDF l. 2883.',
    ),
  ]),
  remark(38, 2897, 'ENTEROSCOPIE-NO-CUMUL', [
    between(
      'LDE13',
      'LDE14 LGE14 LDE15 LGE15',
      '{code} : LDE13 non cumulable avec autres codes de la sous-section 4 (PDF l. 2897 pt 1).',
    ),
    moreThan(1, 'LDE14 LGE14', '{code} : LDE14/LGE14 non cumulables (PDF l. 2897 pt 2).'),
    moreThan(1, 'LDE15 LGE15', '{code} : LDE15/LGE15 non cumulables (PDF l. 2897 pt 3).'),
  ]),
  remark(39, 2933, 'ENDO-BASSE-DIAG-NO-CUMUL', [
    moreThan(
      1,
      LOWER_DIAGNOSTIC_ENDOSCOPY_CODES,
      '{code} : LDE16-LGE22 non cumulables entre eux (PDF l. 2933).',
    ),
    beside(
      LRE14_LRE25_CODES,
      LOWER_DIAGNOSTIC_ENDOSCOPY_CODES,
      '{code} : non cumulable avec LDE16-LGE22 (endoscopie digestive basse diagnostique) — PDF l. 2933.',
    ),
  ]),
  remark(40, 2967, 'LWD17-SIX-MONTHS', [
    onlyOnce(
      'LWD17',
      "LWD17 : une seule fois sur 6 mois pour un même patient. Vérifier l'historique. PDF l. 2967 pt 1.",
      'LWD17 : doublon dans la même séance — interdit. PDF l. 2967 pt 1.',
    ),
  ]),
  remark(40, 2967, 'LWD21-ONLY-WITH-LWD16', [
    unless(
      where('LWD16', isMainTechnicalAct),
      beside(
        'LWD21',
        isMainTechnicalAct,
        "LWD21 : cumulé avec un autre acte que LWD16 — n'est cumulable à plein tarif qu'avec LWD16 ; appliquer la réduction (PDF l. 2967 pt 4).",
        { sev: 'warning' },
      ),
    ),
  ]),
  remark(40, 2967, 'LRE11-LRE13-PAIRING', [
    unless(
      COLONOSCOPY_PARTNERS,
      flag(
        where('LRE11', besideAnother(isMainTechnicalAct)),
        'LRE11 : cumulable à plein tarif uniquement avec LDE17/LGE17/LDE18/LGE18/LGE19/LDE19/LGE21/LDE21/LGE22/LRE14-LRE25 (PDF l. 2967 pt 5).',
        { sev: 'warning' },
      ),
    ),
    eachCode('LRE12 LRE13', (code) =>
      without(
        code,
        COLONOSCOPY_PARTNERS,
        "{code} : ne peut être mis en compte qu'avec LDE17/LGE17/LDE18/LGE18/LGE19/LDE19/LGE21/LDE21/LGE22/LRE14-LRE25 — aucun détecté (PDF l. 2967 pts 6, 8).",
      ),
    ),
    flag(
      carrying('R', 'LRE12 LRE13'),
      '{code}R : non soumis à art. 9 al. 1 — suffixe R interdit (PDF l. 2967 pts 7, 9).',
    ),
  ]),
  remark(40, 2967, 'LRE14-LRE25-NO-CUMUL', [
    moreThan(1, LRE14_LRE25_CODES, '{code} : LRE14-LRE25 non cumulables entre eux (PDF l. 2967 pt 10).'),
  ]),
  remark(41, 2997, 'LDE22-NO-CUMUL', [
    beside(
      `${UPPER_THERAPEUTIC_ENDOSCOPY_CODES} ${LTE13_LTE21_CODES}`,
      'LDE22',
      '{code} : non cumulable avec LDE22 (PDF l. 2997).',
    ),
  ]),
  remark(42, 3020, 'LTE13-LTE21-NO-CUMUL', [
    moreThan(1, LTE13_LTE21_CODES, '{code} : LTE13-LTE21 non cumulables entre eux (PDF l. 3020).'),
  ]),
  remark(43, 3039, 'LEE-COMPLEX-CUMUL', [
    eachCode('LEE11 LEE12', (code) =>
      beside(
        code,
        'LEE11-LEE14 LEE17-LEE19',
        '{code} : LEE11/LEE12 non cumulables entre eux ni avec LEE13/LEE14/LEE17/LEE18/LEE19 (PDF l. 3039 pt 1).',
      ),
    ),
    eachCode('LEE13 LEE14', (code) =>
      beside(
        code,
        'LEE11-LEE14 LEE17-LEE19',
        '{code} : LEE13/LEE14 non cumulables entre eux ni avec LEE11/LEE12/LEE17/LEE18/LEE19 (PDF l. 3039 pt 2).',
      ),
    ),
    eachCode('LEE15 LEE16', (code) =>
      beside(
        code,
        'LEE15-LEE19',
        '{code} : LEE15/LEE16 non cumulables entre eux ni avec LEE17/LEE18/LEE19 (PDF l. 3039 pt 3).',
      ),
    ),
    eachCode('LEE17 LEE18 LEE19', (code) =>
      beside(
        code,
        'LEE11-LEE19',
        '{code} : LEE17/LEE18/LEE19 non cumulables entre eux ni avec aucun autre code de la sous-section (PDF l. 3039 pt 4).',
      ),
    ),
  ]),
  remark(45, 3076, 'HEPATIQUE', [
    among('LBF11 LGF11', '{code} : LBF11/LGF11 non cumulables (PDF l. 3076 pt 1).'),
    without(
      'LCM11',
      'LCM13 LCM14 LCM15',
      "LCM11 : ne peut être mis en compte et cumulé à plein tarif qu'avec LCM13, LCM14 ou LCM15 — aucun détecté (PDF l. 3076 pt 2).",
    ),
    rowByRow(
      without(
        'LCM12',
        'LCM14 LCM15',
        "LCM12 : ne peut être mis en compte et cumulé à plein tarif qu'avec LCM14 ou LCM15 — aucun détecté (PDF l. 3076 pt 3).",
      ),
      remind('LCM12', 'LCM12 : réservé aux médecins spécialistes en gastro-entérologie (PDF l. 3076 pt 4).'),
    ),
  ]),
  remark(47, 3104, 'LSF11', [
    rowByRow(
      remind('LSF11', 'LSF11 : réservé aux médecins spécialistes en gastro-entérologie (PDF l. 3104).'),
      beside('LCM11 LCM12', 'LSF11', '{code} : non cumulable avec LSF11 (PDF l. 3104).'),
    ),
  ]),
  remark(48, 3127, 'LCJ-REQUIRES-LCM', [
    without(
      'LCJ11 LCJ12 LCJ21 LCJ22 LCJ31 LCJ32',
      'LCM13 LCM14 LCM15',
      '{code} : exige LCM13/LCM14/LCM15 au cours de la même séance (PDF l. 3127 pt 7).',
    ),
  ]),
  remark(50, 3248, 'DERMATO-RESERVE', [
    remind(
      'CLQ11-CLQ14 CZA13 CZA14',
      '{code} : réservé médecin spécialiste en dermatologie (PDF l. 3248 pt 1).',
    ),
    rowByRow(
      without(
        'CZA13',
        FULL_RATE_PARTNERS.get('CZA13')!.partners,
        'CZA13 : cumulable uniquement avec {group} — aucun détecté (PDF l. 3248 pt 9).',
        { sev: 'warning' },
      ),
      without(
        'CZA14',
        FULL_RATE_PARTNERS.get('CZA14')!.partners,
        'CZA14 : cumulable uniquement avec {group} — aucun détecté (PDF l. 3248 pt 10).',
        { sev: 'warning' },
      ),
    ),
    beside(
      'CGA11M CGA12M CLA11M-CLA19M CLA21M CLQ11M-CLQ14M',
      'CZA13 CZA14',
      '{code} : les frais de matériel sans suture ne sont pas cumulables avec CZA13/CZA14 (PDF l. 3248 pts 9-10).',
    ),
    flag(
      where('CZA13 CZA14', placeOtherThan('extra-hospitalier')),
      "{code} : réservé à l'activité en milieu extra-hospitalier. Lieu renseigné : {establishment} (PDF l. 3248 pts 9-10).",
    ),
    flag(
      where('CZA13 CZA14', placeUnknown),
      "{code} : lieu d'exercice non renseigné — réservé au dermatologue lors de son activité en milieu extra-hospitalier (PDF l. 3248 pts 9-10).",
      { sev: 'warning' },
    ),
  ]),
  remark(50, 3248, 'DERMATO-CLA-CLQ-NO-CUMUL', [
    between(
      'CLA11 CLQ11 CLA12 CLQ12',
      'CLA13 CLQ13 CLA14 CLQ14',
      '{code} : CLA11/CLQ11/CLA12/CLQ12 non cumulables avec CLA13/CLQ13/CLA14/CLQ14 (PDF l. 3248 pt 2).',
    ),
    among('CLA11 CLQ11', '{code} : {group} non cumulables entre elles (PDF l. 3248).'),
    among('CLA12 CLQ12', '{code} : {group} non cumulables entre elles (PDF l. 3248).'),
    among('CLA13 CLQ13', '{code} : {group} non cumulables entre elles (PDF l. 3248).'),
    among('CLA14 CLQ14', '{code} : {group} non cumulables entre elles (PDF l. 3248).'),
  ]),
  remark(50, 3248, 'DERMATO-CMQ', [
    among('CMQ11 CMQ12', '{code} : CMQ11/CMQ12 non cumulables entre eux (PDF l. 3248 pt 7).'),
    eachCode('CMQ11 CMQ12', (code) => unitCapByRole(1, code, 'mis en compte « par séance » (libellé)')),
  ]),
  remark(50, 3248, 'CNQ-MAX-SIX', [
    eachCode('CNQ11 CNQ12', (code) =>
      all(
        remind(
          theFirst(6, code),
          "{code} : maximum 6 fois par patient par année. Vérifier l'historique. PDF l. 3248 pt 11.",
        ),
        pastThe(
          6,
          code,
          '{code} : maximum 6 fois par patient par année — {n} occurrences sur cette facture (PDF l. 3248 pt 11).',
          { count: 'rows' },
        ),
      ),
    ),
    eachCode('CNQ11 CNQ12', (code) => unitCapByRole(1, code, 'mis en compte « par séance » (libellé)')),
  ]),
  remark(52, 3412, 'ENDOCRINOLOGIE', [
    moreThan(1, QFQ_CODES, '{code} : QFQ11-QFQ15 non cumulables entre eux (PDF l. 3412 pt 3).'),
    beside('QFQ11 QFQ12', 'QFB11', '{code} : non cumulable avec QFB11 (PDF l. 3412 pt 2).'),
    remind('QFQ11 QFQ12', '{code} : une seule fois par patient par période de 4 ans (PDF l. 3412 pt 1).'),
    rowByRow(
      remind(
        'YCQ11 QKQ13',
        '{code} : réservé médecin agréé réseau "Diabète et obésité morbide" adulte ou enfant (PDF l. 3412 pt 4).',
      ),
      remind(
        'QZQ13',
        'QZQ13 : réservé médecin agréé réseau "Diabète et obésité morbide de l\'enfant" (PDF l. 3412 pt 5).',
      ),
      remind(
        'QZQ14',
        'QZQ14 : réservé médecin agréé réseau "Diabète et obésité morbide de l\'adulte" (PDF l. 3412 pt 6).',
      ),
      remind('QZQ13-QZQ16', '{code} : une seule fois par patient (PDF l. 3412 pt 7).'),
    ),
    eachCode('QZQ13-QZQ16', (code) =>
      moreThan(
        1,
        code,
        '{code} : doublon dans la même séance — interdit (1 fois par patient). PDF l. 3412 pt 7.',
      ),
    ),
  ]),
];

/** A recording made during an operation bars the assistance and the anaesthesia of the other acts, and they bar it. */
function recordingDuringOperation(acts: Act[], context: RuleContext): PointFinding[] {
  // The surrounding `when` names the same two codes, so the list is not expected to be empty here.
  // Keep the two in step: a code added only there would open the check but be treated as one of
  // the other acts.
  const recordings = choose('1N15 1N45').of(acts, context);
  // Compares the act objects themselves, not their codes. A recording that carries P or A itself
  // is therefore not held against the other recordings here; the two flags earlier in the remark
  // deal with it.
  const others = acts.filter((act) => !recordings.includes(act));
  // An act that passes both tests lands in both lists and is told twice, once for the assistance
  // and once for the anaesthesia, since each rests on its own article.
  const [assisted, anaesthetised] = [others.filter(isAssistance), others.filter(isAnaesthesia)];
  // Repeated codes are kept, so two rows of 1N15 are written 1N15/1N15. The caller picks the
  // separator: a slash between recordings, a comma between the other acts.
  const written = (list: Act[], separator: string) => list.map((act) => act.code).join(separator);
  const recorded = written(recordings, '/');
  // Each conflict is told on both sides, so whichever row the reader looks at explains itself. The
  // recordings need the length test, because they exist even when nothing conflicts with them; the
  // other lists are simply empty then. With 1N15 and one assisted act, the first two calls get one
  // row each and the last two get none. The codes of the opposite side are written in here, since
  // {code} stands for the row being told.
  return [
    ...tell(
      assisted.length ? recordings : [],
      `{code} : non cumulable avec une assistance opératoire (suffixe P sur ${written(assisted, ', ')}) — Art. 11. PDF l. 2715 pt 2.`,
      context,
    ),
    ...tell(
      assisted,
      `{code}P : assistance opératoire non cumulable avec ${recorded} (per-opératoire). PDF l. 2715 pt 2.`,
      context,
    ),
    ...tell(
      anaesthetised.length ? recordings : [],
      `{code} : non cumulable avec une anesthésie (suffixe A sur ${written(anaesthetised, ', ')}) — Art. 12. PDF l. 2715 pt 2.`,
      context,
    ),
    ...tell(
      anaesthetised,
      `{code}A : anesthésie non cumulable avec ${recorded} (per-opératoire). PDF l. 2715 pt 2.`,
      context,
    ),
  ];
}
