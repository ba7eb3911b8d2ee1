import { text } from '../data/text.ts';

export const refusals = {
  not_a_picture: text('interfacePage.notAPicture', 'Ce fichier n’est pas une image lisible.'),
};
