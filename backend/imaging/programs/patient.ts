/*
 * Checks the patient a screen sends for a handover. Of its fields, id alone has no fallback:
 * unusable names become '', other bad values null. A missing birth date is derived from the
 * matricule, which is then dropped.
 */
import { z } from 'zod';
import { birthDateFromMatricule } from '#shared/patients/matricule.ts';

/** The patient who is handed over, as the screen knows him. */
export const patientField = z
  .object({
    id: z.union([z.number(), z.string().min(1)]),
    surname: z.string().catch(''),
    name: z.string().catch(''),
    birthDate: z.iso.date().nullish().catch(null),
    sex: z.enum(['male', 'female']).nullish().catch(null),
    matricule: z.union([z.string(), z.number()]).nullish().catch(null),
  })
  .transform(({ matricule, ...patient }) => ({
    ...patient,
    birthDate: patient.birthDate ?? birthDateFromMatricule(matricule),
  }));
export type ImagingPatient = z.output<typeof patientField>;
