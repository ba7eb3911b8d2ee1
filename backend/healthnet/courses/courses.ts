/*
 * Moves prescriptions, called courses here, through their statuses in cns_ordonnances. A change
 * first passes requireCourse, which refuses a course that is missing or in the wrong status, and
 * then goes through changeCourse, which writes, reads the row back and announces it. A
 * prescription meant for the CNS goes from draft to tosend once complete, and is then queued; one
 * with a title typed in becomes ok at once. From ok it can be finished and reopened. Operations
 * with several steps run in a transaction, so that their checks and writes belong together.
 */
import { isAccidentNumber, normalizeAccidentNumber } from '#shared/billing/accident.ts';
import type { Fields } from '#shared/changes.ts';
import { localDay } from '#shared/dates.ts';
import { hasTitle } from '#shared/healthnet/course-state.ts';
import type {
  CourseStatus,
  FinishMode,
  HealthNetReply,
  OrdonnanceRecord,
  ReportKind,
} from '#shared/healthnet/records.ts';
import { type TitreEntry, validateCnsOrdonnance, validateTitre } from '#shared/healthnet/validation.ts';
import { mergeEdit } from '../../core/calls/edit.ts';
import { type Columns, type Database, type DoctorData, insert, sql, update } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import { healthNetConfig } from '../config.ts';
import { refuseHealthNet } from '../healthnet-operation.ts';
import { findCnsOrdonnance, ordonnancesOfPatient } from '../records/ordonnances.ts';
import { loadPatientsById } from '../records/people.ts';
import { buildOrdonnanceDraft, type OrdonnanceDraft } from './draft.ts';
import { normalizeOrdonnanceInput, type OrdonnanceInput, ordonnanceColumns } from './ordonnance-fields.ts';

/**
 * A refused course (ko) can still be corrected; one that is queued, sent or authorised can't.
 */
const editable: readonly CourseStatus[] = ['draft', 'tosend', 'ko'];

/**
 * Without statuses, any status will do and only a missing course is refused.
 */
export function requireCourse(
  db: Database,
  id: number,
  ...statuses: readonly CourseStatus[]
): OrdonnanceRecord {
  const course = findCnsOrdonnance(db, id) ?? refuseHealthNet('notFound');
  return statuses.length && !statuses.includes(course.status) ? refuseHealthNet('locked') : course;
}

export const requireEditable = (db: Database, id: number): OrdonnanceRecord =>
  requireCourse(db, id, ...editable);

/** Writes columns of a course, and returns it as it stands then. */
export function changeCourse({ db, doctor }: DoctorData, id: number, columns: Columns): OrdonnanceRecord {
  // updated_at comes last, so columns passed in can't override it. Empty columns are allowed too:
  // they still touch the row, announce it and return it.
  update(db, 'cns_ordonnances', id, { ...columns, updated_at: sql`datetime('now')` });
  const course = requireCourse(db, id);
  announce('healthnet', doctor, { patientId: course.patientId });
  return course;
}

/** A new prescription begins like the patient's last one. */
export function createOrdonnance(here: DoctorData, patientId: number): OrdonnanceRecord {
  if (!here.db.value`SELECT 1 FROM patients WHERE id = ${patientId}`) refuseHealthNet('notFound');
  const ofPatient = ordonnancesOfPatient(here.db, patientId);
  // For a patient's first prescription there is no model, and the draft is built from undefined.
  return insertDraft(here, patientId, null, buildOrdonnanceDraft(ofPatient[0], ofPatient, healthNetConfig()));
}

/** Another prescription for the same treatment, with the same acts. */
export const createFollowUpOrdonnance = (
  here: DoctorData,
  course: OrdonnanceRecord,
  date: string | null,
): OrdonnanceRecord =>
  insertDraft(here, course.patientId, date, buildOrdonnanceDraft(course, [], healthNetConfig(), true));

/**
 * The given date replaces the draft's own, even when it is null.
 */
function insertDraft(here: DoctorData, patientId: number, date: string | null, draft: OrdonnanceDraft) {
  const id = insert(here.db, 'cns_ordonnances', {
    patient_id: patientId,
    profession: 'DIE',
    ...ordonnanceColumns({ ...draft, date }),
  });
  return changeCourse(here, id, {});
}

export function saveOrdonnance(
  here: DoctorData,
  id: number,
  typed: OrdonnanceInput & { source?: OrdonnanceRecord['source'] },
): OrdonnanceRecord {
  return here.db.transaction(() => {
    const { status } = requireEditable(here.db, id);
    // The source of a refused course is fixed: naming one at all is refused, even the same one.
    if (typed.source && status === 'ko') refuseHealthNet('locked');
    const fields = normalizeOrdonnanceInput(typed, healthNetConfig());
    changeCourse(here, id, { ...ordonnanceColumns(fields), source: typed.source });
    // This must follow the write, because readiness is judged on the stored row. A course that is
    // ko stays ko here.
    return updateReadiness(here, id);
  });
}

/** A complete prescription is ready to be sent. A refused one stays refused until it is. */
export function updateReadiness(here: DoctorData, id: number): OrdonnanceRecord {
  const course = requireCourse(here.db, id);
  if (course.status !== 'draft' && course.status !== 'tosend') return course;
  // It works both ways: a complete draft becomes tosend, and a tosend course that gains one
  // problem falls back to draft. A course whose source isn't cns stays a draft however complete it
  // is.
  const isReady = course.source === 'cns' && !Object.keys(problemsOf(here.db, course)).length;
  return changeCourse(here, id, { status: isReady ? 'tosend' : 'draft' });
}

/**
 * Today's date is part of the check, so the answer can depend on the day as well as on the fields.
 */
export const problemsOf = (db: Database, course: OrdonnanceRecord) =>
  validateCnsOrdonnance(course, matriculeOf(db, course.patientId), localDay(), healthNetConfig());

export const matriculeOf = (db: Database, patientId: number): string =>
  loadPatientsById(db, [patientId])[patientId]?.matricule ?? '';

/** Stores a title that the patient has already. The course is authorised from then on. */
export function enterTitre(
  here: DoctorData,
  id: number,
  { titre, titreBy, validFrom, validTo, taux, ...typed }: OrdonnanceInput & TitreEntry,
): OrdonnanceRecord {
  const config = healthNetConfig();
  return here.db.transaction(() => {
    // Stricter than saving: a title can't be entered on a course that was refused.
    requireCourse(here.db, id, 'draft', 'tosend');
    const fields = normalizeOrdonnanceInput(typed, config);
    const problems = validateTitre(fields, { titre, validFrom, validTo }, localDay());
    // Only the first problem is reported, in this order, though several may have been found.
    if (problems.titre) refuseHealthNet('titre');
    if (problems.titreDates) refuseHealthNet('titreDates');
    if (problems.prescriber) refuseHealthNet('prescriberCode');
    if (problems.date) refuseHealthNet('date');
    if (problems.actes) refuseHealthNet('actes');
    // The rate must equal one of the two configured ones. With 88 and 100 configured, 90 is
    // refused.
    if (![config.taux, config.tauxMinor].includes(taux)) refuseHealthNet('invalid');
    // The typed title is stored in the form of a CNS reply, so that readers of the reply need no
    // second case. What was requested counts as authorised in full. Acts without a count are
    // dropped before numbering: counts of 1, 0 and 12 give the references 1 and 2.
    const reply: HealthNetReply = {
      decision: 'ACC',
      titre: titre.replace(/\s/g, ''),
      entryDate: null,
      sentDate: null,
      decisionDate: null,
      validFrom: validFrom || null,
      validTo,
      taux,
      anomalies: [],
      lines: fields.actes
        .filter(({ count }) => count > 0)
        .map(({ code, count }, index) => ({
          reference: String(index + 1),
          code,
          requested: count,
          authorized: count,
          taux,
          accident: !!fields.accident,
          anomalies: [],
        })),
    };
    return changeCourse(here, id, {
      ...ordonnanceColumns(fields),
      source: 'titre',
      titre_by: titreBy,
      reply: JSON.stringify(reply),
      reply_at: sql`datetime('now')`,
      status: 'ok',
    });
  });
}

/** The number that the accident insurance gave after the prescription had been sent. */
export function addAccidentNumber(here: DoctorData, id: number, typed: string): OrdonnanceRecord {
  return here.db.transaction(() => {
    const { accident } = requireCourse(here.db, id, 'sent', 'sus', 'ok', 'done');
    const number = normalizeAccidentNumber(typed);
    // The number can be added once, and only to a course that was recorded as an accident.
    if (!accident || accident.number) refuseHealthNet('locked');
    if (!isAccidentNumber(number)) refuseHealthNet('invalid');
    // Memos that have no number yet receive it too, unless their file is final. A memo without a
    // file matches no row in the subquery and is therefore updated.
    here.db.run`
      UPDATE cns_memos SET accident_number = ${number}, updated_at = datetime('now')
      WHERE ordonnance_id = ${id} AND coalesce(accident_number, '') = ''
        AND NOT EXISTS (SELECT 1 FROM cns_files WHERE id = file_id AND final_at IS NOT NULL)`;
    return changeCourse(here, id, { accident_number: number });
  });
}

export function saveReport(
  here: DoctorData,
  id: number,
  kind: ReportKind,
  { emptied, ...edit }: { values: Fields; emptied?: readonly string[]; base?: Fields | null },
): OrdonnanceRecord {
  return here.db.transaction(() => {
    const { reports } = requireCourse(here.db, id);
    const stored = { values: reports[kind] ?? {} };
    const { values } = { ...stored, ...mergeEdit(stored, edit) };
    // What is stored as empty isn't proposed again. Any other text is, as soon as there is one, such as new problems.
    const texts = Object.entries(values).filter(([, text]) => text || !emptied);
    // Texts come after the emptied fields, so a field that is in both keeps its text. With poids
    // 80, an empty assoc and an empty list of emptied fields, only poids is stored.
    const saved = Object.fromEntries([...(emptied ?? []).map((field) => [field, '']), ...texts]);
    return changeCourse(here, id, { reports: JSON.stringify({ ...reports, [kind]: saved }) });
  });
}

export function deleteOrdonnance(here: DoctorData, id: number): void {
  here.db.transaction(() => {
    // Held sessions keep a prescription from being deleted, whatever its status.
    if (requireCourse(here.db, id, 'draft', 'tosend').sessions.length) refuseHealthNet('locked');
    // Announces the change while the row isn't yet marked as deleted, since changeCourse has to
    // find it again after writing.
    changeCourse(here, id, {});
    update(here.db, 'cns_ordonnances', id, { deleted_at: sql`datetime('now')` });
  });
}

export function finishCourse(here: DoctorData, id: number, mode: FinishMode, date: string | null) {
  return here.db.transaction(() => {
    const course = requireCourse(here.db, id, 'ok');
    const today = localDay();
    // Only a replacement needs a date, and not a future one. For the mode all the date is ignored
    // and nothing is stored as invalidation; for other modes a missing date becomes today.
    if (mode === 'replaced' && (!date || date > today)) refuseHealthNet('date');
    const invalidation = mode === 'all' ? null : { mode, date: date ?? today };
    const ordonnance = changeCourse(here, id, {
      status: 'done',
      invalidation: invalidation && JSON.stringify(invalidation),
    });
    // The replacement takes its acts from the course as it was before finishing, and its date is
    // the day on which the old one ends.
    return {
      ordonnance,
      replacement: mode === 'replaced' ? createFollowUpOrdonnance(here, course, date) : undefined,
    };
  });
}

export function reopenCourse(here: DoctorData, id: number): OrdonnanceRecord {
  const course = requireCourse(here.db, id, 'done', 'closed');
  // Without a title the reply decides: SUS leads back to sus, and any other decision, or no reply,
  // to ko.
  const asReplied = course.reply?.decision === 'SUS' ? 'sus' : 'ko';
  return changeCourse(here, id, { status: hasTitle(course) ? 'ok' : asReplied, invalidation: null });
}

/** The CNS couldn't read the file of a request, so it can be corrected and sent again. */
export function rejectDemaut(here: DoctorData, id: number, reason: string): OrdonnanceRecord {
  return here.db.transaction(() => {
    const { reference } = requireCourse(here.db, id, 'sent');
    // The reference limits this to the current request; files of earlier requests for the same
    // course keep their state.
    here.db.run`
      UPDATE cns_files SET state = 'rejected', reject_reason = ${reason}, updated_at = datetime('now')
      WHERE kind = 'DEMAUT' AND ordonnance_id = ${id} AND reference = ${reference}`;
    // The code comes first, then the lines of the reason, trimmed and without blank ones.
    const lines = ['healthnet:fileRejected', ...reason.split('\n')]
      .map((line) => line.trim())
      .filter(Boolean);
    return changeCourse(here, id, { status: 'tosend', send_error: lines.join('\n') });
  });
}

/** Queues a request to the CNS. Sending it again is allowed: each request has a reference of its own. */
export function queueOrdonnance(here: DoctorData, id: number): OrdonnanceRecord {
  return here.db.transaction(() => {
    const course = requireCourse(here.db, id, 'draft', 'tosend', 'ko', 'sent', 'queued');
    if (course.source !== 'cns') refuseHealthNet('locked');
    // Checked again at this point, because a status of tosend was worked out on an earlier call,
    // perhaps on another day.
    if (Object.keys(problemsOf(here.db, course)).length) refuseHealthNet('incomplete');
    // Clears the error of the last attempt, so that it doesn't stand beside a new request.
    return changeCourse(here, id, { status: 'queued', send_error: null });
  });
}
