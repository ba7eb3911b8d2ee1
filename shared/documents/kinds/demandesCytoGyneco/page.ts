/*
 * Prints the gynaecological cytology request, with the patient's matricule left out unless
 * caisseCns is ticked.
 */
import { requestPage } from '../../pages/request-page.ts';
import { form } from './form.ts';

export const { render, tooLong, identityTooLong } = requestPage({
  form,
  title: 'Demande de cytologie gynécologique',
  rooms: { contexteCliniqueRemarques: { width: 176, lines: 2 } },
  // The spread makes a copy, so the patient object passed in keeps its matricule.
  patient: (state, patient) => (state.caisseCns ? patient : { ...patient, matricule: null }),
});
