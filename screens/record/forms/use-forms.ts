/*
 * Connects components to a patient's open forms: one hook adds up the room that the panels take,
 * another opens, replaces or toggles a form. Both work on the `PatientForms` of `usePatientForms`,
 * which holds no entries itself but reads and writes the store of open patients.
 */
import { useMemo } from 'react';
import { displayOf } from '#shared/records/layout/action-display.ts';
import { useOpenPatients, useOpenPatientsSlice } from '../../patients/open/open-patients.ts';
import { useExtensions } from '../../shell/extensions.tsx';
import { askToGiveUp } from '../../ui/pages/unsaved.ts';
import { recordForms } from '../extension-points.ts';
import { useActionDisplay } from '../layout/record-layout.ts';
import { PatientForms } from './open-forms.ts';
import type { FormOpening } from './record-form.ts';

export function usePatientForms(patientId: number): PatientForms {
  const patients = useOpenPatients();
  return useMemo(() => new PatientForms(patients, patientId), [patients, patientId]);
}

/** The pixels that the patient's open forms take beside his record. */
export function usePanelsWidth(patientId: number): number {
  const forms = usePatientForms(patientId);
  const registered = useExtensions(recordForms);
  const [config] = useActionDisplay();
  return useOpenPatientsSlice(() =>
    registered.reduce((sum, form) => {
      const entry = forms.entryOf(form);
      // The display may depend on the form type, so the entry is read first. Open panels of 400
      // and 300 pixels beside an open dialog give 700, and a closed form adds nothing.
      const { mode, width } = displayOf(config, form, entry?.opening.formType);
      return entry && mode === 'panel' ? sum + width : sum;
    }, 0),
  );
}

/** Returns a function that opens a registered form: `openForm('certificateTravail', { id, isUpdate: true })`. */
export function useOpenForm(patientId: number) {
  const forms = usePatientForms(patientId);
  const registered = useExtensions(recordForms);
  return async (displayKey: string, opening: FormOpening = {}, isToggle = false): Promise<void> => {
    const form = registered.find((each) => each.displayKey === displayKey);
    if (!form) throw new Error(`no record form is registered as ${displayKey}`);
    // Toggling asks as well, since closing loses the draft just as replacing does.
    if (forms.hasDraft(form) && !(await askToGiveUp())) return;
    // Read after the question, so that the instance is the current one. Toggling a closed form
    // opens it.
    const toClose = isToggle && forms.entryOf(form);
    if (toClose) forms.close(form, toClose.instance);
    else forms.open(form, opening, registered);
  };
}
