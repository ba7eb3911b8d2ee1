/*
 * Prints the general pathology request from its form, with printedSamplingTime supplying printed
 * values and two fields given a limited room.
 */
import { requestPage } from '../../pages/request-page.ts';
import { printedSamplingTime } from '../sample-fields.ts';
import { form } from './form.ts';

export const { render, tooLong, identityTooLong } = requestPage({
  form,
  title: 'Demande d’examen d’anatomie pathologique',
  rooms: { nombreFlacons: { width: 20 }, renseignementsCliniques: { width: 176, lines: 9 } },
  values: printedSamplingTime,
});
