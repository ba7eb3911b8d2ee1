import { z } from 'zod';
import { defineSetting } from '../core/installation.ts';

/** Demo doctors who are to go before anybody opens their databases. */
export const [getDemoDoctorsRemoval, setDemoDoctorsRemoval] = defineSetting(
  'demoDoctorsRemoval',
  z.object({ codes: z.array(z.string()) }),
  { codes: [] },
);
