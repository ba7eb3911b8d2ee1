/*
 * Builds the billing remarks for general medical acts: a list of entries, each joining an
 * identifier to checks on the acts of one bill. The code here never walks the bill itself. The
 * constants and predicates at the top choose rows, by code list or by the chapter and section
 * titles in row.info, and the imported combinators turn those choices into findings with French
 * messages. Several entries depend on facts that one bill cannot settle, such as an earlier act or
 * the anatomical region, so they ask for a verification or lower the severity to warning.
 */
import {
  CONSULTATIONS,
  HOSPITAL_TREATMENT,
  isConsultationOrVisit,
  isMedical,
  isReportAct,
  isTechnicalAct,
  isVisit,
  THERMAL_CURES,
} from '../acts.ts';
import { CONTRACEPTION_VISIT_CODES } from '../codes.ts';
import { beside, eachCode, firstOf, flag, moreThan, onlyOnce, remind, rowByRow, without } from '../points.ts';
import { besideAnother, type Rows, where } from '../rows.ts';
import { remark } from '../rule.ts';
import type { RuleRow } from '../types.ts';

/**
 * C74, the repeated examination, is left out on purpose of the count: the C61-C71-UNIQUE limit
 * covers C61 to C64 and C71, so C61 with C71 breaks it while C61 with C74 does not.
 * PREANESTH-NO-CUMUL does concern C74 as well and appends it to this list. Adding C74 here would
 * therefore change the limit and the intensive care check.
 */
const PREANAESTHETIC_CODES = 'C61-C64 C71';
/** Intensive care forfaits that show a stay since the day before at least, and those of the day itself. */
const REANIMATION_LATER_DAY_CODES = 'F62 F621 F66 F661 F72 F721 F73 F731 F76 F761 F77 F771 F64 F641';
/**
 * These codes prove less than the later-day ones, because the patient may have been admitted after
 * the operation that the examination prepares. They therefore come second inside firstOf and carry
 * the warning severity: C61 beside F62 is stated as a conflict, while C61 beside F61 alone asks
 * for a check of the order of events. A code moved from one list to the other changes both the
 * severity and the wording of the finding.
 */
const REANIMATION_FIRST_DAY_CODES = 'F61 F611 F68 F681 F71 F711 F63 F631';
/**
 * Limitative list for F69 and F691: one listed act on the bill is enough to satisfy the check, and
 * the finding appears when none is there. A code missing from this list would thus make a properly
 * billed F69 look unsupported. Entries are separated by spaces or line breaks, since the template
 * literal keeps its newlines, and a hyphen joins the two ends of a range.
 */
const F69_AUTHORISED_OPERATIONS = `
  2F13 2F14 2F46 2F47 2K52 2K65 2E41 2E62 2E94 2E95 2T21 2T22 2T23 2T42 2T51 2T52 2T53 2T61 2T73 2T74 2T81 2T82
  2W44-2W49 2Y07 2Y08 2Z64 2Z65 YVQ11-YVQ13 2V35 2V65 2V73 2V75 2V92 GVP11 GZQ12 GZQ13 GWA11 GWA12 GXA12 MLQ17
  NNA21 NNA22 NNC21 NNC22 NLA26 NLA27 NLC28 NLC29 2J01-2J45 2X18-2X69 2Y83-2Y90 2Z07-2Z21 2Z24-2Z29 2V82-2V85
  2V94-2V96 MQA12 MQC12 MQR12 MQA13 MQC13 MQR13 MQA14 MQC14 MQR14 MQA15 MQC15 MQR15 MLA22 MLC22 MLR22 MLA23
  MLA24 MLC24 MLR24 MZA15 MZC15 MZR15`;
/**
 * Shared by two rules, so a code added here becomes both exclusive with the rest of the list and
 * incompatible with a pre-anaesthetic examination. NZC11, NZC12 and MRQ23 stay outside because the
 * mutual exclusion does not count them. The pre-anaesthetic rule adds NZC11 and MRQ23 itself and
 * treats NZC12 apart as a warning, since that examination may have been made for the caesarean.
 */
const CONTRACEPTION_PROGRAMME_CODES = `${CONTRACEPTION_VISIT_CODES} NZQ11 NZQ12 NZQ13 NZQ14 MZQ12 MZQ13`;
/**
 * The ban applies per anatomical region, which the check does not look at. Two rows such as 1M11
 * and 1M14 are therefore reported as a warning that remains acceptable when the regions differ.
 */
const INFILTRATION_CODES = '1M11-1M17';

/**
 * Narrows a selection to rows that have catalogue information. This matters most with a negated
 * predicate: for a row whose info is null, isNormalConsultation returns false, so its negation
 * would accept the row and PAP11 would be declared incompatible with a code about which nothing is
 * known.
 */
const known = (rows: Rows) => where(rows, (act) => act.info !== null);
/**
 * Compares the start of the chapter title, so any wording after the THERMAL_CURES prefix is
 * accepted. The fallback turns a missing info or chapter into false, and such a row is not taken
 * for a cure.
 */
const isThermalCure = (row: RuleRow) => row.info?.ch?.startsWith(THERMAL_CURES) ?? false;
/**
 * The section title must match character for character, unlike the prefix tests used for cures and
 * consultations. If the catalogue spelled it differently, the predicate would return false without
 * any error and CURES-RAPPORT-COMPRIS would stop reporting these reports beside a cure.
 */
const isReportToPhysician = (row: RuleRow) =>
  isMedical(row) && isReportAct(row) && row.info?.se === 'Section 1 - Rapports au médecin traitant';
/**
 * Needs the exact consultation chapter and a section title beginning with "Section 1". The chapter
 * comparison comes first and also establishes that info exists, which is why info.se can then be
 * read without another optional step. PAP11 uses this predicate in both directions: negated to
 * find acts it cannot accompany, and as it stands to notice that no normal consultation is
 * present.
 */
const isNormalConsultation = (row: RuleRow) =>
  row.info?.ch === CONSULTATIONS && Boolean(row.info.se?.startsWith('Section 1'));

/**
 * Besides its identifier, an entry gives the PDF line it rests on, or null for F69, whose message
 * cites a page. Grouping decides what is counted: under eachCode, one WTS11 and one WTS12 each
 * stay within their limit, whereas a single moreThan over the pre-anaesthetic codes counts C61 and
 * C71 together and exceeds 1. Order inside firstOf matters, the firmer check standing first: E45
 * beside E40 gets the conflict, and E45 without it gets the reminder to look at the history.
 */
export const GENERAL_ACT_REMARKS = [
  remark(1, 1337, 'WTS-ORDONNANCE', [
    eachCode('WTS11 WTS12', (code) =>
      moreThan(1, code, '{code} : une seule fois par ordonnance médicale (REMARQUE pt 1, PDF l. 1337).', {
        sev: 'warning',
      }),
    ),
    remind(
      'WTS11-WTS14',
      '{code} : vérifier les conditions de prescription (analyses / imagerie / soins infirmiers). REMARQUE PDF l. 1337.',
    ),
  ]),
  remark(3, 1508, 'C61-C71-UNIQUE', [
    moreThan(
      1,
      PREANAESTHETIC_CODES,
      '{code} : une seule position C61–C71 admise par anesthésie (REMARQUE PDF l. 1508).',
    ),
  ]),
  remark(3, 1508, 'C62-C64-NONPROG', [
    eachCode('C62 C63 C64', (code) =>
      remind(code, '{code} : réservé aux interventions NON programmées (REMARQUE PDF l. 1508).'),
    ),
  ]),
  remark(3, 1508, 'C74', [
    remind(
      'C74',
      "C74 : ré-examen pré-anesthésique hors bloc opératoire. Pour interventions ultérieures (même hospitalisation ou ≤3 semaines), seule C74 est réutilisable — vérifier l'historique. PDF l. 1490-1491.",
    ),
  ]),
  remark(3, 1508, 'REANIMATION', [
    firstOf(
      beside(
        PREANAESTHETIC_CODES,
        REANIMATION_LATER_DAY_CODES,
        "{code} : l'examen pré-anesthésique ne peut être mis en compte en cas d'hospitalisation en réanimation par l'anesthésiste avant l'intervention — {other} montre que le patient y est hospitalisé depuis la veille au moins, donc avant l'intervention que prépare cet examen (REMARQUE Section 5, dernier alinéa).",
      ),
      beside(
        PREANAESTHETIC_CODES,
        REANIMATION_FIRST_DAY_CODES,
        "{code} : l'examen pré-anesthésique ne peut être mis en compte en cas d'hospitalisation en réanimation par l'anesthésiste avant l'intervention — {other} place le patient en réanimation ce jour-là ; à retirer, sauf s'il n'y a été admis qu'après l'intervention que prépare cet examen (REMARQUE Section 5, dernier alinéa).",
        { sev: 'warning' },
      ),
    ),
  ]),
  remark(4, 1655, 'F29-F301-GERIATRIE', [
    remind(
      'F29 F291 F30 F301',
      '{code} : réservé médecin spécialiste en gériatrie. Comprend les actes techniques de la 2e partie (non remplaçables). REMARQUE PDF l. 1655.',
    ),
    beside(
      isTechnicalAct,
      'F29 F291 F30 F301',
      '{code} : acte technique compris dans le forfait F29/F291/F30/F301 — facturation séparée interdite (REMARQUE pt 1 ; Art. 9).',
      { voids: 'row' },
    ),
  ]),
  remark(5, 1682, 'F42-F45-SPECIALITES', [
    rowByRow(
      remind(
        'F42',
        '{code} : réservé à médecin spécialiste en rééducation/réadaptation fonctionnelles attaché à un service de rééducation gériatrique, OU médecin spécialiste en gériatrie (pt 1). REMARQUE PDF l. 1682.',
      ),
      remind(
        'F43',
        '{code} : réservé à médecin spécialiste en rééducation/réadaptation fonctionnelles attaché au centre national de rééducation fonctionnelle et de réadaptation (pt 2). REMARQUE PDF l. 1682.',
      ),
      remind(
        'F48 F49',
        '{code} : réservé à médecin spécialiste en psychiatrie attaché au Centre Hospitalier Neuro-Psychiatrique ; comprend les actes techniques Sous-section 2 Psychiatrie (section 5 ch. 1 2e partie) — non remplaçables (pt 3). REMARQUE PDF l. 1682.',
      ),
      remind(
        'F44',
        '{code} : réservé à médecins attachés au service national de réhabilitation physique (pt 4). REMARQUE PDF l. 1682.',
      ),
      remind(
        'F45',
        '{code} : réservé à médecins attachés au service national de réhabilitation post-oncologique (pt 4). REMARQUE PDF l. 1682.',
      ),
    ),
    beside(
      known('1N51 WNQ01 1N60 WLQ01 WLQ02 WLQ03 WMQ01 WMQ02 WKQ01 WUQ01 WVQ01'),
      'F48 F49',
      '{code} : acte technique psychiatrie sous-section 2 compris dans F48/F49 — facturation séparée interdite (PDF l. 1682 pt 3).',
    ),
  ]),
  remark(5, 1682, 'F44-F45-NO-PARALLEL', [
    flag(
      where(
        'F44 F45',
        besideAnother((row) => row.info?.ch === HOSPITAL_TREATMENT),
      ),
      "{code} ne permet pas la facturation simultanée d'un traitement parallèle (autre forfait hospitalier Ch. 4 détecté). PDF l. 1682 pt 4.",
      { sev: 'warning' },
    ),
  ]),
  remark(7, null, 'F69-F691-SCOPE-OPS', [
    without(
      'F69 F691',
      F69_AUTHORISED_OPERATIONS,
      '{code} : aucun acte opératoire autorisé détecté (liste limitative PDF p.27, Section 6 Sous-section 4).',
    ),
  ]),
  remark(8, 1804, 'F85-F851-INCLUDES', [
    remind(
      'F85 F851',
      '{code} : comprend les actes techniques de la 2e partie (non remplaçables). Autorisation selon RGD 28.04.2009 requise. PDF l. 1804.',
    ),
    beside(
      isTechnicalAct,
      'F85 F851',
      '{code} : acte technique compris dans le forfait F85/F851 — facturation séparée interdite (REMARQUE ; Art. 9).',
      { voids: 'row' },
    ),
  ]),
  remark(12, 1981, 'E8-E13-UNIQUE', [
    onlyOnce(
      'E8-E13',
      "{code} : une seule fois par enfant (PDF l. 1981). Vérifier l'historique patient.",
      '{code} : doublon dans la même séance — interdit (1 seule fois par enfant). PDF l. 1981.',
    ),
  ]),
  remark(13, 1999, 'E18-E19-UNIQUE', [
    onlyOnce(
      'E18 E19',
      "{code} : une seule fois par enfant (PDF l. 1999). Vérifier l'historique patient.",
      '{code} : doublon dans la même séance — interdit. PDF l. 1999.',
    ),
  ]),
  remark(14, 2040, 'E45-AFTER-E40', [
    firstOf(
      beside(
        'E45',
        'E40',
        'E45 : au plus tôt huit mois après la date de E40 — or E40 figure sur le même mémoire (REMARQUE Section 3 pt 1).',
      ),
      remind('E45', "E45 : au plus tôt 8 mois après E40. Vérifier l'historique. PDF l. 2040."),
    ),
  ]),
  remark(14, 2040, 'E30-E31-UNIQUE-INVITATION', [
    onlyOnce(
      'E30 E31',
      '{code} : une seule fois par invitation et par participant au PDOCCR. PDF l. 2040.',
      '{code} : doublon dans la même séance — interdit. PDF l. 2040.',
    ),
  ]),
  remark(15, 2092, 'NZ-NO-CONSULT-ECHO', [
    rowByRow(
      beside(
        '8E01 8E09 8E13 8E25',
        CONTRACEPTION_VISIT_CODES,
        '{code} : échographie non cumulable avec NZA11-NZA13/NZD11-NZD13 (PDF l. 2092 pt 1).',
      ),
      beside(
        (act) => isConsultationOrVisit(act) && !isVisit(act),
        CONTRACEPTION_VISIT_CODES,
        "{code} : consultation hors programme d'accès universel aux contraceptifs — non cumulable avec NZA11-NZA13/NZD11-NZD13 (PDF l. 2092 pt 1).",
        { sev: 'warning' },
      ),
    ),
  ]),
  remark(15, 2092, 'NZQ12-MZQ12-UNIQUE', [
    onlyOnce(
      'NZQ12 MZQ12',
      '{code} : une seule fois par patient (PDF l. 2092 pt 2).',
      '{code} : doublon dans la même séance — interdit (1 fois par patient). PDF l. 2092.',
    ),
  ]),
  remark(15, 2092, 'NZQ14-REQUIRES-NZC', [
    firstOf(
      beside(
        'NZQ14',
        'NZC11 NZC12',
        'NZQ14 : consultation de contrôle « 4 semaines après la ligature tubaire » (libellé) — {other} doit avoir été réalisé à une date antérieure, or il figure sur le même mémoire (REMARQUE pt 5).',
      ),
      flag(
        'NZQ14',
        "NZQ14 : exige NZC11 ou NZC12 réalisé à une date antérieure — contrôle 4 semaines après la ligature (vérifier l'historique). REMARQUE pt 5.",
        { sev: 'warning' },
      ),
    ),
  ]),
  remark(15, 2092, 'NZA-MZQ-NO-CUMUL', [
    moreThan(
      1,
      CONTRACEPTION_PROGRAMME_CODES,
      '{code} : NZA11-MZQ13 non cumulables entre eux (PDF l. 2092 pt 7).',
    ),
  ]),
  remark(15, 2092, 'PREANESTH-NO-CUMUL', [
    firstOf(
      beside(
        `${PREANAESTHETIC_CODES} C74`,
        `${CONTRACEPTION_PROGRAMME_CODES} NZC11 MRQ23`,
        '{code} : examen pré-anesthésique non cumulable avec actes programme médecine préventive (PDF l. 2092 pt 4).',
      ),
      beside(
        `${PREANAESTHETIC_CODES} C74`,
        'NZC12',
        "{code} : examen pré-anesthésique à côté de NZC12, acte du programme — non cumulables selon le pt 4 ; la ligature étant per-césarienne, l'examen peut viser la césarienne elle-même (NZQ13 est « hors-césarienne ») : à vérifier (PDF l. 2092 pt 4).",
        { sev: 'warning' },
      ),
    ),
  ]),
  remark(16, 2133, 'G13-G14-RESERVED', [
    remind(
      'G13 G14',
      '{code} : réservé médecins généralistes, spécialistes en médecine interne/pneumologie/ORL/médecine physique, agréés par le Centre thermal de Mondorf. Applicable lundi-vendredi uniquement. PDF l. 2133.',
    ),
  ]),
  remark(16, 2133, 'CURES-RAPPORT-COMPRIS', [
    beside(
      isReportToPhysician,
      isThermalCure,
      '{code} : le coefficient des forfaits de cure thermale comprend déjà le rapport clinique au médecin traitant — rapport non cumulable (REMARQUE Chapitre 7 pt 1, PDF l. 2133).',
    ),
  ]),
  remark(17, 2164, 'J1-J10-SPECIALITES', [
    rowByRow(
      remind(
        'J1',
        '{code} : réservé à médecin spécialiste en psychiatrie infantile au centre de jour du service national de psychiatrie infantile. PDF l. 2164.',
      ),
      remind(
        'J2',
        '{code} : réservé à médecin spécialiste en psychiatrie infantile au centre de jour du service national de psychiatrie juvénile. PDF l. 2164.',
      ),
      remind(
        'J3',
        "{code} : réservé à médecin spécialiste en psychiatrie/neuropsychiatrie à l'hôpital de jour d'un service régional de psychiatrie — max 1/jour/patient et 40/an. PDF l. 2164.",
      ),
      remind(
        'J4',
        "{code} : réservé à médecin spécialiste en psychiatrie/neuropsychiatrie à l'hôpital de jour du CHNP — max 1/jour/patient et 90/an. PDF l. 2164.",
      ),
      remind(
        'J9',
        '{code} : réservé à médecin spécialiste en médecine physique et réadaptation — J9 à mettre en compte, non remplaçable par un acte général. PDF l. 2164.',
      ),
      remind(
        'J10',
        '{code} : réservé à médecin spécialiste en gériatrie — J10 à mettre en compte, non remplaçable par un acte général. PDF l. 2164.',
      ),
    ),
    eachCode('J3 J4', (code) =>
      moreThan(
        1,
        code,
        '{code} : {n} fois sur le mémoire — imputable une seule fois par jour et par patient (PDF l. 2164).',
      ),
    ),
  ]),
  remark(20, 2243, 'PAP11-CONDITIONS', [
    remind(
      'PAP11',
      'PAP11 : 1 fois par patient (≥18 ans) pour cancers/maladies cardiovasculaires/diabète type II stabilisés. Médecin formé requis. PDF l. 2243.',
    ),
    moreThan(1, 'PAP11', 'PAP11 : doublon dans la même séance — interdit (1 fois par patient). PDF l. 2243.'),
    beside(
      known((act) => !isNormalConsultation(act)),
      'PAP11',
      "{code} : non cumulable avec PAP11 — par dérogation à l'article 10, PAP11 n'est cumulable qu'avec une consultation normale Ch.1 S.1 (PDF l. 2243 pt 4).",
    ),
    without(
      'PAP11',
      isNormalConsultation,
      "PAP11 : par dérogation à l'article 10, cumul autorisé uniquement avec une consultation normale Ch.1 S.1 — aucune consultation normale détectée ; vérifier (PDF l. 2243 pt 4).",
      { sev: 'warning' },
    ),
  ]),
  remark(21, 2264, 'INFILTRATIONS-NO-CUMUL-REGION', [
    moreThan(
      1,
      INFILTRATION_CODES,
      '{code} : plusieurs infiltrations 1M11-1M17 détectées. Non cumulables pour la MÊME région anatomique (PDF l. 2264). OK si régions différentes.',
      { sev: 'warning' },
    ),
  ]),
];
