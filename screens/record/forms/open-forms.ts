import type { OpenPatients } from '../../patients/open/open-patients.ts';
import type { FormOpening, RecordForm } from './record-form.ts';

export interface PatientFormEntry {
  /** Differs with each opening, so that a late save can't close the form that replaced its own. */
  instance: string;
  opening: FormOpening;
  draft?: unknown;
}

type Form = Pick<RecordForm, 'displayKey' | 'label' | 'isTool'>;

/** The form that the user has opened last, until it goes off the screen. */
let openedLast: string | null = null;

/** Whether the user has opened this form, and isn't only back at its patient. */
export const isJustOpened = (instance: string): boolean => openedLast === instance;

export function leaveForm(instance: string): void {
  if (isJustOpened(instance)) openedLast = null;
}

const draftKey = ({ displayKey }: Form) => `form:${displayKey}`;

/** One patient's open forms. They are drafts of the patient's tab, so they survive other pages and a reload. */
export class PatientForms {
  readonly #patients: OpenPatients;
  readonly #patientId: number;

  constructor(patients: OpenPatients, patientId: number) {
    this.#patients = patients;
    this.#patientId = patientId;
  }

  entryOf(form: Form): PatientFormEntry | undefined {
    const drafts = this.#patients.tabOf(this.#patientId)?.drafts;
    return drafts?.[draftKey(form)]?.value as PatientFormEntry | undefined;
  }

  hasDraft(form: Form): boolean {
    return this.entryOf(form)?.draft !== undefined;
  }

  /** Replaces what the form held. An edit also closes the `others`, except those with a draft. */
  open(form: Form, opening: FormOpening, others: readonly Form[] = []): void {
    for (const other of opening.isUpdate ? others : []) if (!this.hasDraft(other)) this.#set(other, null);
    const instance = crypto.randomUUID();
    openedLast = instance;
    this.#set(form, { instance, opening });
  }

  setDraft(form: Form, instance: string, draft: unknown): void {
    const entry = this.entryOf(form);
    if (entry?.instance === instance) this.#set(form, { ...entry, draft });
  }

  close(form: Form, instance: string): void {
    if (this.entryOf(form)?.instance === instance) this.#set(form, null);
  }

  #set(form: Form, value: PatientFormEntry | null): void {
    this.#patients.setDraft(
      this.#patientId,
      draftKey(form),
      value && { label: form.label, value, isDisposable: form.isTool },
    );
  }
}
