import { randomUUID } from 'node:crypto';
import { recordKinds } from '#shared/records/kinds.ts';
import type { DemoPractice } from '../../core/data/demo-practice.ts';
import { type DoctorData, sql } from '../../core/database.ts';
import { transmissionStore } from '../../documents/documents.ts';
import { installDemoDoctorCertificate } from '../p12/demo.ts';
import { chooseNative } from './deployment.ts';

/** The demo can't count on Docker. */
export async function* seedEconnector({ doctors }: DemoPractice): AsyncIterable<number> {
  for (const doctor of doctors) {
    await chooseNative(doctor, true);
    markCertificatesAsSent(doctor);
  }
  await installDemoDoctorCertificate(doctors[0]);
  yield 1;
}

function markCertificatesAsSent(here: DoctorData): void {
  for (const kind of ['certTravail', 'certFamiliales'] as const) {
    for (const { id, created_at } of here.db.all<{ id: number; created_at: string }>`
      SELECT id, created_at FROM ${sql.named(recordKinds[kind].table)}`) {
      const documentId = randomUUID();
      transmissionStore(kind).write(here, id, {
        identifiant_externe_document: documentId,
        sent_at: created_at,
        cns_response: JSON.stringify({ identifiantExterneDocument: documentId, statut: true }),
      });
    }
  }
}
