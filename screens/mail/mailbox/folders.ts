import { ALL_FOLDERS, type MailFolder } from '#shared/mail/mail.ts';
import { useAnswers } from '../../data/operations.ts';
import type { MessagePlace } from '../bytes.ts';
import type { MailSource } from '../scope.ts';
import type { ListPart } from './list-store.ts';

export interface Box {
  source: MailSource;
  folders?: MailFolder[];
  error: Error | null;
  retry(): unknown;
}

/** The folders of each mailbox. A failed reload keeps those that are known. */
export function useMailFolders(sources: readonly MailSource[]): Box[] {
  const asked = sources.map(({ doctor, account }) => ({ input: { accountId: account.id }, doctor }));
  return useAnswers('mail-folders', asked).map(({ data, error, refetch }, at) => ({
    source: sources[at]!,
    folders: data?.folders,
    error,
    retry: refetch,
  }));
}

/** The same for the folders that play the same role in different mailboxes. */
export const folderKey = ({ gmailCategory, role, id }: MailFolder): string =>
  gmailCategory ?? role ?? `id:${id}`;

/** One mailbox lists all its folders. Several list the roles, with their unread counts added up. */
export function listedFolders(boxes: readonly Box[]): MailFolder[] {
  if (boxes.length === 1) return boxes[0]!.folders ?? [];
  const byRole = new Map<string, MailFolder>();
  for (const folder of boxes.flatMap(({ folders = [] }) => folders)) {
    if (!folder.role || folder.gmailCategory) continue;
    byRole.set(folder.role, {
      ...folder,
      depth: 0,
      unread: folder.unread + (byRole.get(folder.role)?.unread ?? 0),
    });
  }
  return [...byRole.values()];
}

/** Without a key, the parts are the whole mailboxes. */
export const partsOf = (boxes: readonly Box[], key: string | null): ListPart[] =>
  boxes.flatMap(({ source: { doctor, account }, folders }) => {
    const folder = folders?.find((each) => folderKey(each) === key);
    if (key === null) return folders ? { doctor, accountId: account.id, folder: ALL_FOLDERS } : [];
    return folder
      ? { doctor, accountId: account.id, folder: folder.id, gmailCategory: folder.gmailCategory }
      : [];
  });

export const boxOf = (boxes: readonly Box[], { doctor, ref }: MessagePlace): Box | undefined =>
  boxes.find(({ source }) => source.doctor === doctor && source.account.id === ref.accountId);

export const folderOf = (boxes: readonly Box[], message: MessagePlace): MailFolder | undefined =>
  boxOf(boxes, message)?.folders?.find(
    ({ id, gmailCategory }) => id === message.ref.folder && !gmailCategory,
  );

const isWrittenHere = (folder?: MailFolder) => folder?.role === 'drafts' || folder?.role === 'sent';

export const isOutgoing = (boxes: readonly Box[], message: MessagePlace): boolean =>
  isWrittenHere(folderOf(boxes, message));

/** Drafts and sent mail stay in their folders, and nothing else goes there. */
export function canMove(boxes: readonly Box[], message: MessagePlace, to: MailFolder): boolean {
  const from = folderOf(boxes, message);
  return (
    !to.gmailCategory &&
    !isWrittenHere(to) &&
    !isWrittenHere(from) &&
    (!from || folderKey(from) !== folderKey(to))
  );
}

/** A mailbox without an archive gets one when it is first needed. */
export const archive: MailFolder = { id: '', role: 'archive', name: '', depth: 0, unread: 0 };
