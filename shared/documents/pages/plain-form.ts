import { doctorStamp } from '../doctor-stamp.ts';
import { clipped } from '../fit.ts';
import { box } from '../form-page.ts';
import { type Html, html, lines, type Printable } from '../html.ts';
import { signatureSlot } from '../signature.ts';
import { fieldOf, type Layout } from './columns.ts';
import type { PageContext } from './context.ts';

/** One sheet of a form that isn't the CNS's, 180 mm wide. Every blank has a fixed size, so the sheet never overflows. */
export const formSheet = (content: Printable): Html =>
  box([15, 12, 180, 275], {}, html`<div class="form">${content}</div>`);

export const formTitle = (title: string, subtitle?: Printable): Html =>
  html`<h1>${title}</h1>${subtitle && html`<p class="subtitle">${subtitle}</p>`}`;

export const section = (title: string): Html => html`<h2>${title}</h2>`;

/** Labels, blanks and check boxes side by side. */
export const formRow = (...content: Printable[]): Html => html`<div class="line">${content}</div>`;

/** The room of a blank: its width in millimetres, its lines, and the smallest size in points. */
export interface Room {
  width: number;
  lines?: number;
  smallest?: number;
  /** One character to a box. */
  boxes?: number;
}

const BOX_WIDTH = 4.2;

export const boxes = (count: number): Room => ({ width: count * BOX_WIDTH, boxes: count });

const lineHeight = 5.2;
const pitch = 1.05;

const fitIn = (text: string, { width, lines = 1, smallest = 6 }: Room) =>
  clipped(text, { width, height: lines * lineHeight, size: 10, smallest, pitch });

const tidied = (value: string | null | undefined, { lines = 1 }: Room) =>
  (value ?? '').replace(lines > 1 ? /[^\S\n]+/g : /\s+/g, ' ').trim();

export const isTooLong = (value: string | null | undefined, room: Room): boolean =>
  room.boxes ? charactersOf(value).length > room.boxes : !fitIn(tidied(value, room), room).fits;

const charactersOf = (value: string | null | undefined) => [...(value ?? '').replace(/\s/g, '')];

/** Returns the body's fields whose columns don't fit their rooms. */
export const columnsTooLong = <Column extends string>(
  layout: Layout,
  row: Record<NoInfer<Column>, string | null>,
  rooms: Record<Column, Room>,
): string[] =>
  (Object.keys(rooms) as Column[])
    .filter((column) => isTooLong(row[column], rooms[column]))
    .map((column) => fieldOf(layout, column));

/** A value in its blank, smaller where it must be. A text that is too long even so ends in "…". */
export function blank(value: string | null | undefined, room: Room): Html {
  if (room.boxes) {
    const characters = charactersOf(value);
    const cells = Array.from({ length: room.boxes }, (_, at) => html`<span>${characters[at]}</span>`);
    return html`<span class="boxes" style="width:${room.width}mm">${cells}</span>`;
  }
  const { text, size } = fitIn(tidied(value, room), room);
  const height = (room.lines ?? 1) * lineHeight;
  const style = `width:${room.width}mm;height:${height.toFixed(1)}mm;font-size:${size}pt;line-height:${pitch}`;
  return html`<span class="${room.lines ? 'blank area' : 'blank'}" style="${style}">${lines(text)}</span>`;
}

/** A label that fills what the blanks of its row leave. */
export const caption = (text: Printable): Html => html`<span class="caption">${text}</span>`;

/** A label, then its blank. */
export const entry = (name: string, value: string | null | undefined, room: Room): Printable => [
  caption(`${name} :`),
  blank(value, room),
];

/** A blank under its label. */
export const stacked = (name: string, value: string | null | undefined, room: Room): Html =>
  html`<div style="width:${room.width}mm"><div class="small">${name}</div>${blank(value, room)}</div>`;

/** Drawn rather than a "☑", which not every computer has a font for. */
export const check = (isSet: unknown, text?: Printable): Html =>
  html`<span class="choice"><span class="check">${!!isSet && 'X'}</span>${text && html`<span>${text}</span>`}</span>`;

export const noOrYes = (question: string, answer: unknown): Printable => [
  caption(question),
  check(!answer, 'Non'),
  check(answer, 'Oui'),
];

export const stampBox = { width: 66, height: 21.4, size: 8.5, pitch: 1.3 };

/** The foot of a form: the date on the left, the stamp and the signature on the right. */
export function signing(
  date: Printable,
  { doctor, signature }: PageContext,
  stamp: Printable = doctorStamp(doctor, stampBox),
): Html {
  return html`<div class="signing"><div>${date}</div><div class="stamp signed"><div class="small">Cachet et signature du médecin</div><div><div>${stamp}</div>${signatureSlot(signature)}</div></div></div>`;
}
