/*
 * Prints an imaging request on a single sheet and reports which of its texts don't fit. Both jobs
 * first turn the row into a model keyed by the form's field names, then look up the space for each
 * text in `rooms`. Sharing that table keeps the length check in line with what is printed.
 */
import type { Html } from '../../html.ts';
import type { LayoutRow } from '../../pages/columns.ts';
import type { PageContext } from '../../pages/context.ts';
import {
  blank,
  caption,
  check,
  formRow,
  formSheet,
  formTitle,
  isTooLong,
  section,
  signing,
} from '../../pages/plain-form.ts';
import { accidentRow, patientRows, prescriberRows } from '../../pages/request-head.ts';
import { dateOrToday } from '../../pages/values.ts';
import type { layout } from './layout.ts';
import { risksOf } from './risks.ts';

/**
 * Derived from the layout, so a column renamed there shows up here as a type error.
 */
type Row = LayoutRow<typeof layout>;

/**
 * The space each text gets on paper. The two detail texts are narrower than the 180 of the main
 * texts because they share their row with a check box.
 */
const rooms = {
  examen: { width: 180, lines: 3 },
  clinicalContext: { width: 180, lines: 5 },
  diagnosisPurpose: { width: 180, lines: 3 },
  renalDFG: { width: 25 },
  previousExamsDetails: { width: 125, lines: 2 },
  othersDetails: { width: 125, lines: 2 },
};
type TextField = keyof typeof rooms;

/**
 * Throws when `information` can't be read, so neither the length check nor the print goes ahead
 * without the risks.
 */
const imagingModel = (row: Row): Record<string, unknown> => ({
  examen: row.examen,
  clinicalContext: row.context,
  diagnosisPurpose: row.purpose,
  ...risksOf(row.information),
});

/**
 * Returns form field names, not column names: an overlong `context` gives ['clinicalContext']. The
 * list is empty when all texts fit.
 */
export function tooLong(row: Row): string[] {
  const model = imagingModel(row);
  return (Object.keys(rooms) as TextField[]).filter((name) => isTooLong(model[name] as string, rooms[name]));
}

/** The request for an imaging examination, in our own layout. */
export function render(row: Row, context: PageContext): Html[] {
  const model = imagingModel(row);
  const text = (name: TextField) => blank(model[name] as string, rooms[name]);
  // The box is ticked even if only its text was stored, because risksOf adds the ticks that follow
  // from the texts. With EXA at 0 and PREV at 'Radio', `previousExams` is true.
  const detailed = (box: string, label: string, name: TextField) =>
    formRow(caption(check(model[box], label)), text(name));
  return [
    formSheet([
      formTitle('Demande d’examen d’imagerie médicale'),
      patientRows(context.patient),
      accidentRow(row),
      section('Examen demandé'),
      formRow(text('examen')),
      section('Contexte clinique'),
      formRow(text('clinicalContext')),
      section('Diagnostic recherché'),
      formRow(text('diagnosisPurpose')),
      section('Informations supplémentaires'),
      formRow(
        check(model.isPregnant, 'Grossesse'),
        check(model.contrastAllergy, 'Allergie aux produits de contraste'),
        check(model.contraindicationMRI, 'Contre-indication à l’IRM'),
      ),
      formRow(
        check(model.diabetesMetformin, 'Diabète sous metformine'),
        check(model.anticoagulantTreatment, 'Traitement anticoagulant'),
        check(model.infection, 'Infection'),
      ),
      formRow(
        check(model.renalInsufficiency, 'Insuffisance rénale'),
        'DFG :',
        text('renalDFG'),
        'ml/min/1,73m²',
      ),
      detailed('previousExams', 'Examens antérieurs', 'previousExamsDetails'),
      detailed('others', 'Autres', 'othersDetails'),
      prescriberRows(context.doctor),
      signing(`Le ${dateOrToday(row.created_at)}`, context),
    ]),
  ];
}
