/*
 * Turns a form's field definitions and stored values into blocks whose heights are worked out
 * before anything is drawn. `fieldBlocks` picks a width for each field, has `cellOf` draw it and
 * gathers the cells into rows, while the other builders make titles, paragraphs, headings and
 * columns of the same kind. Heights come from measured label text and fixed blank sizes, so the
 * constants here have to agree with the styles that draw them. `fieldsTooLong` draws nothing: it
 * takes its rooms from `roomOf`, as the drawing does, and reports the values that overflow them.
 */
import { printedDay } from '../../dates.ts';
import { usable, wrap } from '../fit.ts';
import type { Field, FormState, Option } from '../forms/form-def.ts';
import { html, type Printable } from '../html.ts';
import { textWidthMm } from '../text-width.ts';
import { blank, check, formTitle, isTooLong, type Room } from './plain-form.ts';

/** A piece of a sheet that is never split. Its height, in millimetres, doesn't depend on what was typed. */
export interface Block {
  height: number;
  content: Printable;
  /**
   * Set on a row that opens with a heading and on columns put side by side.
   */
  startsSection?: boolean;
}

/**
 * Keyed by field name. A field without an entry gets its room from `roomOf`.
 */
export type Rooms = Readonly<Record<string, Room>>;

/** In millimetres, but for the font's size in points. */
const WIDTH = 180;
const GAP = 4;
const INDENT = 5.5;
const CHECK_WIDTH = 5.5;
const SIZE = 8.5;
const LINE = 3.6;
const BLANK_LINE = 5.2;

/** Lays fields out in rows: check boxes in columns, a label beside its blank or above it, a list as a table. */
export function fieldBlocks(all: readonly Field[], state: FormState, rooms: Rooms, width = WIDTH): Block[] {
  const fields = all.filter(({ type }) => type !== 'issued' && type !== 'hidden');
  const rows: { heading?: string; cells: Block[]; used: number }[] = [];
  for (const [index, field] of fields.entries()) {
    const columns = width < WIDTH ? 1 : columnsOf(fields, index);
    // The gaps are shared out too: two columns are (180 + 4) / 2 - 4 = 88 mm each, three are 57.3
    // mm and four are 42 mm.
    const outer = (width + GAP) / columns - GAP;
    const indent = field.isNested ? INDENT : 0;
    const { height, content } = cellOf(field, state, roomOf(fields, index, rooms), outer - indent);
    const heading = field.heading?.french;
    // False for the first field, which therefore opens a row before the test below looks at the
    // last one.
    const followsItsLike = index > 0 && (field.type === 'flag') === (fields[index - 1]!.type === 'flag');
    // A row mixes no check boxes with other fields. Two halves fill it exactly, 88 + 4 + 88 = 180
    // mm, and the 0.1 absorbs rounding in the divisions.
    if (heading || !followsItsLike || rows.at(-1)!.used + outer > width + 0.1)
      rows.push({ heading, cells: [], used: 0 });
    const row = rows.at(-1)!;
    row.cells.push({
      height,
      content: html`<div style="flex:none;width:${outer - indent}mm;margin-left:${indent}mm">${content}</div>`,
    });
    row.used += outer + GAP;
  }
  return rows.map(({ heading, cells }) => {
    const row = block(
      Math.max(...cells.map(({ height }) => height)),
      html`<div style="display:flex;gap:${GAP}mm">${cells.map(({ content }) => content)}</div>`,
    );
    // Heading and row become one block, so a heading can't be parted from the first row under it.
    return heading ? { ...stack([headingBlock(heading, width), row]), startsSection: true } : row;
  });
}

/** Returns the paths of the fields whose text doesn't fit its blank. */
export const fieldsTooLong = (fields: readonly Field[], state: FormState, rooms: Rooms): string[] =>
  fields.flatMap((field, index) => {
    const { name, type, item } = field;
    if (item) {
      // Columns of a list get the same rooms as in `tableOf`. The paths found in a row are
      // prefixed with the list's name and the row's index, as in "medicaments.2.modeEmploi".
      const cells = Object.fromEntries(item.fields.map((column) => [column.name, columnRoom(item.fields)]));
      return (state[name] as FormState[]).flatMap((row, at) =>
        fieldsTooLong(item.fields, row, cells).map((path) => `${name}.${at}.${path}`),
      );
    }
    const text = type === 'flag' || type === 'choice' ? '' : textOf(field, state);
    return text && isTooLong(text, roomOf(fields, index, rooms)) ? name : [];
  });

export const block = (height: number, content: Printable): Block => ({
  height,
  content: html`<div class="block" style="height:${height.toFixed(1)}mm">${content}</div>`,
});

export const newSheet: Block = { height: 0, content: '' };

export const titleBlock = (title: string, subtitle = ''): Block =>
  block(8.5 + (subtitle ? 4.3 * wrap(subtitle, WIDTH * usable, 10).length : 0), formTitle(title, subtitle));

export const paragraphBlock = (text: string): Block =>
  block(heightOf(text, WIDTH) + 7, html`<div style="padding-top:5mm">${text}</div>`);

/**
 * Needs at least one column. The tallest one gives the height, and the columns share the width
 * equally, so two have 88 mm each and their blocks must be laid out for that.
 */
export function sideBySide(...columns: Block[][]): Block {
  const stacks = columns.map(stack);
  const content = stacks.map((column) => html`<div style="flex:1">${column.content}</div>`);
  return {
    ...block(
      Math.max(...stacks.map(({ height }) => height)),
      html`<div style="display:flex;gap:${GAP}mm">${content}</div>`,
    ),
    startsSection: true,
  };
}

const stack = (blocks: Block[]): Block => ({
  height: blocks.reduce((sum, { height }) => sum + height, 0),
  content: blocks.map(({ content }) => content),
});

// Bold letters are a tenth wider.
export const headingBlock = (title: string, width = WIDTH) =>
  block(heightOf(title, (width - 3) / 1.1) + 4, html`<h2>${title}</h2>`);

const heightOf = (text: string, width: number) => wrap(text, width * usable, SIZE).length * LINE;

/**
 * A half field also halves the one after it, which can then stand beside it. After two halves in a
 * row, a third field is still 88 mm wide but starts a new row.
 */
const isHalf = (fields: readonly Field[], index: number) =>
  [fields[index], fields[index - 1]].some((field) => field?.isHalf && field.type !== 'flag');

/** Consecutive check boxes share as many columns as their longest label allows. */
function columnsOf(fields: readonly Field[], index: number): number {
  if (fields[index]!.type !== 'flag') return isHalf(fields, index) ? 2 : 1;
  // A heading ends the run of boxes before it, so each headed group chooses its own number of
  // columns.
  const continues = (at: number) =>
    fields[at]?.type === 'flag' && fields[at - 1]?.type === 'flag' && !fields[at]!.heading;
  let [first, end] = [index, index + 1];
  while (continues(first)) first--;
  while (continues(end)) end++;
  // A text that belongs to the last box must stand right under it.
  if (fields[end]?.isNested && fields[end]?.type !== 'flag' && end - first <= 2) return 1;
  const longest = Math.max(...fields.slice(first, end).map(({ label }) => textWidthMm(label.french, SIZE)));
  // Takes the largest count at which the longest label stays on one line. Before `usable` is
  // applied, a label has 36.5 mm in four columns, 51.8 mm in three and 82.5 mm in two.
  return [4, 3, 2].find((count) => longest < ((WIDTH + GAP) / count - GAP - CHECK_WIDTH) * usable) ?? 1;
}

/**
 * A room given by the caller wins over these defaults.
 */
function roomOf(fields: readonly Field[], index: number, rooms: Rooms): Room {
  const { name, type } = fields[index]!;
  return (
    rooms[name] ??
    (type === 'area' ? { width: WIDTH - 4, lines: 3 } : { width: isHalf(fields, index) ? 45 : 120 })
  );
}

const frenchOf = ({ label }: Option) => (typeof label === 'string' ? label : label.french);

const columnRoom = (columns: readonly Field[]): Room => ({ width: (WIDTH + GAP) / columns.length - GAP });

function textOf({ name, type }: Field, state: FormState): string {
  const value = state[name] ?? '';
  if (Array.isArray(value)) return value.join(', ');
  // Falls back to the stored value when `printedDay` gives nothing for it.
  return (type === 'day' && printedDay(String(value))) || String(value);
}

function cellOf(field: Field, state: FormState, room: Room, width: number): Block {
  const { name, type, item, options } = field;
  const label = field.label.french;
  if (item) return tableOf(label, item.fields, state[name] as FormState[], item.max);
  if (type === 'flag') {
    const note = field.note?.(state)?.text.french;
    const text = note ? `${label} (${note})` : label;
    return { height: heightOf(text, width - CHECK_WIDTH) + 1, content: check(state[name], text) };
  }
  if (options) {
    const boxes = options.map((option) => check(state[name] === option.value, frenchOf(option)));
    // Each option takes its label's width, its box and 5 mm of spacing. The sum decides whether
    // the question fits beside its answers.
    const taken = options.reduce(
      (sum, option) => sum + textWidthMm(frenchOf(option), SIZE) + CHECK_WIDTH + 5,
      0,
    );
    return labelled(label, width, taken, LINE, html`<div class="options">${boxes}</div>`);
  }
  const written = blank(textOf(field, state), room);
  if (!room.lines) return labelled(label, width, room.width, BLANK_LINE, written);
  // The frame adds 4 mm to the width. A default area of 176 mm thus takes all 180 mm, which puts
  // its label above, and its three lines are 3 × 5.2 + 1.6 = 17.2 mm high.
  return labelled(
    label,
    width,
    room.width + 4,
    room.lines * BLANK_LINE + 1.6,
    html`<div class="framed">${written}</div>`,
  );
}

/** Puts a label beside its answer, or above it where it would need more than two lines. */
function labelled(
  label: string,
  width: number,
  answerWidth: number,
  answerHeight: number,
  answer: Printable,
): Block {
  // What is left for the label after a 2 mm gap: 180 - 120 - 2 = 58 mm beside a default blank.
  const left = width - answerWidth - 2;
  if (left < 12 || heightOf(label, left) > 2 * LINE)
    return {
      height: heightOf(label, width) + answerHeight + 1.5,
      content: html`<div>${label}</div>${answer}`,
    };
  return {
    height: Math.max(heightOf(label, left), answerHeight) + 1,
    content: html`<div class="beside"><div>${label}</div>${answer}</div>`,
  };
}

/** Empty rows are left for handwriting. */
function tableOf(label: string, columns: readonly Field[], rows: FormState[], least = 1): Block {
  const room = columnRoom(columns);
  const across = (cell: (column: Field) => Printable) =>
    html`<div style="display:flex;gap:${GAP}mm">${columns.map(cell)}</div>`;
  // `least` is a minimum, not a limit: with 4, one stored row prints with three empty ones, and
  // six stored rows all print.
  const lines = Array.from({ length: Math.max(least, rows.length) }, (_, at) =>
    block(
      BLANK_LINE + 1,
      across((column) => blank(textOf(column, rows[at] ?? {}), room)),
    ),
  );
  const head = across(
    (column) => html`<div class="small" style="width:${room.width}mm">${column.label.french}</div>`,
  );
  // The whole table is one block. With three rows it is 8.2 + 3 × 6.2 = 26.8 mm high.
  return stack([
    block(2 * LINE + 1, html`<div style="padding-top:1mm;font-weight:bold">${label}</div>${head}`),
    ...lines,
  ]);
}
