/*
 * Defines the short form for a gradual return to work: the request date, the place of signing and
 * a notice.
 */
import { text } from '../../../screen-text.ts';
import { line } from '../../forms/fields.ts';
import type { FormDef } from '../../forms/form-def.ts';
import { requestDate, requestNoMatricule } from '../../forms/request-fields.ts';

const procedure = {
  text: text(
    'demandeRepriseProgressiveModal.demarche',
    'Faites signer la demande par l’assuré et par son employeur.',
  ),
};

export const form: FormDef = {
  fields: [
    requestDate,
    line('lieu', text('demandeRepriseProgressiveModal.lieu', 'Fait à'), {
      // Falls back to an empty proposal when there is no doctor or no localite.
      proposed: ({ doctor }) => doctor?.localite ?? '',
      note: () => procedure,
      meaning: 'Town where the request is signed',
    }),
  ],
  notice: requestNoMatricule,
};
