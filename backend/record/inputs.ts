import { z } from 'zod';
import { isDay } from '#shared/dates.ts';
import * as field from '../core/calls/fields.ts';

/* Inputs that the record's operations share. */

export const optionalText = z.string().nullish();

/** A day, with or without the local time. */
export const localTime = z
  .string()
  .regex(/^.{10}( ([01]\d|2[0-3])(:[0-5]\d){1,2})?$/)
  .refine((text) => isDay(text.slice(0, 10)));

export const byPatient = { patientId: field.rowId };

export const byMatricule = {
  matricule: z.string(),
  person: field
    .record({
      ...{ name: optionalText, surname: optionalText, maidenName: optionalText },
      ...{ birthDate: optionalText, uuid: optionalText, noMatricule: z.boolean().nullish() },
    })
    .optional(),
};

/** The colleague in whose database a local operation writes. The right is checked there. */
export const atColleague = { doctorCode: field.doctorCode };

export const medicationBlock = z.object({
  line1: optionalText,
  line2: optionalText,
  medicationId: field.whole.nullish(),
  esanteId: field.whole.nullish(),
  cnsId: field.whole.nullish(),
  hideFromSearch: z.boolean().optional(),
});

/** The HTTP answer to bad input, where other programs expect a fixed one. */
export const badRequest = (error: string) => ({ invalid_input: [400, { error }] as const });
export const invalidPatient = badRequest('Invalid patient ID');
