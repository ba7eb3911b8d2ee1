/*
 * Builds the one-page letter that tells a patient what the CNS has decided on a request. Whether
 * the course has a title settles everything that differs: the heading, the facts listed and the
 * table below them, which holds either the authorised acts or the reasons for refusal.
 */
import { printedDay } from '../../dates.ts';
import type { HealthNetConfig } from '../../healthnet/config.ts';
import { hasTitle } from '../../healthnet/course-state.ts';
import type { HealthNetReply, OrdonnanceRecord } from '../../healthnet/records.ts';
import { type Html, html } from '../html.ts';
import { entry, formRow, formSheet, formTitle } from '../pages/plain-form.ts';
import { formalName, patientIdentifier } from '../pages/values.ts';
import { formatProviderCode, type PrintedPatient } from '../people.ts';
import type { PrintedDocument } from '../print.ts';

interface Decision {
  /**
   * The reply is required here, so a caller must make sure that there is one before asking for the
   * letter.
   */
  course: OrdonnanceRecord & { reply: HealthNetReply };
  patient: PrintedPatient;
  /** The code under which the title was asked for. */
  requesterCode: string;
  /**
   * Only the names of the acts are used, looked up by code.
   */
  labels: HealthNetConfig['labels'];
}

/** What the CNS has decided on a request: the title of coverage, or why there is none. Its layout is our own. */
export function buildDecisionLetter({ course, patient, requesterCode, labels }: Decision): PrintedDocument {
  const { reply } = course;
  // Worked out once and used for the heading, the facts and the table, so that the three can't
  // contradict each other.
  const isAccepted = hasTitle(course);
  const title = isAccepted ? 'Titre de prise en charge' : 'Refus de prise en charge';
  // The label comes with the number, since patients aren't all identified in the same way.
  const [identifier, number] = patientIdentifier(patient);
  // The rows are printed in the order of these keys. Ahead of the spread stand the facts common to
  // both outcomes.
  const facts = {
    Patient: formalName(patient),
    [identifier]: number,
    'Ordonnance du': printedDay(course.date),
    ...(isAccepted
      ? {
          'N° du titre': reply.titre,
          'Valable jusqu’au': printedDay(reply.validTo),
          'Code du demandeur': formatProviderCode(requesterCode),
        }
      : { 'Référence de la demande': course.reference, 'Décision du': printedDay(reply.decisionDate) }),
  };
  const sheet = formSheet([
    formTitle(title, 'Traitement diététique'),
    Object.entries(facts).map(([label, value]) => formRow(entry(label, value, { width: 110 }))),
    isAccepted ? authorised(reply, labels) : reasons(reply),
  ]);
  // The heading also serves as the document's title.
  return { title, sheets: [sheet] };
}

/**
 * Prints the quantity that was authorised, not the one asked for, with the rate for each act.
 */
const authorised = ({ lines }: HealthNetReply, { acts }: HealthNetConfig['labels']): Html =>
  html`<table class="list" style="margin-top:8mm"><thead><tr><th style="width:20mm">Acte</th><th>Libellé</th>
<th class="amount" style="width:25mm">Nombre</th><th class="amount" style="width:25mm">Taux</th></tr></thead>
<tbody>${lines.map(({ code, authorized, taux }) => html`<tr><td>${code}</td><td>${acts[code]}</td><td class="amount">${authorized}</td><td class="amount">${taux} %</td></tr>`)}</tbody></table>`;

/** The act that a reason concerns comes first; a reason for the whole request has none. */
function reasons({ lines, anomalies }: HealthNetReply): Html {
  // Reasons for single acts are listed first, line by line, then those for the whole request,
  // whose first cell stays empty. With none at all, the table has just its head.
  const all = [
    ...lines.flatMap((line) => line.anomalies.map((anomaly) => ({ act: line.code, ...anomaly }))),
    ...anomalies.map((anomaly) => ({ act: '', ...anomaly })),
  ];
  return html`<table class="list" style="margin-top:8mm"><thead><tr><th style="width:20mm">Acte</th>
<th style="width:25mm">Code</th><th>Motif</th></tr></thead>
<tbody>${all.map(({ act, code, motif }) => html`<tr><td>${act}</td><td>${code}</td><td>${motif}</td></tr>`)}</tbody></table>`;
}
