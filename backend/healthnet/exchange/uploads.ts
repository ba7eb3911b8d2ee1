import { randomBytes, randomUUID } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { localDay } from '#shared/dates.ts';
import type { OrdonnanceRecord } from '#shared/healthnet/records.ts';
import { sendOnce, settleSend } from '../../cns/cns.ts';
import { type Database, type DoctorData, insert, sql, update } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import { Refusal } from '../../core/refusal.ts';
import { readDocument } from '../../files/files.ts';
import { healthNetConfig } from '../config.ts';
import { changeCourse, matriculeOf } from '../courses/courses.ts';
import { refusalText, refuseHealthNet } from '../healthnet-operation.ts';
import { buildDemautPackage } from '../messages/demaut.ts';
import { parseHealthNetFileName } from '../messages/file-names.ts';
import { REFERENCE_TAKEN } from '../records/files.ts';
import { queryCnsOrdonnances } from '../records/ordonnances.ts';
import { refreshFacBeforeSending } from './billing-file.ts';
import { billerCodeOf } from './connection.ts';
import { facRow, facUpload } from './fac-upload.ts';
import type { HealthNetTransport, ServerFile } from './transport.ts';

/**
 * Sends the requests for titles. One that can't be built goes back to the user; the others leave. Like the billing
 * files, each yields whether it has arrived.
 */
export async function* uploadQueuedDemauts(here: DoctorData, transport: HealthNetTransport) {
  for (const course of queryCnsOrdonnances(here.db, sql`status = 'queued'`)) {
    const built = await buildDemaut(here, course);
    if (!built) continue;
    try {
      await transport.upload(built.name, built.zip);
    } catch (error) {
      yield await refusedBy(transport, error);
      continue;
    }
    here.db.transaction(() => {
      markSent(here, course.id, built);
      insert(here.db, 'cns_files', {
        kind: 'DEMAUT',
        direction: 'up',
        name: built.name,
        reference: built.reference,
        ordonnance_id: course.id,
        state: 'sent',
        sent_at: sql`datetime('now')`,
        content: Buffer.from(built.xml),
      });
    });
    yield true;
  }
}

/** A file that the server doesn't take is sent again by the next run, and holds up no other. */
async function refusedBy(transport: HealthNetTransport, error: unknown): Promise<false> {
  // Throws if the connection itself is broken, which ends the run.
  await transport.list();
  console.error('[healthnet] the server has refused a file', error);
  return false;
}

/** The reference is stored before anything leaves, so that an answer finds its prescription even after a crash. */
async function buildDemaut(here: DoctorData, { id }: OrdonnanceRecord) {
  const { db } = here;
  const [course] = queryCnsOrdonnances(db, sql`course.id = ${id} AND status = 'queued'`);
  if (!course) return null;
  const used = referencesOf(db, id);
  // The ids alone come again after a restored backup, and at other members of the association.
  const reference = `D${id}-${used.length + 1}-${randomBytes(2).toString('hex').toUpperCase()}`;
  try {
    const scanPdf = await readScan(here, course);
    const built = buildDemautPackage(
      {
        ordonnance: course,
        matricule: matriculeOf(db, course.patientId),
        billerCode: billerCodeOf(db),
        sendDate: localDay(),
        reference,
        scanPdf,
      },
      healthNetConfig(),
    );
    update(db, 'cns_ordonnances', id, { references_history: JSON.stringify([...used, reference]) });
    return { ...built, reference };
  } catch (error) {
    const problem = (error instanceof Refusal ? refusalText(error) : (error as Error).message).slice(0, 300);
    console.error('[healthnet] DEMAUT not built', id, problem);
    const isQueued = db.value`SELECT 1 FROM cns_ordonnances WHERE id = ${id} AND status = 'queued'`;
    if (isQueued) changeCourse(here, id, { status: 'tosend', send_error: problem });
    return null;
  }
}

const referencesOf = (db: Database, id: number): string[] =>
  JSON.parse(db.value<string>`SELECT references_history FROM cns_ordonnances WHERE id = ${id}` || '[]');

async function readScan(here: DoctorData, { scanFileId }: OrdonnanceRecord): Promise<Uint8Array> {
  if (!scanFileId) return refuseHealthNet('scan');
  const { path } = await readDocument(here, scanFileId);
  const bytes = await readFile(path);
  return bytes.length ? bytes : refuseHealthNet('scan');
}

function markSent(here: DoctorData, id: number, { reference }: { reference: string }): void {
  const [course] = queryCnsOrdonnances(here.db, sql`course.id = ${id}`);
  if (!course) return;
  const { reply, replyHistory, sentAt } = course;
  const archived = reply && { ...reply, sentDate: sentAt, reference: reply.reference ?? course.reference };
  changeCourse(here, id, {
    status: 'sent',
    sent_at: sql`datetime('now')`,
    reference,
    reply: null,
    reply_history: archived ? JSON.stringify([archived, ...replyHistory]) : undefined,
    send_error: null,
  });
}

/** Sends the billing files, each at most once. */
export async function* uploadQueuedFacs(
  here: DoctorData,
  transport: HealthNetTransport,
  onServer: readonly ServerFile[],
) {
  const { db } = here;
  const queued = db.all<{ id: number }>`
    SELECT id FROM cns_files WHERE kind = 'FAC' AND direction = 'up' AND state = 'queued' ORDER BY id`;
  for (const { id } of queued) {
    const outcome = await settleEarlierUpload(here, id, onServer);
    if (outcome === 'arrived') yield true;
    if (outcome !== 'open' || !makeFinal(here, id, onServer)) continue;
    yield await uploadFac(here, transport, id);
  }
}

/**
 * Looks at the server for what became of an upload that broke off. "unknown" if the whole file may have arrived and
 * been taken away: then only its reply, or the user, can tell.
 */
async function settleEarlierUpload(here: DoctorData, id: number, onServer: readonly ServerFile[]) {
  const fac = facRow(here.db, id);
  if (!fac?.send) return 'open';
  const found = onServer.find(({ name }) => name === fac.name);
  if (found?.size === fac.size) {
    await settleSend(here, facUpload(here, id), true);
    return 'arrived';
  }
  const isIncomplete = found ? found.size < fac.size : !fac.last_piece_at;
  if (!isIncomplete) return 'unknown';
  await settleSend(here, facUpload(here, id), false);
  return 'open';
}

/** Returns false if the file must wait for the user. */
function makeFinal(here: DoctorData, id: number, onServer: readonly ServerFile[]): boolean {
  const { db, doctor } = here;
  const fac = facRow(db, id);
  if (fac?.final_at) return true;
  const hasMemos = db.value`SELECT 1 FROM cns_memos WHERE file_id = ${id}`;
  if (!fac || !hasMemos || !isReferenceTaken(db, fac.reference, onServer)) {
    return refreshFacBeforeSending(here, id);
  }
  update(db, 'cns_files', id, { reject_reason: REFERENCE_TAKEN });
  announce('healthnet', doctor);
  return false;
}

/**
 * Another member of the association has billed under this reference, or this practice has, after the backup that was
 * restored since. In both cases the CNS would take one file for the other.
 */
function isReferenceTaken(db: Database, reference: string, onServer: readonly ServerFile[]): boolean {
  const billerCode = billerCodeOf(db);
  const isForeign = ({ name }: ServerFile) => {
    const parsed = parseHealthNetFileName(name);
    return (
      parsed?.billerCode === billerCode &&
      (parsed.type === 'FAC' || parsed.type === 'RETFAC') &&
      parsed.reference.toUpperCase() === reference.toUpperCase()
    );
  };
  const hasReply = db.value`SELECT 1 FROM cns_files WHERE kind = 'RETFAC' AND reference = ${reference}`;
  return !!hasReply || onServer.some(isForeign);
}

async function uploadFac(here: DoctorData, transport: HealthNetTransport, id: number): Promise<boolean> {
  const { db } = here;
  const { name, content } = db.get<{ name: string; content: Uint8Array }>`
    SELECT name, content FROM cns_files WHERE id = ${id}`!;
  const { outcome, ...rest } = await sendOnce(here, facUpload(here, id), {
    requestId: randomUUID(),
    payload: null,
    async send(_, reservation) {
      reservation.store();
      await transport.upload(name, content, () => {
        db.run`UPDATE cns_files SET last_piece_at = datetime('now') WHERE id = ${id}`;
      });
      return true;
    },
    judge: () => 'accepted',
  });
  if (outcome === 'accepted') throw (rest as { error: unknown }).error;
  // The next run looks at the server.
  return outcome === 'complete' || refusedBy(transport, 'failure' in rest && rest.failure);
}
