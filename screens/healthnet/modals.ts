import type { ReportKind } from '#shared/healthnet/records.ts';
import { Observable } from '../data/observable.ts';

export type CourseTab = 'ordonnance' | 'reponse' | 'seances' | ReportKind;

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
  newMemo: { patientId: number; ordonnanceId: number; onCreated?(): void };
  memo: { patientId: number; memoId: number };
  rappel: { patientId: number; memoId: number; level: 1 | 2 | 3 };
  file: { fileId: number };
  titre: { ordonnanceId: number; isAccepted: boolean };
}

type Kind = keyof HealthNetModals;
export type HealthNetModal = {
  [Each in Kind]: { key: number; kind: Each; props: HealthNetModals[Each] };
}[Kind];

/** The open dialogs, the topmost last. */
class OpenModals extends Observable<{ modals: readonly HealthNetModal[] }> {
  #lastKey = 0;

  open<Each extends Kind>(kind: Each, props: HealthNetModals[Each]): void {
    const modal = { key: ++this.#lastKey, kind, props } as HealthNetModal;
    this.update({ modals: [...this.state.modals, modal] });
  }

  close(isClosed: (modal: HealthNetModal) => boolean): void {
    this.update({ modals: this.state.modals.filter((modal) => !isClosed(modal)) });
  }
}

export const openModals = new OpenModals({ modals: [] });

/** Opens a dialog above those that are open: `openHealthNetModal('ordonnance', { patientId, ordonnanceId })`. */
export const openHealthNetModal = <Each extends Kind>(kind: Each, props: HealthNetModals[Each]): void =>
  openModals.open(kind, props);

export const closeOrdonnanceModals = (ordonnanceId: number): void =>
  openModals.close(({ props }) => 'ordonnanceId' in props && props.ordonnanceId === ordonnanceId);
