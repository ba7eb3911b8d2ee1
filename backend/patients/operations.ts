import { z } from 'zod';
import { count, flag, rowId, text } from '../core/fields.ts';
import { operation } from '../core/operation.ts';
import { addPatient, getPatient, updatePatient } from './patients.ts';
import { searchPatientCards } from './search.ts';

/** A text of a card: one that isn't sent stays as it is, an empty one is cleared. */
const field = z.string().nullish();

const patientCard = {
  title: field,
  surname: field,
  maidenName: field,
  name: field,
  matricule: field,
  noMatricule: flag.optional(),
  birthDate: field,
  sex: field,
  address: field,
  houseNumber: field,
  postalCode: field,
  city: field,
  country: field,
  phone: field,
  additionalPhone: field,
  email: field,
  insurance: field,
  additionalInsurance: field,
};

export const patientOperations = {
  'search-patients': operation('GET patients/search', {
    reads: 'patients',
    input: { q: text(''), limit: count(25) },
    run: ({ q, limit }, { db }) => searchPatientCards(db, q, limit),
  }),
  'get-patient': operation('GET patients/:id', {
    reads: 'patients',
    input: { id: rowId },
    run: ({ id }, call) => getPatient(call, id),
  }),
  /** Answers the new card's id, or the cards that hold the number already. */
  'create-patient': operation('POST patients', {
    input: patientCard,
    run: (card, call) => addPatient(call, card),
  }),
  'update-patient': operation('PUT patients/:id', {
    input: { id: rowId, ...patientCard, confirmSameNumberOwner: flag.optional() },
    run: ({ id, confirmSameNumberOwner, ...card }, call) =>
      updatePatient(call, id, card, { confirmSameNumberOwner, userId: call.user?.userId }),
  }),
};
