import { shortNamesOf } from '#shared/reference/analysis-names.ts';
import { fold } from '#shared/text.ts';
import { type Text, text } from '../../data/text.ts';

export const groups = {
  blood: { label: text('analysesPicker.groups.blood', 'Sang'), color: 'pink' },
  chemistry: { label: text('analysesPicker.groups.chemistry', 'Biochimie'), color: 'cyan' },
  hormones: { label: text('analysesPicker.groups.hormones', 'Hormones'), color: 'grape' },
  infections: { label: text('analysesPicker.groups.infections', 'Infections'), color: 'orange' },
};
export type GroupKey = keyof typeof groups;

export interface Entry {
  id: string;
  /** The label, and the line that is written into the prescription. Laboratories read French. */
  textLine: string;
  search: string;
}

export interface Category {
  key: string;
  group: GroupKey;
  title: Text;
  entries: Entry[];
}

/** A tick makes a lab request of an empty text or of one that names analyses alone, never of a letter or a remark. */
export const becomesRequest = (lines: readonly string[], isLetter: boolean): boolean =>
  !isLetter && lines.every((line) => !line.trim() || textLines().has(line.trim()));

const textLines = () => new Set(catalogue.flatMap(({ entries }) => entries.map(({ textLine }) => textLine)));

const category = (key: string, group: GroupKey, title: Text, names: string[]): Category => ({
  ...{ key, group, title },
  entries: names.map((name, index) => ({
    id: `${key}-${index + 1}`,
    textLine: name,
    search: fold(`${name} ${shortNamesOf(name)}`),
  })),
});

/** The analyses that are prescribed most often. An entry's place gives its id: only add at the end of a category. */
export const catalogue: readonly Category[] = [
  category('haematology', 'blood', text('analysesPicker.categories.haematology', 'Hématologie'), [
    'Hémogramme',
    'Réticulocytes',
    'Vitesse de sédimentation',
    'Groupe sanguin et rhésus',
    'Agglutinines irrégulières',
    'Électrophorèse de l’hémoglobine',
  ]),
  category('coagulation', 'blood', text('analysesPicker.categories.coagulation', 'Coagulation'), [
    'Temps de prothrombine (INR)',
    'Temps de céphaline activée',
    'Fibrinogène',
    'D-dimères',
  ]),
  category('iron', 'blood', text('analysesPicker.categories.iron', 'Fer et vitamines'), [
    'Ferritine',
    'Fer sérique',
    'Saturation de la transferrine',
    'Vitamine B12',
    'Acide folique',
    'Vitamine D',
  ]),
  category('glucose', 'chemistry', text('analysesPicker.categories.glucose', 'Glucides et lipides'), [
    'Glycémie à jeun',
    'Hémoglobine glyquée',
    'Hyperglycémie provoquée par voie orale',
    'Cholestérol total',
    'Cholestérol HDL',
    'Cholestérol LDL',
    'Triglycérides',
    'Lipoprotéine (a)',
  ]),
  category('kidney', 'chemistry', text('analysesPicker.categories.kidney', 'Reins et électrolytes'), [
    'Créatinine',
    'Urée',
    'Acide urique',
    'Sodium',
    'Potassium',
    'Chlore',
    'Calcium',
    'Phosphore',
    'Magnésium',
    'Albumine urinaire',
  ]),
  category('liver', 'chemistry', text('analysesPicker.categories.liver', 'Foie et pancréas'), [
    'Transaminases ASAT et ALAT',
    'Gamma-GT',
    'Phosphatases alcalines',
    'Bilirubine totale',
    'Albumine',
    'Lipase',
    'LDH',
  ]),
  category('heart', 'chemistry', text('analysesPicker.categories.heart', 'Cœur et muscles'), [
    'Troponine',
    'NT-proBNP',
    'Créatine kinase',
  ]),
  category(
    'inflammation',
    'chemistry',
    text('analysesPicker.categories.inflammation', 'Inflammation et immunité'),
    [
      'Protéine C réactive',
      'Électrophorèse des protéines',
      'Facteur rhumatoïde',
      'Anticorps anti-CCP',
      'Anticorps antinucléaires',
      'Anticorps anti-transglutaminase',
      'IgE totales',
      'Calprotectine fécale',
    ],
  ),
  category('thyroid', 'hormones', text('analysesPicker.categories.thyroid', 'Thyroïde'), [
    'TSH',
    'T4 libre',
    'T3 libre',
    'Anticorps anti-TPO',
    'Parathormone',
  ]),
  category(
    'hormones',
    'hormones',
    text('analysesPicker.categories.hormones', 'Autres hormones et marqueurs'),
    ['Bêta-hCG', 'FSH', 'LH', 'Estradiol', 'Progestérone', 'Prolactine', 'Testostérone', 'Cortisol', 'PSA'],
  ),
  category('serology', 'infections', text('analysesPicker.categories.serology', 'Sérologies'), [
    'Sérologie VIH',
    'Sérologie hépatite B',
    'Sérologie hépatite C',
    'Sérologie syphilis',
    'Sérologie toxoplasmose',
    'Sérologie rubéole',
    'Sérologie CMV',
    'Sérologie EBV',
    'Sérologie borréliose',
  ]),
  category('microbiology', 'infections', text('analysesPicker.categories.microbiology', 'Microbiologie'), [
    'Examen des urines et culture',
    'Coproculture',
    'Parasites dans les selles',
    'Frottis de gorge',
    'PCR Chlamydia et gonocoque',
    'Antigène Helicobacter pylori dans les selles',
  ]),
];
