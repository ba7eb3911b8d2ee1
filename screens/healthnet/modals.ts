import { use } from 'react';
import type { CnsCodeLine } from '#shared/billing/act-line.ts';
import type { ReportKind } from '#shared/healthnet/records.ts';
import { Observable } from '../data/observable.ts';
import { WindowDoctor } from '../data/operations.ts';
import type { ReminderLevel } from './reminder-levels.ts';

export type CourseTab = 'ordonnance' | 'reponse' | 'seances' | ReportKind;

/** What is known of an invoice before its dialog opens. */
export interface InvoiceOptions {
  /** The course whose sessions a fee note bills. */
  ordonnanceId?: number;
  /** Lines that stay as they are, such as refused sessions. Only their payment is asked. */
  lines?: readonly CnsCodeLine[];
  /** Only services that the CNS doesn't know, of the given day. */
  isPrivate?: boolean;
  /** The day of the services, today by default. */
  day?: string;
  /** The newest invoice that the caller knew. A later one of the patient bills the same visit. */
  latestInvoiceId?: number;
  onMemoCreated?(): void;
}

/** The dialogs that open from anywhere in the window, with what each is about. */
export interface HealthNetModals {
  ordonnance: {
    patientId: number;
    ordonnanceId: number;
    tab?: CourseTab;
    /** It was created by opening the dialog, so closing it without typing anything takes it away. */
    isNew?: boolean;
  };
  finish: { patientId: number; ordonnanceId: number };
  /** Without a patient, the dialog asks for one. */
  invoice: { patientId?: number } & InvoiceOptions;
  facture: { invoiceId: number };
  memo: { patientId: number; memoId: number };
  rappel: { level: ReminderLevel } & ({ patientId: number; memoId: number } | { invoiceId: number });
  file: { fileId: number };
  titre: { ordonnanceId: number; isAccepted: boolean };
}

type Kind = keyof HealthNetModals;
export type HealthNetModal = {
  [Each in Kind]: { key: number; kind: Each; props: HealthNetModals[Each] };
}[Kind];

interface State {
  /** The topmost last. */
  modals: readonly HealthNetModal[];
  /** Whose patients they are about. The agenda of the whole practice has those of several doctors. */
  doctor: string | undefined;
}

class OpenModals extends Observable<State> {
  #lastKey = 0;

  /** What opens from a dialog is about the same doctor's patients. */
  open<Each extends Kind>(kind: Each, props: HealthNetModals[Each], doctor = this.state.doctor): void {
    const top = this.state.modals.at(-1);
    // The second click of a double click, before the dialog has covered the button.
    if (top?.kind === kind && JSON.stringify(top.props) === JSON.stringify(props)) return;
    const modal = { key: ++this.#lastKey, kind, props } as HealthNetModal;
    this.update({ modals: [...this.state.modals, modal], doctor });
  }

  close(isClosed: (modal: HealthNetModal) => boolean): void {
    this.update({ modals: this.state.modals.filter((modal) => !isClosed(modal)) });
  }
}

export const openModals = new OpenModals({ modals: [], doctor: undefined });

/** Opens a dialog above those that are open: `openHealthNetModal('ordonnance', { patientId, ordonnanceId })`. */
export const openHealthNetModal = <Each extends Kind>(kind: Each, props: HealthNetModals[Each]): void =>
  openModals.open(kind, props);

/** The same from a place that can also stand in the agenda of the whole practice. */
export function useHealthNetModal(): typeof openHealthNetModal {
  const doctor = use(WindowDoctor);
  return (kind, props) => openModals.open(kind, props, doctor);
}

export const closeOrdonnanceModals = (ordonnanceId: number): void =>
  openModals.close(({ props }) => 'ordonnanceId' in props && props.ordonnanceId === ordonnanceId);
