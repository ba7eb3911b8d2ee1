/*
 * Prints the cure certificate on one sheet and names the texts that are too long for it. Both jobs
 * pass the same texts and the same line widths to fitTextToLines, so a field that tooLong names is
 * one that render prints with an ellipsis. The answers come from the row's data, the identity from
 * the patient in the context.
 */
import { type Html, html, type Printable } from '../../html.ts';
import type { JsonRow } from '../../pages/columns.ts';
import type { PageContext } from '../../pages/context.ts';
import { fitTextToLines } from '../../pages/fit-lines.ts';
import {
  caption,
  check,
  entry,
  formRow,
  formSheet,
  formTitle,
  section,
  signing,
} from '../../pages/plain-form.ts';
import { dataOf, dateOrToday, dateText, familyName, phonesOf, textsOf } from '../../pages/values.ts';

/** The widths of each text's ruled lines, in millimetres. */
const lineWidths = {
  profession: [110.26],
  pathologie: [143.33, 143.97],
  symptomes: [147.3, 146.62],
  therapie: [138.02, 138.04],
  antecedentsMedicaux: [179.41, 179.41],
  antecedentsChirurgicaux: [140.02, 140.68],
  traitement: [110.24, 109.58],
};
/**
 * The keys of lineWidths are the list of texts, so a field added there is measured by tooLong at
 * once. It still needs its own call of ruled in render to be printed.
 */
type TextField = keyof typeof lineWidths;
const textFields = Object.keys(lineWidths) as TextField[];

/**
 * The keys must equal the flag names in form.ts. The boxes are printed in the order written here.
 */
const cures = {
  cureRhumatismes: 'rhumatismes & rééducation',
  cureStaseLymphoVeineuse: 'stase lympho-veineuse',
  cureVoiesRespiratoires: 'voies respiratoires',
  cureFoieVoiesDigestives: 'foie et voies digestives',
};

/**
 * Gives the names of the fields that don't fit, and an empty list when all of them do.
 */
export function tooLong(row: JsonRow): string[] {
  const texts = textsOf(dataOf(row), textFields);
  return textFields.filter((name) => !fitTextToLines(texts[name], lineWidths[name]).fits);
}

/** The transfer certificate for a thermal cure at Mondorf. */
export function render(row: JsonRow, context: PageContext): Html[] {
  const { patient } = context;
  const data = dataOf(row);
  const texts = textsOf(data, textFields);
  const ruled = (name: string, field: TextField) => {
    const { size, lines, fits } = fitTextToLines(texts[field], lineWidths[field]);
    // Draws one blank for each width, even if the text fills fewer lines, so the ruled lines stay
    // on the paper. The ellipsis goes on the last line only, and only when the text doesn't fit.
    const blanks = lineWidths[field].map(
      (width, at, all) =>
        html`<span class="blank" style="width:${width}mm;height:5.2mm;margin:0 0 .8mm auto;font-size:${size}pt;white-space:nowrap">${lines[at]}${!fits && at === all.length - 1 && '…'}</span>`,
    );
    // An empty name prints no caption. The medical history uses this, as its caption is a
    // paragraph above the lines.
    return formRow(name && caption(`${name} :`), html`<div class="ruled">${blanks}</div>`);
  };
  // Separators are dropped so that each cell gets one digit: '1234 5678 901 23' fills all 13
  // cells. A patient without a matricule gets 13 empty ones.
  const digits = patient.no_matricule ? '' : String(patient.matricule ?? '').replace(/\D/g, '');
  const [day, month, year] = dateText(patient.birth_date).split('/');
  // A cure box is ticked only for a stored true; 1 or 'true' leaves it empty. The signing date is
  // the row's created_at, or the createdAt within the data if that is null.
  return [
    formSheet([
      formTitle('Certificat de transfert', 'Cure thermale à Mondorf'),
      section('Patient'),
      formRow(entry('Nom', familyName(patient), { width: 137.36, smallest: 7 })),
      formRow(entry('Prénom', patient.name, { width: 137.38, smallest: 7 })),
      cells('Date de naissance', [cell(day), cell(month), html`<span class="cell long">${year}</span>`]),
      cells(
        'Matricule',
        Array.from({ length: 13 }, (_, at) => cell(digits[at])),
      ),
      formRow(
        entry('Téléphone', phonesOf(patient), { width: 63.29, smallest: 7 }),
        html`<span style="width:72mm"></span>`,
      ),
      ruled('Profession', 'profession'),
      section('Orientation de la cure'),
      Object.entries(cures).map(([name, text]) => formRow(check(data[name] === true, text))),
      section('Motif de la cure'),
      ruled('Pathologie', 'pathologie'),
      ruled('Symptômes', 'symptomes'),
      ruled('Thérapie', 'therapie'),
      section('Antécédents et traitement'),
      html`<p>Antécédents médicaux :</p>`,
      ruled('', 'antecedentsMedicaux'),
      ruled('Antécédents chirurgicaux', 'antecedentsChirurgicaux'),
      ruled('Traitement actuel', 'traitement'),
      signing(`Le ${dateOrToday(row.created_at ?? textsOf(data, ['createdAt']).createdAt)}`, context),
    ]),
  ];
}

/**
 * The text is optional because a matricule with fewer than 13 digits leaves the last cells
 * undefined.
 */
const cell = (text?: string) => html`<span class="cell">${text}</span>`;
const cells = (name: string, content: Printable) =>
  formRow(caption(`${name} :`), html`<span style="display:flex;gap:1mm;width:137.4mm">${content}</span>`);
