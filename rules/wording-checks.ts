/*
 * Derives specialty and place findings from the titles and labels of the nomenclature, row by row.
 * Two sets, built once at load from the `needs` of the explicit context rules, keep the place
 * checks, the anaesthesia check and the imaging reservations off codes that those rules already
 * cover. The dental, medical and `closedTo` checks don't consult these sets, so they can apply to
 * such codes too. Two helpers at the end decide which acts cross the line between dentists and
 * physicians.
 */
import { isDental, isMedical } from './acts.ts';
import { cited, closedTo, performedAt, reservedTo } from './circumstances.ts';
import { codes } from './codes.ts';
import {
  ESTABLISHMENT_RULES,
  FORBIDDEN_ESTABLISHMENT_RULES,
  REQUIRED_ESTABLISHMENT_RULES,
  SPECIALTY_RULES,
} from './context-rules.ts';
import { all, flag, remind, rowByRow } from './points.ts';
import { where } from './rows.ts';
import type { RuleRow } from './types.ts';

/** What chapter, section and label say of specialty and place, for codes without a rule of their own. */

const DENTIST_MEDICAL_CODES = new Set(
  codes('2L71 2L71M 2L72 2L72M 2L73 2F11-2F14 2K35 GUE11 GUD11 GUP11 GUA11 GUA12 GUA13'),
);
/**
 * Compared as whole strings, unlike the patterns further down: a title that differs by one
 * character no longer matches.
 */
const DENTAL_SURGERY_CHAPTERS = [
  'Chapitre 2 - Avulsions dentaires',
  'Chapitre 3 - Extractions chirurgicales',
];
/**
 * These specialties get only the two chapters above, and there only the technical acts.
 */
const DENTAL_SURGERY_SPECIALTIES = ['chirurgie', 'chirurgie-plastique', 'orl', 'chirurgie-maxillo-faciale'];

const codesWithSpecialtyRule = new Set(SPECIALTY_RULES.needs);
const codesWithPlaceRule = new Set(
  all(ESTABLISHMENT_RULES, REQUIRED_ESTABLISHMENT_RULES, FORBIDDEN_ESTABLISHMENT_RULES).needs,
);

/**
 * A row without info, or without the field, is tested as an empty string. No pattern used here
 * matches that, so unknown codes raise nothing through this helper.
 */
const says = (row: RuleRow, field: 'ch' | 'se' | 'd', wording: RegExp) =>
  wording.test(row.info?.[field] ?? '');
/**
 * Both titles have to match, because a section title such as "Section 1" gains its meaning only
 * from its chapter.
 */
const isImagingSection = (section: RegExp) => (row: RuleRow) =>
  says(row, 'ch', /chapitre 8 - imagerie médicale/i) && says(row, 'se', section);
/**
 * Used for the reservations only; the prohibitions take `isImagingSection` directly and so keep
 * codes that have a specialty rule.
 */
const freeImagingSection = (section: RegExp) =>
  where(isImagingSection(section), ({ code }) => !codesWithSpecialtyRule.has(code));
/**
 * Codes starting with 8E6 lie in section 3 but are left out, so they stay open to the three
 * specialties barred through this test. The gynaecology check matches the whole section and does
 * include them.
 */
const isEchographyOrDoppler = (row: RuleRow) =>
  isImagingSection(/^section 3 - imagerie médicale utilisant les agents physiques/i)(row) &&
  !row.code.startsWith('8E6');

/**
 * The two place checks don't overlap on "milieu extra-hospitalier": the hospital pattern needs
 * "milieu hospitalier" with nothing in between. A dental act is flagged only once a specialty is
 * given, and a medical act only for "dentiste", so an empty specialty raises neither. The imaging
 * reservations pass "warning" as their severity.
 */
export const WORDING_CHECKS = rowByRow(
  performedAt(
    'extra-hospitalier',
    (act) =>
      !codesWithPlaceRule.has(act.code) &&
      (says(act, 'se', /visites? en milieu extra-hospitalier/i) ||
        says(act, 'd', /milieu extra-hospitalier/i)),
    'milieu extra-hospitalier',
    'libellé/section PDF',
  ),
  performedAt(
    'hopital',
    (act) =>
      !codesWithPlaceRule.has(act.code) &&
      (says(act, 'se', /visites? en milieu hospitalier/i) ||
        says(act, 'ch', /traitement hospitalier/i) ||
        says(act, 'd', /à l'hôpital|milieu hospitalier/i)),
    'milieu hospitalier / hôpital',
    'libellé/section PDF',
  ),
  reservedTo(
    ['anesthesie-rea'],
    (act) =>
      !codesWithSpecialtyRule.has(act.code) && says(act, 'se', /anesthésiste-réanimateur|anesthésiologie/i),
    'anesthésie-réanimation',
    'libellé/section PDF',
  ),
  cited(
    'L2-CTX-SPECIALTY-CORPUS',
    'Art. 2 dentaire',
    isDental,
    flag(
      where(isDental, (act, { specialty }) => Boolean(specialty) && !isDentalActOpenTo(specialty!, act)),
      '{code} : code dentaire — réservé au médecin-dentiste. Spécialité renseignée : {specialty} (Art. 2 dentaire).',
    ),
  ),
  cited(
    'L2-CTX-SPECIALTY-CORPUS',
    'Art. 2',
    isMedical,
    flag(
      where(isMedical, (act, { specialty }) => specialty === 'dentiste' && !isMedicalActOpenToDentist(act)),
      '{code} : code médical — non utilisable par un médecin-dentiste (Art. 2).',
    ),
  ),
  reservedTo(
    ['radiologie'],
    freeImagingSection(/section 1 - radiodiagnostic/i),
    'radiologie ou autorisation ministérielle',
    'Art. 17 / PDF l. 1026-1037',
    'warning',
  ),
  reservedTo(
    ['radiologie', 'radiotherapie'],
    freeImagingSection(/section 2 - radiothérapie/i),
    'radiologie/radiothérapie ou autorisation ministérielle',
    'Art. 17 al. 1 / PDF l. 1026-1031',
    'warning',
  ),
  reservedTo(
    ['medecine-nucleaire'],
    freeImagingSection(/section 4 - diagnostic par les isotopes radioactifs/i),
    'médecine nucléaire ou autorisation ministérielle',
    'Art. 17 / PDF l. 1026-1037',
    'warning',
  ),
  reservedTo(
    ['radiologie'],
    freeImagingSection(/section 5 - radiologie interventionnelle/i),
    'radiologie ou autorisation ministérielle',
    'Art. 17 / PDF l. 1026-1037',
    'warning',
  ),
  cited(
    'L2-CTX-ART16-DENTAL-RADIO',
    'Art. 16 dentaire / PDF l. 9126-9129',
    isDental,
    remind(
      where(isDental, (act) => says(act, 'ch', /chapitre 10 - radiodiagnostic/i)),
      '{code} : radiodiagnostic dentaire — réservé aux médecins/médecins-dentistes autorisés par le ministre (loi 10.08.1983 rayonnements ionisants) — Art. 16 dentaire (PDF l. 9126-9129).',
    ),
  ),
  closedTo(
    'gyneco-obstet',
    isImagingSection(
      /^section (?:3 - imagerie médicale utilisant les agents physiques|4 - diagnostic par les isotopes radioactifs)/i,
    ),
    'sections 3 et 4 du chapitre 8 (interdit aux médecins spécialistes en gynécologie-obstétrique)',
    'Art. 17 al. 5 / PDF l. 1050-1051',
  ),
  closedTo(
    'gastro-entero',
    isEchographyOrDoppler,
    'section 3 sous-sections 1-2 (échographie / écho-Doppler) du chapitre 8 (interdit aux gastro-entérologues)',
    'Art. 17 al. 6 / PDF l. 1053-1054',
  ),
  closedTo(
    'orl',
    isEchographyOrDoppler,
    'section 3 sous-sections 1-2 (échographie / écho-Doppler) du chapitre 8 (interdit aux ORL)',
    'Art. 17 al. 7 / PDF l. 1056-1058',
  ),
  closedTo(
    'ophtalmo',
    isEchographyOrDoppler,
    'section 3 sous-sections 1-2 (échographie / écho-Doppler) du chapitre 8 (interdit aux ophtalmologues)',
    'Art. 17 al. 8 (édition 01.09.2026)',
  ),
);

/** Stomatologists bill every technical act of the dentists, some surgeons their extractions. */
function isDentalActOpenTo(specialty: string, { info }: RuleRow): boolean {
  if (specialty === 'dentiste') return true;
  // Also stops rows without info, which makes reading `info.ch` below possible. A dental act under
  // "ACTES GENERAUX" is thus closed even to "stomatologie".
  if (info?.partie !== 'ACTES TECHNIQUES') return false;
  // For "orl", a technical act in "Chapitre 2 - Avulsions dentaires" is open and one in any
  // chapter outside the list is closed; a missing chapter becomes an empty string and matches
  // none.
  return (
    specialty === 'stomatologie' ||
    (DENTAL_SURGERY_SPECIALTIES.includes(specialty) && DENTAL_SURGERY_CHAPTERS.includes(info.ch ?? ''))
  );
}

/**
 * Any one of three grounds is enough: the code list, the chapter or the section. A row without
 * info can pass only through the code list, and both titles must match exactly, including case.
 */
function isMedicalActOpenToDentist({ code, info }: RuleRow): boolean {
  return (
    DENTIST_MEDICAL_CODES.has(code) ||
    info?.ch === 'Chapitre 9 - Stomatologie - Chirurgie maxillo-faciale - Médecine dentaire' ||
    info?.se === 'Section 2 - Rapports au contrôle médical de la sécurité sociale'
  );
}
