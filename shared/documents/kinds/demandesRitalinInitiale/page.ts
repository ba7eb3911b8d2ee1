/*
 * Prints the first stimulant request from its form, undated and with two lines of room for the
 * medicine.
 */
import { requestPage } from '../../pages/request-page.ts';
import { form } from './form.ts';

export const { render, tooLong, identityTooLong } = requestPage({
  form,
  title: 'Demande initiale de prise en charge',
  subtitle: 'Stimulants pour le traitement du trouble déficit de l’attention / hyperactivité',
  rooms: { medicament: { width: 176, lines: 2 } },
  isUndated: true,
});
