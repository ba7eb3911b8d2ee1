import type { Text } from '../../screen-text.ts';
import type { PrintedDoctor, PrintedPatient } from '../people.ts';

/** What a kind's `form.ts` exports. The field list yields the empty state, reader, payload, screen and schema. */
export interface FormDef {
  fields: readonly Field[];
  /** Adds to the state read from a row: the fields that have no column of their own. */
  read?(row: Readonly<Record<string, unknown>>, state: FormState): FormState;
  /** Adds to the body that is written: the columns that have no field of their own. */
  write?(state: FormState): Record<string, unknown>;
  /** Returns further changes that follow from the user's change. */
  derive?(next: FormState, previous: FormState): FormState;
  /** Returns further changes that follow from a fill through the field schema. */
  afterFill?(state: FormState): FormState;
  /** What keeps the form from being printed, besides empty required fields. */
  problems?(state: FormState): Problem[];
  /** A warning above the fields. It blocks nothing. */
  notice?(patient: PrintedPatient): Text | undefined;
}

/** Days are "YYYY-MM-DD", and empty is the empty text. */
export type FormState = { [name: string]: string | boolean | FormState[] };

export interface FormContext {
  now: Date;
  patient?: PrintedPatient;
  doctor?: PrintedDoctor;
}

export interface Field {
  name: string;
  /** "issued" is the document's own date. "hidden" is set by another field's control. */
  type: 'issued' | 'day' | 'text' | 'area' | 'flag' | 'choice' | 'diagnosis' | 'list' | 'hidden';
  label: Text;
  /** Starts a group of fields. */
  heading?: Text;
  /** Shares its row with the next field. */
  isHalf?: boolean;
  /** Indented under the check box that reveals it. */
  isNested?: boolean;
  isRequired?: boolean;
  placeholder?: string;
  /** The days that a "day" accepts, as for `DateField`. */
  past?: true | 'lately';
  /** The field whose day this one follows, which decides a year or month that wasn't typed. */
  after?: string;
  options?: readonly { value: string; label: Text }[];
  /** The fields of each item of a "list", and the words around them. `label` names an item by its `number`. */
  item?: { fields: readonly Field[]; add: Text; remove: Text };
  /** The value in a new form, and in place of an empty stored value. */
  initial?: string | boolean | ((context: FormContext) => string);
  /** A copy starts from the initial value. */
  isFresh?: boolean;
  /** The body's field, where it has another name. */
  sentAs?: string;
  /** While either is false, the field is stored empty. What was typed stays in the state. */
  shownIf?(state: FormState): unknown;
  enabledIf?(state: FormState): unknown;
  note?(state: FormState): Message | undefined;
  /** Shown in the document's history row. Other texts are only searched. */
  inHistory?: boolean;
  /** Describes the field in English, which puts it into the `FormFieldSchema`. */
  meaning?: string;
  hint?: string;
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
}
