/*
 * Turns a report's dates, remarks and sections into plain text. The head comes first, then one
 * block for each section, whose rows follow line by line. At each level empty parts are dropped
 * before joining, so a missing field leaves no stray separator or blank block.
 */
import { printedLabDate } from './layout.ts';
import type { LabReport } from './report.ts';
import type { LabResultRow, LabResultSection } from './sections.ts';

/** A lab report as lines of text, with the laboratory's own marks. Nothing is judged here. */
export function labReportText({
  examinationDate,
  specimenDate,
  recordComments,
  sections,
}: Pick<LabReport, 'examinationDate' | 'specimenDate' | 'recordComments' | 'sections'>): string {
  const head = [
    examinationDate && `Date d'examen: ${printedLabDate(examinationDate)}`,
    specimenDate && `Date de prélèvement: ${printedLabDate(specimenDate)}`,
    recordComments,
  ].filter(Boolean);
  return [head.join('\n'), ...sections.map(sectionText)].filter(Boolean).join('\n\n');
}

function sectionText({ title, subTitle, titleHierarchy, results }: LabResultSection): string {
  const path = [...titleHierarchy, title, subTitle].filter(Boolean).join(' > ');
  // The empty string puts a blank line between the heading and the rows.
  return [...(path ? [`## ${path}`, ''] : []), ...results.map(rowText)].join('\n');
}

function rowText({ description, value, unit, referenceValue, alarm, comments }: LabResultRow): string {
  const result = [description, value && (unit ? `${value} ${unit}` : value)].filter(Boolean).join(': ');
  const marks = [referenceValue && ` (réf: ${referenceValue})`, alarm && ` [alarme labo : ${alarm}]`];
  const line = result + marks.filter(Boolean).join('');
  // With the `m` flag, `^` matches at the start of each line, so a comment of several lines is
  // indented throughout.
  return [line, comments?.replace(/^/gm, '  ')].filter(Boolean).join('\n');
}
