import type { AnswerOf } from '../../data/operations.ts';
import { extensionPoint, type Slot } from '../../shell/extensions.tsx';

export type DayRow = AnswerOf<'get-day-consultations-invoices'>['rows'][number];

export interface DaySessions {
  patientId: number;
  sessions: NonNullable<DayRow['courseSessions']>;
}

/** The sessions of prescribed courses that a patient had on a day, with what bills them. */
export const daySessions = extensionPoint<Slot<DaySessions>>();
