import { createContext, use } from 'react';
import type { Appointment } from '#shared/agenda/appointment.ts';
import type { DragStore } from './drag-store.ts';

/** What all columns of a grid share. It never changes, so that it draws none of them again. */
export interface Grid {
  drags: DragStore;
  /** Shows the details of the appointment under the pointer or the focus. Pass null to hide them. */
  describe(shown: { appointment: Appointment; element: HTMLElement } | null): void;
}

export const GridContext = createContext<Grid | null>(null);

export const useGrid = (): Grid => use(GridContext)!;
