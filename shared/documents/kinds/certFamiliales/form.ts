/*
 * Declares the family-leave form, which always concerns two people: the patient on record and one
 * whom the record doesn't describe. The same set of fields is built for a parent and for a child,
 * and patientType decides which set is shown. read works out patientType and the "no matricule"
 * box from a stored row. problems reports a matricule of the wrong length, while the notes on the
 * fields are only hints.
 */
import { normalizeMatricule } from '../../../patients/matricule.ts';
import { checkMatricule } from '../../../patients/matricule-check.ts';
import { type Text, text } from '../../../screen-text.ts';
import {
  choice,
  day,
  extension,
  flag,
  from,
  hospitalization,
  issued,
  line,
  until,
} from '../../forms/fields.ts';
import type { Field, FormDef, FormState } from '../../forms/form-def.ts';
import { patientTypeOf } from './layout.ts';

/** The paper may be filled in by hand; the CNS refuses a certificate without it. */
const toSend = (name: string) => (state: FormState) =>
  state[name]
    ? undefined
    : { text: text('certificateFamilialesModal.requiredToSend', 'Requis pour l’envoi à la CNS') };

/** It refuses nothing: the number may stand so on the card. */
function wrongDigit(matricule: unknown) {
  const { issue } = checkMatricule(String(matricule));
  // A wrong length is left out here because problems already reports it, so the user doesn't get
  // two messages for one mistake.
  return issue && issue !== 'length'
    ? { text: text('addOrUpdatePatient.matriculeCheck.checkDigits', 'Un chiffre ne va pas avec les autres') }
    : undefined;
}

/** The person whom the record doesn't know: the parent of a child who is the patient, or the other way round. */
function otherPerson(role: 'minor' | 'parent', heading: Text): Field[] {
  // The role is the person being described, so the fields show when the patient is the other one:
  // patientType 'minor' shows the parent's.
  const shownIf = (state: FormState) => state.patientType !== role;
  const hasNone = (state: FormState) => state[`${role}NoMatricule`];
  const maidenName = line(
    'parentPatientMaidenName',
    text('certificateFamilialesModal.maidenName', 'Nom de naissance'),
    { shownIf },
  );
  // The role is the prefix of each name, and the names must match the columns in layout.ts. Only a
  // parent has a maiden name there.
  return [
    line(`${role}PatientLastName`, text('certificateFamilialesModal.lastName', 'Nom'), {
      heading,
      shownIf,
      isRequired: true,
      isHalf: true,
    }),
    line(`${role}PatientFirstName`, text('certificateFamilialesModal.firstName', 'Prénom'), { shownIf }),
    ...(role === 'parent' ? [maidenName] : []),
    line(`${role}PatientMatricule`, text('certificateFamilialesModal.matricule', 'Matricule'), {
      // This condition and that of the birth date exclude each other through the "no matricule"
      // box, just as a completed row keeps only one of the two.
      shownIf: (state) => shownIf(state) && !hasNone(state),
      note: (state) =>
        toSend(`${role}PatientMatricule`)(state) ?? wrongDigit(state[`${role}PatientMatricule`]),
    }),
    day(`${role}BirthDate`, text('certificateFamilialesModal.birthDate', 'Date de naissance'), {
      shownIf: (state) => shownIf(state) && hasNone(state),
      means: 'lifetime',
      note: toSend(`${role}BirthDate`),
    }),
    flag(`${role}NoMatricule`, text('certificateFamilialesModal.noMatricule', 'Sans matricule'), { shownIf }),
  ];
}

const parent = otherPerson('parent', text('certificateFamilialesModal.parent', 'Parent qui prend le congé'));
const child = otherPerson('minor', text('certificateFamilialesModal.minor', 'Enfant malade'));

export const form: FormDef = {
  fields: [
    day('startDateOfIncapacity', from, {
      isRequired: true,
      isHalf: true,
      means: 'nearest',
      meaning: 'First day of leave for family reasons',
    }),
    day('endDateOfIncapacity', until, {
      isRequired: true,
      means: 'next',
      after: 'startDateOfIncapacity',
      isEnd: true,
      meaning: 'Last day of leave for family reasons',
    }),
    flag('extension', extension, { meaning: 'Extension of a previous certificate' }),
    flag('hospitalization', hospitalization, { meaning: 'The child is in hospital' }),
    choice('patientType', text('certificateFamilialesModal.patientType', 'Ce patient est'), {
      initial: 'minor',
      options: [
        { value: 'minor', label: text('certificateFamilialesModal.isMinor', 'l’enfant malade') },
        {
          value: 'parent',
          label: text('certificateFamilialesModal.isParent', 'le parent qui prend le congé'),
        },
      ],
    }),
    ...parent,
    ...child,
    issued('date'),
  ],
  together: [parent, child].map((person) => person.map(({ name }) => name)),
  read(row, state) {
    const patientType = patientTypeOf(row as never);
    const other = patientType === 'minor' ? 'parent' : 'minor';
    // A stored row without a matricule counts as "no matricule" even if its flag is off, so the
    // form opens with the birth date instead.
    const hasNone = !!state[`${other}NoMatricule`] || !state[`${other}PatientMatricule`];
    return { patientType, [`${other}NoMatricule`]: hasNone };
  },
  // An empty matricule passes, since it is needed only for sending. One that is filled in must
  // have exactly 13 digits once normalized.
  problems: (state) => [
    ...['parentPatientMatricule', 'minorPatientMatricule']
      .filter((field) => state[field] && !/^\d{13}$/.test(normalizeMatricule(state[field])))
      .map((field) => ({
        field,
        message: { text: text('certificateFamilialesModal.matriculeInvalid', 'Un matricule a 13 chiffres.') },
      })),
  ],
};
