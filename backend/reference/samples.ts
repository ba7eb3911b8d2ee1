/* Sample data, in use until the practice loads the official lists. */

import type { Icd10Code } from '#shared/reference/entries.ts';
import type { Product } from './files/drug-file.ts';

/** Far above the official ids, so that loading the real list never renames a medicine that was prescribed. */
export const FIRST_SAMPLE_ID = 990_000_001;

/** Common substances, without price or virtual product. A name's place gives its id: only add at the end. */
export const sampleProducts: Product[] = [
  'Acide acétylsalicylique 100 mg, comprimés gastro-résistants',
  'Acide folique 0,4 mg, comprimés',
  'Allopurinol 100 mg, comprimés',
  'Amlodipine 5 mg, comprimés',
  'Amoxicilline 500 mg, gélules',
  'Amoxicilline 1 g, comprimés dispersibles',
  'Amoxicilline 875 mg + acide clavulanique 125 mg, comprimés',
  'Apixaban 5 mg, comprimés',
  'Atorvastatine 20 mg, comprimés',
  'Azithromycine 500 mg, comprimés',
  'Bisoprolol 5 mg, comprimés',
  'Cétirizine 10 mg, comprimés',
  'Chlorhexidine 0,12 %, bain de bouche',
  'Cholécalciférol 25 000 UI, solution buvable',
  'Diclofénac 1 %, gel',
  'Escitalopram 10 mg, comprimés',
  'Fosfomycine 3 g, granulés',
  'Furosémide 40 mg, comprimés',
  'Ibuprofène 400 mg, comprimés',
  'Lévothyroxine 50 µg, comprimés',
  'Lévothyroxine 100 µg, comprimés',
  'Losartan 50 mg, comprimés',
  'Macrogol 10 g, sachets',
  'Metformine 500 mg, comprimés',
  'Metformine 850 mg, comprimés',
  'Oméprazole 20 mg, gélules',
  'Pantoprazole 40 mg, comprimés',
  'Paracétamol 500 mg, comprimés',
  'Paracétamol 1 g, comprimés',
  'Prednisolone 20 mg, comprimés',
  'Ramipril 5 mg, comprimés',
  'Salbutamol 100 µg/dose, aérosol-doseur',
  'Sertraline 50 mg, comprimés',
  'Sumatriptan 50 mg, comprimés',
  'Valaciclovir 500 mg, comprimés',
  'Énoxaparine 40 mg, seringues préremplies',
  'Méthylphénidate 10 mg, comprimés',
  'Morphine 10 mg, comprimés à libération prolongée',
  'Paracétamol 250 mg, sachets',
].map((name, index) => ({
  esanteId: FIRST_SAMPLE_ID + index,
  name,
  vmpId: 0,
  substance: '',
  form: '',
  route: '',
  pack: null,
}));

/**
 * Each entry has the form that parseAddressFile gives a row of the register: locality, postal code
 * of four digits and street, joined by a comma and a blank. The commas separate the parts, so no
 * part may contain one itself. The array is sent as it stands while no register is loaded, and its
 * length is the number of entries shown for the list. Loading a register replaces these addresses
 * and doesn't add to them, so a street given here can be missing afterwards. The same street may
 * appear under several localities or postal codes, as "Avenue de la Gare" does.
 */
export const sampleAddresses = [
  'Clervaux, 9710, Grand-Rue',
  'Diekirch, 9233, Avenue de la Gare',
  'Diekirch, 9240, Grand-Rue',
  'Differdange, 4601, Avenue de la Liberté',
  "Esch-sur-Alzette, 4010, Rue de l'Alzette",
  'Esch-sur-Alzette, 4130, Avenue de la Gare',
  'Ettelbruck, 9050, Grand-Rue',
  'Grevenmacher, 6730, Grand-Rue',
  'Luxembourg, 1610, Avenue de la Gare',
  'Luxembourg, 1660, Grand-Rue',
  'Luxembourg, 1930, Avenue de la Liberté',
  'Luxembourg, 2449, Boulevard Royal',
  'Vianden, 9410, Grand-Rue',
  'Wiltz, 9530, Grand-Rue',
];

/** A few common codes with short labels, among them all that the demo uses. Code, French, German, English. */
const icd10 = [
  ['B02.9', 'Zona, sans complication', 'Gürtelrose, ohne Komplikationen', 'Shingles, without complications'],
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
  ['I50.9', 'Insuffisance cardiaque', 'Herzinsuffizienz', 'Heart failure'],
  ['J00', 'Rhinopharyngite aiguë', 'Akuter Schnupfen', 'Common cold'],
  ['J02.9', 'Pharyngite aiguë', 'Akute Pharyngitis', 'Acute pharyngitis'],
  [
    'J06.9',
    'Infection aiguë des voies respiratoires supérieures',
    'Akute Infektion der oberen Atemwege',
    'Acute upper respiratory infection',
  ],
  ['J20.9', 'Bronchite aiguë', 'Akute Bronchitis', 'Acute bronchitis'],
  ['J45.9', 'Asthme', 'Asthma', 'Asthma'],
  ['K02.1', 'Carie de la dentine', 'Karies des Dentins', 'Caries of dentine'],
  ['K02.9', 'Carie dentaire', 'Zahnkaries', 'Dental caries'],
  ['K04.0', 'Pulpite', 'Pulpitis', 'Pulpitis'],
  ['K05.1', 'Gingivite chronique', 'Chronische Gingivitis', 'Chronic gingivitis'],
  ['K21.9', 'Reflux gastro-œsophagien', 'Gastroösophagealer Reflux', 'Gastro-oesophageal reflux'],
  ['L50.0', 'Urticaire allergique', 'Allergische Urtikaria', 'Allergic urticaria'],
  ['M17.1', 'Gonarthrose, d’un seul côté', 'Gonarthrose, einseitig', 'Osteoarthritis of one knee'],
  ['M17.9', 'Gonarthrose', 'Gonarthrose', 'Osteoarthritis of the knee'],
  ['M54.5', 'Lombalgie', 'Kreuzschmerz', 'Low back pain'],
  ['N39.0', 'Infection urinaire', 'Harnwegsinfektion', 'Urinary tract infection'],
  ['R05', 'Toux', 'Husten', 'Cough'],
  ['S93.4', 'Entorse de la cheville', 'Verstauchung des Sprunggelenks', 'Sprained ankle'],
  ['Z00.0', 'Examen médical général', 'Ärztliche Allgemeinuntersuchung', 'General medical examination'],
  [
    'Z00.1',
    'Examen de routine de l’enfant',
    'Gesundheitsvorsorge beim Kind',
    'Routine child health examination',
  ],
] as const;

/**
 * Picks one label from each row by the exact language: for R05, "de" gives "Husten", "en" gives
 * "Cough" and anything else, also an unknown language, gives the French "Toux". The labels are
 * read by position, so a new row must keep the order code, French, German, English. Codes are
 * written with their dot, as in "J06.9", to match those of a loaded list. Entries carry `sample:
 * true`, which the entries read from an official file don't have, so the two can be told apart.
 * Each call builds a new array.
 */
export const sampleIcd10Codes = (language: string): Icd10Code[] =>
  icd10.map(([code, french, german, english]) => ({
    code,
    label: language === 'de' ? german : language === 'en' ? english : french,
    sample: true,
  }));
