/*
 * Supplies the fields and texts that prescription forms have in common, for a form to put in its
 * own list of fields. The accident fields work as a group: the box reveals a number and a date,
 * and `tickAccident` works the box out again from these.
 */
import { text } from '../../screen-text.ts';
import { area, day, flag, issued, line } from './fields.ts';
import type { Field, FormState } from './form-def.ts';

export const prescribedOn: Field = {
  ...issued(),
  label: text('prescriptionForms.issued', 'Établie le'),
};

export const count = text('prescriptionForms.count', 'Nombre');
export const toFill = { text: text('ui.required', 'À remplir') };

export const remarks = (name = 'remarques'): Field =>
  area(name, text('prescriptionForms.remarks', 'Remarques'), { meaning: 'Remarks' });

/**
 * Shared by the number and the date, so that they appear and disappear together.
 */
const shownIf = (state: FormState) => state.isAccident;

export const accident: Field[] = [
  flag('isAccident', text('prescriptionForms.accident', 'Accident'), {
    // Shown while the box is ticked with both details empty; either one clears it.
    note: (state) =>
      state.isAccident && !state.accidentNumber && !state.accidentDate
        ? { text: text('prescriptionForms.accidentDetails', 'S’imprime avec un numéro ou une date') }
        : undefined,
  }),
  line('accidentNumber', text('certificateTravailModal.accidentNumber', 'N° d’accident'), {
    shownIf,
    isHalf: true,
  }),
  day('accidentDate', text('certificateTravailModal.accidentDate', 'Date de l’accident'), {
    shownIf,
    means: 'last',
    meaning: 'Date of the accident, only when the care follows an accident',
  }),
];

/** The box isn't stored: a number or a date ticks it. */
export const tickAccident = (state: FormState): FormState => ({
  isAccident: !!(state.isAccident || state.accidentNumber || state.accidentDate),
});
