/*
 * Builds the actions on messages for one session, list and set of mailboxes. Flagging, moving and
 * deleting all go through one function, which sends the calls, hands each to the list together
 * with its change, and reports a failure. Moving and deleting add the choice of rows, a question
 * or a notice around it.
 */
import i18next from 'i18next';
import type { MailFolder, MessageFlags, MessageRef } from '#shared/mail/mail.ts';
import { notifyError, notifySuccess } from '../../data/notifications.ts';
import { makeRequest } from '../../data/operations.ts';
import { confirm } from '../../ui/pages/confirm.tsx';
import { folderLabel } from '../format.ts';
import { chunksOf } from '../scope.ts';
import { type Box, canMove, folderOf } from './folders.ts';
import type { MessageListStore, MessageRow } from './list-store.ts';
import type { MailSession } from './session.ts';

export type MessageActions = ReturnType<typeof messageActions>;

/** What can be done with one or several messages. The list shows it at once, and takes it back if it fails. */
export function messageActions(session: MailSession, list: MessageListStore, boxes: readonly Box[]) {
  async function change(
    rows: MessageRow[],
    flags: Partial<MessageFlags>,
    send: (refs: MessageRef[], doctor: string) => Promise<unknown>,
  ): Promise<boolean> {
    // A call goes to one doctor, so rows are grouped by doctor and then cut into chunks. The list
    // gets the running call along with the keys, to tie the change to its outcome.
    const calls = [...new Set(rows.map(({ doctor }) => doctor))].flatMap((doctor) =>
      chunksOf(rows.filter((row) => row.doctor === doctor)).map((some) =>
        list.edit(
          some.map(({ key }) => key),
          flags,
          send(
            some.map(({ ref }) => ref),
            doctor,
          ),
        ),
      ),
    );
    // Runs before the answers arrive. After a failure the rows may come back, but the selection
    // and the opened message don't.
    if (flags.deleted || flags.seen === false) session.set({ selected: [], opened: null });
    try {
      await Promise.all(calls);
      // With no rows there is nothing to fail, but false keeps the caller from announcing a
      // success.
      return rows.length > 0;
    } catch (error) {
      // The first failed chunk leads here while the others go on, so false doesn't mean that
      // nothing was changed.
      notifyError(error);
      return false;
    }
  }
  const movable = (rows: MessageRow[], to: MailFolder) => rows.filter((row) => canMove(boxes, row, to));

  return {
    canMove: (rows: MessageRow[], to: MailFolder) => movable(rows, to).length > 0,
    setFlags: (rows: MessageRow[], flags: { seen?: boolean; flagged?: boolean }) =>
      change(rows, flags, (refs, doctor) => makeRequest('mail-flags', { refs, ...flags }, doctor)),
    async move(rows: MessageRow[], to: MailFolder) {
      // A folder's id belongs to one mailbox. A role fits them all, so rows from several can move
      // together.
      const target = to.role ? { toRole: to.role } : { toFolder: to.id };
      const send = (refs: MessageRef[], doctor: string) =>
        makeRequest('mail-move', { refs, ...target }, doctor);
      // To the list, a moved row is a deleted one. Rows that can't go there are left out silently:
      // of two mails and a draft, the two mails move.
      if (await change(movable(rows, to), { deleted: true }, send))
        notifySuccess(i18next.t('mail.moved', 'Déplacé dans « {{folder}} ».', { folder: folderLabel(to) }));
    },
    async remove(rows: MessageRow[]) {
      // A single row from the trash is enough to ask, and the answer holds for all the rows.
      const isForGood = rows.some((row) => folderOf(boxes, row)?.role === 'trash');
      const question = {
        title: i18next.t('mail.deleteForGood', 'Supprimer définitivement ?'),
        yes: i18next.t('mail.delete', 'Supprimer'),
      };
      if (isForGood && !(await confirm(question))) return;
      if (
        await change(rows, { deleted: true }, (refs, doctor) => makeRequest('mail-delete', { refs }, doctor))
      )
        notifySuccess(i18next.t('mail.deleted', 'Supprimé.'));
    },
  };
}
