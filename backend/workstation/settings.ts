/*
 * Defines two settings, each with a schema and a default value.
 */
import { z } from 'zod';
import { defineSetting } from '../core/data/installation.ts';

export const [getOpenAtLogin, setOpenAtLogin] = defineSetting('openAtLogin', z.boolean(), false);
/**
 * `isMaximized` may be undefined, as in the default of 1280 by 800.
 */
export const [getWindowSize, setWindowSize] = defineSetting(
  'windowSize',
  z.object({ width: z.number(), height: z.number(), isMaximized: z.boolean().optional() }),
  {
    width: 1280,
    height: 800,
  },
);
