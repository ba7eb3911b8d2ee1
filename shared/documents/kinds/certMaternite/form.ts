/*
 * Asks for the day of issue and the estimated day of delivery, whose `after` refers to the name
 * given to `issued`.
 */
import { text } from '../../../screen-text.ts';
import { day, issued } from '../../forms/fields.ts';
import type { FormDef } from '../../forms/form-def.ts';

export const form: FormDef = {
  fields: [
    issued('date'),
    day(
      'estimatedDueDate',
      text('certificateMaterniteModal.estimatedDueDate', 'Date présumée de l’accouchement'),
      { means: 'next', after: 'date', meaning: 'Estimated date of delivery' },
    ),
  ],
};
