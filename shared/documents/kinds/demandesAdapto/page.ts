/*
 * Describes the printed ADAPTO card request as two parts: a sheet the applicant signs, then, after
 * newSheet, a medical certificate holding the form's fields. requestPage turns this description
 * into the three functions exported here.
 */
import { newSheet, titleBlock } from '../../pages/field-blocks.ts';
import { certifiedBlocks, patientBlocks, personSigning, signingBlock } from '../../pages/identity-blocks.ts';
import { requestPage } from '../../pages/request-page.ts';
import { form } from './form.ts';

const title = 'Demande de carte ADAPTO';
const score = { width: 20 };

export const { render, tooLong, identityTooLong } = requestPage({
  form,
  title,
  rooms: { malvoyantD: score, malvoyantG: score, demenceMms: score },
  // Blocks come out in array order, so newSheet has to stand right before the certificate's title.
  // createdAt dates the doctor's part only; the applicant's block gets no date from the state.
  sheets: (print, state, context) => [
    titleBlock(title, 'À signer par le demandeur'),
    ...patientBlocks(context.patient),
    personSigning('Date et signature du demandeur'),
    newSheet,
    titleBlock('Certificat médical'),
    ...certifiedBlocks(context),
    ...print(form.fields),
    signingBlock(String(state.createdAt), context),
  ],
});
