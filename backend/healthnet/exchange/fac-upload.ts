/*
 * Keeps the progress of a billing file's upload as JSON in the file's own row, so that it outlasts
 * a restart. The sender reads and writes it through the returned object, and `complete` moves the
 * file on to sent.
 */
import type { Send, Sendable } from '../../cns/cns.ts';
import { type Database, type DoctorData, update } from '../../core/database.ts';
import { announce } from '../../core/events.ts';

/** The state of a billing file's upload, in its own row. */
export function facUpload({ db, doctor }: DoctorData, id: number): Sendable<null, true> {
  return {
    key: `healthnet ${id}`,
    read() {
      // Null both for a file without progress and for one that `facRow` doesn't find.
      const send = facRow(db, id)?.send;
      return send ? (JSON.parse(send) as Send<null, true>) : null;
    },
    write(send) {
      update(db, 'cns_files', id, {
        send: send && JSON.stringify(send),
        // What is sent again begins again.
        last_piece_at: send ? undefined : null,
      });
      announce('healthnet', doctor);
    },
    complete() {
      // Only a queued file moves on; one whose reply has already been booked must not fall back to
      // sent.
      db.run`
        UPDATE cns_files SET state = 'sent', sent_at = datetime('now'), updated_at = datetime('now')
        WHERE id = ${id} AND state = 'queued'`;
    },
  };
}

interface FacRow {
  name: string;
  reference: string;
  /** In bytes. The content itself is large. */
  size: number;
  send: string | null;
  final_at: string | null;
  last_piece_at: string | null;
}

export const facRow = (db: Database, id: number): FacRow | undefined =>
  db.get<FacRow>`
    SELECT name, reference, length(content) AS size, send, final_at, last_piece_at FROM cns_files
    WHERE id = ${id} AND kind = 'FAC' AND direction = 'up' AND content IS NOT NULL`;
