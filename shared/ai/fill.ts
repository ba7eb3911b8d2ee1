import { z } from 'zod';

const formField = z.object({
  key: z.string().regex(/^\w{1,80}$/),
  label: z.string().min(1).max(300),
  type: z.enum(['text', 'date', 'boolean', 'number', 'enum']),
  /** The choices of an "enum" field. */
  values: z.array(z.string().min(1).max(200)).optional(),
  hint: z.string().max(500).optional(),
});

const name = z.string().min(1).max(200);

/** What a model is asked to fill in: the kind of block, and its name as the doctor sees it. */
export const fillSlot = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('text'), name }),
  z.object({
    kind: z.literal('measurements'),
    name,
    fields: z
      .array(z.object({ key: z.string().regex(/^[a-z0-9]{1,20}$/), label: z.string().min(1).max(200) }))
      .min(1),
  }),
  z.object({ kind: z.literal('medicines'), name }),
  z.object({ kind: z.literal('labs'), name }),
  z.object({ kind: z.literal('continue'), name }),
  z.object({ kind: z.literal('form'), name, fields: z.array(formField).min(1).max(80) }),
]);

export type FillSlot = z.output<typeof fillSlot>;
export type FillFormField = z.output<typeof formField>;

/** What goes into the block, checked against its slot. `result` is the model's own sentence about what it did. */
export type FillAnswer = { result: string } & (
  | { kind: 'text'; add: string; replace: { old: string; new: string }[] }
  /** Decimal numbers as text, by the keys of the slot. */
  | { kind: 'measurements'; values: Record<string, string> }
  | { kind: 'medicines'; medicines: { name: string; strength: string; form: string; posology: string }[] }
  /** `tests` are entries of the catalogue, `other` the names of tests that it lacks. */
  | { kind: 'labs'; tests: string[]; other: string[] }
  | { kind: 'continue'; continuation: string }
  | { kind: 'form'; fields: Record<string, string | number | boolean> }
);
