/*
 * Joins the portal operations and their `portals` change to the program, and gives the demo's
 * doctors stored eHealth sign-in data.
 */
import { demoAccess } from '#shared/demo-access.ts';
import { defineFeature } from '../core/feature.ts';
import { saveEsanteAuthState } from '../esante/operations.ts';
import { portalOperations } from './operations.ts';

export const portals = defineFeature({
  operations: portalOperations,
  changes: ['portals'],
  demo: {
    step: 'portals',
    weight: 0.1,
    *seed({ doctors }) {
      // The spread comes last, so a field of the same name in `demoAccess.esante` would override
      // the two switches.
      for (const { db, doctor } of doctors)
        saveEsanteAuthState(db, doctor, { auto: true, autoPortal: true, ...demoAccess.esante });
      yield 1;
    },
  },
});

declare module '../core/events.ts' {
  interface Changes {
    /** What hinders a sign-in in this installation's windows. */
    portals: undefined;
  }
}
