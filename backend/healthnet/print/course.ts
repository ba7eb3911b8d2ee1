/*
 * Puts together the pages printed for a course: the decision on its title and the dietetic
 * reports. Both start from requireCourse, collect the patient and the practice's data around it,
 * let a shared builder lay out the sheet and pass it through page. What a page can't do without,
 * such as the patient, is refused instead of left blank.
 */
import { localDay } from '#shared/dates.ts';
import { buildDecisionLetter } from '#shared/documents/healthnet/decision-letter.ts';
import { buildDieteticReportSheet } from '#shared/documents/healthnet/report-sheet.ts';
import { type PrintedDocument, printable } from '#shared/documents/print.ts';
import type { OrdonnanceRecord, ReportKind } from '#shared/healthnet/records.ts';
import type { Database } from '../../core/database.ts';
import { refuse } from '../../core/refusal.ts';
import { getDoctorRow } from '../../doctors/doctors.ts';
import { printedPatient } from '../../documents/documents.ts';
import { documentSignature } from '../../printing/printing.ts';
import { healthNetConfig } from '../config.ts';
import { requireCourse } from '../courses/courses.ts';
import { billerCodeOf } from '../exchange/connection.ts';
import { refuseHealthNet } from '../healthnet-operation.ts';
import { ordonnancesOfPatient } from '../records/ordonnances.ts';

/** The title of coverage, or the letter of refusal. */
export function printedDecision(db: Database, courseId: number) {
  const course = requireCourse(db, courseId);
  const { reply } = course;
  // Without an answer there is no decision to print. Past this line the reply is known to exist,
  // which is why it is set into the course again for the builder.
  if (!reply) return refuseHealthNet('notFound');
  return page(
    buildDecisionLetter({
      course: { ...course, reply },
      patient: patientOf(db, course),
      requesterCode: billerCodeOf(db),
      labels: healthNetConfig().labels,
    }),
  );
}

/** The report as it was saved last. */
export function printedReport(db: Database, courseId: number, kind: ReportKind) {
  // A report that was never saved is no error: its values are then an empty object, and the sheet
  // is still built.
  const course = requireCourse(db, courseId);
  return page(
    buildDieteticReportSheet({
      kind,
      course,
      ofPatient: ordonnancesOfPatient(db, course.patientId),
      values: course.reports[kind] ?? {},
      patient: patientOf(db, course),
      doctor: getDoctorRow(db) ?? refuse('no_doctor'),
      signature: documentSignature(db),
      today: localDay(),
    }),
  );
}

/**
 * The document's title serves as the name of the file too.
 */
const page = (document: PrintedDocument) => ({ html: printable(document), fileName: document.title });

const patientOf = (db: Database, { patientId }: OrdonnanceRecord) =>
  printedPatient(db, patientId) ?? refuse('patient_not_found');
