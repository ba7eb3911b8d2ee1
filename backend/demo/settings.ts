import { z } from 'zod';
import { defineSetting } from '../core/data/installation.ts';

/** The demo doctors to remove before any database opens. */
export const [getDemoDoctorsRemoval, setDemoDoctorsRemoval] = defineSetting(
  'demoDoctorsRemoval',
  z.object({ codes: z.array(z.string()) }),
  { codes: [] },
);
