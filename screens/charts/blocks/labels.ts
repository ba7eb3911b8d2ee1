/*
 * Gives each health, growth and laboratory chart its displayed name, so that the blocks and their
 * options name a chart alike. The table holds translation keys with their French text, and
 * `chartLabel` translates when called.
 */
import i18next from 'i18next';
import { text } from '../../data/text.ts';

const weight = text('healthCharts.labels.weight', 'Poids');
const bmi = text('healthCharts.labels.bmi', 'IMC');

/** The name of every chart, by its key in the layout. */
const labels = {
  hemoglobin: text('labTrends.analyses.hemoglobin', 'Hémoglobine'),
  ferritin: text('labTrends.analyses.ferritin', 'Ferritine'),
  crp: text('labTrends.analyses.crp', 'CRP'),
  glucose: text('labTrends.analyses.glucose', 'Glycémie'),
  hba1c: text('labTrends.analyses.hba1c', 'HbA1c'),
  creatinine: text('labTrends.analyses.creatinine', 'Créatinine'),
  egfr: text('labTrends.analyses.egfr', 'DFG'),
  ldl: text('labTrends.analyses.ldl', 'Cholestérol LDL'),
  tsh: text('labTrends.analyses.tsh', 'TSH'),
  psa: text('labTrends.analyses.psa', 'PSA'),
  bloodPressure: text('healthCharts.labels.bloodPressure', 'Tension'),
  pulse: text('healthCharts.labels.pulse', 'Pouls'),
  weight,
  bmi,
  temperature: text('healthCharts.labels.temperature', 'Température'),
  oxygenSaturation: text('healthCharts.labels.oxygenSaturation', 'Saturation'),
  waistCircumference: text('healthCharts.labels.waistCircumference', 'Tour de taille'),
  headCircumference: text('growthCharts.headCircumference', 'Périmètre crânien'),
  height: text('growthCharts.height', 'Taille'),
};

/**
 * Translating here and not when the module loads lets the name follow the current language. The
 * key must be in the table: for an unknown one `label` is undefined, and reading its `key` throws.
 */
export function chartLabel(key: string): string {
  const label = labels[key as keyof typeof labels];
  return i18next.t(label.key, label.french);
}
