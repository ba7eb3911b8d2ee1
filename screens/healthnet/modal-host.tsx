/*
 * Draws the list of dialogs kept in openModals, in the order in which they were opened. The kind
 * of an entry picks a component that is loaded on first use, and the entry's props go to it
 * unchanged. Closing takes the entry out of the store by its key, which redraws the list without
 * it.
 */
import { type ComponentType, lazy, Suspense, use, useEffect } from 'react';
import { useSlice } from '../data/observable.ts';
import { WindowDoctor } from '../data/operations.ts';
import { type HealthNetModals, openModals } from './modals.ts';

/**
 * Ties each kind to a component with that kind's props, so a new kind without a dialog here
 * doesn't compile.
 */
type Dialogs = {
  [Kind in keyof HealthNetModals]: ComponentType<HealthNetModals[Kind] & { onClose(): void }>;
};

/**
 * lazy expects a default export, so each named one is wrapped.
 */
const dialogs: Dialogs = {
  ordonnance: lazy(async () => ({
    default: (await import('./prescription/prescription-dialog.tsx')).PrescriptionDialog,
  })),
  invoice: lazy(async () => ({ default: (await import('./invoice/invoice-dialog.tsx')).InvoiceDialog })),
  facture: lazy(async () => ({
    default: (await import('./invoice/invoice-sheet-dialog.tsx')).InvoiceSheetDialog,
  })),
  memo: lazy(async () => ({ default: (await import('./memo/memo-dialog.tsx')).MemoDialog })),
  rappel: lazy(async () => ({ default: (await import('./memo/reminder-dialog.tsx')).ReminderDialog })),
  file: lazy(async () => ({ default: (await import('./files/file-dialog.tsx')).FileDialog })),
  finish: lazy(async () => ({ default: (await import('./prescription/finish-dialog.tsx')).FinishDialog })),
  titre: lazy(async () => ({ default: (await import('./prescription/decision-dialog.tsx')).DecisionDialog })),
};

/** Draws the open dialogs. It is mounted afresh for each account, so none stays open over another doctor's data. */
export function HealthNetModalHost() {
  // The store outlives this component, so the cleanup empties it on unmount.
  useEffect(() => () => openModals.close(() => true), []);
  const modals = useSlice(openModals, (state) => state.modals);
  // A doctor given from outside wins over the one in the store.
  const ofWindow = use(WindowDoctor);
  const doctor = useSlice(openModals, (state) => state.doctor);
  return (
    <WindowDoctor value={ofWindow ?? doctor}>
      {modals.map(({ key, kind, props }) => {
        // TypeScript can't see that kind and props belong to the same entry.
        const Dialog = dialogs[kind] as ComponentType<typeof props & { onClose(): void }>;
        return (
          <Suspense key={key}>
            <Dialog {...props} onClose={() => openModals.close((modal) => modal.key === key)} />
          </Suspense>
        );
      })}
    </WindowDoctor>
  );
}
