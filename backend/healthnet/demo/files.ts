/*
 * Writes past billing files straight into the database, as if they had been sent and answered.
 * Both scenarios start with storeFac, which builds the file, stores it and ties the memos to it.
 * One then adds a reply and settles the payments, the other marks the file as rejected and frees
 * its memos. The steps build on each other's rows, so their order matters.
 */
import { addMonths } from '#shared/dates.ts';
import { cnsLines } from '#shared/healthnet/memo-state.ts';
import type { HealthNetMemo } from '#shared/healthnet/records.ts';
import { cents, euros } from '#shared/money.ts';
import { element, withDeclaration } from '#shared/xml/write.ts';
import { type DoctorData, insert, sql } from '../../core/database.ts';
import { healthNetConfig } from '../config.ts';
import { matriculeOf } from '../courses/courses.ts';
import { indexFac, indexRetfac } from '../exchange/file-memos.ts';
import { settlePayments } from '../exchange/payments.ts';
import { buildFacFile } from '../messages/fac.ts';
import { providerCode } from '../records/people.ts';

type Dated = readonly HealthNetMemo[];

/** A billing file of a past month, whose reply refuses one session. */
export function answeredFac(here: DoctorData, memos: Dated, period: string): void {
  const { db } = here;
  // The file leaves on the 5th of the month after the period, and the reply comes on the 19th. For
  // 2030-12 that is 2031-01-05 and 2031-01-19.
  const sentOn = `${addMonths(`${period}-01`, 1).slice(0, 8)}05`;
  const { id, reference, name } = storeFac(here, memos, period, sentOn);
  const repliedOn = `${sentOn.slice(0, 8)}19`;
  // Needs at least three memos, the third with at least one line: its last line is the refused
  // one.
  const refused = cnsLines(memos[2]!).at(-1)!;
  const anomaly = { type: 'refus', code: 'CDF1', motif: 'Exemple : prestation non prise en charge' };
  // These results feed both the index and the XML of the reply, so the two agree on what was paid.
  // The refused line has 0 paid and carries the anomaly, the others are paid in full.
  const results = memos.map((memo) => ({
    kind: 'result' as const,
    number: memo.number,
    paidNet: 0,
    anomalies: [],
    lines: cnsLines(memo).map((line) => ({
      reference: line.reference,
      paid: line.id === refused.id ? 0 : line.net,
      anomalies: line.id === refused.id ? [anomaly] : [],
    })),
  }));
  const extras = { ajouts: [], stornos: [], acomptes: [], recouvrements: [], sentDate: repliedOn };
  // Added up in cents and divided once at the end, so that rounding errors of decimal euros don't
  // pile up.
  const paid = results.flatMap(({ lines }) => lines).reduce((sum, line) => sum + cents(line.paid), 0) / 100;
  const replyAt = `${repliedOn} 08:00:00`;
  const replyId = insert(db, 'cns_files', {
    kind: 'RETFAC',
    direction: 'down',
    name: name.replace('_FAC_', '_RETFAC_'),
    period,
    reference,
    state: 'replied',
    reply_at: replyAt,
    indexed_at: replyAt,
    extras: JSON.stringify(extras),
    content: Buffer.from(replyXml(reference, repliedOn, results)),
    created_at: replyAt,
  });
  // Indexing needs the id of the stored reply, so it follows the insert.
  indexRetfac(db, replyId, results);
  // The billing file gets the same extras as its reply, plus the total paid.
  db.run`
    UPDATE cns_files SET state = 'replied', reply_at = ${replyAt}, ack_at = ${sentOn},
      extras = ${JSON.stringify({ ...extras, paid })} WHERE id = ${id}`;
  // Comes last, when the reply is indexed and the billing file is marked as replied.
  settlePayments(
    here,
    memos.map(({ number }) => number),
  );
}

/** The CNS couldn't read this one: its memos wait to be sent again. */
export function rejectedFac(here: DoctorData, memos: Dated, period: string): void {
  const { id } = storeFac(here, memos, period, `${addMonths(`${period}-01`, 1).slice(0, 8)}04`);
  here.db.run`
    UPDATE cns_files SET state = 'rejected', reject_reason = 'Exemple : fichier illisible' WHERE id = ${id}`;
  // An empty file_id is what lets a later billing file pick the memos up again, while
  // rejected_file_id remembers where they were. The WHERE works because storeFac has just set
  // file_id.
  here.db.run`UPDATE cns_memos SET file_id = NULL, rejected_file_id = ${id} WHERE file_id = ${id}`;
}

/**
 * The sequence is fixed at 0, so this is meant for one file per period. Biller and executant are
 * the same provider here.
 */
function storeFac({ db }: DoctorData, memos: Dated, period: string, sentOn: string) {
  const code = providerCode(db);
  const { name, reference, xml, totals } = buildFacFile(
    {
      period,
      sequence: 0,
      billerCode: code,
      sendDate: sentOn,
      sendNumber: 1,
      executantCode: code,
      memos: memos.map((memo) => ({ memo, matricule: matriculeOf(db, memo.patientId) })),
    },
    healthNetConfig(),
  );
  const moment = `${sentOn} 09:00:00`;
  // Name, reference and totals come out of buildFacFile, so the row can only be inserted after the
  // build. One moment serves for all its timestamps.
  const id = insert(db, 'cns_files', {
    kind: 'FAC',
    direction: 'up',
    name,
    period,
    reference,
    state: 'sent',
    sent_at: moment,
    final_at: moment,
    indexed_at: moment,
    created_at: moment,
    totals: JSON.stringify(totals),
    content: Buffer.from(xml),
  });
  indexFac(
    db,
    id,
    memos.map(({ number }) => number),
  );
  // Only the rows change: the memo objects that the caller holds keep their old fileId.
  db.run`UPDATE cns_memos SET file_id = ${id} WHERE id IN ${sql.list(memos.map((memo) => memo.id))}`;
  return { id, name, reference };
}

/**
 * Writes just the references and the paid amounts. Anomalies aren't part of this XML and reach the
 * database through indexRetfac alone.
 */
const replyXml = (
  reference: string,
  sentOn: string,
  results: readonly { number: number; lines: { reference: string; paid: number }[] }[],
): string =>
  withDeclaration(
    element('retourFacturation', [
      element('entete', element('dateEnvoi', sentOn)),
      element('fichierFacturation', [
        element('referenceFichierFacturation', reference),
        results.map(({ number, lines }) =>
          element('facture', [
            element('referenceFacture', number),
            lines.map((line) =>
              element('prestation', [
                element('referencePrestation', line.reference),
                element('montantNetPaye', euros(cents(line.paid), '.')),
              ]),
            ),
          ]),
        ),
      ]),
    ]),
  );
