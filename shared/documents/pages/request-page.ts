import { fitted } from '../fit.ts';
import { box } from '../form-page.ts';
import { activeState, readFields } from '../forms/field-values.ts';
import type { Field, FormDef, FormState } from '../forms/form-def.ts';
import { type Html, html } from '../html.ts';
import { joined, type PrintedPatient } from '../people.ts';
import { fieldOf, type JsonRow, type Layout } from './columns.ts';
import type { PageContext } from './context.ts';
import {
  type Block,
  fieldBlocks,
  fieldsTooLong,
  headingBlock,
  newSheet,
  type Rooms,
  titleBlock,
} from './field-blocks.ts';
import { doctorBlocks, identityTooLong, patientBlocks, signingBlock } from './identity-blocks.ts';
import { formSheet } from './plain-form.ts';
import { dataOf, formalName, patientIdentifier } from './values.ts';

/** Lays fields out with the document's values, over the sheet's width or a narrower one. */
type Print = (fields: readonly Field[], width?: number) => Block[];

interface RequestPage {
  form: FormDef;
  /** For a kind that is stored in columns. */
  layout?: Layout;
  title: string;
  subtitle?: string | ((state: FormState) => string);
  /** The blanks that differ from the default size, by field. */
  rooms?: Rooms;
  isUndated?: boolean;
  /** Names the official form, at the foot of every sheet. */
  officialForm?: string;
  /** Returns the values that are printed otherwise than typed. */
  values?(state: FormState): FormState;
  /** Returns the patient as this page shows them. */
  patient?(state: FormState, patient: PrintedPatient): PrintedPatient;
  /** What stands between the identities and the signature. The default is every field. */
  body?(print: Print, state: FormState): Block[];
  /** Replaces the whole arrangement. */
  sheets?(print: Print, state: FormState, context: PageContext): Block[];
}

/** A page drawn from its form's field list. As on paper, hidden questions are printed too, unanswered. */
export function requestPage(page: RequestPage) {
  const { layout, form, title, subtitle, rooms = {}, body = (print) => print(form.fields) } = page;

  function stateOf(row: object, patient?: PrintedPatient): FormState {
    const stored: Record<string, unknown> = { ...row };
    const { fromData = (data) => data } = form;
    const values = layout
      ? Object.fromEntries(
          Object.keys(layout.columns).map((column) => [fieldOf(layout, column), stored[column]]),
        )
      : fromData(dataOf(row as JsonRow));
    const context = { now: new Date(), patient };
    const storedOf = ({ name, type }: Field) => (type === 'issued' && stored.created_at) || values[name];
    const read = readFields(form.fields, storedOf, context);
    const state = activeState(form, { ...read, ...form.read?.(stored, read, context) });
    return { ...state, ...page.values?.(state) };
  }

  function render(row: object, context: PageContext): Html[] {
    const state = stateOf(row, context.patient);
    const patient = page.patient?.(state, context.patient) ?? context.patient;
    const print: Print = (fields, width) => fieldBlocks(fields, state, rooms, width);
    const blocks = page.sheets?.(print, state, context) ?? [
      titleBlock(title, typeof subtitle === 'function' ? subtitle(state) : subtitle),
      ...patientBlocks(patient),
      ...doctorBlocks(context.doctor),
      ...headed(body(print, state)),
      signingBlock(page.isUndated ? '' : String(state.createdAt), context),
    ];
    const footer = joined(
      ' · ',
      title,
      formalName(patient),
      patientIdentifier(patient)[1],
      page.officialForm,
    );
    return paginate(blocks).map(
      (sheet, index, all) =>
        html`${formSheet(sheet.map(({ content }) => content))}${footerOf(footer, index + 1, all.length)}`,
    );
  }

  return {
    render,
    identityTooLong,
    tooLong: (row: object) => fieldsTooLong(form.fields, stateOf(row), rooms),
  };
}

/** Millimetres. */
const SHEET_HEIGHT = 271;

/** A section that one sheet can hold is not split. The signatures count as part of the last one. */
function paginate(blocks: readonly Block[]): Block[][] {
  const sheets: Block[][] = [[]];
  let used = 0;
  for (const [index, block] of blocks.entries()) {
    const end = blocks.findIndex((next, at) => at > index && (next.startsSection || next === newSheet));
    const section = block.startsSection ? blocks.slice(index, end < 0 ? undefined : end) : [block];
    const whole = section.reduce((sum, { height }) => sum + height, 0);
    if (block === newSheet || used + (whole <= SHEET_HEIGHT ? whole : block.height) > SHEET_HEIGHT) {
      sheets.push([]);
      used = 0;
    }
    if (block !== newSheet) sheets.at(-1)!.push(block);
    used += block.height;
  }
  return sheets.filter((sheet) => sheet.length);
}

/** Fields without a heading of their own must not seem to belong to the doctor's details. */
const headed = (blocks: Block[]) =>
  blocks[0]?.startsSection ? blocks : [headingBlock('Demande'), ...blocks];

/** Names the patient on every sheet, in case they get separated. */
const footerOf = (text: string, number: number, count: number) => [
  box([15, 285, 160, 4], { style: 'font-size:7.5pt' }, fitted(text, { width: 160, size: 7.5, smallest: 5 })),
  box([175, 285, 20, 4], { style: 'font-size:7.5pt;text-align:right' }, `Page ${number}/${count}`),
];
