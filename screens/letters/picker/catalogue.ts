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

/** After a bar come other names by which an analysis is searched. */
const category = (key: string, group: GroupKey, title: Text, names: string[]): Category => ({
  ...{ key, group, title },
  entries: names.map((name, index) => ({
    id: `${key}-${index + 1}`,
    textLine: name.split('|')[0]!,
    search: fold(name),
  })),
});

/** The analyses that are prescribed most often. An entry's place gives its id: only add at the end of a category. */
export const catalogue: readonly Category[] = [
  category('haematology', 'blood', text('analysesPicker.categories.haematology', 'Hématologie'), [
    'Hémogramme|NFS formule plaquettes',
    'Réticulocytes',
    'Vitesse de sédimentation|VS',
    'Groupe sanguin et rhésus',
    'Agglutinines irrégulières|RAI',
    'Électrophorèse de l’hémoglobine',
  ]),
  category('coagulation', 'blood', text('analysesPicker.categories.coagulation', 'Coagulation'), [
    'Temps de prothrombine (INR)|TP Quick',
    'Temps de céphaline activée|TCA aPTT',
    'Fibrinogène',
    'D-dimères',
  ]),
  category('iron', 'blood', text('analysesPicker.categories.iron', 'Fer et vitamines'), [
    'Ferritine',
    'Fer sérique',
    'Saturation de la transferrine',
    'Vitamine B12|cobalamine',
    'Acide folique|folates B9',
    'Vitamine D|25-OH',
  ]),
  category('glucose', 'chemistry', text('analysesPicker.categories.glucose', 'Glucides et lipides'), [
    'Glycémie à jeun|glucose',
    'Hémoglobine glyquée|HbA1c',
    'Hyperglycémie provoquée par voie orale|HGPO',
    'Cholestérol total',
    'Cholestérol HDL',
    'Cholestérol LDL',
    'Triglycérides',
    'Lipoprotéine (a)',
  ]),
  category('kidney', 'chemistry', text('analysesPicker.categories.kidney', 'Reins et électrolytes'), [
    'Créatinine|DFG',
    'Urée',
    'Acide urique',
    'Sodium|ionogramme',
    'Potassium|ionogramme',
    'Chlore|ionogramme',
    'Calcium',
    'Phosphore',
    'Magnésium',
    'Albumine urinaire|microalbuminurie',
  ]),
  category('liver', 'chemistry', text('analysesPicker.categories.liver', 'Foie et pancréas'), [
    'Transaminases ASAT et ALAT|GOT GPT',
    'Gamma-GT|GGT',
    'Phosphatases alcalines|PAL',
    'Bilirubine totale',
    'Albumine',
    'Lipase',
    'LDH',
  ]),
  category('heart', 'chemistry', text('analysesPicker.categories.heart', 'Cœur et muscles'), [
    'Troponine',
    'NT-proBNP',
    'Créatine kinase|CK CPK',
  ]),
  category(
    'inflammation',
    'chemistry',
    text('analysesPicker.categories.inflammation', 'Inflammation et immunité'),
    [
      'Protéine C réactive|CRP',
      'Électrophorèse des protéines',
      'Facteur rhumatoïde',
      'Anticorps anti-CCP',
      'Anticorps antinucléaires|ANA',
      'Anticorps anti-transglutaminase|cœliaque coeliaque',
      'IgE totales',
      'Calprotectine fécale',
    ],
  ),
  category('thyroid', 'hormones', text('analysesPicker.categories.thyroid', 'Thyroïde'), [
    'TSH',
    'T4 libre|FT4',
    'T3 libre|FT3',
    'Anticorps anti-TPO',
    'Parathormone|PTH',
  ]),
  category(
    'hormones',
    'hormones',
    text('analysesPicker.categories.hormones', 'Autres hormones et marqueurs'),
    [
      'Bêta-hCG|grossesse',
      'FSH',
      'LH',
      'Estradiol',
      'Progestérone',
      'Prolactine',
      'Testostérone',
      'Cortisol',
      'PSA|prostate',
    ],
  ),
  category('serology', 'infections', text('analysesPicker.categories.serology', 'Sérologies'), [
    'Sérologie VIH|HIV',
    'Sérologie hépatite B|VHB',
    'Sérologie hépatite C|VHC',
    'Sérologie syphilis',
    'Sérologie toxoplasmose',
    'Sérologie rubéole',
    'Sérologie CMV',
    'Sérologie EBV|mononucléose',
    'Sérologie borréliose|Lyme',
  ]),
  category('microbiology', 'infections', text('analysesPicker.categories.microbiology', 'Microbiologie'), [
    'Examen des urines et culture|ECBU',
    'Coproculture|selles',
    'Parasites dans les selles',
    'Frottis de gorge',
    'PCR Chlamydia et gonocoque',
    'Antigène Helicobacter pylori dans les selles',
  ]),
];
