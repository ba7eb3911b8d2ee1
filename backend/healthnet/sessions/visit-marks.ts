import { oneOf, shortText } from '../../core/calls/fields.ts';
import type { DoctorData } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import { healthNetOperation } from '../healthnet-operation.ts';

interface VisitMark {
  /** Of the entry in the agenda's feed, whose series has one id: hence its start, as the feed gives it. */
  uid: string;
  start: string;
  mark: 'absent';
}

/** Who missed an appointment of an agenda that the practice keeps elsewhere. */
export const visitMarkOperations = {
  'get-healthnet-marks': healthNetOperation('ics-marks', {
    reads: 'healthnet',
    input: { from: shortText, to: shortText },
    run: ({ from, to }, { db }) =>
      db.all<VisitMark>`
        SELECT uid, start_at AS start, mark FROM ics_visit_marks
        WHERE datetime(start_at) >= datetime(${from}) AND datetime(start_at) < datetime(${to}) ORDER BY id`,
  }),
  'set-healthnet-mark': healthNetOperation('ics-mark', {
    input: { uid: shortText, start: shortText, mark: oneOf('absent').nullable() },
    run(mark, call) {
      markVisit(call, mark);
      return { marked: !!mark.mark };
    },
  }),
};

function markVisit(
  { db, doctor }: DoctorData,
  { uid, start, mark }: Omit<VisitMark, 'mark'> & { mark: VisitMark['mark'] | null },
): void {
  if (mark) {
    db.run`
      INSERT INTO ics_visit_marks (uid, start_at, mark) VALUES (${uid}, ${start}, ${mark})
      ON CONFLICT DO UPDATE SET mark = excluded.mark`;
  } else db.run`DELETE FROM ics_visit_marks WHERE uid = ${uid} AND start_at = ${start}`;
  announce('healthnet', doctor);
}
