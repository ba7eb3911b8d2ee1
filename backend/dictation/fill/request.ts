/*
 * Checks the input of a fill before anything is sent to a model. Texts over their limit are
 * refused, but single patients or form fields that don't fit are passed over, so that one odd
 * entry doesn't stop the fill. patientOf then finds the patient whose block it is, and refuses if
 * that entry is missing or was passed over.
 */
import { z } from 'zod';
import {
  type FillPatient,
  type FillRequest,
  LONGEST_INSTRUCTION,
  MOST_PATIENTS,
} from '#shared/ai/dictation.ts';
import { type FillSlot, fillSlot } from '#shared/ai/fill.ts';
import { asArray, asObject } from '#shared/json.ts';
import { day } from '../../core/calls/fields.ts';
import { refuse } from '../../core/refusal.ts';

const MOST_FIELDS = 80;

/**
 * A missing text becomes the fallback. One that is too long fails the check and is not cut.
 */
const text = (most: number, fallback = '') => z.string().max(most).default(fallback);

/**
 * An unknown sex becomes null and keeps the patient, whereas a label such as "P123" or a bad id
 * drops the whole entry.
 */
const patient = z.object({
  label: z.string().regex(/^P\d{1,2}$/),
  patientId: z.number().int().positive(),
  firstName: text(100),
  age: z.string().max(40).nullable().default(null),
  sex: z.enum(['male', 'female']).nullable().catch(null),
});

/** Passes over what it can't use: a form may have a field that no model can fill. */
const valid = <Item>(schema: z.ZodType<Item>, list: unknown): Item[] =>
  asArray(list).flatMap((each) => schema.safeParse(each).data ?? []);

const patients = z
  .array(z.unknown())
  .transform((list) => valid(patient, list).slice(0, MOST_PATIENTS)) as unknown as z.ZodType<
  FillPatient[],
  FillPatient[]
>;

const slot = z.preprocess((given) => {
  const { fields, ...rest } = asObject(given);
  // Finds the variant of fillSlot for this kind, whose own field schema then sifts the fields. An
  // unknown kind goes on without fields, and fillSlot judges it.
  const [one] = fillSlot.options.filter((option) => option.shape.kind.value === rest.kind);
  if (!one || !('fields' in one.shape)) return rest;
  const field = one.shape.fields.element as z.ZodType;
  return { ...rest, fields: valid(field, fields).slice(0, MOST_FIELDS) };
}, fillSlot) as unknown as z.ZodType<FillSlot, FillSlot>;

/** The input of a fill. */
export const fillInput = {
  fillId: z.string().min(1).max(100),
  slot,
  block: text(40_000),
  patients,
  thisPatient: z.string().max(10),
  transcript: text(400_000),
  today: day,
  writeLanguage: text(40, 'French'),
  instructions: z.object({ general: text(LONGEST_INSTRUCTION), place: text(LONGEST_INSTRUCTION) }),
};

/** The patient whose block is filled. */
export const patientOf = ({ patients, thisPatient }: FillRequest): FillPatient =>
  patients.find(({ label }) => label === thisPatient) ?? refuse('invalid_input', { field: 'thisPatient' });
