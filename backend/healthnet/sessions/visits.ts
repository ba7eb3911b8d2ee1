import { localDay } from '#shared/dates.ts';
import { courseState, sessionRefusal, sessionsOn } from '#shared/healthnet/course-state.ts';
import type { Hooks } from '../../core/data/hooks.ts';
import { type DoctorData, sql, update } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import { Refusal } from '../../core/refusal.ts';
import { healthNetConfig } from '../config.ts';
import { findCnsOrdonnance, ordonnancesOfPatient } from '../records/ordonnances.ts';
import { insertCnsSession, updateSession } from './sessions.ts';

/** Links a new visit to the session of its day, or records one. The visit stays even if this fails. */
export function attachConsultationToSession(here: DoctorData, visit: Hooks['consultation-added']): void {
  const { courseId, patientId } = visit;
  if (!courseId) return;
  announce('healthnet', here.doctor, { patientId });
  try {
    here.db.transaction(() => attach(here, visit, courseId));
  } catch (error) {
    console.error('[healthnet] consultation not attached to the course', error);
  }
}

function attach(
  { db }: DoctorData,
  { patientId, consultationId, day }: Hooks['consultation-added'],
  id: number,
) {
  const course = findCnsOrdonnance(db, id);
  if (course?.patientId !== patientId) return;
  const held = sessionsOn([course], day).find((session) => !session.consultationId);
  if (held) {
    update(db, 'cns_sessions', held.id, {
      consultation_data_id: consultationId,
      updated_at: sql`datetime('now')`,
    });
    return;
  }
  const [today, config] = [localDay(), healthNetConfig()];
  if (sessionRefusal(course, day, ordonnancesOfPatient(db, patientId), today, config)) return;
  insertCnsSession(db, course, day, courseState(course, today, config).nextAct!, {
    consultationId,
    isFromVisit: true,
  });
}

/** The session that a visit has brought moves with it, unless it is billed or can't have been held that day. */
export function moveConsultationSession(
  here: DoctorData,
  { consultationId, day }: Omit<Hooks['consultation-moved'], 'doctor'>,
): void {
  const ids = here.db.all<{ id: number }>`SELECT id FROM cns_sessions
    WHERE consultation_data_id = ${consultationId} AND is_from_visit AND deleted_at IS NULL`;
  for (const { id } of ids) {
    try {
      updateSession(here, id, { date: day });
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
    }
  }
}

/** A session that only the deleted visit had brought goes too, unless it is billed. Returns how many were released. */
export function releaseConsultationSession({ db, doctor }: DoctorData, consultationId: number): number {
  const sessions = db.all<{ id: number; patientId: number; ordonnanceId: number; isFromVisit: number }>`
    SELECT id, patient_id AS patientId, ordonnance_id AS ordonnanceId, is_from_visit AS isFromVisit
    FROM cns_sessions WHERE consultation_data_id = ${consultationId} AND deleted_at IS NULL`;
  for (const { id, patientId, ordonnanceId, isFromVisit } of sessions) {
    const session = findCnsOrdonnance(db, ordonnanceId)?.sessions.find((each) => each.id === id);
    const isBilled = !!session?.memoId || !!session?.privateInvoiceId;
    update(db, 'cns_sessions', id, {
      consultation_data_id: null,
      deleted_at: isFromVisit && !isBilled ? sql`datetime('now')` : undefined,
      updated_at: sql`datetime('now')`,
    });
    announce('healthnet', doctor, { patientId });
  }
  return sessions.length;
}
