import type { MeasureKey } from '#shared/records/measures.ts';
import { type Text, text } from '../data/text.ts';

/** The short name of each measure, for its input, the history and the layout builder. */
export const measureLabels: Record<MeasureKey, Text> = {
  sys: text('measures.sys', 'TA syst.'),
  dia: text('measures.dia', 'TA diast.'),
  pou: text('measures.pou', 'Pouls'),
  temp: text('measures.temp', 'Temp.'),
  spo2: text('measures.spo2', 'SpO₂'),
  waist: text('measures.waist', 'Tour de taille'),
  tai: text('measures.tai', 'Taille'),
  head: text('measures.head', 'Tour de tête'),
  poi: text('measures.poi', 'Poids'),
  imc: text('measures.imc', 'IMC'),
};
