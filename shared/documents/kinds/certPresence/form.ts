/*
 * Asks for the hours of a consultation, an accompanying person and the day of issue, and proposes
 * hours counted from the current time.
 */
import { localMoment } from '../../../dates.ts';
import { text } from '../../../screen-text.ts';
import { fromHour, issued, line, toHour } from '../../forms/fields.ts';
import type { FormContext, FormDef } from '../../forms/form-def.ts';

/**
 * Characters 11 to 15 of the local moment are its hours and minutes. At 09:50, `hour(30)` proposes
 * 10:20; at 23:45 it proposes 00:15, as the day is cut off.
 */
const hour = (minutesFromNow: number) => ({
  initial: ({ now }: FormContext) =>
    localMoment(new Date(now.getTime() + minutesFromNow * 60_000)).slice(11, 16),
  placeholder: 'HH:mm',
  isFresh: true,
});

export const form: FormDef = {
  fields: [
    line('consultationFromHour', fromHour, {
      ...hour(0),
      isHalf: true,
      meaning: 'Consultation from (time, HH:mm)',
    }),
    line('consultationToHour', toHour, { ...hour(30), meaning: 'Consultation until (time, HH:mm)' }),
    line(
      'accompaniedByName',
      text('certificatePresenceModal.accompaniedBy', 'Accompagné(e) de (nom-prénom)'),
      { meaning: 'Name of the person who accompanies the patient' },
    ),
    issued(),
  ],
};
