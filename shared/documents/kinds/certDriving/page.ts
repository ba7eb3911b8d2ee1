/*
 * Prints the driving-licence certificate on two sheets and finds the columns whose text is too
 * long for it. The table of rooms gives the space for each free text, and both the length check
 * and the printing helpers take it from there, so what is measured is what is printed. render puts
 * the title and the identity on both sheets and leaves the sections to one function each. Only the
 * second sheet is signed.
 */
import { type Html, html, type Printable } from '../../html.ts';
import type { LayoutRow } from '../../pages/columns.ts';
import type { PageContext } from '../../pages/context.ts';
import {
  blank,
  caption,
  check,
  columnsTooLong,
  entry,
  formRow,
  formSheet,
  formTitle,
  noOrYes,
  section,
  signing,
} from '../../pages/plain-form.ts';
import { dateText, formalName, patientIdentifier } from '../../pages/values.ts';
import { addressLines, joined } from '../../people.ts';
import { layout } from './layout.ts';

type Row = LayoutRow<typeof layout>;

/**
 * Also used for the name, the identifier, the address and the categories, so a new width here
 * moves more than the columns listed in rooms.
 */
const wide = { width: 140 };
const short = { width: 30 };
const rooms = {
  profession: wide,
  taille: short,
  poids: short,
  etat_general: wide,
  diabete_traitement: wide,
  epilepsie_traitement: wide,
  epilepsie_derniere_crise: { width: 60 },
  affection_cognitive_mms: wide,
  antecedents_cardio_details: { width: 140, lines: 2 },
  autres_antecedents: { width: 140, lines: 3 },
  acuite_od_sans: short,
  acuite_og_sans: short,
  acuite_bino_sans: short,
  acuite_od_avec: short,
  acuite_og_avec: short,
  acuite_bino_avec: short,
  permis_cd_correction_od: short,
  permis_cd_correction_og: short,
  examen_clinique: { width: 180, lines: 6 },
  avis_specialise_details: { width: 140, lines: 2 },
  restriction_autres_details: { width: 140, lines: 2 },
  remarques_speciales: { width: 140, lines: 3 },
  aptitude_reference: wide,
};

/**
 * Measures against the same rooms that the helpers below print with. A size typed directly into a
 * row instead would escape this check.
 */
export const tooLong = (row: Row): string[] => columnsTooLong(layout, row, rooms);

const title = 'Certificat médical pour le permis de conduire';

/** The driving-licence certificate: the history and the eyesight, then the examination and the conclusion. */
export function render(row: Row, context: PageContext): Html[] {
  const { patient } = context;
  // Built once and placed on both sheets, so each page says whose certificate it is.
  const identity = [
    formRow(entry('Nom et prénom', formalName(patient), wide)),
    formRow(entry(...patientIdentifier(patient), wide)),
  ];
  // The profession comes from the card when the row's is null or empty. The address leaves out the
  // first of the address lines and joins the rest with commas.
  return [
    formSheet([
      formTitle(title, 'Page 1/2'),
      identity,
      formRow(entry('Adresse', joined(', ', ...addressLines(patient).slice(1)), wide)),
      formRow(entry('Profession', row.profession || patient.profession, rooms.profession)),
      history(row),
      eyesight(row),
    ]),
    formSheet([
      formTitle(title, 'Page 2/2'),
      identity,
      examination(row),
      conclusion(row, context),
      signing(`Le ${dateText(row.created_at)}`, context),
    ]),
  ];
}

/**
 * The column's name is limited to the keys of rooms, so a free text can't be printed through this
 * helper or the next one before it has been given a space.
 */
const value = (row: Row, column: keyof typeof rooms) => blank(row[column], rooms[column]);
const text = (row: Row, name: string, column: keyof typeof rooms) =>
  formRow(entry(name, row[column], rooms[column]));
const question = (name: string, answer: unknown) => formRow(noOrYes(name, answer));
/**
 * Only indents. The rows inside are printed whatever the answer to the question above them, so a
 * value that must not show has to be held back by the caller, as examination does.
 */
const detail = (...content: Printable[]) => html`<div style="margin-left:6mm">${content}</div>`;

/**
 * The cognitive disorder has no flag of its own: the MMS score serves as the answer to the
 * question and is then printed below it.
 */
const history = (row: Row): Printable => [
  formRow(
    caption('Taille :'),
    value(row, 'taille'),
    html`<span style="width:76mm;text-align:right">Poids :</span>`,
    value(row, 'poids'),
  ),
  text(row, 'État général', 'etat_general'),
  section('Antécédents'),
  question('Diabète', row.diabete),
  detail(
    text(row, 'Traitement', 'diabete_traitement'),
    question('Hypoglycémies', row.diabete_hypoglycemies),
    question('Complications', row.diabete_complications),
  ),
  question('Épilepsie', row.epilepsie),
  detail(
    text(row, 'Traitement', 'epilepsie_traitement'),
    formRow(
      caption('Dernière crise :'),
      value(row, 'epilepsie_derniere_crise'),
      html`<span style="width:78mm">${check(row.epilepsie_plus_5_ans, 'Pas de crise depuis plus de 5 ans')}</span>`,
    ),
  ),
  question('Affection cognitive', row.affection_cognitive_mms),
  detail(text(row, 'Score MMS', 'affection_cognitive_mms')),
  question('Antécédents cardio-vasculaires', row.antecedents_cardio),
  detail(
    formRow(
      check(row.cardio_defibrillateur, 'Défibrillateur'),
      check(row.cardio_pacemaker, 'Pacemaker'),
      check(row.cardio_pontages, 'Pontages'),
      check(row.cardio_stents, 'Stents'),
      check(row.cardio_acfa, 'ACFA'),
    ),
    text(row, 'Précisions', 'antecedents_cardio_details'),
  ),
  question('Apnées du sommeil', row.apnees_sommeil),
  detail(question('Traitement suivi', row.apnees_compliance)),
  question('Pratiques addictives', row.pratiques_addictives),
  question('Affections psychiatriques', row.affections_psychiatriques),
  text(row, 'Autres antécédents', 'autres_antecedents'),
];

/**
 * Its 30mm equal the width of the short blanks, which keeps the headings above their values.
 * Without a name it is an empty cell that fills up a row.
 */
const column = (name = '') => html`<span class="small" style="width:30mm">${name}</span>`;

/**
 * Each row has a caption and then right eye, left eye and both eyes, in the order of the heading
 * row. The C and D correction has no value for both eyes, so an empty column holds that place.
 */
const eyesight = (row: Row): Printable => [
  section('Vision'),
  formRow(
    caption(''),
    ['Œil droit', 'Œil gauche', 'Binoculaire'].map((name) => column(name)),
  ),
  formRow(
    caption('Acuité sans correction'),
    value(row, 'acuite_od_sans'),
    value(row, 'acuite_og_sans'),
    value(row, 'acuite_bino_sans'),
  ),
  formRow(
    caption('Acuité avec correction'),
    value(row, 'acuite_od_avec'),
    value(row, 'acuite_og_avec'),
    value(row, 'acuite_bino_avec'),
  ),
  formRow(
    caption('Correction (permis C et D)'),
    value(row, 'permis_cd_correction_od'),
    value(row, 'permis_cd_correction_og'),
    column(),
  ),
  question('Altération du champ visuel', row.alteration_champ_visuel),
  question('Daltonisme', row.daltonisme),
];

function examination(row: Row): Printable {
  // The kind of opinion and its details are printed only while the main question is answered yes;
  // otherwise words still stored from before would tick boxes under a "no". The three names below
  // must match the words that form.ts stores.
  const opinions = row.avis_specialise ? (row.avis_specialise_type ?? '') : '';
  return [
    section('Examen clinique'),
    formRow(value(row, 'examen_clinique')),
    question('Avis spécialisé nécessaire', row.avis_specialise),
    detail(
      formRow(
        ['ophtalmologique', 'neurologique', 'autre'].map((name) => check(opinions.includes(name), name)),
      ),
      formRow(
        entry(
          'Précisions',
          row.avis_specialise ? row.avis_specialise_details : '',
          rooms.avis_specialise_details,
        ),
      ),
    ),
    section('Restrictions'),
    formRow(
      check(row.restriction_aucune, 'Aucune'),
      check(row.restriction_lunettes, 'Lunettes'),
      check(row.restriction_boite_auto, 'Boîte automatique'),
      check(row.restriction_autres, 'Autres'),
    ),
    text(row, 'Autres restrictions', 'restriction_autres_details'),
    text(row, 'Remarques spéciales', 'remarques_speciales'),
  ];
}

/**
 * Each stored letter stands for a whole group of licence categories, printed in full.
 */
const groups = { B: 'B, BE, A, A1, A2, AM, F', C: 'C, D, CE, DE, C1, D1, C1E, D1E' };

/**
 * The three boxes compare one stored value, so at most one is ticked, and none if the value is
 * missing.
 */
function conclusion(row: Row, { patient, doctor }: PageContext): Printable {
  const stored = row.categorie_permis ?? '';
  // A stored 'B,C' gives both groups, joined by a slash. If neither letter is found, the row
  // further down prints the stored text as it is.
  const chosen = Object.entries(groups).flatMap(([letter, categories]) =>
    stored.includes(letter) ? [categories] : [],
  );
  // Any other or missing sex gives undefined, so no title is made up.
  const civility = { male: 'Monsieur', female: 'Madame' }[patient.sex ?? ''];
  return [
    section('Conclusion'),
    html`<p>Je soussigné(e), ${joined(' ', doctor.name, doctor.surname)}, certifie avoir examiné ${joined(' ', civility, formalName(patient))} et conclus comme suit quant à son aptitude à la conduite :</p>`,
    formRow(
      check(row.aptitude === 'apte', 'Apte'),
      check(row.aptitude === 'apte_reserve', 'Apte sous réserve'),
      check(row.aptitude === 'inapte', 'Inapte'),
    ),
    formRow(entry('Catégories', chosen.join(' / ') || stored, wide)),
    text(row, 'Référence', 'aptitude_reference'),
  ];
}
