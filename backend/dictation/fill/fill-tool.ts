/*
 * Builds the tool through which a model hands over its answer, with a schema made for one slot.
 * argumentsOf picks the arguments by the kind of the slot, schemaOfField describes a single form
 * field, and result is added for all kinds. The argument names must agree with those that
 * normaliseFillAnswer reads, since an argument under another name would be lost without an error.
 */
import { z } from 'zod';
import type { FillFormField, FillSlot } from '#shared/ai/fill.ts';
import { type AiToolSpec, schemaOf } from '../../ai/ai.ts';

/**
 * runDictationFill forces this tool and finds the answer by this name. The system text in
 * prompts.ts spells the name out, so the two must change together.
 */
export const FILL_TOOL = 'fill_block';

/** The tool by which a model gives its answer, with arguments that fit the block. */
export const fillTool = (slot: FillSlot): AiToolSpec => ({
  name: FILL_TOOL,
  description: `Give what goes into the block ${slot.name}.`,
  schema: schemaOf(z.object({ ...argumentsOf(slot), result })),
});

/**
 * Asked for with all kinds of block, so that an otherwise empty answer still comes with a reason.
 * normaliseFillAnswer cuts it at 300 characters.
 */
const result = z
  .string()
  .describe('One short sentence for the doctor: what you filled in, or why there was nothing to fill in.');

function argumentsOf(slot: FillSlot): z.ZodRawShape {
  switch (slot.kind) {
    case 'text':
      return {
        add: z
          .string()
          .describe('New lines to add after the text the block holds; empty when there is nothing to add.'),
        replace: z
          .array(
            z.object({
              old: z
                .string()
                .describe(
                  'The passage exactly as the block holds it now, long enough to stand there only once.',
                ),
              new: z.string().describe('What the passage becomes.'),
            }),
          )
          .describe('Passages of the block to change; empty when none.'),
      };
    case 'measurements':
      // The values are text, which decimalOf reads later, and optional, so that a model can leave
      // out what was not measured.
      return {
        values: z
          .object(
            Object.fromEntries(
              slot.fields.map(({ key, label }) => [key, z.string().describe(label).optional()]),
            ),
          )
          .describe('Values for the keys, as numbers written with a decimal point (37.9).'),
      };
    case 'medicines':
      return {
        medicines: z
          .array(
            z.object({
              name: z.string().describe('Brand or active substance.'),
              strength: z.string().describe('Strength, e.g. "500 mg"; empty when unknown.'),
              form: z.string().describe('Form, e.g. "tablet", "syrup"; empty when unknown.'),
              posology: z.string().describe('Dose, how often and how long.'),
            }),
          )
          .describe('The medicines for this prescription; empty when none.'),
      };
    case 'labs':
      // Catalogue numbers must stay text: as JSON numbers "0.10", the tenth test, and "0.1", the
      // first, would be the same.
      return {
        tests: z.array(z.string()).describe('Numbers of catalogue tests (like "0.1"); empty when none.'),
        other: z
          .array(z.string())
          .describe('Tests that are not in the catalogue, each by its name; empty when none.'),
      };
    case 'continue':
      return {
        continuation: z.string().describe('The text that follows the doctor’s text, from where it stops.'),
      };
    case 'form':
      return {
        fields: z
          .object(
            Object.fromEntries(slot.fields.map((field) => [field.key, schemaOfField(field).optional()])),
          )
          .describe('Values for the fields; leave a field out to keep it as it is.'),
      };
  }
}

function schemaOfField({ label, hint, type, values = [] }: FillFormField): z.ZodType {
  // A missing hint is filtered out, so the label then stands alone without a trailing full stop.
  const about = [label, hint].filter(Boolean).join('. ');
  if (type === 'boolean') return z.boolean().describe(about);
  if (type === 'number') return z.number().describe(about);
  if (type === 'enum') return z.enum(values).describe(about);
  // To the schema a date is plain text and its format is just a request. normaliseAiDate does the
  // checking when the answer arrives.
  return z.string().describe(type === 'date' ? `${about}. Date as YYYY-MM-DD.` : about);
}
