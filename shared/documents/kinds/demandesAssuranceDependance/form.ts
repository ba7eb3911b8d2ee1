/*
 * Defines the fields of the long-term care insurance report in three exported groups: the
 * application, the medical report and the fee. The form joins the groups into one list for input,
 * while the page prints each group in its own part, so a field has to sit in the right group to be
 * printed in the right place. The includeDemande tick governs both the application fields and the
 * printing of the application.
 */
import type { Text } from '../../../screen-text.ts';
import { text, verbatim } from '../../../screen-text.ts';
import { area, choice, flag, height, icd10, line, measured, weight } from '../../forms/fields.ts';
import type { Field, FormDef } from '../../forms/form-def.ts';
import { clearable, requestDate, requestNoMatricule, when } from '../../forms/request-fields.ts';

/** A diagnosis: its ICD-10 codes, then its description. */
const diagnosis = (name: string, heading: Text, meaning: string): Field[] => [
  icd10(`${name}Icd10`, verbatim('CIM-10'), { heading }),
  area(name, text('demandeAssuranceDependanceModal.description', 'Description'), { meaning }),
];

/**
 * Both fields share one condition, includeDemande. The page replaces the entry at index 0 with a
 * copy that carries a heading, so this list must not be empty, and whichever field stands first
 * gets that heading.
 */
export const applicationFields = when(
  (state) => state.includeDemande,
  [
    flag('demandeAidesSoins', text('demandeAssuranceDependanceModal.demandeAidesSoins', 'Aides et soins'), {
      isNested: true,
      meaning: 'Care and help',
    }),
    flag(
      'demandeAidesTechniques',
      text('demandeAssuranceDependanceModal.demandeAidesTechniques', 'Aides techniques'),
      { isNested: true, meaning: 'Technical aids' },
    ),
  ],
);

/**
 * Each diagnosis call yields two fields from one name: 'moteur' gives moteurIcd10, then moteur.
 * The page repeats these five names, and those of the other text areas, to set their room, so a
 * field renamed here has to be renamed there as well. situation starts at 'domicile', whereas
 * duree starts without a choice. The label of aidesTechniques uses the same text key as the
 * demandeAidesTechniques tick, so a new wording reaches both.
 */
export const reportFields: readonly Field[] = [
  line('taille', height, {
    isHalf: true,
    ...measured('tai'),
    meaning: 'Height, cm',
  }),
  line('poids', weight, { ...measured('poi'), meaning: 'Weight, kg' }),
  choice('situation', text('demandeAssuranceDependanceModal.situation', 'Le patient est actuellement'), {
    initial: 'domicile',
    meaning: 'The patient is now',
    options: [
      { value: 'domicile', label: text('demandeAssuranceDependanceModal.domicile', 'à domicile') },
      { value: 'hospitalise', label: text('demandeAssuranceDependanceModal.hospitalise', 'à l’hôpital') },
      { value: 'reeducation', label: text('demandeAssuranceDependanceModal.reeducation', 'en rééducation') },
    ],
  }),
  ...diagnosis(
    'probleme',
    text('demandeAssuranceDependanceModal.probleme', 'Problème principal'),
    'The main problem',
  ),
  ...diagnosis(
    'hospitalisationRecente',
    text('demandeAssuranceDependanceModal.hospitalisationRecente', 'Hospitalisation récente'),
    'Recent stay in hospital',
  ),
  ...diagnosis(
    'cognitif',
    text('demandeAssuranceDependanceModal.cognitif', 'Troubles cognitifs'),
    'Cognitive disorders',
  ),
  ...diagnosis(
    'moteur',
    text('demandeAssuranceDependanceModal.moteur', 'Troubles moteurs'),
    'Motor disorders',
  ),
  ...diagnosis(
    'autresPathologies',
    text('demandeAssuranceDependanceModal.autresPathologies', 'Autres pathologies'),
    'Other conditions',
  ),
  area('hygiene', text('demandeAssuranceDependanceModal.hygiene', 'Hygiène corporelle'), {
    heading: text('demandeAssuranceDependanceModal.besoins', 'Besoins d’aide dans la vie quotidienne'),
    meaning: 'Personal hygiene',
  }),
  area('elimination', text('demandeAssuranceDependanceModal.elimination', 'Élimination'), {
    meaning: 'Elimination',
  }),
  area('nutrition', text('demandeAssuranceDependanceModal.nutrition', 'Nutrition'), { meaning: 'Nutrition' }),
  area('habillement', text('demandeAssuranceDependanceModal.habillement', 'Habillement'), {
    meaning: 'Dressing',
  }),
  area('mobilite', text('demandeAssuranceDependanceModal.mobilite', 'Mobilité'), { meaning: 'Mobility' }),
  area('autresDomaines', text('demandeAssuranceDependanceModal.autresDomaines', 'Autres domaines'), {
    meaning: 'Other areas',
  }),
  clearable('duree', text('demandeAssuranceDependanceModal.duree', 'Durée prévisible'), {
    meaning: 'Expected duration',
    options: [
      { value: 'plus6mois', label: text('demandeAssuranceDependanceModal.plus6mois', 'plus de 6 mois') },
      { value: 'moins6mois', label: text('demandeAssuranceDependanceModal.moins6mois', 'moins de 6 mois') },
      { value: 'irreversible', label: text('demandeAssuranceDependanceModal.irreversible', 'irréversible') },
    ],
  }),
  area('incontinence', text('demandeAssuranceDependanceModal.incontinence', 'Incontinence'), {
    heading: text('demandeAssuranceDependanceModal.priseEnCharge', 'Prise en charge'),
    meaning: 'Incontinence',
  }),
  area('gardeNuit', text('demandeAssuranceDependanceModal.gardeNuit', 'Garde de nuit'), {
    meaning: 'Night watch',
  }),
  area(
    'aidesTechniques',
    text('demandeAssuranceDependanceModal.demandeAidesTechniques', 'Aides techniques'),
    { meaning: 'Technical aids' },
  ),
  area('traitement', text('demandeAssuranceDependanceModal.traitement', 'Traitement'), {
    meaning: 'Treatment',
  }),
];

/**
 * Kept out of reportFields because the page prints it in the fee note, after the doctor's details.
 * The amount is typed as free text; the page writes it in euros if it is a plain number.
 */
export const feeFields = [
  line('montant', text('demandeAssuranceDependanceModal.montant', 'Montant'), {
    heading: text('demandeAssuranceDependanceModal.honoraires', 'Honoraires'),
  }),
];

/**
 * includeDemande stands directly before the fields it controls and starts ticked, so a new
 * document includes the application until the user unticks it.
 */
export const form: FormDef = {
  title: 'Assurance dépendance — rapport du médecin traitant (R20)',
  fields: [
    requestDate,
    flag(
      'includeDemande',
      text('demandeAssuranceDependanceModal.includeDemande', 'Joindre la demande de l’assuré'),
      { initial: true },
    ),
    ...applicationFields,
    ...reportFields,
    ...feeFields,
  ],
  // The spread comes last, so a value in the data wins: { includeDemande: false } stays false,
  // while data without the key gets true. With the order reversed, an application that was left
  // out would come back.
  fromData: (data) => ({ includeDemande: true, ...data }),
  notice: requestNoMatricule,
};
