/*
 * Sends a letter to several colleagues in one request and matches each result with its colleague.
 * The outcome is either an error naming those who weren't reached, or the invitation pages to
 * print, one for each result that carries an invitation code.
 */
import type { TFunction } from 'i18next';
import { fullName } from '#shared/documents/people.ts';
import { printable } from '#shared/documents/print.ts';
import { invitationLetter } from '#shared/letters/invitation-letter.ts';
import { recipientLines } from '#shared/letters/letter.ts';
import { notifyWarning } from '../data/notifications.ts';
import type { useRequest } from '../data/operations.ts';
import { ExplainedError, errorText } from '../data/refusals.ts';
import type { EnclosedPage, SentLetter } from '../letters/extension-points.ts';

/**
 * Counted before `.pdf` is added, so a file name has at most 104 characters.
 */
const LONGEST_NAME = 100;
/** What no file name may hold on one of the systems. */
const notInFileNames = /[/\\?%*:|"<> ]/g;

/** Sends a letter, and returns the invitations of those who haven't registered. Rejects if somebody didn't get it. */
export async function sendLetters(
  { id, key, context, text, letters }: SentLetter,
  { t, request, website }: { t: TFunction; request: ReturnType<typeof useRequest>; website: string },
): Promise<EnclosedPage[]> {
  const results = await request('send-messaging-letters', {
    letterId: id,
    letterKey: key,
    fileName: `${fullName(context.patient).trim().replace(notInFileNames, '_').slice(0, LONGEST_NAME)}.pdf`,
    messageText: text,
    letters: letters.map(({ colleague, html }) => ({
      colleagueId: colleague.id,
      name: recipientLines(colleague)[0]!,
      html,
    })),
  });
  const colleagues = results.map((result) => {
    // Results are matched by id, so their order doesn't matter. Each must belong to a colleague of
    // the request, because destructuring a missing match would throw.
    const { colleague } = letters.find(({ colleague }) => colleague.id === result.colleagueId)!;
    return { ...result, colleague, name: recipientLines(colleague)[0] };
  });
  // Keeps only the names of those who weren't reached.
  const names = colleagues.flatMap(({ isSent, name }) => (isSent ? [] : name));
  // Checked before any invitation is built, so a rejected call returns no pages at all.
  if (names.length)
    throw new ExplainedError(
      t(
        'printOrdonnanceModal.tessalyNotSent',
        'La lettre n’a pas pu être envoyée via Tessaly à : {{names}}. Réessayez, ou choisissez « Papier ».',
        { names: names.join(', ') },
      ),
    );
  return colleagues.flatMap(({ colleague, name, inviteCode: code }) =>
    code
      ? {
          html: printable(invitationLetter({ colleague, code, website, sender: context.doctor })),
          // The code is otherwise only on the paper, so a failed print shows it in the warning and
          // the user can pass it on himself.
          onPrintFailed: (error: Error) =>
            notifyWarning(
              `${t(
                'printOrdonnanceModal.tessalyInviteNotPrinted',
                'La lettre d’invitation à Tessaly pour {{name}} n’a pas pu être imprimée. Code d’invitation à lui transmettre : {{code}}.',
                { name, code },
              )} ${errorText(error)}`,
            ),
        }
      : [],
  );
}
