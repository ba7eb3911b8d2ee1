/*
 * Describes the form of the work-incapacity certificate: its fields, the names they are sent under
 * and the checks before it is accepted. Switches for an accident, a special case and a third
 * person each reveal the fields that belong to them. The accident switch has no `sentAs` and no
 * column, so `read` restores it from the accident's number or date. `write` tidies the number for
 * sending, and `problems` reports what is still wrong with the accident.
 */
import { isAccidentNumber, normalizeAccidentNumber } from '../../../billing/accident.ts';
import { text } from '../../../screen-text.ts';
import {
  choice,
  day,
  flag,
  from,
  hospitalization,
  issued,
  line,
  mayGoOut,
  until,
} from '../../forms/fields.ts';
import type { FormDef, FormState } from '../../forms/form-def.ts';

/**
 * Shared by the number and the date, so the two appear and disappear together.
 */
const isAccident = (state: FormState) => state.isAccident;
/**
 * One label for two fields: the visible ICD-10 diagnosis and the hidden diagnosis code.
 */
const diagnosis = text('certificateTravailModal.diagnosis', 'Code diagnostic');

export const form: FormDef = {
  fields: [
    day('dateDebutIncap', from, {
      sentAs: 'startDateOfWorkIncapacity',
      isRequired: true,
      isHalf: true,
      means: 'nearest',
      meaning: 'First day of the work incapacity',
      hint: 'Today when the doctor signs the patient off from today',
    }),
    day('dateFinIncap', until, {
      sentAs: 'endDateOfWorkIncapacity',
      isRequired: true,
      means: 'next',
      after: 'dateDebutIncap',
      isEnd: true,
      meaning: 'Last day of the work incapacity',
      hint: '“Until Friday” is that Friday',
    }),
    {
      name: 'codeIcd10',
      type: 'diagnosis',
      label: diagnosis,
      sentAs: 'icd10Code',
      meaning: 'Diagnosis of the incapacity as an ICD-10 code',
      hint: 'Only for a diagnosis the doctor said, e.g. J20.9',
    },
    { name: 'codeDiagnostic', type: 'hidden', label: diagnosis, sentAs: 'diagnosisCode' },
    flag('sortieAutorisee', mayGoOut, {
      sentAs: 'authorizedLeave',
      meaning: 'The patient is allowed to go out',
    }),
    flag('hospitalisation', hospitalization, {
      sentAs: 'hospitalization',
      meaning: 'The patient is in hospital',
    }),
    flag('isAccident', text('certificateTravailModal.accident', 'Accident du travail')),
    line('accidentNumber', text('certificateTravailModal.accidentNumber', 'N° d’accident'), {
      sentAs: 'incidentNumber',
      shownIf: isAccident,
      isHalf: true,
    }),
    day('accidentDate', text('certificateTravailModal.accidentDate', 'Date de l’accident'), {
      sentAs: 'incidentDate',
      shownIf: isAccident,
      means: 'last',
      meaning: 'Date of the accident, only when the incapacity follows an accident',
    }),
    flag('cas', text('certificateTravailModal.case', 'Cas particulier'), { sentAs: 'case' }),
    choice('numeroCas', text('certificateTravailModal.caseNumber', 'N° du cas'), {
      sentAs: 'caseNumber',
      // The option values are the case numbers explained as "Cas 1" to "Cas 3" in the notes of
      // page.ts. Both lists have to change together.
      shownIf: (state) => state.cas,
      isRequired: true,
      options: [
        {
          value: '1',
          label: text('certificateTravailModal.case1', '1. Radiothérapie ou chimiothérapie en cours'),
        },
        { value: '2', label: text('certificateTravailModal.case2', '2. Greffe il y a moins de 3 mois') },
        { value: '3', label: text('certificateTravailModal.case3', '3. Hospitalisé depuis 3 semaines') },
      ],
    }),
    flag('faitDeTiers', text('certificateTravailModal.thirdParty', 'Acte d’une tierce personne'), {
      sentAs: 'thirdPartyInvolvement',
    }),
    day('dateFaitDeTiers', text('certificateTravailModal.thirdPartyDate', 'Date de l’acte'), {
      sentAs: 'thirdPartyIncidentDate',
      // The printed certificate tests the flag as well, so a date kept while the flag is off
      // doesn't reach the paper.
      shownIf: (state) => state.faitDeTiers,
      means: 'last',
    }),
    issued('date'),
  ],
  // Looks at the form's state, not at the row. Either value is enough: a certificate stored with
  // only the accident's date opens with the switch on.
  read: (_, state) => ({ isAccident: !!(state.accidentNumber || state.accidentDate) }),
  // The key is the `sentAs` name of `accidentNumber`. `||` sends null instead of an empty string
  // when no number is left after normalizing.
  write: (state) => ({ incidentNumber: normalizeAccidentNumber(state.accidentNumber) || null }),
  // The two checks exclude each other, since the first needs an empty number and the second a
  // filled one, so at most one message appears. With the switch on, a date alone satisfies both.
  problems: (state) => [
    ...(state.isAccident && !state.accidentNumber && !state.accidentDate
      ? [
          {
            field: 'accidentNumber',
            message: { text: text('certificateTravailModal.accidentMissing', 'Le numéro ou la date') },
          },
        ]
      : []),
    ...(state.accidentNumber && !isAccidentNumber(state.accidentNumber)
      ? [
          {
            field: 'accidentNumber',
            message: { text: text('certificateTravailModal.accidentNumberInvalid', 'U ou L et 9 chiffres') },
          },
        ]
      : []),
  ],
};
