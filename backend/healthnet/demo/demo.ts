import { addDays, addMonths, localDay } from '#shared/dates.ts';
import { billingPeriod } from '#shared/healthnet/billing-month.ts';
import { courseState } from '#shared/healthnet/course-state.ts';
import type { CourseStatus, HealthNetMemo, OrdonnanceRecord } from '#shared/healthnet/records.ts';
import type { DemoPractice } from '../../core/data/demo-practice.ts';
import { type DoctorData, sql, update } from '../../core/database.ts';
import { healthNetConfig } from '../config.ts';
import { changeCourse, createOrdonnance, requireCourse } from '../courses/courses.ts';
import { ordonnanceColumns } from '../courses/ordonnance-fields.ts';
import { saveHealthNetConnection } from '../exchange/connection.ts';
import { createMemoFromSessions, payMemo } from '../memos/memos.ts';
import { insertCnsSession } from '../sessions/sessions.ts';
import { answeredFac, rejectedFac } from './files.ts';
import { decisionOn } from './replies.ts';

const prescribers = [
  { code: '90000034', name: 'Dr Kestra Dolvan', address: '12, Grand-Rue, 1661 Luxembourg' },
  { code: '90000135', name: 'Dr Joris Vantell', address: '12, Grand-Rue, 1661 Luxembourg' },
];

/** A dietitian's courses and fee notes in every state, and a billing file that the CNS has answered. */
export async function* seedDemo({ dietitian: here }: DemoPractice): AsyncIterable<number> {
  const { db } = here;
  // Each practice has a folder of its own on the demo's server. The installation names the server.
  const username = `demo-${Date.now().toString(36)}`;
  saveHealthNetConnection(here, { server: '', username, password: 'demo', associationCode: '' });
  yield 0.1;
  const patients = db.all<{ id: number }>`
    SELECT id FROM patients WHERE no_matricule IS NULL AND birth_date < '2000' ORDER BY id LIMIT 24`;
  const ids = patients.map(({ id }) => id).values();
  const next = () => ids.next().value!;
  const billed = await Promise.all(
    Array.from({ length: 8 }, (_, turn) => seedRunningCourse(here, next(), turn)),
  );
  db.transaction(() => {
    rejectedFac(here, billed.slice(7), month(-2));
    answeredFac(here, billed.slice(0, 7), month(-1));
    for (const [turn, memo] of billed.entries()) {
      if (turn % 3) payMemo(here, memo.id, { paidAt: memo.date, paymentMethod: 'Espèces' });
    }
  });
  yield 0.7;
  db.transaction(() => {
    seedRequest(here, next(), 'draft');
    seedRequest(here, next(), 'sent');
    seedRequest(here, next(), 'sus');
    for (const status of ['ko', 'closed'] as const) {
      const refused = seedRequest(here, next(), status);
      insertCnsSession(db, refused, addDays(localDay(), -12), 'ZD11');
    }
    const finished = seedRequest(here, next(), 'done');
    for (const [at, act] of ['ZD11', 'ZD12', 'ZD13', 'ZD13', 'ZD13', 'ZD13'].entries()) {
      insertCnsSession(db, finished, addDays(localDay(), 4 * at - 28), act);
    }
  });
  yield 1;
}

/** The billing month, so many months away from the current one. */
const month = (offset: number): string =>
  addMonths(`${billingPeriod(localDay(), healthNetConfig())}-01`, offset).slice(0, 7);

/** A course with a memo of the month before, and sessions since. */
function seedRunningCourse(here: DoctorData, patientId: number, turn: number): HealthNetMemo {
  const { db } = here;
  const today = localDay();
  const start = `${month(turn === 7 ? -2 : -1)}-02`;
  return db.transaction(() => {
    const course = seedCourse(here, patientId, start, 'ok', turn);
    const hold = (day: string) => {
      const now = requireCourse(db, course.id);
      return insertCnsSession(db, now, day, courseState(now, today, healthNetConfig()).nextAct!);
    };
    const first = [2 + turn, 12 + turn].map((days) => hold(addDays(start, days)));
    const memo = createMemoFromSessions(here, course.id, first, 'TP', {});
    const date = addDays(start, 14 + turn);
    update(db, 'cns_memos', memo.id, { memo_date: date });
    const since = [addMonths(start, 1), addDays(today, -1 - turn)].filter(
      (day) => day > date && day <= today,
    );
    const later = [...new Set(since)].sort().map(hold);
    if (turn % 2 && later.length) createMemoFromSessions(here, course.id, later.slice(0, 1), 'TP', {});
    return { ...memo, date };
  });
}

const seedRequest = (here: DoctorData, patientId: number, status: CourseStatus): OrdonnanceRecord =>
  seedCourse(here, patientId, addDays(localDay(), -30), status, patientId);

function seedCourse(
  here: DoctorData,
  patientId: number,
  date: string,
  status: CourseStatus,
  turn: number,
): OrdonnanceRecord {
  const { pathologies, initialPlan } = healthNetConfig();
  const { id } = createOrdonnance(here, patientId);
  const { code, name, address } = prescribers[turn % prescribers.length]!;
  const typed = {
    date,
    type: 'TI' as const,
    prescriberCode: code,
    prescriberName: name,
    prescriberAddress: address,
    pathologies: [pathologies[turn % 3]!],
    actes: initialPlan.map((act) => ({ ...act })),
    accident: null,
  };
  const wasSent = status !== 'draft';
  const reply = decisionOn(typed.actes, status, date, id);
  return changeCourse(here, id, {
    ...ordonnanceColumns(typed),
    status,
    reference: wasSent ? `D${id}-1` : null,
    references_history: JSON.stringify(wasSent ? [`D${id}-1`] : []),
    sent_at: wasSent ? `${date} 10:00:00` : null,
    reply: reply && JSON.stringify(reply),
    reply_at: reply && `${addDays(date, 1)} 10:00:00`,
    created_at: `${date} 09:00:00`,
    updated_at: sql`datetime('now')`,
  });
}
