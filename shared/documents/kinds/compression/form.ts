/*
 * Describes the entry form of a compression prescription: fields that hold for the whole
 * prescription, and a list in which every item repeats the `garment` fields. On the way in,
 * `unpack` has `garmentLinesOf` turn a stored row into `lines`, so rows of the older layout fill
 * the same list as current ones. `read` then needs only the state, which it hands to
 * `tickAccident`. The models, sides and knits come from the same tables that the printed page
 * looks its wording up in.
 */
import { text } from '../../../screen-text.ts';
import { amount, area, choice, day, expiry, line, select, wholeNumber } from '../../forms/fields.ts';
import type { FormDef } from '../../forms/form-def.ts';
import { accident, count, prescribedOn, remarks, tickAccident } from '../../forms/prescription-fields.ts';
import { garmentLinesOf, garmentModels, hasSide, knits, sides } from './garments.ts';

const isRequired = true;

/**
 * The field names are the keys of a garment line: `garmentLinesOf` yields them and the printed
 * page looks them up, so a renamed field would lose its stored value. `nombre` takes 1 to 99
 * without a leading zero: "7" and "12" match its pattern, "0", "07" and "100" don't.
 */
const garment = [
  select('model', text('compressionModal.model', 'Partie du corps et modèle'), {
    options: garmentModels,
    isRequired,
  }),
  choice('side', text('compressionModal.side', 'Côté'), {
    options: sides,
    // Head and trunk have no side, and neither has a model that is empty or not in the table, so
    // the question appears only once an arm or leg model is chosen.
    shownIf: ({ model }) => hasSide(model),
    isRequired,
  }),
  choice('tricotage', text('compressionModal.typeTricotage', 'Type de tricotage'), {
    options: knits,
    isRequired,
  }),
  line('nombre', count, {
    format: { ...wholeNumber, accepts: /^[1-9]\d?$/ },
    initial: '1',
    isRequired,
    isHalf: true,
  }),
  line('degre', text('compressionModal.degreCompression', 'Degré (mmHg)'), {
    format: amount,
    isRequired,
  }),
  line('codeLibelle', text('compressionModal.codeLibelle', 'Code et libellé')),
  line('dureeSemaines', text('compressionModal.dureeTraitement', 'Durée (semaines)'), {
    format: amount,
    isHalf: true,
  }),
  choice('dureeHeures', text('compressionModal.miseEnPlace', 'Durée de port'), {
    options: [
      { value: '12', label: text('compressionModal.h12', '12 h') },
      { value: '24', label: text('compressionModal.h24', '24 h') },
    ],
    other: {
      option: text('compressionModal.autre', 'Autre'),
      label: text('compressionModal.autresHours', 'Heures'),
    },
    format: amount,
  }),
  area('motivation', text('compressionModal.motivation', 'Motivation')),
];

export const form: FormDef = {
  fields: [
    area('diagnosticMedical', text('compressionModal.diagnosticMedical', 'Diagnostic médical'), {
      isRequired,
      meaning: 'The medical diagnosis',
    }),
    day('dateInterventionChirurgicale', text('prescriptionForms.surgeryDate', 'Date de l’intervention'), {
      means: 'lastOrSoon',
      isHalf: true,
      meaning: 'Date of the surgery',
    }),
    day('dateLymphatique', text('compressionModal.dateLymphatique', 'Début du drainage'), {
      means: 'lastOrSoon',
      meaning: 'Start date of the lymphatic drainage',
    }),
    {
      name: 'lines',
      type: 'list',
      label: text('compressionModal.lineTitle', 'Vêtement {{number}}'),
      item: {
        fields: garment,
        inherits: ['tricotage', 'degre', 'dureeSemaines', 'dureeHeures'],
        add: text('compressionModal.addLine', 'Ajouter un vêtement'),
        remove: text('compressionModal.removeLine', 'Retirer le vêtement {{number}}'),
      },
    },
    ...accident,
    remarks(),
    { ...prescribedOn, isHalf: true },
    expiry,
  ],
  // The key must equal the name of the list field above.
  unpack: (row) => ({ lines: garmentLinesOf(row) }),
  read: (_, state) => tickAccident(state),
};
