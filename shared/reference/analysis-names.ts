/*
 * Finds the short names for an analysis by comparing the start of its label with a table of names.
 * Both sides go through `fold`, so the comparison depends on neither side's original spelling. The
 * folded table is built once, when the module loads.
 */
import { fold } from '../text.ts';

/** The usual short names of a lab analysis, by which it is searched as well. */
export function shortNamesOf(label: string): string {
  const folded = fold(label);
  // The first match in the table's order wins, so a name that begins with another one must stand
  // before it. Text after the name doesn't matter, and an unknown label gives "".
  return byLabel.find(([name]) => folded.startsWith(name))?.[1] ?? '';
}

const shortNames: Record<string, string> = {
  Hémogramme: 'NFS formule hémoglobine leucocytes plaquettes',
  'Vitesse de sédimentation': 'VS',
  'Agglutinines irrégulières': 'RAI',
  'Temps de prothrombine (INR)': 'TP Quick',
  'Temps de céphaline activée': 'TCA aPTT',
  'Vitamine B12': 'cobalamine',
  'Acide folique': 'folates B9',
  'Vitamine D': '25-OH',
  'Glycémie à jeun': 'glucose',
  'Hémoglobine glyquée': 'HbA1c',
  'Hyperglycémie provoquée par voie orale': 'HGPO',
  Créatinine: 'DFG',
  Sodium: 'ionogramme',
  Potassium: 'ionogramme',
  Chlore: 'ionogramme',
  'Albumine urinaire': 'microalbuminurie',
  'Transaminases ASAT et ALAT': 'GOT GPT',
  'Gamma-GT': 'GGT',
  'Phosphatases alcalines': 'PAL',
  'Créatine kinase': 'CK CPK',
  'Protéine C réactive': 'CRP',
  'Anticorps antinucléaires': 'ANA',
  'Anticorps anti-transglutaminase': 'cœliaque coeliaque',
  'T4 libre': 'FT4',
  'T3 libre': 'FT3',
  Parathormone: 'PTH',
  'Bêta-hCG': 'grossesse',
  PSA: 'prostate',
  'Sérologie VIH': 'HIV',
  'Sérologie hépatite B': 'VHB',
  'Sérologie hépatite C': 'VHC',
  'Sérologie EBV': 'mononucléose',
  'Sérologie borréliose': 'Lyme',
  'Examen des urines et culture': 'ECBU',
  Coproculture: 'selles',
  'Cholestérol LDL': 'lipides',
  'Cholestérol HDL': 'lipides',
  'Cholestérol total': 'lipides',
  Triglycérides: 'lipides',
};

/**
 * Has to stand below `shortNames`, which it reads while the module loads.
 */
const byLabel = Object.entries(shortNames).map(([name, short]) => [fold(name), short] as const);
