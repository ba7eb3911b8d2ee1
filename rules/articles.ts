/*
 * Builds the list of rules for the general provisions, pairing a rule id and its legal reference
 * with the check that yields the findings. Checks on single rows or simple pairs are put together
 * in place from combinators such as flag, remind, when and beside, fed with row predicates. Checks
 * that need ranking, totals or several messages are functions that take the acts and the context
 * and return findings. The arrow predicates must be initialised before the list is evaluated,
 * while the function declarations after it are hoisted and can be used by it. The rules share
 * constants only, so what a check sees comes from the acts and the context.
 */
import {
  ANAESTHESIA,
  acmPurposeText,
  admittedSuffixes,
  bilateralWording,
  carries,
  DENTAL_HOSPITAL_TREATMENT,
  isAnaesthesia,
  isConsultationOrVisit,
  isDental,
  isMedical,
  isSupplementCode,
  isTechnicalAct,
  isVisit,
  MAJORATION_SUFFIXES,
  supplementKind,
} from './acts.ts';
import { applianceFlatFee, dentalApplianceRental } from './articles/appliance-fees.ts';
import { childMajoration } from './articles/child-majoration.ts';
import { besideSpecialConsultation, consultationNeedsMarker } from './articles/consultations.ts';
import { cumulationOrder } from './articles/cumul-order.ts';
import { deliveryForfait } from './articles/delivery.ts';
import { besideHospitalForfait, generalActsTogether } from './articles/general-acts.ts';
import { imagingControl } from './articles/imaging-control.ts';
import { anaesthesiaMinimum, assistanceMinimum, dentalAnaesthesiaMinimum } from './articles/role-minimums.ts';
import { suffixesAdmitted } from './articles/suffixes.ts';
import { travelAllowance } from './articles/travel.ts';
import { codes } from './codes.ts';
import {
  all,
  beside,
  flag,
  moreThan,
  type Point,
  type PointFinding,
  quoting,
  remind,
  rowByRow,
  tell,
  when,
} from './points.ts';
import { placeOtherThan, placeUnknown, specialtyOtherThan, specialtyUnknown } from './practice.ts';
import { carrying, where } from './rows.ts';
import { article } from './rule.ts';
import type { Act, RuleContext, RuleDefinition, RuleRow } from './types.ts';
import { isAge } from './wording.ts';

/**
 * For these codes the mémoire d'honoraires stands in for the quote; a row marked DSD whose code is
 * absent here gets the reminder that a prior written quote is required. Adding or removing a code
 * therefore switches one message for the other and never silences the rule. The entries use the
 * compact notation that codes() reads, including hyphenated ones such as DS33-DS36.
 */
const DSD_QUOTE_IS_MEMOIRE_CODES =
  'DP47 DS18 DS19 DS24 DS26 DS27 DS33-DS36 DS41-DS45 DS47 DS50 DS69 DS70 DA52 DA64 DB10 DB13 DB17 DB36 DB37 DB52-DB54 DN50 DW18 DW19';
/**
 * Built once at load. Membership is tested on the exact row code, so a code written in another
 * case would fall on the side of the written quote.
 */
const quoteIsMemoire = new Set(codes(DSD_QUOTE_IS_MEMOIRE_CODES));
/**
 * Last day in force, inclusive. It is compared as text, so it must keep the year-month-day order
 * with leading zeros.
 */
const PAP11_LAST_DAY = '2026-12-31';

/**
 * Gives a string even when the row has no info, so the label patterns can be tested without a
 * guard in each rule.
 */
const label = ({ info }: RuleRow) => info?.d ?? '';
/**
 * Takes the marker first and returns a row predicate, so that a rule can fix the marker while the
 * list is built. A row without info or without markers gives false.
 */
const marked = (marker: string) => (row: RuleRow) => Boolean(row.info?.m?.includes(marker));

/**
 * Two ways to qualify: the four listed codes count whatever their label says, and other codes
 * count by the wording of the label. The pattern takes "anesthésie locale comprise" or "incluse",
 * and "y compris" with or without the article, with a straight or a curly apostrophe. "Y compris
 * l’anesthésie locale" matches, but "y compris une anesthésie locale" does not, so a new phrasing
 * needs a new alternative here.
 */
const includesLocalAnaesthesia = (row: RuleRow) =>
  ['GPD11', 'GPD16', 'GZD11', 'MSA11'].includes(row.code) ||
  /anesthésie locale (?:comprise|incluse)|y compris (?:l['’])?anesthésie locale/i.test(label(row));

/**
 * Text comparison follows the calendar as long as today has the same year-month-day form:
 * '2026-12-31' is not past, '2027-01-01' is. A value with a time appended would sort after the
 * bare date and make the last day count as past. Without a today the answer is false, so PAP11
 * gets the reminder about its coming end and not the finding that voids the row. Both points of
 * that rule use this one test, which keeps them mutually exclusive.
 */
const isPastLastDay = (_: Act, { today }: RuleContext) => today !== undefined && today > PAP11_LAST_DAY;

/**
 * Carrying the letter is not enough: the act must also admit it. The Art. 5 reminders for C, K and
 * Z thus stay away from a row whose suffix is not among those its act admits.
 */
const admitting = (letter: string) =>
  where(carrying(letter), (act) => admittedSuffixes(act).includes(letter));
/**
 * A substring test on the chapter, so a title that has more text around these words still counts.
 * Both the echography rule and the rule on several imaging procedures start from it.
 */
const isImagingAct = ({ info }: RuleRow) => Boolean(info?.ch?.includes('Chapitre 8 - Imagerie médicale'));
/**
 * Chapter, section and code must all agree. The code has to begin with 8E0, 8E1 or 8E2 and must
 * not end in X: '8E10' passes, '8E30' and '8E10X' do not. Leaving out the X codes matters because
 * the rule tolerates one echography and reports more than one, so an X row beside its examination
 * must not count as a second.
 */
const isEchography = (row: RuleRow) =>
  isImagingAct(row) &&
  Boolean(row.info?.se?.startsWith('Section 3 - Imagerie médicale utilisant les agents physiques')) &&
  /^8E[012].*(?<!X)$/.test(row.code);
/**
 * The section pattern is not anchored and takes singular or plural, so the section number may
 * change without effect. The fallback string is needed because a pattern test would turn a missing
 * section into the word "undefined".
 */
const isHospitalVisit = ({ info }: RuleRow) =>
  Boolean(info?.ch?.startsWith('Chapitre 2 - Visites')) &&
  /Visites? en milieu hospitalier/.test(info?.se ?? '');
/**
 * Does not check that the visit is a dentist's: the rule using it has already narrowed the rows
 * with isDental. Its match lifts the ban on consultations and visits beside the hospital flat fee,
 * so loosening the wording would let more visits through.
 */
const isDentalNightVisit = (row: RuleRow) => isVisit(row) && /nuit entre 22 et 7 heures/i.test(label(row));

/** The general provisions of the nomenclature, for physicians and (« médecin-dentiste ») for dentists. */
export const RULES_LEVEL1: RuleDefinition[] = [
  article('L1-SUFFIX-ALLOWED-FOR-CODE', 'Art. 9, 11 et 12', suffixesAdmitted),
  article('L1-ART9-CUMUL-ORDER', 'Art. 9 al. 1 et al. 3', cumulationOrder),
  article('L1-ART10-CONSULT-NEEDS-CAC', 'Art. 10 al. 1 pt 1 et pt 12', consultationNeedsMarker),
  article('L1-ART10-AL2-NO-CUMUL', 'Art. 10 al. 2', besideSpecialConsultation),
  article('L1-ART11-MIN-P', 'Art. 11', assistanceMinimum),
  article('L1-ART12-MIN-A', 'Art. 12', anaesthesiaMinimum),
  article('L1-ART12-V-AGE', 'Art. 12', [
    flag(
      where(carrying('V'), (_, { age }) => !isAge(age)),
      '{code}V : âge patient non renseigné (Art. 12 exige >75 ou <14 ans).',
      { sev: 'warning' },
    ),
    flag(
      where(carrying('V'), (_, { age }) => isAge(age) && age >= 14 && age <= 75),
      '{code}V : patient {age} — V exige >75 ou <14 ans (Art. 12).',
    ),
  ]),
  article('L1-ART12-V-SPECIALTY', 'Art. 12', [
    flag(
      where(carrying('V'), specialtyUnknown),
      '{code}V : spécialité du médecin obligatoire — Art. 12 réserve la majoration V au médecin spécialiste en anesthésie-réanimation.',
      { sev: 'warning' },
    ),
    flag(
      where(carrying('V'), specialtyOtherThan('anesthesie-rea')),
      "{code}V : majoration d'anesthésie V réservée au médecin spécialiste en anesthésie-réanimation. Spécialité renseignée : {specialty} (Art. 12).",
    ),
  ]),
  article('L1-ART13-L-A-EXCLUSIVE', 'Art. 13 al. 1', [
    when(
      isAnaesthesia,
      flag(
        carrying('L'),
        "{code}L : l'anesthésie locale ne peut être mise en compte si une anesthésie générale (A) est pratiquée simultanément — Art. 13 al. 1.",
      ),
    ),
    when(
      carrying('L'),
      remind(
        isAnaesthesia,
        '{code}A : anesthésie générale présente — supprimer le suffixe L des autres actes (Art. 13 al. 1).',
      ),
    ),
  ]),
  article('L1-ART12D-L-MIN', 'Art. 12 médecin-dentiste', dentalAnaesthesiaMinimum),
  article('L1-ART13-L-LIBELLE-COMPRISE', 'Art. 13 al. 1', [
    flag(
      where(carrying('L'), includesLocalAnaesthesia),
      "{code}L : suffixe L interdit — le libellé de l'acte précise déjà que l'anesthésie locale est comprise (Art. 13 al. 1).",
    ),
  ]),
  article('L1-ART9-B-LIBELLE-BILATERAL', 'Art. 9 al. 6', [
    quoting(
      carrying('B'),
      bilateralWording,
      "{code}B : suffixe B interdit — le tarif de ce libellé couvre déjà les deux côtés (« {wording} ») ; la lettre B majore de 50 % le tarif d'une opération unilatérale (Art. 9 al. 6).",
    ),
  ]),
  article('L1-ART12-A-SPECIALTY', 'Art. 12', [
    flag(
      where(isAnaesthesia, specialtyUnknown),
      "{code}A : spécialité du médecin obligatoire — Art. 12 réserve les actes d'anesthésie au médecin spécialiste en anesthésie-réanimation.",
      { sev: 'warning' },
    ),
    flag(
      where(isAnaesthesia, specialtyOtherThan('anesthesie-rea')),
      "{code}A : actes d'anesthésie réservés au médecin spécialiste en anesthésie-réanimation. Spécialité renseignée : {specialty} (Art. 12).",
    ),
  ]),
  article('L1-ART15-M-EXTRA-HOSPITALIER', 'Art. 15, Art. 9 al. 3', [
    rowByRow(
      materialOutsideHospital('material', 'Art. 15 — frais de matériel'),
      materialOutsideHospital('film', 'Art. 9 al. 3 — films de radiodiagnostic'),
    ),
  ]),
  article('L1-ART15-X-EXTRA-HOSPITALIER', 'Art. 15', [
    flag(
      where((act) => supplementKind(act) === 'appliance', placeUnknown),
      "{code} : lieu d'exercice utile pour vérifier Art. 15 (frais d'appareil : extra-hospitalier ou hôpital ne disposant pas de l'appareil).",
      { sev: 'warning' },
    ),
    flag(
      where((act) => supplementKind(act) === 'appliance', placeOtherThan('extra-hospitalier')),
      "{code} : frais d'appareil — autorisés en milieu extra-hospitalier ou dans un hôpital ne disposant pas de l'appareil. Lieu renseigné : {establishment} ; vérifier la dotation de l'établissement (Art. 15).",
      { sev: 'warning' },
    ),
  ]),
  article('L1-ART15-XM-NO-MAJORATION', 'Art. 15 dernier alinéa', [
    flag(
      carrying(MAJORATION_SUFFIXES.join(''), (act) => isSupplementCode(act) && !isDental(act)),
      "{code}{suffixes} : les tarifs pour frais d'appareil (X) et de matériel (M) ne subissent ni réduction ni majoration — suffixe(s) {majorations} interdit(s) (Art. 15 dernier alinéa).",
    ),
  ]),
  article('L1-ART14D-XM-NO-MAJORATION', 'Art. 14 médecin-dentiste', [
    flag(
      carrying(MAJORATION_SUFFIXES.join(''), (act) => isSupplementCode(act) && isDental(act)),
      "{code}{suffixes} : les tarifs pour frais d'appareil (X) et de matériel (M) ne subissent ni réduction ni majoration — suffixe(s) {majorations} interdit(s) (Art. 14 médecin-dentiste).",
    ),
  ]),
  article('L1-ART15BIS-FORFAIT-APPAREIL', 'Art. 15bis à 15quinquies', applianceFlatFee),
  article('L1-ART3-AUTORISATION', 'Art. 3', authorisations),
  article('L1-ART4D-DSD-DEVIS', 'Art. 4 dentaire', [
    rowByRow(
      remind(
        where(marked('DSD'), ({ code }) => quoteIsMemoire.has(code)),
        "{code} : code DSD — le mémoire d'honoraires vaut devis (Art. 4 dentaire, PDF l. 8972-8975).",
      ),
      remind(
        where(marked('DSD'), ({ code }) => !quoteIsMemoire.has(code)),
        '{code} : code DSD — devis écrit préalable requis (Art. 4 dentaire, PDF l. 8970).',
      ),
    ),
  ]),
  article('L1-ART8-E-AGE', 'Art. 8 al. 2', childMajoration),
  article('L1-ART5-CKZ-CONTEXT', 'Art. 5', [
    rowByRow(
      remind(
        admitting('C'),
        '{code}C : acte presté à une personne résidant dans une maison de soins (Art. 5).',
      ),
      remind(
        admitting('K'),
        '{code}K : acte presté à une personne résidant dans un centre intégré pour personnes âgées, une maison de retraite ou une institution (Art. 5).',
      ),
      remind(
        admitting('Z'),
        '{code}Z : soins palliatifs — autorisation du Contrôle Médical de la Sécurité Sociale requise (Art. 5).',
      ),
    ),
  ]),
  article('L1-ART6-HORO-KILO', 'Art. 6', travelAllowance),
  article('L1-ART17-ECHOGRAPHIE-NO-CUMUL', 'Art. 17 al. 4', [
    moreThan(
      1,
      isEchography,
      '{code} : échographies (sous-section 1, section 3, chap. 8 partie 2) non cumulables entre elles — Art. 17 al. 4 (PDF l. 1047-1048).',
    ),
  ]),
  article('L1-ART17-MEME-ORGANE', 'Art. 17 al. 3', imagingProcedures),
  article('L1-ART19-FORFAIT-ACCOUCHEMENT', 'Art. 19 al. 2 à 5', deliveryForfait),
  article('L1-ART8-NDF-HOSPITAL-VISIT', 'Art. 8', nightRateBesideHospitalVisit),
  article('L1-ART7D-FORFAIT-NO-CONSULT', 'Art. 7 al. 2 et Art. 10 al. 1er pt 6 médecin-dentiste', [
    beside(
      where(isDental, (act) => isConsultationOrVisit(act) && !isDentalNightVisit(act)),
      (act) => isDental(act) && act.info?.ch === DENTAL_HOSPITAL_TREATMENT,
      '{code} : le médecin-dentiste qui applique le forfait hospitalier {other} ne met en compte ni consultation ni visite, à la seule exception de la visite de nuit entre 22 et 7 heures (Art. 7 al. 2 et Art. 10 al. 1er pt 6 médecin-dentiste).',
    ),
  ]),
  article('L1-ART16D-LOCATION-APPAREIL', 'Art. 16 médecin-dentiste', dentalApplianceRental),
  article('L1-ART12-A-NO-CUMUL-CH7', 'Art. 12 al. 1er', [
    when(
      isAnaesthesia,
      flag(
        (act) => isMedical(act) && act.info?.ch === ANAESTHESIA && /^Section [13] - /.test(act.info.se ?? ''),
        "{code} : non cumulable avec l'anesthésie de l'art. 12 (suffixe A) — Art. 12 al. 1er (chapitre 7, sections 1 et 3).",
      ),
    ),
  ]),
  article('L1-LIBELLE-ISOLE-DEPLACEMENT', 'Libellé', [
    beside(
      (act) => /acte isolé uniquement cumulable avec les frais de déplacement/i.test(label(act)),
      (act) => act.code !== '' && !act.info?.ch?.startsWith('Chapitre 3 - Déplacements'),
      "{code} : acte isolé, uniquement cumulable avec les frais de déplacement — non cumulable avec {others} (libellé de l'acte).",
    ),
  ]),
  article('L1-LIBELLE-CONTROLE-IMAGERIE', 'Libellé ; Art. 9', imagingControl),
  article('L1-ART7-FORFAIT-NO-CONSULT', 'Art. 7 al. 2 et Art. 10 al. 1er pt 10', besideHospitalForfait),
  article('L1-ART10-GENERAUX-NO-CUMUL', 'Art. 10 al. 2', generalActsTogether),
  article('L1-CODE-FIN-VIGUEUR', 'Règlement grand-ducal du 9 janvier 2026', [
    flag(
      where('PAP11', isPastLastDay),
      "{code} : a cessé d'être en vigueur le 31 décembre 2026 (règlement grand-ducal du 9 janvier 2026).",
      { voids: 'row' },
    ),
    remind(
      where('PAP11', (act, context) => !isPastLastDay(act, context)),
      "{code} : cesse d'être en vigueur le 31 décembre 2026 (règlement grand-ducal du 9 janvier 2026).",
    ),
  ]),
];

/**
 * Called twice while the list is built, once for material and once for films, so the two kinds
 * differ only in the legal basis they quote. The basis is interpolated at that moment, whereas
 * {code} and {establishment} have no dollar sign and stay in the text as placeholders to be filled
 * for each finding. An unknown place only draws a warning; a known place other than
 * extra-hospitalier is flagged without that lowered severity.
 */
function materialOutsideHospital(kind: 'material' | 'film', basis: string): Point {
  return all(
    flag(
      where((act) => supplementKind(act) === kind, placeUnknown),
      `{code} : lieu d'exercice utile — ${basis}, réservés au milieu extra-hospitalier.`,
      { sev: 'warning' },
    ),
    flag(
      where((act) => supplementKind(act) === kind, placeOtherThan('extra-hospitalier')),
      `{code} : uniquement en milieu extra-hospitalier. Lieu renseigné : {establishment} (${basis}).`,
    ),
  );
}

/** Reported under an id for each kind of authorisation. */
function authorisations(acts: Act[], context: RuleContext): PointFinding[] {
  // The ruleId has to come after the spread, since the later property wins; in the reverse order
  // an id already on the finding would replace the specific one. The purpose text goes in before
  // the closing full stop, so it must not bring its own.
  const ask = (act: Act, ruleId: string, text: string) =>
    tell([act], `{code} : ${text}${acmPurposeText(act)}.`, context, { sev: 'info' }).map((finding) => ({
      ...finding,
      ruleId,
    }));
  // The markers are tested independently, so a row with both gets two findings, the APCM one
  // first. The text "APCM" does not contain "ACM", so a row marked only APCM is not reported
  // twice.
  return acts.flatMap((act) => [
    ...(marked('APCM')(act)
      ? ask(act, 'L1-ART3-APCM', 'autorisation PRÉALABLE du contrôle médical requise (APCM)')
      : []),
    ...(marked('ACM')(act) ? ask(act, 'L1-ART3-ACM', 'autorisation du contrôle médical requise (ACM)') : []),
  ]);
}

/** Different procedures may not show the same organ; which organ they show, the rows don't say. */
function imagingProcedures(acts: Act[], context: RuleContext): PointFinding[] {
  const found = acts.filter(isImagingAct);
  // Reduces each act to the procedure it belongs to. Section 3 groups several techniques, so there
  // the subsection is part of the key; elsewhere the section alone decides. Two acts of Section 1
  // give one key and no finding, while two acts from different subsections of Section 3 give two
  // keys. An act without a section yields undefined, which the set counts as a procedure of its
  // own.
  const procedures = found.map(({ info }) =>
    info?.se?.startsWith('Section 3 -') ? `${info.se} / ${info.ss ?? ''}` : info?.se,
  );
  const message =
    "{code} : plusieurs procédés d'imagerie médicale détectés — non cumulables s'ils portent sur le même organe (sauf dérogation explicite ou accord CMSS) — Art. 17 al. 3.";
  // Once two procedures are present, all the imaging acts are reported, including those that share
  // a procedure, because any of them could be half of a conflicting pair. The severity stays at
  // info since the conflict is only possible.
  return tell(new Set(procedures).size > 1 ? found : [], message, context, { sev: 'info' });
}

function nightRateBesideHospitalVisit(acts: Act[], context: RuleContext): PointFinding[] {
  const visits = acts.filter(isHospitalVisit);
  // With no hospital visit the length is 0, which is falsy, so the filter drops every act and the
  // rule stays silent.
  return acts
    .filter((act) => visits.length && isTechnicalAct(act) && carries(act, 'NDF'))
    .flatMap((act) => {
      // Keeps only the letters at issue for the message: suffixes N and R give "N", while N and F
      // give "N/F". An unrelated suffix such as R is not named as excluded.
      const letters = act.suffixes.filter((letter) => 'NDF'.includes(letter)).join('/');
      const message = `{code} : majoration ${letters} exclue — une visite à l'hôpital ({other}) est mise en compte (Art. 8).`;
      // The visits are handed over as the other acts, from which the {other} placeholder is
      // filled. The empty options leave the severity at its default.
      return tell([act], message, context, {}, { others: visits });
    });
}
