import { printedDay } from '../dates.ts';
import { type Box, fit, fitted } from './fit.ts';
import { type Html, html, type Printable } from './html.ts';
import {
  addressLines,
  doctorName,
  fullName,
  type PrintedDoctor,
  type PrintedPatient,
  practiceLines,
} from './people.ts';

/** One page of a CNS form. Its boxes stand where the paper form has them. */
export function formPage(boxes: Printable, width = 191): Html {
  return box([(210 - width) / 2, 9, width, 284], {}, boxes);
}

/** Millimetres from the top left corner of the page or box around it. */
export type Place = readonly [left: number, top: number, width: number, height: number];

export interface Look {
  /** The sides that have a line, which lies inside the box: "tl" is top and left. */
  lines?: string;
  padding?: string;
  /** Centred from top to bottom. */
  middle?: boolean;
  /** Further CSS. */
  style?: string;
}

export function box([left, top, width, height]: Place, look: Look, content: Printable): Html {
  const { lines = '', padding = '0', middle, style = '' } = look;
  const borders = [...'trbl'].map((side) => (lines.includes(side) ? '1px' : '0')).join(' ');
  const place = `left:${left}mm;top:${top}mm;width:${width}mm;height:${height}mm`;
  return html`<div class="${middle ? 'box middle' : 'box'}" style="${place};border-width:${borders};padding:${padding};${style}">${content}</div>`;
}

/** Boxes side by side, each with its width, its content and what sets its look apart from the row. */
export function row(
  [left, top, height]: readonly [left: number, top: number, height: number],
  look: Look,
  cells: readonly (readonly [width: number, content: Printable, own?: Look])[],
): Html[] {
  let from = left;
  return cells.map(([width, content, own]) => {
    const cell = box([from, top, width, height], { ...look, ...own }, content);
    from += width;
    return cell;
  });
}

interface FormHead {
  doctor: PrintedDoctor;
  patient: PrintedPatient;
  /** What the form calls the doctor. */
  role: string;
  page: number;
  pages: number;
  code?: Printable;
  accident?: Accident | null;
  /** Block F. By default, the form goes to the patient. */
  receiver?: Html;
  /** Names the telephone, the fax and the e-mail. */
  labelled?: boolean;
}

/** Blocks A to F. */
export const formHead = (head: FormHead): Printable => [
  formBlockDoctor(head.doctor, head),
  formBlockProviderCode(head.doctor, head.role),
  formBlockPage(head.page, head.pages),
  formBlockCode(head.code),
  formBlockPatient(head.patient, head.accident),
  head.receiver ?? formBlockReceiver(addressLines(head.patient)),
];

/** Block A. `labelled` names the telephone, the fax and the e-mail. */
export function formBlockDoctor(doctor: PrintedDoctor, { labelled = false } = {}): Html {
  const named = (label: string, value: string | null | undefined) =>
    value?.trim() && `${labelled ? label : ''}${value}`;
  const name = doctorName(doctor);
  // Bold letters are a tenth wider.
  const { size } = fit(name, { width: 85 / 1.1, height: 10, size: 14, smallest: 8 });
  const details = [
    doctor.specialty_v2_text,
    ...practiceLines(doctor),
    named('Tél : ', doctor.telephone),
    named('Fax : ', doctor.fax),
    named('Email : ', doctor.email),
  ].map((text) => text || '');
  return box([0, 0, 90, 52.5], { lines: 'tlr', padding: '2mm' }, [
    html`<p style="font-size:${size}pt;font-weight:bold;margin-bottom:4px">${name}</p>`,
    fittedParagraphs(details, { width: 85, height: 37, size: 11, smallest: 6 }),
  ]);
}

/** Block B. */
export function formBlockProviderCode(doctor: PrintedDoctor, role: string): Html {
  const text = html`<p>Code ${role} : ${doctor.code_prestataire}</p>`;
  return box([90, 0, 101, 14.5], { lines: 'tr', padding: '2mm' }, text);
}

/** Block C, in the corner of block B; a form of one page has none. */
function formBlockPage(page: number, pages: number): Printable {
  const look = { lines: 'lb', padding: '.8mm 1.5mm', style: 'text-align:right' };
  return pages > 1 && box([166, 0, 25, 6], look, html`<p>Page ${page}/${pages}</p>`);
}

/** Block D: the 2D code, or an empty field. */
export function formBlockCode(code?: Printable): Html {
  return box(
    [90, 14.5, 101, 23],
    { lines: 'tr', padding: '0 5mm', middle: true, style: 'text-align:right' },
    code,
  );
}

/** Block E. An insured person without matricule is named by the birth date. */
export function formBlockPatient(patient: PrintedPatient, accident?: Accident | null): Html {
  const insured = patient.no_matricule
    ? `Date: ${printedDay(patient.birth_date)}`
    : `Matricule : ${patient.matricule ?? ''}`;
  const name = accident ? patientLine : { ...patientLine, height: 9 };
  return box([0, 52.5, 90, 20], { lines: 'trbl', padding: '1mm 2mm 0' }, [
    html`<p>${insured}</p>`,
    html`<p>${fitted(`Patient : ${fullName(patient)}`, name)}</p>`,
    accident &&
      html`<p>${fitted(accidentLine(accident.number), patientLine)}</p><p>Date Accident : ${printedDay(accident.date)}</p>`,
  ]);
}

const patientLine = { width: 85, height: 4.4, size: 11, smallest: 6 };
const accidentLine = (number: string | null) => `N° Accident : ${number ?? ''}`;

export const accidentNumberFits = (number: string | null): boolean =>
  fit(accidentLine(number), patientLine).fits;

export interface Accident {
  number: string | null;
  date: string | null;
}

/** Block F: whom the form goes to, line by line; with a label, even an empty one, the lines stand beside it. */
export function formBlockReceiver(lines: readonly string[], label?: string): Html {
  const place: Place = [90, 37.5, 101, 35];
  const look = { lines: 'trb', padding: '3mm' };
  const room = { width: label === undefined ? 94 : label ? 68 : 84, height: 30, size: 11, smallest: 6 };
  if (label === undefined) return box(place, look, fittedParagraphs(lines, room));
  return box(
    place,
    { ...look, style: 'display:flex;gap:10mm' },
    html`<p style="flex:none">${label && `${label} :`}</p>${fittedParagraphs(lines, room)}`,
  );
}

/** Lines of an address in their field: smaller where there are many, or long ones. */
export function fittedParagraphs(texts: readonly string[], room: Box & { height: number }): Html {
  const there = texts.filter(Boolean);
  const { size } = fit(there.join('\n'), { ...room, height: room.height - there.length * paragraphGap });
  return html`<div style="font-size:${size}pt">${paragraphs(there)}</div>`;
}

/** Millimetres. */
const paragraphGap = 0.53;

/** One paragraph for each text that is there. */
export function paragraphs(texts: readonly Printable[]): Printable {
  return texts.filter(Boolean).map((text) => html`<p>${text}</p>`);
}
