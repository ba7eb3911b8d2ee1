/*
 * Turns the rows of a rule context into numbered acts and answers questions about single rows:
 * their role, chapter, speciality, or whether they are a supplement. The role tests read the
 * suffix letters. Most others compare the chapter and section labels in `info`, some together with
 * the code, and the last functions search the act's wording. Nothing is kept between calls. A row
 * without `info` fails the tests that rest on labels, so an unknown code belongs to no chapter
 * rather than raising an error.
 */
import { isKnownCode } from './nomenclature.ts';
import type { Act, NomenclatureEntry, RuleContext, RuleRow } from './types.ts';

/** Classifies each row by the nomenclature's chapters, labels and amounts. */

export function actsOf(context: RuleContext): Act[] {
  // An invoice line keeps its unused suffix slots as empty texts.
  return context.rows.map((row, index) => ({ ...row, suffixes: row.suffixes.filter(Boolean), index }));
}

/**
 * A quantity that is missing or zero counts as one unit: quantities 2, 0 and 3 give 2 + 1 + 3 = 6.
 */
export function actUnits(rows: Pick<RuleRow, 'quantity'>[]): number {
  return rows.reduce((sum, row) => sum + (row.quantity || 1), 0);
}

/**
 * A code that is repeated keeps the place of its first row, since a Set iterates in insertion
 * order.
 */
export function distinctCodes(rows: RuleRow[]): string[] {
  return [...new Set(rows.map((row) => row.code))];
}

export const MAJORATION_SUFFIXES = ['N', 'D', 'F', 'B', 'E', 'V', 'L', 'R'];
export const ROLE_SUFFIXES = ['P', 'A'];

/**
 * `letters` is a plain string of alternatives, so "ND" asks for N or D. An empty suffix would
 * match whatever the letters are, which is why `actsOf` has to drop the empty slots first.
 */
export const carries = (row: RuleRow, letters: string) =>
  row.suffixes.some((suffix) => letters.includes(suffix));
export const isAssistance = (row: RuleRow) => row.suffixes.includes('P');
export const isAnaesthesia = (row: RuleRow) => row.suffixes.includes('A');
/** Billed by the physician who did the act, as neither its assistant nor its anaesthetist. */
export const isOwnAct = (row: RuleRow) => !isAssistance(row) && !isAnaesthesia(row);

/** Performed, assisted and anaesthetised acts. A row that is both assistance and anaesthesia counts as assistance. */
export const ROLES = [isOwnAct, isAssistance, (row: RuleRow) => isAnaesthesia(row) && !isAssistance(row)];

/**
 * Labels are compared whole with the nomenclature's text, so accents, dashes and spaces count. The
 * chapter number can't stand in for the label: hospital treatment and ophthalmology are both a
 * "Chapitre 4".
 */
export const CONSULTATIONS = 'Chapitre 1 - Consultations';
export const HOSPITAL_TREATMENT = 'Chapitre 4 - Traitement hospitalier';
export const DENTAL_HOSPITAL_TREATMENT =
  'Chapitre 4 - Traitement hospitalier stationnaire du médecin-dentiste';
export const THERMAL_CURES = 'Chapitre 7 - Forfaits médicaux pour surveillance des cures thermales';
export const GENERAL_MEDICINE = 'Chapitre 1 - Médecine générale - Spécialités non chirurgicales';
export const HGE_SECTION = 'Section 6 - Hépato-Gastro-Entérologie';
const SURGERY = 'Chapitre 2 - Chirurgie';
const THORAX_NECK_SECTION = 'Section 5 - Chirurgie du thorax et du cou';
export const ENT = 'Chapitre 3 - Oto-Rhino-Laryngologie';
export const OPHTHALMOLOGY_CHAPTER = 'Chapitre 4 - Ophtalmologie';
const UROLOGY = 'Chapitre 5 - Urologie';
const GYNAECOLOGY = 'Chapitre 6 - Gynécologie';
export const ANAESTHESIA = 'Chapitre 7 - Anesthésie - Réanimation';
export const IMAGING = 'Chapitre 8 - Imagerie médicale, radiologie interventionnelle, radiothérapie';

const CONSULTATION_CHAPTERS = [CONSULTATIONS, 'Chapitre 1 - Consultations du médecin-dentiste'];
const VISIT_CHAPTERS = ['Chapitre 2 - Visites', 'Chapitre 2 - Visites du médecin-dentiste'];
const PREVENTIVE_EXAM_CHAPTERS = [
  'Chapitre 6 - Examens à visée préventive et de dépistage',
  'Chapitre 6 - Examens à visée préventive du médecin-dentiste',
];
const REPORT_CHAPTERS = ['Chapitre 5 - Rapports', 'Chapitre 5 - Rapports du Médecin-dentiste'];
/**
 * Technical acts are defined by exclusion from this list: a chapter whose label isn't found here
 * makes its rows technical in `isTechnicalAct`.
 */
const GENERAL_ACT_CHAPTERS = [
  ...CONSULTATION_CHAPTERS,
  ...VISIT_CHAPTERS,
  'Chapitre 3 - Déplacements',
  'Chapitre 3 - Déplacements du médecin-dentiste',
  HOSPITAL_TREATMENT,
  DENTAL_HOSPITAL_TREATMENT,
  ...REPORT_CHAPTERS,
  ...PREVENTIVE_EXAM_CHAPTERS,
  THERMAL_CURES,
  'Chapitre 8 - Forfaits médicaux pour suivi dans un centre de jour',
  'Chapitre 9 - Médecin référent',
  'Chapitre 10 - Consultations dans le cadre de réunion de concertation pluridisciplinaire en cancérologie',
  'Chapitre 11 - Activité physique à visée thérapeutique',
  'Chapitre 7 - Tarifs spéciaux',
];

/**
 * A missing chapter becomes an empty text, which none of the lists contains.
 */
const isIn = (chapters: string[], row: RuleRow) => chapters.includes(row.info?.ch ?? '');

export const isDental = (row: RuleRow) => row.info?.doc === 'D';
export const isMedical = (row: RuleRow) => row.info?.doc === 'M';
/**
 * The chapter must be there before the exclusion is tried, or a row without `info` would pass as
 * technical.
 */
export const isTechnicalAct = (row: RuleRow) => Boolean(row.info?.ch) && !isIn(GENERAL_ACT_CHAPTERS, row);
export const isVisit = (row: RuleRow) => isIn(VISIT_CHAPTERS, row);
export const isReportAct = (row: RuleRow) => isIn(REPORT_CHAPTERS, row);

/**
 * A visit counts whatever its section. A consultation counts unless its section label starts with
 * "Section 3" or "Section 5", so one without a section counts too.
 */
export function isConsultationOrVisit(row: RuleRow): boolean {
  return isVisit(row) || (isIn(CONSULTATION_CHAPTERS, row) && !/^Section [35]/.test(row.info?.se ?? ''));
}

/** A consultation beside which a technical act needs the CAC marker. */
export function isConsultationForCumul(row: RuleRow): boolean {
  // Preventive exams are settled here by the kind of doctor alone, and their section is never
  // looked at.
  if (isIn(PREVENTIVE_EXAM_CHAPTERS, row)) return !isDental(row);
  if (!isIn(CONSULTATION_CHAPTERS, row) || (isDental(row) && row.code === 'DC2')) return false;
  // Narrower than `isConsultationOrVisit`: a consultation in "Section 2" counts there but not
  // here, and visits don't count here at all.
  return !row.info?.se || /^Section [14]/.test(row.info.se);
}

export const isImaging = (row: RuleRow) => row.info?.ch === IMAGING;
export const isUrology = (row: RuleRow) => row.info?.ch === UROLOGY;
/**
 * Breast and heart surgery share one section, so the code's first letter tells them apart: S or H,
 * followed by another capital letter.
 */
export const isBreastSurgeryAct = (row: RuleRow) =>
  row.info?.se === THORAX_NECK_SECTION && /^S[A-Z]/.test(row.code);
/**
 * 2C21 and 2C22 count whatever their section, as long as the row has its `info`.
 */
export const isHeartSurgeryAct = ({ code, info }: RuleRow) =>
  (info?.se === THORAX_NECK_SECTION && /^H[A-Z]/.test(code)) || (info !== null && /^2C2[12]$/.test(code));
/**
 * "Chapitre 2" also begins the label of the visits, so the section's wording has to confirm the
 * surgery.
 */
export const isDigestiveSurgeryAct = (row: RuleRow) =>
  Boolean(row.info?.ch?.startsWith('Chapitre 2') && row.info.se?.includes('appareil digestif'));
export const isVascularSurgeryAct = (row: RuleRow) =>
  row.info?.ch === SURGERY && Boolean(row.info.se?.includes('Chirurgie vasculaire'));
export const isInterventionalRadiologyAct = (row: RuleRow) =>
  Boolean(row.info?.ch?.startsWith('Chapitre 8') && row.info.se?.includes('Radiologie interventionnelle'));
/**
 * Goes by the code alone, and so works for a row without `info` as well.
 */
export const isNuclearMedicine = (row: RuleRow) => /^8N\d+$/.test(row.code);
export const isScintigraphy = (row: RuleRow) =>
  isNuclearMedicine(row) && !['8N01', '8N02'].includes(row.code);
export const isEndoluminalAct = (row: RuleRow) =>
  isInterventionalRadiologyAct(row) && row.code.startsWith('H');

/** The flat fees for using an appliance: the article that gives them, and the chapter whose acts they accompany. */
export const APPLIANCE_FLAT_FEE_ARTICLES = [
  {
    article: 'Art. 15bis',
    label: 'chapitre 6 « Gynécologie »',
    covers: (entry: NomenclatureEntry) => entry.ch === GYNAECOLOGY,
  },
  {
    article: 'Art. 15ter',
    label: 'chapitre 1er, section 6 « Hépato-Gastro-Entérologie »',
    // One section of this chapter is covered, not the whole of it, so both labels must agree.
    covers: (entry: NomenclatureEntry) => entry.ch === GENERAL_MEDICINE && entry.se === HGE_SECTION,
  },
  {
    article: 'Art. 15quater',
    label: 'chapitre 3 « Oto-Rhino-Laryngologie »',
    covers: (entry: NomenclatureEntry) => entry.ch === ENT,
  },
  {
    article: 'Art. 15quinquies',
    label: 'chapitre 4 « Ophtalmologie »',
    covers: (entry: NomenclatureEntry) => entry.ch === OPHTHALMOLOGY_CHAPTER,
  },
];

/**
 * The loose comparisons treat null and undefined alike, while a `t` of 0 still counts as present.
 */
export function isApplianceFlatFee({ info }: RuleRow): boolean {
  return (
    info !== null &&
    info.c == null &&
    info.t != null &&
    APPLIANCE_FLAT_FEE_ARTICLES.some(({ covers }) => covers(info))
  );
}

/** Codes ending in X bill the appliance, codes ending in M the material of an act. */
export function isSupplementCode({ code, info }: RuleRow): boolean {
  // The last letter isn't enough: the rest must be a known code, or the label must open with one
  // of these wordings, such as "exposition en 3 plans". The lookahead stops "film" from matching
  // "films", and unlike `\b` it knows accented letters.
  return (
    info !== null &&
    /[XM]$/.test(code) &&
    (isKnownCode(code.slice(0, -1)) ||
      /^(frais de|film|exposition en \d+ plans)(?!\p{L})/iu.test(info.d ?? ''))
  );
}

export const isFlatFeeOrSupplement = (row: RuleRow) => isApplianceFlatFee(row) || isSupplementCode(row);

/** A technical act in its own right, as the rules of cumulation count them. */
export const isMainTechnicalAct = (row: RuleRow) => isTechnicalAct(row) && !isFlatFeeOrSupplement(row);

/**
 * The known code is tried before the label, so "film" is left for codes in M whose remainder is
 * unknown. A code in X with an unknown remainder gives null, even where `isSupplementCode` accepts
 * it for its label.
 */
export function supplementKind(row: RuleRow): 'appliance' | 'material' | 'film' | null {
  if (!isMedical(row)) return null;
  const ofKnownAct = isKnownCode(row.code.slice(0, -1));
  if (row.code.endsWith('X') && ofKnownAct) return 'appliance';
  if (!row.code.endsWith('M')) return null;
  if (ofKnownAct) return 'material';
  return /^(film|exposition)(?!\p{L})/iu.test(row.info?.d ?? '') ? 'film' : null;
}

/** The letters that the nomenclature admits for the row's code. */
export const admittedSuffixes = ({ info }: RuleRow) => [...(info?.as ?? []), ...(info?.ms ?? [])];

/**
 * The leftmost match wins, so "uni- ou bilatéral" is returned whole and not just its last word.
 * There is no `g` flag, with which `exec` would resume from the previous label's position.
 */
const BILATERAL_WORDING =
  /quel que soit le nombre d['’]étages ou de côtés traités|uni(?:latérale?)?-?\s*ou\s+bilat[ée]ra(?:les|le|l|ux)(?!\p{L})|(?<!\p{L})bilat[ée]ra(?:les|le|l|ux)(?!\p{L})|deux (?:côtés|mamelons|plaques aréolo-mamelonnaires|membres supérieurs|membres inférieurs)(?!\p{L})/iu;

/** Returns the label's words that say the act already covers both sides, or null. */
export function bilateralWording(row: RuleRow): string | null {
  const label = isMedical(row) ? (row.info?.d ?? '') : '';
  const found = BILATERAL_WORDING.exec(label);
  if (!found) return null;
  // Only the words between the last comma or semicolon and the match can change its meaning.
  const clause = label.slice(0, found.index).split(/[,;]/).at(-1)!;
  // « avec … bilatéral » speaks of something done beside the act, « par … » of the act itself.
  const sinceCompanion = clause
    .split(/(?<!\p{L})(?:avec|sans)(?!\p{L})/iu)
    .slice(1)
    .at(-1);
  // In "suture avec drainage bilatéral" the words after "avec" hold no "par", so the result is
  // null. In "avec guidage par voie bilatérale" they do, and "bilatérale" is returned. Without
  // "avec" or "sans" the wording stands.
  const speaksOfCompanion = sinceCompanion !== undefined && !/(?<!\p{L})par(?!\p{L})/iu.test(sinceCompanion);
  return speaksOfCompanion ? null : found[0];
}

/** What the control authorises the act for, where the label says so: " pour …". */
export function acmPurposeText({ info }: RuleRow): string {
  // The purpose runs to the next full stop or semicolon: "ACM pour enfants; forfait" gives " pour
  // enfants". The leading space lets a caller append the result directly, and a label without a
  // purpose adds nothing.
  const purpose = /(?<!\p{L})(?:APCM|ACM)\s+(pour(?!\p{L})[^.;]*)/iu.exec(info?.d ?? '')?.[1];
  return purpose ? ` ${purpose.trim()}` : '';
}
