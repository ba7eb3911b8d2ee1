/*
 * Prints the palliative care declaration from the field lists of its form. The answer to `kind`
 * picks the subtitle and the body, and `rooms` sets the space of the longer answers.
 */
import { paragraphBlock } from '../../pages/field-blocks.ts';
import { personSigning } from '../../pages/identity-blocks.ts';
import { requestPage } from '../../pages/request-page.ts';
import { extension, firstDeclaration, form } from './form.ts';

const address = { width: 120, lines: 2 };
const code = { width: 30 };

export const { render, tooLong, identityTooLong } = requestPage({
  form,
  title: 'Déclaration de soins palliatifs',
  subtitle: ({ kind }) => (kind === 'prolongation' ? 'Prolongation du droit' : 'Obtention du droit'),
  rooms: {
    domicileAdresse: address,
    reseauNomAdresse: address,
    personneReference: address,
    adresseSejour: address,
    icdNeoplasie: code,
    icdNeuro: code,
    icdCardio: code,
    icdAutres: code,
    descriptif: { width: 176, lines: 8 },
    motifs: { width: 176, lines: 16 },
  },
  // An extension opens with the doctor's request and has no block for the patient's signature; a
  // first declaration ends with one for the consent.
  body: (print, { kind }) =>
    kind === 'prolongation'
      ? [
          paragraphBlock('Le médecin soussigné demande la prolongation du droit aux soins palliatifs.'),
          ...print(extension),
        ]
      : [
          ...print(firstDeclaration),
          personSigning('Consentement du patient ou de son représentant : date et signature'),
        ],
});
