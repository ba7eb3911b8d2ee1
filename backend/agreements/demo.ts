import type { DemoSeed } from '../core/data/demo-practice.ts';
import { findPendingAgreement } from './documents.ts';

/** The demo's doctors have accepted their user agreement. No service witnessed it, so there is no proof. */
export const seedDemo: DemoSeed = function* ({ doctors, dietitian }) {
  for (const { db } of [...doctors, dietitian]) {
    const { id, text } = findPendingAgreement(db, 'full')!;
    db.run`UPDATE user_agreement SET accepted_at = ${new Date().toISOString()}, agreement_rendered_text = ${text}
      WHERE id = ${id}`;
  }
  yield 1;
};
