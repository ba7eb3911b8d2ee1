/*
 * Declares the surgery rules as data: a remark or label becomes a list of points, built from
 * helpers that pair a selection of rows with a French message. Selections are code lists, tests on
 * the kind of act, or combinations made with where, except and theFirst. The code lists at the top
 * are shared between points, often once as the acts to check and once as the acts to leave out, so
 * an edit can move several rules. Nothing runs on import beyond building the rules; the acts come
 * in when a rule's check is called.
 */
import {
  isAnaesthesia,
  isBreastSurgeryAct,
  isDigestiveSurgeryAct,
  isHeartSurgeryAct,
  isImaging,
  isOwnAct,
} from '../acts.ts';
import { HEART_SURGERY_HOSPITAL_CODES, NEUROSURGERY_SERVICE_CODES, REM061_LS_CODES } from '../codes.ts';
import {
  among,
  assistanceOnly,
  beside,
  between,
  quoting,
  remind,
  rowByRow,
  unitCap,
  when,
  without,
} from '../points.ts';
import { except, theFirst, where, withoutAssistance } from '../rows.ts';
import { remark, wordingRule } from '../rule.ts';
import type { RuleRow } from '../types.ts';

/**
 * A hyphen stands for a range that codes expands. The gaps are part of the rule: 2L16 and 2L20,
 * for instance, are not in the list and do not count as fractures here.
 */
const FRACTURE_CODES = '2L11-2L15 2L17-2L19 2L21-2L24 2L31-2L34 2L41-2L44';
/**
 * Compared with the fracture list as a whole. The rows do not tell which segment was treated, so
 * the finding is a warning that asks for the segment to be checked.
 */
const LUXATION_CODES = '2L51-2L53 2L61-2L64';
/**
 * Includes 2M16 and 2M17, which exclude each other and the rest like any arthroscopy but cannot
 * carry a complementary act. The point that looks for a principal act therefore takes them out
 * with except, and a separate point bars them beside a complement. With 2M22 and 2M16 alone, both
 * of those conditions are met.
 */
const KNEE_ARTHROSCOPY_CODES = '2M01-2M21';
/**
 * A complement needs a compatible principal act, may not stand beside another complement, and may
 * not repeat the content of its principal. The pairs below settle the last point: 2M22 with 2M02
 * is reported, 2M22 with 2M03 is not. 2M27 and 2M28 have no pair, so only the other points apply
 * to them.
 */
const KNEE_COMPLEMENT_CODES = '2M22-2M31';
/** Complementary acts of the knee and the principal act of the same content. */
const KNEE_COMPLEMENT_SAME_CONTENT = [
  ['2M22', '2M02'],
  ['2M23', '2M03'],
  ['2M24', '2M04'],
  ['2M25', '2M05'],
  ['2M26', '2M06'],
  ['2M29', '2M11'],
  ['2M30', '2M12'],
  ['2M31', '2M13'],
] as const;
/**
 * The breast surgery codes that may be billed with the assistance suffix P; the rule reports P on
 * other acts of that kind. SZA12 is left out between SZA11 and SZA13, so the two must not be
 * merged into a range.
 */
const BREAST_ASSISTANCE_CODES =
  'SMA13-SMA19 SMA21-SMA29 SMA31-SMA37 SMA41-SMA45 SNA11 SNA12 SPA11-SPA19 SZA11 SZA13';
/**
 * Used on both sides of one point: these codes need another heart surgery act, and except removes
 * them from the acts that can fill that need. Without the removal HNQ06 and HNQ07 would justify
 * each other, and HNQ06 would even justify itself.
 */
const HEART_SURGERY_COMPLEMENTARY_CODES = 'HNQ06 HNQ07 HNQ08 HLQ01 HVQ05';
/**
 * The message of the rule spells these six codes out by hand, so a change here has to be made
 * there too.
 */
const APPENDICECTOMY_CODES = 'LRC30 LRR30 LRA30 LRC31 LRR31 LRA31';
/**
 * These are checked against each other by one point and against the remaining codes of
 * REM061_LS_CODES by another. The second leaves them out with except, otherwise LSC01 beside LSR01
 * would be caught by both.
 */
const BILIARY_FIRST_CODES = 'LSC01 LSR01 LSA01 LSC02 LSR02 LSA02';
/**
 * Two rules depend on this list. In one, these codes bar other digestive surgery; in the other,
 * they do not count as the principal act that LCF01 and LDH01 require. LCF01 with LMC03 alone thus
 * still lacks a principal act, while another digestive act outside the exclusions would provide
 * one.
 */
const DIGESTIVE_POSITIONS_4_TO_15 = 'LMC03 LMR03 LMA03 LZC02 LZR02 LZA02 LMC04 LMR04 LMA04 LMC05 LMR05 LMA05';
/**
 * LWD16 is not in the list, because it has a point of its own that reports it beside any of these
 * codes. The exclusion between the codes themselves applies only when LWA13 or LWA14 is present;
 * two other acts of the list may stand together.
 */
const ANUS_SURGERY_CODES =
  'LWA13 LWA14 LPB01 LWA15-LWA20 LWQ02 LWQ01 LWD06 LWA21-LWA23 LLA14 LLA15 LWA24 LWD07-LWD09 LWA25 LWD10 LWD11 LWP01 LWA26 LWD12-LWD15';
/**
 * Shared by two limits, one over the operator's own acts and one over anaesthesia. Counting them
 * apart lets one unit of each stand in the same session, where a common count would see two and
 * report. The placeholder {n} is left for the number of units billed.
 */
const ONE_2N88 =
  "2N88 : une seule unité par séance — le code couvre tous les étages et les deux côtés (« quel que soit le nombre d'étages ou de côtés traités ») et une séance par période de 6 mois (libellé) — {n} unités mises en compte.";
/**
 * Rows with these codes are split by their label. If coversAllLevels finds its wording, the
 * information quotes it and rules out billing per level; if it returns null, as it does for a
 * missing label, the reminder that the act applies per level is given instead. The two selections
 * are complementary, so a row does not get both.
 */
const SPINE_LEVEL_CODES = '2V61-2V67 2V71-2V73 2V75 2V81-2V86 2V91-2V97';

/** The words by which a label covers every level of the spine. */
const coversAllLevels = ({ info }: RuleRow) =>
  /plus d'un niveau|quelle que soit l'étendue/i.exec(info?.d ?? '')?.[0] ?? null;

/** Chapter 2 of the technical acts. */
export const SURGERY_REMARKS = [
  remark(53, 3493, 'FRACTURE-LUXATION', [
    between(
      FRACTURE_CODES,
      LUXATION_CODES,
      '{code} : fracture (sous-sec.1) et luxation (sous-sec.2) présentes — non cumulables si associées sur le MÊME segment (REMARQUE, PDF l. 3493). Vérifier le segment.',
      { sev: 'warning' },
    ),
  ]),
  remark(55, 3706, 'ARTHROSCOPIE-GENOU', [
    among(KNEE_ARTHROSCOPY_CODES, '{code} : 2M01-2M21 non cumulables entre eux (PDF l. 3706).'),
    among(KNEE_COMPLEMENT_CODES, '{code} : un seul acte complémentaire 2M22-2M31 autorisé (PDF l. 3706).'),
    without(
      KNEE_COMPLEMENT_CODES,
      except(KNEE_ARTHROSCOPY_CODES, '2M16 2M17'),
      '{code} : acte complémentaire doit être conjoint à 2M01-2M15 ou 2M18-2M21 (pas 2M16/2M17) — aucun compatible (PDF l. 3706).',
    ),
    rowByRow(
      ...KNEE_COMPLEMENT_SAME_CONTENT.map(([complement, principal]) =>
        beside(
          complement,
          principal,
          "{code} : même contenu que l'acte principal {other} — le complémentaire doit en différer en totalité (REMARQUE Sous-section 3).",
        ),
      ),
    ),
    beside(
      KNEE_COMPLEMENT_CODES,
      '2M16 2M17',
      '{code} : 2M16/2M17 non cumulables avec acte complémentaire 2M22-2M31 (PDF l. 3706).',
    ),
    beside(
      '2L43 2L44',
      '2M18',
      '{code} : 2M18 non cumulable avec une ostéosynthèse par voie ouverte POUR LA MÊME LOCALISATION (notamment 2L43/2L44) — vérifier que {code} porte sur un autre site que le plateau tibial (REMARQUE Sous-section 3).',
      { sev: 'warning' },
    ),
    beside(
      '1R71',
      `${KNEE_ARTHROSCOPY_CODES} ${KNEE_COMPLEMENT_CODES}`,
      '1R71 : non cumulable avec un acte 2M01-2M31 (arthroscopie du genou) — PDF l. 3706.',
    ),
  ]),
  remark(56, 3849, 'PROTHESES-IMAGERIE', [
    remind('2J01-2J45', "{code} : comprend l'imagerie per-opératoire (PDF l. 3849)."),
    beside(
      isImaging,
      '2J01-2J45',
      "{code} : si cet acte correspond à l'imagerie per-opératoire, il est compris dans le tarif de la prothèse 2J01-2J45 et non cumulable (REMARQUE Sous-section 3, PDF l. 3849).",
      { sev: 'warning' },
    ),
  ]),
  remark(57, 3980, 'SZA-NO-CUMUL', [
    when(
      'SZA11 SZA12',
      among(
        isBreastSurgeryAct,
        '{code} : SZA11/SZA12 non cumulables entre eux ni avec une autre position de la sous-section "Chirurgie des seins" (PDF l. 3980 pt 1).',
      ),
    ),
  ]),
  remark(57, 3980, 'SEINS-ASSISTANCE-RESTRICTED', [
    assistanceOnly(
      isBreastSurgeryAct,
      BREAST_ASSISTANCE_CODES,
      '{code}P : assistance opératoire non autorisée pour ce code — liste limitative (PDF l. 3980 pt 2).',
    ),
  ]),
  remark(59, 4298, 'COEUR-INCCI-EXCLUSIONS', [
    rowByRow(
      remind(
        where(HEART_SURGERY_HOSPITAL_CODES, isHeartSurgeryAct),
        '{code} : peut être presté dans un autre établissement hospitalier (PDF l. 4298 pt 1).',
      ),
      remind(
        except(isHeartSurgeryAct, HEART_SURGERY_HOSPITAL_CODES),
        '{code} : à prester exclusivement au service national de cardiologie interventionnelle (INCCI) (PDF l. 4298 pt 1).',
      ),
      remind(
        where('2C21 2C22', isHeartSurgeryAct),
        '{code} : réservé médecin spécialiste en chirurgie (PDF l. 4298 pt 2).',
      ),
    ),
  ]),
  wordingRule('LIBELLE-COEUR-ACTES-COMPLEMENTAIRES', 'Libellé HNQ06, HNQ07, HNQ08, HLQ01, HVQ05', [
    without(
      HEART_SURGERY_COMPLEMENTARY_CODES,
      except(isHeartSurgeryAct, HEART_SURGERY_COMPLEMENTARY_CODES),
      "{code} : acte complémentaire aux actes de chirurgie cardiaque (libellé) — ne se met en compte qu'avec un autre acte de chirurgie cardiaque de la sous-section 6 dans la même séance ; aucun n'est présent.",
      { voids: 'row' },
    ),
  ]),
  remark(60, 4681, 'LQ-NO-APPENDICECTOMIE', [
    between(
      'LQC04 LQR04 LQA04',
      APPENDICECTOMY_CODES,
      '{code} : LQC04/LQR04/LQA04 non cumulables avec appendicectomie (LRC30/LRR30/LRA30/LRC31/LRR31/LRA31) — PDF l. 4681.',
    ),
  ]),
  remark(61, 4732, 'LSC01-LSA02-NO-CUMUL', [
    among(BILIARY_FIRST_CODES, '{code} : LSC01-LSA02 non cumulables entre eux (PDF l. 4732).'),
    beside(
      except(REM061_LS_CODES, BILIARY_FIRST_CODES),
      BILIARY_FIRST_CODES,
      '{code} : non cumulable avec LSC01-LSA02 (PDF l. 4732).',
    ),
  ]),
  remark(62, 4803, 'LGQ01-LGR01-NO-CUMUL', [
    beside(isDigestiveSurgeryAct, 'LGQ01 LGR01', '{code} : non cumulable avec LGQ01/LGR01 — PDF l. 4803.'),
  ]),
  remark(63, 4924, 'LV-NO-CUMUL-DIGESTIVE', [
    beside(
      isDigestiveSurgeryAct,
      'LVC01 LVR01 LVA01',
      '{code} : non cumulable avec LVC01/LVR01/LVA01 (PDF l. 4924).',
    ),
  ]),
  remark(64, 5043, 'ANUS', [
    when(
      'LWA13 LWA14',
      among(
        ANUS_SURGERY_CODES,
        "{code} : LWA13/LWA14 non cumulables avec un autre acte de chirurgie de l'anus (PDF l. 5043 pt 1).",
      ),
    ),
    beside(
      'LWD16',
      ANUS_SURGERY_CODES,
      "LWD16 (anuscopie) inclus dans tarif des actes de chirurgie de l'anus — non cumulable (PDF l. 5043 pt 2).",
    ),
  ]),
  remark(65, 5085, 'LMC-LMA-DIV', [
    beside(
      isDigestiveSurgeryAct,
      DIGESTIVE_POSITIONS_4_TO_15,
      '{code} : non cumulable avec LMC03-LMA05 (positions 4-15 sous-section 14) — acte de chirurgie digestive section 6 (PDF l. 5085).',
    ),
  ]),
  remark(66, 5094, 'LCF01-LDH01', [
    without(
      'LCF01 LDH01',
      except(
        isDigestiveSurgeryAct,
        `LGQ01 LGR01 LVC01 LVR01 LVA01 ${DIGESTIVE_POSITIONS_4_TO_15} LCF01 LDH01`,
      ),
      '{code} : non facturable seul — exige un acte principal de chirurgie digestive (hors exclusions) (PDF l. 5094).',
    ),
  ]),
  remark(67, 5290, 'NEUROCHIR-SN', [
    remind(
      NEUROSURGERY_SERVICE_CODES,
      '{code} : exclusivement au service national de neurochirurgie (PDF l. 5290 pt 1).',
    ),
  ]),
  wordingRule('LIBELLE-2N88-UNE-SEANCE', 'Libellé 2N88', [
    remind(
      theFirst(1, withoutAssistance('2N88')),
      "2N88 : une séance par période de 6 mois (libellé) — vérifier l'historique du patient.",
    ),
    unitCap(1, where('2N88', isOwnAct), ONE_2N88),
    unitCap(1, where(withoutAssistance('2N88'), isAnaesthesia), ONE_2N88),
  ]),
  remark(69, null, 'VERTEBRES-NIVEAU', [
    rowByRow(
      quoting(
        SPINE_LEVEL_CODES,
        coversAllLevels,
        "{code} : le libellé (« {wording} ») est l'indication contraire réservée par la REMARQUE — pas de mise en compte par niveau/segment ; seule l'application par voie d'abord subsiste.",
        { sev: 'info' },
      ),
      remind(
        where(SPINE_LEVEL_CODES, (act) => !coversAllLevels(act)),
        "{code} : applicable par niveau/segment et par voie d'abord, sauf indication contraire prévue dans le libellé.",
      ),
    ),
  ]),
  remark(70, 5482, 'CQA26', [
    without(
      'CQA26',
      'CQA25 2L73 2L76 CPA15-CPA29 CQA11-CQA19',
      'CQA26 : non facturable seul — exige un acte principal CPA15-CPA29/CQA11-CQA19/CQA25/2L73/2L76 (PDF l. 5482).',
    ),
  ]),
];
