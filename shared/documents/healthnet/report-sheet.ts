/*
 * Lays out a dietitian's report to the prescriber as one printable sheet. The kind of report
 * decides the title, the free-text sections and the act codes whose dates are listed, while the
 * typed values fill the blanks. `buildDieteticReportSheet` puts the parts together from top to
 * bottom, takes the sessions from `actDates`, and ends with place, day and signature.
 */
import { printedDay } from '../../dates.ts';
import type { OrdonnanceRecord, ReportKind } from '../../healthnet/records.ts';
import {
  courseActDates,
  type ReportValues,
  reportMeasures,
  reportTitles,
  textsOfReport,
} from '../../healthnet/reports.ts';
import { html } from '../html.ts';
import { blank, caption, entry, formRow, formSheet, formTitle, section } from '../pages/plain-form.ts';
import { formalName, patientIdentifier } from '../pages/values.ts';
import {
  addressLines,
  doctorName,
  joined,
  type PrintedDoctor,
  type PrintedPatient,
  practiceLines,
} from '../people.ts';
import type { PrintedDocument } from '../print.ts';
import { type Signature, signatureSlot } from '../signature.ts';

interface Report {
  kind: ReportKind;
  course: OrdonnanceRecord;
  /**
   * Used for `rap2` only; for `rap1`, `actDates` passes an empty list instead.
   */
  ofPatient: readonly OrdonnanceRecord[];
  /**
   * Looked up by the field names that `textsOfReport` and `reportMeasures` supply.
   */
  values: ReportValues;
  patient: PrintedPatient;
  doctor: PrintedDoctor;
  signature: Signature | null;
  today: string;
}

/** The dietitian's report to the doctor who has prescribed the treatment. Its layout is our own. */
export function buildDieteticReportSheet(report: Report): PrintedDocument {
  const { kind, course, values, patient, doctor, today } = report;
  const [identifier, number] = patientIdentifier(patient);
  const wide = { width: 180 };
  // A measure without a value keeps its blank but loses its unit, so that no lone unit is printed.
  // `autres` is left out of that row and gets a wider one of its own, if it is filled in.
  const sheet = formSheet([
    formTitle(reportTitles[kind]),
    formRow(
      entry('Médecin prescripteur', joined(', ', course.prescriberName, course.prescriberAddress), {
        width: 140,
      }),
    ),
    formRow(
      entry('Diététicien(ne)', joined(', ', doctorName(doctor), ...practiceLines(doctor)), { width: 140 }),
    ),
    formRow(
      entry('Patient', joined(', ', formalName(patient), ...addressLines(patient).slice(1)), { width: 102 }),
      entry(identifier, number, { width: 33 }),
    ),
    textsOfReport(kind).map(({ field, label, lines }) => [
      section(label),
      formRow(blank(values[field], { ...wide, lines, smallest: 6 })),
    ]),
    section(kind === 'rap1' ? 'Mesures anthropométriques' : 'Évolution des mesures anthropométriques'),
    formRow(
      reportMeasures
        .filter(({ field }) => field !== 'autres')
        .map(({ field, label, unit }) => [
          caption(`${label} :`),
          blank(values[field] && `${values[field]} ${unit}`, { width: 28 }),
        ]),
    ),
    values.autres && formRow(entry('Autres', values.autres, { width: 160 })),
    section('Séances'),
    actDates(report).map(([act, days]) => formRow(entry(act, days, { width: 160 }))),
    html`<p style="margin-top:6mm">${joined(', ', doctor.localite, `le ${printedDay(today)}`)}</p>`,
    signatureSlot(report.signature),
  ]);
  return { title: reportTitles[kind], sheets: [sheet] };
}

/**
 * The act codes that each kind of report lists, in printed order, with the highest number of dates
 * shown for each. Of ten ZD21 sessions, `rap2` prints the first eight that `courseActDates`
 * returns.
 */
const actsOfReport: Record<ReportKind, readonly [act: string, most: number][]> = {
  rap1: [
    ['ZD11', 1],
    ['ZD12', 1],
  ],
  rap2: [
    ['ZD13', 4],
    ['ZD21', 8],
  ],
};

const actDates = ({ kind, course, ofPatient, today }: Report): [act: string, days: string][] =>
  actsOfReport[kind].map(([act, most]) => {
    // The first sessions are this course's own.
    const days = courseActDates(course, kind === 'rap1' ? [] : ofPatient, act, today).slice(0, most);
    // An act without a session still gets its row, with a dash in place of the dates.
    return [act, days.map((day) => printedDay(day).replaceAll('/', '.')).join(', ') || '—'];
  });
