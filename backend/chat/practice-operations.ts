/*
 * Asks operations of the single doctor's chat for a whole practice through call.ofPractice. The
 * inboxes are handed on as they come; the other answers are condensed into one yes or no and one
 * sum.
 */
import { operation } from '../core/operation.ts';
import { chatOperations } from './operations.ts';

/** The inboxes of the whole practice. A doctor whose chat this person may not use is left out. */
export const practiceChatOperations = {
  'get-practice-chat': operation('desktop', {
    needs: 'delegated',
    others: true,
    reads: ['chat', 'patients'],
    run: (_, call) => call.ofPractice(chatOperations['get-chat-inbox'], {}),
  }),
  'has-practice-chat': operation('desktop', {
    needs: 'delegated',
    others: true,
    reads: ['chat', 'settings'],
    run: async (_, call) =>
      (await call.ofPractice(chatOperations['has-chat'], {})).answers.some(({ answer }) => answer),
  }),
  'count-practice-chat-unread': operation('desktop', {
    needs: 'delegated',
    others: true,
    reads: 'chat',
    run: async (_, call) => {
      const { answers } = await call.ofPractice(chatOperations['count-chat-unread'], {});
      // Without answers the sum is 0; unread counts of 2 and 3 give 5.
      return answers.reduce((sum, { answer }) => sum + answer, 0);
    },
  }),
};
