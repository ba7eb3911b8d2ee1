/*
 * Prints the attendance certificate on one of two routes that share the same statement. `render`
 * first picks the wording by the patient’s sex and fills in the hours and the companion. With an
 * edited letter template the statement goes into that template; otherwise it is set at fixed
 * positions between a letter head and a signature.
 */
import { fitted } from '../../fit.ts';
import { box } from '../../form-page.ts';
import { type Html, html } from '../../html.ts';
import { letterHead } from '../../letter.ts';
import type { LayoutRow } from '../../pages/columns.ts';
import type { PageContext } from '../../pages/context.ts';
import { signing } from '../../pages/plain-form.ts';
import { dateOrToday, patientIdentifier } from '../../pages/values.ts';
import { addressLines } from '../../people.ts';
import { templateSheet } from '../../template-sheet.ts';
import type { layout } from './layout.ts';

/** The attendance certificate, as a letter of the practice. A practice that has edited its letter template gets it in that. */
export function render(row: LayoutRow<typeof layout>, context: PageContext): Html[] {
  const { patient, doctor } = context;
  // A missing sex becomes an empty key, which finds nothing, so it gets the neutral wording, as
  // does any other value the table lacks.
  const words = { male: masculine, female: feminine }[patient.sex ?? ''] ?? neutral;
  // A missing or blank hour prints as a visible gap instead of breaking the sentence.
  const hour = (text: string | null) => text?.trim() || '__:__';
  const companion = row.accompanied_by_name?.trim();
  const head = letterHead({
    doctor,
    receiver: addressLines(patient),
    title: html`<div style="text-align:center">CERTIFICAT DE PRÉSENCE</div>`,
    facts: [patientIdentifier(patient)],
  });
  // The second paragraph is present only if a companion remains after trimming. Its text shrinks
  // from size 11 to 6 at the least to stay within 175 by 26.
  const statement = [
    html`<p>Je certifie par la présente que ${words.came} en consultation aujourd'hui de ${hour(row.consultation_from_hour)} à ${hour(row.consultation_to_hour)}.</p>`,
    companion &&
      html`<p style="margin-top:5mm">${fitted(`${words.accompanied} de : ${companion}`, { width: 175, height: 26, size: 11, smallest: 6, pitch: 1.4 })}</p>`,
  ];
  // The title is repeated inside the text here because `head`, which holds it otherwise, is not
  // used on this route.
  if (context.letterTemplate?.isEdited) {
    const text = html`<div style="text-align:center"><p style="margin-bottom:5mm;font-size:14pt;font-weight:bold">CERTIFICAT DE PRÉSENCE</p>${statement}</div>`;
    return [templateSheet(context.letterTemplate.html, { text, created_at: row.created_at }, context)];
  }
  // The statement starts at 112 and is 45 high, so it ends at 157, just above the signature box at
  // 160. A taller statement would need the signature moved down.
  const text = box([17.5, 112, 175, 45], { style: 'text-align:center;line-height:1.4' }, statement);
  return [
    html`${head}${text}${box([17.5, 160, 175, 55], {}, signing(`Le ${dateOrToday(row.created_at)}`, context))}`,
  ];
}

/**
 * The three wordings need the same keys, as `render` reads `came` and `accompanied` from whichever
 * one it picked.
 */
const masculine = {
  came: "le patient susmentionné s'est présenté",
  accompanied: 'Le patient était accompagné',
};
const feminine = {
  came: "la patiente susmentionnée s'est présentée",
  accompanied: 'La patiente était accompagnée',
};
const neutral = {
  came: "la personne susmentionnée s'est présentée",
  accompanied: 'La personne était accompagnée',
};
