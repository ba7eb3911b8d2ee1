import { addColumns, inOrder, script } from './makers.ts';

/**
 * The service's card number may be another place's, where it names somebody else here. So each is checked, and one that was
 * refused is noted with the version of its card and the day. Until then the numbers stay: who has left the app can't be
 * checked any more.
 */
export const step = inOrder(
  addColumns('chat_conversations', { refused_card: 'TEXT' }),
  script(`UPDATE chat_conversations SET refused_card = 'unchecked' WHERE external_patient_id IS NOT NULL`),
);
