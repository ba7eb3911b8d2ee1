import { addColumns, inOrder, script } from './makers.ts';

/**
 * The service's card number may be another place's, where it names somebody else here. So the numbers are read anew, and
 * one that was refused is noted with the version of its card and the day.
 */
export const step = inOrder(
  addColumns('chat_conversations', { refused_card: 'TEXT' }),
  script('UPDATE chat_conversations SET external_patient_id = NULL'),
);
