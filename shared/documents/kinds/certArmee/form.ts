/*
 * Asks for nothing but the date; the certificate's other details come from the patient and doctor.
 */
import { issued, noMatricule } from '../../forms/fields.ts';
import type { FormDef } from '../../forms/form-def.ts';

export const form: FormDef = {
  fields: [
    issued('createdAt', {
      meaning: 'Date the certificate bears',
      hint: 'Only when the doctor says which date to put on it',
    }),
  ],
  notice: noMatricule,
};
