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
].map((name, index) => ({
  esanteId: FIRST_SAMPLE_ID + index,
  name,
  vmpId: 0,
  substance: '',
  form: '',
  route: '',
  pack: null,
}));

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

/** A few common codes with short labels. Code, French, German, English. */
const icd10 = [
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

export const sampleIcd10Codes = (language: string): Icd10Code[] =>
  icd10.map(([code, french, german, english]) => ({
    code,
    label: language === 'de' ? german : language === 'en' ? english : french,
    sample: true,
  }));
