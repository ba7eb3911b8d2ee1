import { randomInt } from 'node:crypto';
import { filled, flag, rowId } from '../core/calls/fields.ts';
import { operation } from '../core/operation.ts';
import { getDoctorRow } from '../doctors/doctors.ts';
import { buildDspAuthorContext } from './author.ts';
import { markAdultPatientSummarySent } from './summary/store.ts';

const needs = 'patients.profile';

export const uploadOperations = {
  /**
   * Returns the unique id under which a document goes out, the same at every attempt, and the ids of earlier attempts
   * whose outcome isn't known, the latest first.
   */
  'begin-esante-upload': operation('POST esante/uploads', {
    needs,
    input: { subject: filled, digest: filled },
    run: ({ subject, digest }, { db }) =>
      db.transaction(() => {
        const earlier = db.all<{ digest: string; uniqueId: string }>`
          SELECT digest, document_unique_id AS uniqueId FROM esante_uploads
          WHERE subject = ${subject} OR digest = ${digest} ORDER BY id DESC`;
        const same = earlier.find((each) => each.digest === digest);
        if (same) return { uniqueId: same.uniqueId, earlier };
        const { applicationOid } = buildDspAuthorContext(getDoctorRow(db));
        const uniqueId = `${applicationOid}.${Date.now()}.${randomInt(1, 1_000_000)}`;
        db.run`INSERT INTO esante_uploads (subject, digest, document_unique_id) VALUES (${subject}, ${digest}, ${uniqueId})`;
        return { uniqueId, earlier };
      }),
  }),
  /** The outcome is known. An earlier version is still looked for, unless this one has taken its place. */
  'end-esante-upload': operation('POST esante/uploads/ended', {
    needs,
    input: { subject: filled, digest: filled, isStored: flag, summaryOf: rowId.optional() },
    run: ({ subject, digest, isStored, summaryOf }, call) =>
      call.db.transaction(() => {
        call.db
          .run`DELETE FROM esante_uploads WHERE digest = ${digest} OR (${isStored ? 1 : 0} AND subject = ${subject})`;
        if (isStored && summaryOf) markAdultPatientSummarySent(call, summaryOf);
      }),
  }),
};
