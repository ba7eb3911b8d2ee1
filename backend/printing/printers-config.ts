/*
 * Defines the installation's printer settings, with a default for each value, so that readers get
 * a complete configuration even before anything is saved.
 */
import { z } from 'zod';
import { defineSetting } from '../core/data/installation.ts';

/**
 * `prefault` sends the empty groups through the schema, which fills them. Settings that are given
 * must hold all three groups.
 */
const printers = z.object({
  regular: z.string().default('default'),
  label: z.string().nullable().default(null),
  settings: z
    .object({
      regular: z.object({
        scaleFactor: z.number().nullable().default(null),
        dpi: z.object({ horizontal: z.number().optional(), vertical: z.number().optional() }).default({}),
      }),
      label: z.object({
        orientation: z.enum(['horizontal', 'vertical']).default('horizontal'),
        printImmediately: z.boolean().default(false),
      }),
      letter: z.object({ duplex: z.boolean().default(false) }),
    })
    .prefault({ regular: {}, label: {}, letter: {} }),
});
export type PrintersConfig = z.output<typeof printers>;
export const [getPrintersConfig, setPrintersConfig] = defineSetting<PrintersConfig>(
  'printers',
  printers,
  printers.parse({}),
);
