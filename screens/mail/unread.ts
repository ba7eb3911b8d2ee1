/*
 * Counts unread mail, for one doctor or for the practice, from the answers of the server. Until an
 * answer is there, the counts are 0 and the practice counts as having no mail.
 */
import { type AnswerOf, useAnswer } from '../data/operations.ts';
import { usePermission } from '../shell/context.ts';

export const useMayUseMail = (): boolean => usePermission('email.access');

/** The unread mail of the window's doctor. The mailboxes announce their changes, so nothing is polled. */
export function useMailUnread(): number {
  // Without the permission the query stays disabled.
  const { data } = useAnswer('mail-unread', { scope: 'doctor' }, { enabled: useMayUseMail() });
  return data?.accounts.reduce((sum, { unread }) => sum + unread, 0) ?? 0;
}

export const usePracticeMailUnread = (): number => practiceUnread(useAnswer('practice-mail-unread', {}).data);

export function useHasPracticeMail(): boolean {
  const { data } = useAnswer('practice-mail-accounts', {});
  if (!data) return false;
  // An unreachable server counts as having mail, since it can't tell whether it has accounts.
  return (
    data.answers.some(({ answer }) => answer.accounts.length > 0) ||
    data.failed.some(({ code }) => code === 'server_unreachable')
  );
}

/** A practice mailbox that several doctors share counts once. */
function practiceUnread(found?: AnswerOf<'practice-mail-unread'>): number {
  const counts = (found?.answers ?? []).flatMap(({ doctor, answer }) =>
    answer.accounts.map(
      ({ isPractice, email, accountId, unread }) =>
        [isPractice ? email.toLowerCase() : `${doctor}:${accountId}`, unread] as const,
    ),
  );
  // A map keeps the last value of a key, so reversing lets the first answer win: a shared mailbox
  // reported with 4 and then 5 counts as 4.
  return [...new Map(counts.reverse()).values()].reduce((sum, unread) => sum + unread, 0);
}
