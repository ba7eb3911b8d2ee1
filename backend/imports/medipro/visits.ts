/*
 * Turns one staged consultation row into the records of an import: at most one visit, and an entry
 * for each thing that is left out. Measures are scaled to one unit or dropped, the other columns
 * are gathered into the visit's texts, and a work accident or sick leave is put into words among
 * them. The row is read once from start to end, and what was dropped is yielded before the visit
 * itself.
 */
import { printedDay } from '#shared/dates.ts';
import {
  blockText,
  comingDay,
  importDay,
  importTime,
  isTrueCell,
  joinBlocks,
  joinLines,
  labelled,
  numberValue,
  printed,
  valueText,
} from '#shared/imports/values.ts';
import type { MeasureKey } from '#shared/records/measures.ts';
import type { Accident, ImportRecord, LeftOut, VisitText } from '../source.ts';
import type { StagedRow } from '../staged-rows.ts';

/** The columns of measures in consultations, and in the visits of the program before. */
export const measureColumns: Record<string, MeasureKey> = {
  TA_sys: 'sys',
  TA_dia: 'dia',
  Pouls: 'pou',
  SpO2: 'spo2',
  Temperature: 'temp',
  Taille: 'tai',
  Poids: 'poi',
};

/** Where a measure is plausible, and what it is multiplied by there: MediPro has centimetres of mercury, metres, grams … */
const plausible: Partial<Record<MeasureKey, readonly [from: number, to: number, factor: number][]>> = {
  sys: [
    [5, 30, 10],
    [60, 300, 1],
  ],
  dia: [
    [3, 20, 10],
    [30, 200, 1],
  ],
  pou: [[20, 250, 1]],
  spo2: [[50, 100, 1]],
  temp: [
    [30, 45, 1],
    [300, 450, 0.1],
  ],
  tai: [
    [0.4, 2.5, 100],
    [40, 250, 1],
    [4000, 25_000, 0.01],
  ],
  poi: [
    [2, 300, 1],
    [1000, 30_000, 0.01],
  ],
};

/** Returns null for an implausible measure. */
export function measureValue(key: MeasureKey, value: number): string | null {
  // The ranges of one measure don't overlap, so at most one fits. A sys of 12.5 becomes "125",
  // while 40 lies between both ranges and gives null. Rounding removes the noise of the
  // multiplication: 2.3 m would otherwise be 229.99999999999997.
  const range = plausible[key]?.find(([from, to]) => value >= from && value <= to);
  return range ? String(Number((value * range[2]).toFixed(2))) : null;
}

/** A consultation, with the measures that are left out as implausible. */
export function* mediproVisit(
  row: StagedRow,
  reference: string,
  keepsImplausible: boolean,
): Generator<ImportRecord | LeftOut> {
  const measures: Partial<Record<MeasureKey, string>> = {};
  const dropped: string[] = [];
  for (const [column, key] of Object.entries(measureColumns)) {
    const value = numberValue(row[column]);
    // An empty cell and a zero both mean not measured, so neither is reported as dropped.
    if (!value) continue;
    // A kept implausible measure stays as the cell has it, without a factor.
    const measure = measureValue(key, value) ?? (keepsImplausible ? valueText(row[column]) : null);
    if (measure === null) dropped.push(`${column} ${valueText(row[column])}`);
    else measures[key] = measure;
  }
  // "J06.9; I10" becomes "J06.9 I10".
  const codes = valueText(row.CIM10_Code)
    .split(/[\s,;]+/)
    .filter(Boolean);
  const accident = accidentOf(row);
  const texts = {
    reason: joinBlocks([blockText(row.Plaintes), accident.text]),
    examination: joinLines([
      blockText(row.Examen),
      /^(régulier)?$/i.test(valueText(row.rythme).normalize('NFC'))
        ? ''
        : `Rythme : ${valueText(row.rythme)}`,
      centimetres('Tour de taille', row.Tour_taille),
      centimetres('PC', row.PC),
    ]),
    diagnosis: blockText(row.Diagnostic),
    treatment: joinBlocks([
      blockText(row.traitement),
      blockText(row.Ex_compl) && `Examens complémentaires :\n${blockText(row.Ex_compl)}`,
      sickLeave(row),
    ]),
    measures: Object.keys(measures).length ? JSON.stringify(measures) : '',
    icd10: codes.join(' '),
  } satisfies Record<VisitText, string>;
  // Empty texts are left away; measures alone are enough for a visit.
  const written = Object.entries(texts)
    .filter(([, text]) => text)
    .map(([type, text]) => ({ type: type as VisitText, text }));
  const day = importDay(row.ch_date) ?? importDay(row.idt_partir_de);
  const what = `Consultation ${day ?? ''}`.trim();
  // This comes before the returns below, so that a row with nothing but implausible measures still
  // reports them.
  for (const measure of dropped)
    yield { kind: 'left-out', because: 'implausible-measure', what: `${what}, ${measure}` };
  if (!written.length) return;
  if (!day) {
    yield { kind: 'left-out', because: 'undated', what: titleOfVisit(texts) };
    return;
  }
  // Day and time fall back separately, and a visit without a time is put at midnight.
  const time = importTime(row.ch_date) ?? importTime(row.idt_partir_de) ?? '00:00:00';
  yield { kind: 'visit', reference, at: `${day} ${time}`, texts: written, accident: accident.of };
}

/**
 * Without a date, the first line of the reason or else of the diagnosis has to tell which
 * consultation is meant.
 */
const titleOfVisit = ({ reason, diagnosis }: Record<'reason' | 'diagnosis', string>) =>
  `Consultation ${(reason || diagnosis).split('\n')[0] ?? ''}`.trim();

const centimetres = (label: string, cell: string | null | undefined) => {
  const value = numberValue(cell);
  return value ? `${label} : ${String(value).replace('.', ',')} cm` : '';
};

/**
 * The flag, a number or a date is each enough for the line in the text. Only a number or a date
 * also gives an accident to refer to; the flag alone stays text.
 */
function accidentOf(row: StagedRow): { text: string; of?: Accident } {
  const number = accidentNumber(row.AT_Num);
  const date = importDay(row.AT_Date);
  const isAccident = isTrueCell(row.Accident_travail) || number || date;
  const line = isAccident
    ? ['Accident du travail', number && `n° ${number}`, date && `du ${printed(row.AT_Date)}`]
        .filter(Boolean)
        .join(' ') + (isTrueCell(row.AT_reconnu) ? ', reconnu' : '')
    : '';
  const text = joinLines([line, labelled("Circonstances de l'accident", blockText(row.AT_origine))]);
  return number || date ? { text, of: { number, date } } : { text };
}

/** "0" is how MediPro writes that there is none. */
export const accidentNumber = (cell: string | null | undefined): string | null =>
  valueText(cell).replace(/^0$/, '') || null;

function sickLeave(row: StagedRow): string {
  const days = numberValue(row.Nb_Jrs_Arret) ?? 0;
  const code = valueText(row.Code_Arret).replace(/\s+/g, ' ').replace(/^0$/, '');
  // Dates alone make no sick leave: it takes days or a code.
  if (days <= 0 && !code) return '';
  const [from, until] = [row.Deb_Arret, row.Fin_Arret].map((cell) => printedDay(comingDay(cell)));
  // With neither date the period is empty and is filtered out below, so three days alone give
  // "Arrêt de travail : 3 jour(s)".
  const period =
    from && until ? `du ${from} au ${until}` : from ? `à partir du ${from}` : until && `jusqu'au ${until}`;
  const parts = [
    [days > 0 && `${days} jour(s)`, period].filter(Boolean).join(', '),
    code,
    labelled('employeur', valueText(row.AT_entreprise)),
  ];
  return `Arrêt de travail : ${parts.filter(Boolean).join(' — ')}`;
}
