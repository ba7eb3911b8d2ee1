/**
 * Serves a small built-in table of diagnosis codes, with labels in one of three languages. A row
 * holds a code followed by its French, German and English labels, and the lister unpacks it by
 * position, so a new row must keep that order or its labels end up under the wrong language. The
 * table is constant and no database is involved.
 */
export interface Icd10Code {
  code: string;
  label: string;
  /** The entry is from the shipped sample, not from an official list. */
  sample?: true;
}

/** Sample data: a few common codes with short labels. Code, French, German, English. */
const sample = [
  ['E03.9', 'Hypothyroïdie', 'Hypothyreose', 'Hypothyroidism'],
  [
    'E11.9',
    'Diabète de type 2, sans complication',
    'Diabetes Typ 2, ohne Komplikationen',
    'Type 2 diabetes without complications',
  ],
  ['E78.0', 'Hypercholestérolémie', 'Hypercholesterinämie', 'Hypercholesterolaemia'],
  ['F32.9', 'Épisode dépressif', 'Depressive Episode', 'Depressive episode'],
  ['G43.9', 'Migraine', 'Migräne', 'Migraine'],
  ['H66.9', 'Otite moyenne', 'Mittelohrentzündung', 'Otitis media'],
  ['I10', 'Hypertension essentielle', 'Essentielle Hypertonie', 'Essential hypertension'],
  ['J02.9', 'Pharyngite aiguë', 'Akute Pharyngitis', 'Acute pharyngitis'],
  [
    'J06.9',
    'Infection aiguë des voies respiratoires supérieures',
    'Akute Infektion der oberen Atemwege',
    'Acute upper respiratory infection',
  ],
  ['J20.9', 'Bronchite aiguë', 'Akute Bronchitis', 'Acute bronchitis'],
  ['J45.9', 'Asthme', 'Asthma', 'Asthma'],
  ['K02.9', 'Carie dentaire', 'Zahnkaries', 'Dental caries'],
  ['M54.5', 'Lombalgie', 'Kreuzschmerz', 'Low back pain'],
  ['N39.0', 'Infection urinaire', 'Harnwegsinfektion', 'Urinary tract infection'],
  ['R05', 'Toux', 'Husten', 'Cough'],
  ['Z00.0', 'Examen médical général', 'Ärztliche Allgemeinuntersuchung', 'General medical examination'],
] as const;

/**
 * Only the exact values 'de' and 'en' choose German and English; anything else, 'de-CH' included,
 * falls back to French. For 'en', the row of I10 gives the label 'Essential hypertension'.
 */
export const listIcd10Codes = (language: string): Icd10Code[] =>
  sample.map(([code, french, german, english]) => ({
    code,
    label: language === 'de' ? german : language === 'en' ? english : french,
    sample: true,
  }));
