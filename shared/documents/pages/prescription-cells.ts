import { clipped } from '../fit.ts';
import { accidentNumberFits, box, type Look, type Place } from '../form-page.ts';
import { type Html, lines } from '../html.ts';
import type { Page } from './context.ts';
import { type PrescriptionForm, prescriptionSheets, remarksFit } from './prescription-form.ts';

/** A ruled cell among a prescription's acts. Its text shrinks to fit. */
export interface Cell {
  place: Place;
  text: string;
  /** The form's field that is warned when the text has no room. */
  field?: string;
  /** In points. The default is 9. */
  size?: number;
  /** Added to the usual look, which has a line on the right and at the bottom. */
  look?: Look;
}

export type CellForm = Omit<PrescriptionForm, 'number'> & { pages: Cell[][]; remarksField?: string };

/** The page of a numbered prescription. The sheets and the warnings come from the same cells. */
export const prescriptionPage = <Row>(formOf: (row: Row) => CellForm): Page<Row> => ({
  render(row, context) {
    const { pages, ...form } = formOf(row);
    const drawn = pages.map((cells) => cells.map(drawCell));
    return prescriptionSheets(context, { ...form, number: context.number ?? '' }, drawn);
  },
  tooLong(row) {
    const { pages, remarques, remarksField = 'remarques', incident_number } = formOf(row);
    return [
      ...pages.flat().flatMap((cell) => (cell.field && !fitCell(cell).fits ? cell.field : [])),
      ...(remarksFit(remarques ?? '') ? [] : [remarksField]),
      ...(accidentNumberFits(incident_number ?? null) ? [] : ['accidentNumber']),
    ];
  },
});

/** Cells side by side, from `left`. */
export function cellRow(
  [left, top, height = 7]: readonly [left: number, top: number, height?: number],
  ...cells: (readonly [width: number, text: string, more?: Partial<Cell>])[]
): Cell[] {
  let from = left;
  return cells.map(([width, text, more]) => {
    from += width;
    return { place: [from - width, top, width, height], text, ...more };
  });
}

export const bold: Partial<Cell> = { look: { style: 'font-weight:bold' } };
export const tick = (isSet: unknown, label: string): string => `${isSet ? '☒' : '☐'} ${label}`;
export const twoDigits = (index: number): string => String(index + 1).padStart(2, '0');

/** The columns that the prescriptions share, as the frame wants them. */
export const headOf = (row: {
  created_at: string | null;
  date_expiration: string | null;
  remarques?: string | null;
  accident_number?: string | null;
  accident_date?: string | null;
}) => ({
  created_at: row.created_at,
  valid_until: row.date_expiration,
  remarques: row.remarques,
  incident_number: row.accident_number,
  incident_date: row.accident_date,
});

const sidePadding = (width: number) => (width < 12 ? 0.5 : 1.5);

const fitCell = ({ place: [, , width, height], text, size = 9 }: Cell) =>
  clipped(text.trim(), {
    width: width - 2 * sidePadding(width) - 0.3,
    height: height - (height > 7 ? 2 : 1),
    size,
    smallest: 6,
    pitch: 1.1,
  });

function drawCell(cell: Cell): Html {
  const { place, look } = cell;
  const [, , width, height] = place;
  const { text, size } = fitCell(cell);
  const style = `font-size:${size}pt;line-height:1.1;${width < 12 ? 'text-align:center;' : ''}${look?.style ?? ''}`;
  const padding = `${height > 7 ? 1.4 : 0}mm ${sidePadding(width)}mm 0`;
  return box(place, { lines: 'rb', middle: height <= 7, padding, ...look, style }, lines(text));
}
