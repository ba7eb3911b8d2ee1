/*
 * Lays out the gradual return request as one body: the insured person's statement, two signature
 * blocks, the doctor's opinion, then the form's own fields.
 */
import { paragraphBlock } from '../../pages/field-blocks.ts';
import { personSigning } from '../../pages/identity-blocks.ts';
import { requestPage } from '../../pages/request-page.ts';
import { form } from './form.ts';

export const { render, tooLong, identityTooLong } = requestPage({
  form,
  title: 'Demande de reprise progressive du travail',
  subtitle: 'pour raisons thérapeutiques',
  // Each field is copied without its note before printing, which leaves form.fields unchanged for
  // the screen.
  body: (print) => [
    paragraphBlock(
      'L’assuré désigné ci-dessus demande à reprendre progressivement son travail pour raisons thérapeutiques.',
    ),
    personSigning('Date et signature de l’assuré'),
    personSigning('Accord de l’employeur : date, cachet et signature'),
    paragraphBlock(
      'Le médecin soussigné estime que cette reprise est de nature à améliorer l’état de santé de l’assuré.',
    ),
    ...print(form.fields.map(({ note: _, ...field }) => field)),
  ],
});
