/*
 * Lays out the physiotherapy prescription as rows of cells placed on one page. The values come
 * through physiotherapyModel, which blanks those that don't belong to the chosen types, and
 * prescriptionPage turns the description into `render` and `tooLong`.
 */
import { recordKinds } from '../../../records/kinds.ts';
import { cellRow, headOf, prescriptionPage } from '../../pages/prescription-cells.ts';
import { dateText } from '../../pages/values.ts';
import { physiotherapyModel, type Row, treatments, treatmentTypes } from './model.ts';

/**
 * The callback uses two constants declared further down, so it must not run before this module has
 * finished loading.
 */
export const { render, tooLong } = prescriptionPage((row: Row) => {
  const model = physiotherapyModel(row);
  // Names the form field behind the body part cell, since ZK10 keeps its text in a different field
  // from the list.
  const bodyField = model.treatmentType === 'ZK10' ? 'zk10BodyPart' : 'partiesDuCorps';
  // The cell widths of each row add up to 191, as in 6 + 40 + 40 + 54 + 51. Widening one cell
  // means narrowing another.
  const cells = [
    ...cellRow(
      [0, 92.5],
      [6, '01'],
      [40, `Type de traitement : ${treatmentTypes.indexOf(model.typeTraitement) + 1}`],
      [40, `Code pathologie  : ${model.pathologie}`, { field: 'pathologie' }],
      [54, `Date intervention : ${dateText(model.dateIntervention)}`],
      [51, `Traitement à domicile : ${yesOrNo(row.travel_expenses)}`],
    ),
    ...cellRow(
      [0, 99.5],
      [25, `Nombre : ${model.nombre}`],
      [25, `Fréquence : ${model.seances}`, { field: 'frequency' }],
      [18, 'semaine'],
      [72, `Partie(s) du corps : ${model.bodyParts}`, { field: bodyField }],
      [51, `Fiche de synthèse : ${yesOrNo(row.request_report)}`],
    ),
    ...cellRow(
      [0, 106.5],
      [25, `Acte : ${model.treatmentType}`],
      [166, `Libellé : ${treatments[model.treatmentType] ?? ''}`],
    ),
    ...cellRow([0, 232.5, 14], [191, validationNotice, { size: 8, look: { lines: 't' } }]),
  ];
  // `headOf` is spread first, so the form code and title given here take precedence.
  return { ...headOf(row), formCode: recordKinds.kine.formCode, title: 'Kinésithérapie', pages: [cells] };
});

/**
 * 1 prints 'Oui'; 0 and null print 'Non'.
 */
const yesOrNo = (isSet: unknown) => (isSet ? 'Oui' : 'Non');

const validationNotice =
  'Sous peine d’inopposabilité à l’assurance maladie, l’ordonnance médicale doit être validée auprès de la Caisse nationale de santé dans le délai de 31 jours à partir de la date d’établissement de l’ordonnance. Afin d’assurer un traitement rapide, la validation est idéalement demandée par le masseur-kinésithérapeute.';
