/*
 * Prints the parking card request: the form's fields in their order, then a place for the
 * applicant's own date and signature.
 */
import { personSigning } from '../../pages/identity-blocks.ts';
import { requestPage } from '../../pages/request-page.ts';
import { form } from './form.ts';

export const { render, tooLong, identityTooLong } = requestPage({
  form,
  title: 'Demande de carte de stationnement',
  subtitle: 'pour personnes handicapées',
  body: (print) => [...print(form.fields), personSigning('Date et signature du demandeur')],
});
