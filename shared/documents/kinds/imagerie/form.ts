/*
 * Defines the entry form for a medical imaging request and how a stored row fills it. The free
 * texts come first, then the flags for risks and earlier findings, some followed by a nested text,
 * then the accident and the prescription date. `unpack` turns the single column `information` back
 * into separate fields, while `derive` keeps a flag and its nested text in step.
 */
import { text } from '../../../screen-text.ts';
import { area, details, flag, line } from '../../forms/fields.ts';
import type { FormDef } from '../../forms/form-def.ts';
import { accident, prescribedOn, tickAccident } from '../../forms/prescription-fields.ts';
import { risksOf, ticksOfDetails } from './risks.ts';

/**
 * The flag and nested text names must match the values of `riskFlags` and `riskTexts` in
 * layout.ts. Packing and unpacking walk those two lists, so a flag added only here would not reach
 * `information`.
 */
export const form: FormDef = {
  fields: [
    area('examen', text('imagerieMedicaleModal.examenDemande', 'Examen demandé'), {
      meaning: 'The examination requested',
    }),
    area('clinicalContext', text('imagerieMedicaleModal.contexteClinique', 'Contexte clinique'), {
      meaning: 'Clinical context',
    }),
    area('diagnosisPurpose', text('imagerieMedicaleModal.diagnosticRecherche', 'Diagnostic recherché'), {
      meaning: 'The diagnosis looked for',
    }),
    flag('isPregnant', text('imagerieMedicaleModal.grossesse', 'Grossesse'), {
      heading: text('imagerieMedicaleModal.informationsSupplementaires', 'Informations supplémentaires'),
      isPassing: true,
      meaning: 'The patient is pregnant',
    }),
    flag(
      'contrastAllergy',
      text('imagerieMedicaleModal.allergieContraste', 'Allergie aux produits de contraste'),
      { meaning: 'Allergy to contrast media' },
    ),
    flag(
      'contraindicationMRI',
      text('imagerieMedicaleModal.contreIndicationIRM', 'Contre-indication à l’IRM'),
      { meaning: 'Contraindication to MRI' },
    ),
    flag('diabetesMetformin', text('imagerieMedicaleModal.diabeteMetformine', 'Diabète sous metformine'), {
      meaning: 'Diabetes treated with metformin',
    }),
    flag('anticoagulantTreatment', text('imagerieMedicaleModal.anticoagulant', 'Traitement anticoagulant'), {
      meaning: 'Anticoagulant treatment',
    }),
    flag('infection', text('imagerieMedicaleModal.infection', 'Infection'), {
      isPassing: true,
      meaning: 'Infection',
    }),
    flag('renalInsufficiency', text('imagerieMedicaleModal.insuffisanceRenale', 'Insuffisance rénale'), {
      meaning: 'Renal failure',
    }),
    line('renalDFG', text('imagerieMedicaleModal.dfg', 'DFG (ml/min/1,73m²)'), {
      isNested: true,
      isPassing: true,
      meaning: 'Glomerular filtration rate',
    }),
    flag('previousExams', text('imagerieMedicaleModal.examensAnterieurs', 'Examens antérieurs'), {
      meaning: 'Previous examinations exist',
    }),
    area('previousExamsDetails', details, { isNested: true, meaning: 'Which previous examinations' }),
    flag('others', text('imagerieMedicaleModal.autres', 'Autres'), {
      meaning: 'Other facts bear on the examination',
    }),
    area('othersDetails', details, { isNested: true, meaning: 'The other facts' }),
    ...accident,
    prescribedOn,
  ],
  // risksOf throws on a column it can't read, so the form fails to open rather than showing an
  // unticked pregnancy.
  unpack: (row) => ({
    ...risksOf(row.information),
    accidentNumber: row.accident_number,
    accidentDate: row.accident_date,
  }),
  // The stored row is ignored; the accident tick follows from the state alone.
  read: (_, state) => tickAccident(state),
  derive: ticksOfDetails,
};
