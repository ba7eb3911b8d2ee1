/*
 * Lays out the printed genetics request from the form's own field lists: the head fields, then
 * each catalogue section with indications beside analyses, then the free-text fields.
 */
import { sideBySide } from '../../pages/field-blocks.ts';
import { requestPage } from '../../pages/request-page.ts';
import { catalogueFields, form, headFields, otherFields } from './form.ts';

/**
 * Ticks and texts alike get the same room, keyed by field name.
 */
const catalogueRooms = catalogueFields.flatMap(({ indications, analyses }) =>
  [...indications, ...analyses].map(({ name }) => [name, { width: 52, smallest: 5.5 }]),
);

export const { render, tooLong, identityTooLong } = requestPage({
  form,
  title: 'Demande d’analyse de génétique constitutionnelle',
  rooms: { ...Object.fromEntries(catalogueRooms), nombreTubes: { width: 20 }, dateEnvoi: { width: 45 } },
  body: (print) => [
    ...print(headFields),
    ...catalogueFields.map(({ indications, analyses }) =>
      sideBySide(print(indications, 88), print(analyses, 88)),
    ),
    ...print(otherFields),
  ],
});
