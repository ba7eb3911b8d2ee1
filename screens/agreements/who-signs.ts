/*
 * Holds the translatable sentence that says who may sign.
 */
import { text } from '../data/text.ts';

export const whoSigns = text(
  'agreements.whoSigns',
  'La signature revient au médecin, ou à une personne du cabinet qui a le droit « Changer les réglages ».',
);
