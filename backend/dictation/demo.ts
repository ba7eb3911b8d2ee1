import { demoAccess } from '#shared/demo-access.ts';
import type { DemoSeed } from '../core/data/demo-practice.ts';
import { type KeyOwner, storeKey } from './keys.ts';

/** Everybody can dictate at once: the demo's services accept this key. */
export const seedDemo: DemoSeed = function* ({ doctors, dietitian }) {
  const owners: KeyOwner[] = ['speech', 'mistral'];
  for (const doctor of [...doctors, dietitian])
    for (const owner of owners) storeKey(doctor, owner, demoAccess.aiKey);
  yield 1;
};
