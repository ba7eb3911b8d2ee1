/*
 * Lays out the long-term care insurance papers from the field groups in form.ts. rooms limits the
 * text of each field, values adds units to plain numbers, and sheets joins the parts, repeating
 * the patient's details in each.
 */
import { verbatim } from '../../../screen-text.ts';
import { newSheet, titleBlock } from '../../pages/field-blocks.ts';
import { doctorBlocks, patientBlocks, personSigning, signingBlock } from '../../pages/identity-blocks.ts';
import { requestPage } from '../../pages/request-page.ts';
import { applicationFields, feeFields, form, reportFields } from './form.ts';

/**
 * These must match the names given to diagnosis in form.ts. Each one makes two rooms below, such
 * as probleme and problemeIcd10.
 */
const diagnoses = ['probleme', 'hospitalisationRecente', 'cognitif', 'moteur', 'autresPathologies'];
const otherLines = {
  hygiene: 4,
  elimination: 4,
  nutrition: 4,
  habillement: 4,
  mobilite: 4,
  autresDomaines: 4,
  gardeNuit: 5,
  aidesTechniques: 18,
  traitement: 9,
};

/**
 * Accepts digits with an optional decimal part after a comma or a point: '72' and ' 72,5 ' pass,
 * while '', '-3' and '1 200' fail. An undefined value becomes the text 'undefined' and fails too.
 */
const isNumber = (typed: unknown) => /^\d+([.,]\d+)?$/.test(String(typed).trim());

/** The insured person's application, the doctor's report and the fee note, each from a new sheet. */
export const { render, tooLong, identityTooLong } = requestPage({
  form,
  title: 'Assurance dépendance',
  rooms: Object.fromEntries([
    ...diagnoses.flatMap((name) => [
      [name, { width: 176, lines: 7 }],
      [`${name}Icd10`, { width: 160 }],
    ]),
    ...Object.entries(otherLines).map(([name, lines]) => [name, { width: 176, lines }]),
    ['montant', { width: 40 }],
  ]),
  // Spreading false adds nothing, so text that is not a plain number gets no entry here. For
  // montant, '45,5' is read as 45.5, fixed to '45.50' and printed as '45,50 €'.
  values: ({ taille, poids, montant }) => ({
    ...(isNumber(taille) && { taille: `${taille} cm` }),
    ...(isNumber(poids) && { poids: `${poids} kg` }),
    ...(isNumber(montant) && {
      montant: `${Number(String(montant).replace(',', '.')).toFixed(2).replace('.', ',')} €`,
    }),
  }),
  sheets(print, state, context) {
    const part = (subtitle: string) => [
      newSheet,
      titleBlock('Assurance dépendance', subtitle),
      ...patientBlocks(context.patient),
    ];
    const signing = signingBlock(String(state.createdAt), context);
    // with returns a new array and the spread a new field, so the heading is printed without
    // changing the list that the input form uses.
    const application = [
      ...part('Demande de prestations'),
      ...print(
        applicationFields.with(0, { ...applicationFields[0]!, heading: verbatim('Prestations demandées') }),
      ),
      personSigning('Date et signature du demandeur'),
    ];
    return [
      ...(state.includeDemande ? application : []),
      ...part('Rapport du médecin traitant (R20)'),
      ...print(reportFields),
      signing,
      ...part('Mémoire d’honoraires pour le rapport R20'),
      ...doctorBlocks(context.doctor),
      ...print(feeFields),
      signing,
    ];
  },
});
