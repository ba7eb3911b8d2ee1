import type { DemoSeed } from '../core/demo-practice.ts';
import { findPendingAgreement } from './documents.ts';

/** The demo's doctors have accepted their user agreement. No service witnessed it, so there is no proof. */
export const seedDemo: DemoSeed = function* ({ doctors }) {
  for (const { db } of doctors) {
    const { id, text } = findPendingAgreement(db, 'full')!;
    db.run`UPDATE user_agreement SET accepted_at = ${new Date().toISOString()}, agreement_rendered_text = ${text}
      WHERE id = ${id}`;
  }
  yield 1;
};
