import { z } from 'zod';

const fraction = z.number().min(-10).max(10).optional().catch(undefined);
const steps = z.number().catch(0);
const place = { x: fraction, y: fraction };

/** What the operator's console sends for the pointer and the keyboard. Positions are fractions of the primary screen. */
export const remoteInputEvent = z.discriminatedUnion('t', [
  z.object({ t: z.literal('move'), ...place }),
  z.object({
    t: z.literal('button'),
    button: z.enum(['left', 'middle', 'right']).catch('left'),
    down: z.boolean().catch(false),
    ...place,
  }),
  z.object({ t: z.literal('wheel'), dx: steps, dy: steps }),
  /** `code` is that of a browser's keyboard event. */
  z.object({ t: z.literal('key'), code: z.string(), down: z.boolean().catch(false) }),
  z.object({ t: z.literal('text'), value: z.string() }),
]);

export type RemoteInputEvent = z.output<typeof remoteInputEvent>;
