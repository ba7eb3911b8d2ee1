/*
 * Prints the dermatological pathology request from its form and layout, with set room for three
 * answers and the sampling time supplied by `printedSamplingTime`.
 */
import { requestPage } from '../../pages/request-page.ts';
import { printedSamplingTime } from '../sample-fields.ts';
import { form } from './form.ts';
import { layout } from './layout.ts';

export const { render, tooLong, identityTooLong } = requestPage({
  layout,
  form,
  title: 'Demande d’examen d’anatomie pathologique',
  subtitle: 'Dermatologie',
  rooms: {
    nombreFlacons: { width: 20 },
    melanocytaireTaille: { width: 40 },
    renseignementsCliniques: { width: 176, lines: 6 },
  },
  values: printedSamplingTime,
});
