import type { ReactNode } from 'react';
import type { Appointment } from '#shared/agenda/appointment.ts';
import type { CalendarPerson } from '#shared/agenda/persons.ts';
import type { Text } from '../data/text.ts';
import { extensionPoint, type Slot } from '../shell/extensions.tsx';

/** A patient's appointment on a day. */
export interface Visit {
  patientId: number;
  /** Those of the whole day, so that what is known about them is read at once. */
  patientIds: readonly number[];
  day: string;
  /** "HH:mm" */
  time: string;
}

export interface QueueVisit extends Visit {
  isCancelled: boolean;
  isAbsent: boolean;
  /** Takes the patient out of the queue once he was billed. */
  onBilled?(): void;
  /** How the visit is billed otherwise. */
  children: ReactNode;
}

/** An entry of a visit's menu in the queue, and the dialog that it opens. */
export type QueueMenuEntry = Slot<{ appointment: Appointment; onClose(): void }> & {
  label: Text;
  isOffered(visit: { appointment: Appointment; person: CalendarPerson; isPractice: boolean }): boolean;
};
export const queueMenuEntries = extensionPoint<QueueMenuEntry>();

/** Shows its children, the payment of a visit in the queue, unless the visit is billed in another way. */
export const queueVisits = extensionPoint<Slot<QueueVisit>>();

export interface FeedVisit extends Visit {
  /** The entry of the other agenda's feed. */
  event: { uid: string; start: string };
  isInvoiced: boolean;
}

/** What stands under a patient whom an event of the other agenda names. */
export const feedVisits = extensionPoint<Slot<FeedVisit>>();
