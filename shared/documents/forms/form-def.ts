import type { DayMeaning } from '../../dates.ts';
import type { LatestMeasures } from '../../records/measures.ts';
import type { Text } from '../../screen-text.ts';
import type { PrintedDoctor, PrintedPatient } from '../people.ts';

/** What a kind's `form.ts` exports. The field list yields the empty state, reader, payload, screen and schema. */
export interface FormDef {
  fields: readonly Field[];
  /** For a kind with several types: the form of one, or undefined for a type that isn't known. */
  ofType?(type: string): FormDef | undefined;
  /** Stands above the fields, where the menu's label doesn't say enough. It isn't translated. */
  title?: string;
  /** For JSON that isn't shaped like the state: turns it into values by field name, and the state back into it. */
  fromData?(data: Record<string, unknown>): Record<string, unknown>;
  toData?(state: FormState): object;
  /** For a kind with JSON in a column: the values that it holds, by field name. Throws if they can't be read. */
  unpack?(row: Readonly<Record<string, unknown>>): Record<string, unknown>;
  /** Adds to the state read from a row: the fields that have no column of their own. */
  read?(row: Readonly<Record<string, unknown>>, state: FormState, context: FormContext): FormState;
  /** Adds to the body that is written: the columns that have no field of their own. */
  write?(state: FormState): Record<string, unknown>;
  /** Fields that only make sense from one of two people who edit the form, such as a person's. Periods are known. */
  together?: readonly (readonly string[])[];
  /** Returns further changes that follow from the user's change. */
  derive?(next: FormState, previous: FormState): FormState;
  /** What keeps the form from being printed, besides empty required fields and the fields' formats. */
  problems?(state: FormState): Problem[];
  /** A warning above the fields. It blocks nothing. */
  notice?(patient: PrintedPatient): Text | undefined;
  /** A warning about what is entered. It blocks nothing. */
  warning?(state: FormState, context: Pick<FormContext, 'doctor'>): Text | undefined;
}

/** Days are "YYYY-MM-DD", and empty is the empty text. */
export type FormState = { [name: string]: string | boolean | string[] | FormState[] };

export interface FormContext {
  now: Date;
  patient?: PrintedPatient;
  doctor?: PrintedDoctor;
  measures?: LatestMeasures;
  /** The expiry date that the doctor's settings propose for this kind. */
  expiry?: string | null;
}

export interface Option {
  value: string;
  /** A plain text is official wording or a code, the same in every language. */
  label: Text | string;
  /** The words of the label by which a "choice" tells this option from the others. */
  bold?: Text;
  /** The heading under which a "select" lists it. */
  group?: Text;
}

/** The acts of one profession. A typed code that the list in use lacks is accepted if it matches `code`. */
export interface ActFilter {
  code: RegExp;
  nomenclatureNo?: string;
}

export interface Field {
  /** In stored JSON, a name with dots is a path: "lunettes.od.axe". The state stays flat. */
  name: string;
  /**
   * "issued" is the document's own date. "choice" shows its options, "select" drops them down, and "choices" takes
   * several. "icd10" holds a list of codes. "hidden" is set by another field's control.
   */
  type:
    | 'issued'
    | 'day'
    | 'text'
    | 'area'
    | 'flag'
    | 'choice'
    | 'select'
    | 'choices'
    | 'icd10'
    | 'diagnosis'
    | 'list'
    | 'hidden';
  label: Text;
  /** Starts a section. A form with many sections offers to jump to each. */
  heading?: Text;
  /** Shares its row with the next field. */
  isHalf?: boolean;
  /** Takes a third or a quarter of its row. */
  share?: 3 | 4;
  /** Indented under the check box that reveals it. */
  isNested?: boolean;
  isRequired?: boolean;
  requiredIf?(state: FormState): boolean;
  /** A "choice" that offers "—" for no answer, beside its label. */
  isClearable?: boolean;
  /** A "day" that is stored as "26/12/2026". A stored text that is no such day is kept. */
  isStoredAsPrinted?: boolean;
  placeholder?: string;
  /** The height of an "area", in lines: the least, and how far it grows with its text. */
  rows?: readonly [least: number, most?: number];
  /** What a text must be to be printed. Any other stays as it was typed or stored, and is marked. */
  format?: Format;
  /** Cleans what is typed into a "text", and what is read from the store. */
  clean?(typed: string): string;
  /** What a "day" means that is typed without its year or month. */
  means?: DayMeaning;
  /** The field whose day this one follows, which decides a year or month that wasn't typed. */
  after?: string;
  /** It ends what begins on the day of `after`, so an earlier day isn't printed. */
  isEnd?: boolean;
  options?: readonly Option[];
  /** For a "choice": a last option with a field of its own, whose text is the value. */
  other?: { option: Text; label: Text };
  /** The fields of each item of a "list", and the words around them. `label` names an item by its `number`. */
  item?: {
    fields: readonly Field[];
    add: Text;
    remove: Text;
    /** The most items that can be added. Such a list may also be emptied. */
    max?: number;
    /** The items are acts: a first step ticks them, and each becomes an item with its `code` and `label`. */
    acts?: ActFilter;
    /** The fields that a new item takes over from the last one. */
    inherits?: readonly string[];
  };
  /** The value in a new form, and in place of an empty stored value. */
  initial?: string | boolean | ((context: FormContext) => string);
  /** Like `initial`, but a stored document that lacks the value stays without. */
  proposed?(context: FormContext): string | boolean;
  /** The measure that it holds, whose latest value stands below it. */
  measure?: keyof LatestMeasures;
  /** A copy starts from the initial or proposed value. */
  isFresh?: boolean;
  /** It may have been true only when the document was written, so a copy says from when it is. Days to come always do. */
  isPassing?: boolean;
  /** The body's field, where it has another name. */
  sentAs?: string;
  /** While either is false, the field is stored empty. What was typed stays in the state. */
  shownIf?(state: FormState): unknown;
  enabledIf?(state: FormState): unknown;
  note?(state: FormState): Message | undefined;
  /** Describes the field in English, which puts it into the `FormFieldSchema`. */
  meaning?: string;
  hint?: string;
}

export interface Format {
  accepts: RegExp;
  message: Text;
}

export interface Message {
  text: Text;
  values?: Record<string, string | number>;
}

export interface Problem {
  /** A field's name, or "list.0.name" inside a list. */
  field: string;
  message?: Message;
  /** Names it in the line that lists what is missing. */
  summary?: Message;
  /** It is marked, but keeps nothing from being printed. */
  mayStay?: boolean;
}
