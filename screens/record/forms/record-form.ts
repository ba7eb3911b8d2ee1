import type { ComponentType } from 'react';
import type { DisplayedForm } from '#shared/records/layout/action-display.ts';
import type { Text } from '../../data/text.ts';
import type { DialogSize } from '../../ui/pages/dialog.tsx';

/** A form that opens beside the record or over it, as a manifest adds it to `recordForms`. */
export interface RecordForm extends DisplayedForm {
  label: Text;
  /** The default is 85 % of the window. */
  dialogSize?: DialogSize;
  /** It only fills the composer, so it doesn't count as unsaved work while it is open. */
  isTool?: boolean;
  load(): Promise<ComponentType<RecordFormProps>>;
}

/** What a form is opened on. Without any of it, the form starts a blank document. All of it must be JSON. */
export interface FormOpening {
  /** The document to edit or, without `isUpdate`, to copy. */
  id?: number;
  isUpdate?: boolean;
  /** For a form with several types, such as the key of a CNS protocol. */
  formType?: string;
  /** What a new document starts from, such as a colleague's document. */
  initialData?: unknown;
}

export interface RecordFormProps extends FormOpening {
  patientId: number;
  /** Whether its first field takes the focus. Beside a record that is drawn again, that belongs to the visit. */
  takesFocus: boolean;
  /** What was typed. The form remounts with another patient or display mode, so its own state would be lost. */
  draft: unknown;
  /** Takes JSON, or undefined while nothing is unsaved. */
  setDraft(draft: unknown): void;
  /** Reads the draft and the opening that it belongs to, also while the form is off the screen. Undefined once closed. */
  entry(): { instance: string; draft?: unknown } | undefined;
  /** Closes without a question, after a save. */
  close(): void;
  /** Closes, and asks first if there is a draft. */
  cancel(): void;
}
