/*
 * Builds the rules for ear, nose and throat acts, section by section: codes that exclude each
 * other, limits per patient, companions that must be present, and codes for which operative
 * assistance is admitted. The code lists name whole subsections and are shared by several points
 * of a remark, so an edit to one usually changes an exclusion and the assistance rule together.
 * Where only part of a limit shows on the invoice, a reminder asks for the history and an error
 * replaces it once the invoice alone exceeds the maximum. Remark 85 repeats its limits for each
 * role, so operator and assistant are not added up.
 */
import { ENT, isTechnicalAct, ROLES } from '../acts.ts';
import {
  among,
  asFound,
  assistanceOnly,
  beside,
  eachCode,
  firstOf,
  limited,
  pastThe,
  remind,
  rowByRow,
  when,
  without,
} from '../points.ts';
import { except, where, withoutAssistance } from '../rows.ts';
import { remark } from '../rule.ts';
import type { RuleRow } from '../types.ts';

/**
 * Serves two exclusions and the assistance rule. GSB11 and GZC15 are members, yet neither
 * conflicts with itself, because beside only counts rows with another code. With GQD11 and GSB11
 * billed, the finding falls on GQD11 alone; with GSB11 and GZC15 billed, each point reports the
 * other's code, so both rows get one.
 */
const EAR_SURGERY_CODES =
  'GQD11 GQA11 GQA12 GQP11 GQQ11 GQQ12 GQQ13 GRB11 GRB12 GRD11 GRD12 GRQ11 GRQ12 GRQ13 GRE11 GRE12 GRC11 GSB11 GSC11 GSE11 GZP11 GZC11-GZC16';
/**
 * Used for the assistance rule only: of these 13 codes, 11 are reported when they carry the suffix
 * P, and GSA11 and GSA12 are admitted. The exclusions of remark 75 list their groups separately,
 * so a code added here is not excluded from anything until it also joins a group. No code is
 * shared with EAR_SURGERY_CODES, which keeps one assistance row from being reported under both
 * remarks.
 */
const EAR_IMPLANT_CODES = 'GSB12 GSB13 GRA11 GRA12 GRA13 GSA11 GSA12 GSA13 GSQ11 GSA14 GSQ12 GZA11 GZA12';
/**
 * The acts that GRD11 must precede. If one is on the same invoice, GRD11 gets an error naming it;
 * if none is, firstOf falls through to the reminder to check the history. The list draws on both
 * ear lists but is not their sum: GQD11, GRE12 and GSA13, for example, are missing, and so is
 * GRD11 itself. The messages shorten it to its first and last codes, GRB11…GZA12, so a new order
 * or a code added at either end also needs a new wording.
 */
const EAR_REFERENCE_ACTS =
  'GRB11 GRB12 GQP11 GQQ11 GQQ12 GQQ13 GRQ11 GRQ12 GRQ13 GRE11 GRC11 GSC11 GSE11 GZC12-GZC16 GSB12 GSB13 GRA11 GRA12 GRA13 GSA11 GSA12 GZA11 GZA12';
/**
 * Two different codes of this list put a finding on each of their rows; the same code billed twice
 * does not. The list is also among the codes spared in the GDE12 point. Without that, GDE12 beside
 * another examination would be reported a second time for a conflict that the first point already
 * covers.
 */
const NOSE_EXAM_CODES = 'GDE12 GDE13 GCK12 GFQ31 GFQ32 GBQ11 GBQ12 GFQ33 GAQ11';
/**
 * The exclusion covers the whole list but is switched on only by GPD11, GPD12, GPA11, GPE11, GPD18
 * or GPD19. GPD15 with GPD16 therefore passes, while GPD11 with GPD15 puts a finding on both rows.
 * GPD13 with GPD14 needs its own point because neither code is a trigger. For assistance, GZP12 is
 * the only member admitted.
 */
const NOSE_SURGERY_CODES = 'GPD11 GPD12 GPA11 GPD13-GPD17 GZP12 GPE11 GPD18 GPD19 GPD21 GPQ11';
/**
 * GUE11 excludes the other six, and the finding falls on them and not on GUE11. Assistance is
 * refused for GUE11, GUD11 and GUD12, the three left after the admitted codes. The limits on
 * GUA11, GUA12 and GUA13 are set code by code: with a maximum of 2 and three GUA11 rows of one
 * unit, the running total is 1, 2, 3 and only the third row is reported.
 */
const SALIVARY_GLAND_CODES = 'GUE11 GUD11 GUP11 GUA11 GUA12 GUA13 GUD12';
/**
 * GVD14 stands in the list it excludes, which is harmless since a row is not compared with its own
 * code. The limit of three applies to GVD11 to GVD14 separately: three units of one code still
 * give the reminder, and a fourth turns it into an error on each of its rows. GTD11, GTD12 and
 * GZP13 have no such limit here.
 */
const ORAL_CAVITY_CODES = 'GVD11-GVD14 GTD11 GTD12 GZP13';
/**
 * Must contain all of PHARYNX_EXCLUSIVE_CODES, because the conflict between two exclusive codes is
 * found by comparing them with this full list. Of its ten codes, GVP13, GZB11 and GZP15 are
 * refused with assistance.
 */
const PHARYNX_SURGERY_CODES = 'GVP11 GVD15 GVP12 GZP14 GVP13 GZQ12 GZQ13 GZB11 GZQ14 GZP15';
/**
 * Each of these excludes the whole subsection, so two points share the work: one reports the
 * exclusive codes, the other the remaining codes beside them. GVP12 with GZB11 gives one finding
 * from each point. GVP12 with GZP14 gives two from the first and none from the second, whose rows
 * leave the exclusive codes out; otherwise both rows would be reported twice. The findings are
 * then sorted by row.
 */
const PHARYNX_EXCLUSIVE_CODES = 'GVP12 GZP14 GZQ13 GZQ14';
/**
 * Any two different codes exclude each other, but that check runs on the list passed through
 * withoutAssistance, whereas the assistance rule takes the plain list because it looks for the P
 * rows. A repeated code escapes the exclusion, which is why GWE17 and GWE18 have a limit of their
 * own: two units of GWE17 put an error on each of its rows.
 */
const LARYNX_SURGERY_CODES = 'GZD11 GWE11-GWE16 GWP11 GWE17-GWE19 GZA13 GWE21 GWE22 GWE23 GWA11 GWA12 GWP12';
/**
 * GXA12 excludes the other five, and the finding goes to them: with GXA11, GXA12 and GZE12 billed,
 * GXA11 and GZE12 are reported. GXA11 with GZE12 alone passes, since the other exclusions stay
 * within their own groups. GZE12 and GZE13 are the two codes refused with assistance.
 */
const TRACHEA_SURGERY_CODES = 'GXA11 GXD11 GXD12 GXA12 GZE12 GZE13';

/**
 * Chooses by section title, so the exclusion with GND15 reaches examinations and operations alike
 * without a list to maintain. It looks for a part of the title and does not check the chapter. A
 * row without info or section is no nose act. GND15 may pass the test itself but gets no finding,
 * because beside ignores rows with the same code.
 */
const isNoseAct = (row: RuleRow) => Boolean(row.info?.se?.includes('Nez et sinus'));
/**
 * Checks the chapter as well as the section, since a title as general as Divers does not identify
 * a section by itself. Both comparisons are exact, so a renamed section would leave the assistance
 * rule of remark 86 without rows. The first comparison also proves that info is there, which lets
 * the second read it directly.
 */
const isMiscellaneousAct = (row: RuleRow) => row.info?.ch === ENT && row.info.se === 'Section 5 - Divers';

/** Chapter 3 of the technical acts. */
export const EAR_NOSE_THROAT_REMARKS = [
  remark(73, 5806, 'ORL-OREILLES-EXAMENS', [
    among('GFQ11-GFQ15', '{code} : {group} non cumulables (PDF l. 5806 pt 1).'),
    among('GFQ23 GFQ24 GFQ25', '{code} : {group} non cumulables (PDF l. 5806 pt 2).'),
    among('GFQ26 GFQ27', '{code} : {group} non cumulables (PDF l. 5806 pt 3).'),
    among('GFQ28 GFQ29', '{code} : {group} non cumulables (PDF l. 5806 pt 4).'),
    among('GFQ13 GFQ18', '{code} : {group} non cumulables (PDF l. 5806 pt 5).'),
    remind('GFQ17', 'GFQ17 : 1 fois par dispositif de correction auditive (PDF l. 5806 pt 6).'),
    eachCode('GFQ11-GFQ18 GFQ23-GFQ27', (code) =>
      remind(code, '{code} : réservé spécialistes ORL (PDF l. 5806 pt 11).'),
    ),
    eachCode('GFQ21 GFQ22 GFQ28 GFQ29', (code) =>
      remind(code, '{code} : réservé spécialistes ORL, neurologie ou pédiatrie (PDF l. 5806 pt 12).'),
    ),
  ]),
  remark(74, 5874, 'CHIR-OREILLE', [
    among('GQP11 GQQ11', '{code} : {group} non cumulables entre eux (PDF l. 5874 pt 1).'),
    among('GRD11 GRD12', '{code} : {group} non cumulables entre eux (PDF l. 5874 pt 2).'),
    among('GRQ11 GRQ12', '{code} : {group} non cumulables entre eux (PDF l. 5874 pt 3).'),
    among('GRQ13 GRE11', '{code} : {group} non cumulables entre eux (PDF l. 5874 pt 4).'),
    among('GZC12 GZC13 GZC14 GZC16', '{code} : {group} non cumulables entre eux (PDF l. 5874 pt 5).'),
    beside(EAR_SURGERY_CODES, 'GSB11', '{code} : non cumulable avec GSB11 (PDF l. 5874 pt 6).'),
    beside(EAR_SURGERY_CODES, 'GZC15', '{code} : non cumulable avec GZC15 (PDF l. 5874 pt 6).'),
    limited(
      4,
      'GRD11',
      '{code} : {n} fois sur le mémoire — ne peut être mis en compte que quatre fois dans le chef du patient (PDF l. 5874 pts 8-9).',
      '{code} : max 4 fois par patient (PDF l. 5874 pts 8-9). Vérifier historique.',
    ),
    firstOf(
      beside(
        'GRD11',
        EAR_REFERENCE_ACTS,
        "GRD11 : ne peut être mis en compte que si aucun des actes de référence n'a déjà été mis en compte — {others} figure(nt) sur le même mémoire (PDF l. 5874 pt 8).",
      ),
      remind(
        'GRD11',
        "GRD11 : exige qu'un acte parmi GRB11…GZA12 soit PRÉVU et qu'aucun n'ait déjà été mis en compte pour ce patient — vérifier l'historique (PDF l. 5874 pt 8).",
      ),
    ),
    limited(
      4,
      'GRD12',
      '{code} : {n} fois sur le mémoire — ne peut être mis en compte que quatre fois dans le chef du patient (PDF l. 5874 pts 8-9).',
      '{code} : max 4 fois par patient (PDF l. 5874 pts 8-9). Vérifier historique.',
    ),
    remind(
      'GRD12',
      "GRD12 : uniquement APRÈS la mise en compte d'un acte parmi GRB11…GZA12 — vérifier l'historique (PDF l. 5874 pt 9).",
    ),
    remind(
      'GQQ12',
      'GQQ12 : uniquement si la tumeur maligne est ≥ 0,5 cm dans son grand axe (PDF l. 5874 pt 7).',
    ),
    assistanceOnly(
      EAR_SURGERY_CODES,
      'GQA12 GZP11 GZC11',
      '{code}P : assistance opératoire autorisée uniquement pour GQA12/GZP11/GZC11 (PDF l. 5874 pt 10).',
    ),
  ]),
  remark(75, 5920, 'IMPLANTS-OREILLE', [
    among('GSB12 GSB13', '{code} : {group} non cumulables (PDF l. 5920 pt 1).'),
    among('GRA11 GRA12 GRA13', '{code} : {group} non cumulables (PDF l. 5920 pt 2).'),
    among('GSA11 GSA12', '{code} : {group} non cumulables (PDF l. 5920 pt 3).'),
    among('GSA13 GSQ11 GSA14', '{code} : {group} non cumulables (PDF l. 5920 pt 4).'),
    among('GZA11 GZA12', '{code} : {group} non cumulables (PDF l. 5920 pt 5).'),
    eachCode('GSB12 GSB13 GRA11 GRA12 GSA11', (code) =>
      remind(code, '{code} : max 2 fois par oreille (PDF l. 5920 pt 6).'),
    ),
    assistanceOnly(
      EAR_IMPLANT_CODES,
      'GSA11 GSA12',
      '{code}P : assistance uniquement pour GSA11/GSA12 (PDF l. 5920 pt 8).',
    ),
    remind(
      'GSA12',
      "GSA12 : max 2 fois par patient, et uniquement si GSA11 n'a jamais été mis en compte pour le patient (PDF l. 5920 pt 7).",
    ),
  ]),
  remark(76, 5955, 'NEZ-SINUS-EXAMENS', [
    among(NOSE_EXAM_CODES, '{code} : codes sous-section 1 non cumulables entre eux (PDF l. 5955 pt 1).'),
    rowByRow(
      beside(
        'GDE12',
        except(isTechnicalAct, `${NOSE_EXAM_CODES} GPD13-GPD17 GND11 GNE11 GPD11 GZE11 GPE11 GPD19`),
        'GDE12 : cumul uniquement avec GPD13-17/GND11/GNE11/GPD11/GZE11/GPE11/GPD19 (PDF l. 5955 pt 2).',
      ),
      beside(
        'GDE13',
        except(isTechnicalAct, 'GND11'),
        'GDE13 : cumul uniquement avec GND11 (PDF l. 5955 pt 3).',
      ),
    ),
    eachCode('GFQ31 GFQ32 GBQ11 GBQ12', (code) =>
      remind(code, '{code} : réservé spécialistes ORL (PDF l. 5955 pt 5).'),
    ),
  ]),
  remark(77, 5992, 'CHIR-NEZ', [
    among('GPD13 GPD14', '{code} : GPD13/GPD14 non cumulables (PDF l. 5992 pt 1).'),
    when(
      'GPD11 GPD12 GPA11 GPE11 GPD18 GPD19',
      among(
        NOSE_SURGERY_CODES,
        '{code} : GPD11/GPD12/GPA11/GPE11/GPD18/GPD19 non cumulables avec les autres codes de la sous-section (PDF l. 5992 pt 2).',
      ),
    ),
    assistanceOnly(
      NOSE_SURGERY_CODES,
      'GZP12',
      '{code}P : assistance uniquement pour GZP12 (PDF l. 5992 pt 3).',
    ),
  ]),
  remark(78, 6013, 'CHIR-SINUS', [
    among('GND11 GNE11', '{code} : {group} non cumulables (PDF l. 6013 pt 1).'),
    among('GND12 GNP11 GND13 GND14', '{code} : {group} non cumulables (PDF l. 6013 pt 2).'),
    among('GNE11 GND14', '{code} : {group} non cumulables (PDF l. 6013 pt 3).'),
    beside(isNoseAct, 'GND15', '{code} : non cumulable avec GND15 (PDF l. 6013 pt 4).'),
    limited(
      3,
      'GNE11',
      'GNE11 : maximum 3 fois par patient — {n} occurrences sur la même facture (PDF l. 6013 pt 5).',
      "GNE11 : max 3 fois par patient. Vérifier l'historique (PDF l. 6013 pt 5).",
    ),
  ]),
  remark(79, 6040, 'SALIV-PHAR-EXAM', [
    among('GDE14-GDE18 GFE11 GDE19', '{code} : codes sous-section 1 non cumulables (PDF l. 6040 pt 1).'),
  ]),
  remark(80, 6056, 'GLANDES-SALIV', [
    among('GUD11 GUP11', '{code} : {group} non cumulables (PDF l. 6056).'),
    among('GUA12 GUA13', '{code} : {group} non cumulables (PDF l. 6056).'),
    beside(SALIVARY_GLAND_CODES, 'GUE11', '{code} : non cumulable avec GUE11 (PDF l. 6056 pt 3).'),
    assistanceOnly(
      SALIVARY_GLAND_CODES,
      'GUP11 GUA11 GUA12 GUA13',
      '{code}P : assistance uniquement pour GUP11/GUA11/GUA12/GUA13 (PDF l. 6056 pt 7).',
    ),
    rowByRow(
      remind(
        'GUA11 GUA13',
        "{code} : max 2 fois dans le chef du patient — vérifier l'historique (PDF l. 6056 pt 4).",
      ),
      remind(
        'GUA12',
        'GUA12 : max 2 fois par parotide (soit 2 parotides max) — vérifier latéralité/historique (PDF l. 6056 pt 5).',
      ),
      remind('GUE11', "GUE11 : uniquement dans le cadre d'une sialoadénite récidivante (PDF l. 6056 pt 6)."),
    ),
    asFound('GUA11 GUA13', (code) =>
      pastThe(
        2,
        code,
        '{code} : {n} occurrences sur cette facture — max 2 fois dans le chef du patient (PDF l. 6056 pt 4).',
      ),
    ),
    pastThe(
      4,
      'GUA12',
      'GUA12 : {n} occurrences sur cette facture — max 2 fois par parotide, soit 4 au total (2 parotides) (PDF l. 6056 pt 5).',
    ),
  ]),
  remark(81, 6080, 'CAVITE-BUCCALE', [
    among('GTD11 GTD12', '{code} : GTD11/GTD12 non cumulables (PDF l. 6080 pt 1).'),
    beside(ORAL_CAVITY_CODES, 'GVD14', '{code} : non cumulable avec GVD14 (PDF l. 6080 pt 2).'),
    assistanceOnly(
      ORAL_CAVITY_CODES,
      'GZP13',
      '{code}P : assistance uniquement pour GZP13 (PDF l. 6080 pt 4).',
    ),
    eachCode('GVD11-GVD14', (code) =>
      limited(
        3,
        withoutAssistance(code),
        '{code} : {n} sur cette facture — ne peut être mis en compte que trois fois dans le chef du patient (PDF l. 6080 pt 3).',
        "{code} : max 3 fois par patient (PDF l. 6080 pt 3). Vérifier l'historique.",
      ),
    ),
  ]),
  remark(82, 6113, 'CHIR-PHARYNX', [
    among('GVP11 GVD15 GZQ12', '{code} : GVP11/GVD15/GZQ12 non cumulables (PDF l. 6113 pt 1).'),
    rowByRow(
      beside(
        PHARYNX_EXCLUSIVE_CODES,
        PHARYNX_SURGERY_CODES,
        '{code} : GVP12/GZP14/GZQ13/GZQ14 non cumulables avec les autres codes de la sous-section (PDF l. 6113 pt 2).',
      ),
      beside(
        except(PHARYNX_SURGERY_CODES, PHARYNX_EXCLUSIVE_CODES),
        PHARYNX_EXCLUSIVE_CODES,
        '{code} : non cumulable avec GVP12/GZP14/GZQ13/GZQ14 (PDF l. 6113 pt 2).',
      ),
    ),
    remind('GZB11', 'GZB11 : réservé spécialistes ORL (PDF l. 6113 pt 3).'),
    assistanceOnly(
      PHARYNX_SURGERY_CODES,
      'GVP11 GVD15 GVP12 GZP14 GZQ12 GZQ13 GZQ14',
      '{code}P : assistance uniquement pour GVP11/GVD15/GVP12/GZP14/GZQ12/GZQ13/GZQ14 (PDF l. 6113 pt 4).',
    ),
  ]),
  remark(83, 6147, 'CHIR-LARYNX', [
    among(
      withoutAssistance(LARYNX_SURGERY_CODES),
      '{code} : codes larynx non cumulables entre eux (PDF l. 6147 pt 1).',
    ),
    eachCode('GWE17 GWE18', (code) =>
      limited(
        1,
        withoutAssistance(code),
        "{code} : ne peut être mis en compte qu'une fois dans le chef du patient (PDF l. 6147 pt 2).",
        '{code} : max 1/patient. GWE18 : délai 3-6 mois après GWE17 (PDF l. 6147 pts 2-3).',
      ),
    ),
    assistanceOnly(
      LARYNX_SURGERY_CODES,
      'GWP11 GZA13 GWE22 GWE23 GWA11 GWA12',
      '{code}P : assistance uniquement pour GWP11/GZA13/GWE22/GWE23/GWA11/GWA12 (PDF l. 6147 pt 4).',
    ),
  ]),
  remark(84, 6165, 'CHIR-TRACHEE', [
    among('GXA11 GXD11 GXD12', '{code} : {group} non cumulables (PDF l. 6165).'),
    among('GZE12 GZE13', '{code} : {group} non cumulables (PDF l. 6165).'),
    beside(TRACHEA_SURGERY_CODES, 'GXA12', '{code} : non cumulable avec GXA12 (PDF l. 6165 pt 3).'),
    assistanceOnly(
      TRACHEA_SURGERY_CODES,
      'GXA11 GXD11 GXD12 GXA12',
      '{code}P : assistance uniquement pour GXA11/GXD11/GXD12/GXA12 (PDF l. 6165 pt 4).',
    ),
  ]),
  remark(85, 6187, 'CHIR-COU', [
    among('GYA11 GYA12', '{code} : GYA11/GYA12 non cumulables (PDF l. 6187 pt 1).'),
    ...(
      [
        ['GYA13', 2, 2],
        ['GYA14', 3, 3],
        ['GYA15', 3, 3],
      ] as const
    ).flatMap(([code, max, pt]) =>
      ROLES.map((role) =>
        limited(
          max,
          where(code, role),
          `{code} : {n} fois sur ce mémoire — ne peut être mis en compte que ${max} fois dans le chef du patient (PDF l. 6187 pt ${pt}).`,
          `{code} : max ${max}/patient (PDF l. 6187 pt ${pt}).`,
        ),
      ),
    ),
  ]),
  remark(86, 6207, 'DIVERS-ORL', [
    among('GGB11 GZB12 GZB13 GZB14', '{code} : GGB11/GZB12/GZB13/GZB14 non cumulables (PDF l. 6207 pt 1).'),
    among('GYA16 GZA14', '{code} : GYA16/GZA14 non cumulables (PDF l. 6207 pt 2).'),
    without(
      'GAQ12',
      'GSC11 GRE11 GRC11 GRQ12 GQQ13 GRQ13 GZC12-GZC16 GRA11-GRA13 GSA11 GSA12 GZA11 GZA12 GYA11-GYA15 GUA11-GUA13',
      'GAQ12 : uniquement avec un acte chirurgical de la liste (GSC11, GRE11, GRC11, GRQ12, GQQ13, GRQ13, GZC12-GZC16, GRA11-GRA13, GSA11/12, GZA11/12, GYA11-GYA15, GUA11-GUA13) — aucun code-compagnon détecté (PDF l. 6207 pt 4).',
    ),
    without(
      'GZR11',
      'GPD17 GND11 GNE11 GPE12 GPE13 GND12 GNP11 GND13 GND14 GND15',
      'GZR11 : uniquement avec un acte chirurgical de la liste (GPD17, GND11, GNE11, GPE12, GPE13, GND12, GNP11, GND13, GND14, GND15) — aucun code-compagnon détecté (PDF l. 6207 pt 5).',
    ),
    assistanceOnly(
      isMiscellaneousAct,
      'GGB11 GZB12 GZB13 GZB14 GYA16 GZA14',
      '{code}P : assistance uniquement pour GGB11/GZB12/GZB13/GZB14/GYA16/GZA14 (PDF l. 6207 pt 6).',
    ),
    remind('GZB13 GZB14', '{code} : max 1 fois par côté (PDF l. 6207 pt 3). Vérifier latéralité/historique.'),
  ]),
  remark(88, 6271, 'ORL-FORFAITS-PREREQ', [
    without(
      'GCJ11 GCJ12 GCJ21 GCJ22 GCJ31 GCJ32',
      'GCM11-GCM14',
      '{code} : exige {group} au cours de la même séance (PDF l. 6271 pt 24).',
    ),
    without(
      'GDD11 GDD12 GDD21 GDD22',
      'GDE15 GDE16 GFE11',
      '{code} : exige {group} au cours de la même séance (PDF l. 6271 pt 25).',
    ),
    without(
      'GFM11 GFM12 GFM21 GFM22',
      'GFQ11-GFQ17 GFQ26 GFQ27',
      '{code} : exige {group} au cours de la même séance (PDF l. 6271 pt 26).',
    ),
    without(
      'GFM31 GFM32',
      'GFQ31 GFQ32 GBQ11 GBQ12',
      '{code} : exige {group} au cours de la même séance (PDF l. 6271 pt 27).',
    ),
    without('GFM41 GFM42', 'GFQ18', '{code} : exige {group} au cours de la même séance (PDF l. 6271 pt 28).'),
    without(
      'GFM51 GFM52 GFM61 GFM62',
      'GFQ23 GFQ24 GFQ25',
      '{code} : exige {group} au cours de la même séance (PDF l. 6271 pt 29).',
    ),
    without(
      'GFM71 GFM72 GFM81 GFM82',
      'GFQ21 GFQ22 GFQ28 GFQ29',
      '{code} : exige {group} au cours de la même séance (PDF l. 6271 pt 30).',
    ),
  ]),
];
