import type { ListResponse } from 'imapflow';
import { type FolderRole, folderRoles, type MailFolder } from '#shared/mail/mail.ts';

/** The client library also tells a folder's use from its name, where the server doesn't. */
const roles: Record<string, FolderRole> = {
  '\\Inbox': 'inbox',
  '\\Drafts': 'drafts',
  '\\Sent': 'sent',
  '\\Archive': 'archive',
  '\\Junk': 'junk',
  '\\Trash': 'trash',
};

/** Folders with a role come first. On Gmail, to archive is to move to All Mail. */
export function classifyFolders(listed: ListResponse[], isGmail: boolean): MailFolder[] {
  const shown = listed.filter(
    ({ flags }) =>
      !['\\Noselect', '\\NonExistent', '\\Flagged', '\\Important'].some((flag) => flags.has(flag)),
  );
  const hasArchive = shown.some(({ specialUse }) => specialUse === '\\Archive');
  const taken = new Set<FolderRole>();
  const rank = ({ role }: MailFolder) => (role ? folderRoles.indexOf(role) : folderRoles.length);
  return shown
    .map(({ path, name, parent, specialUse = '', status }): MailFolder => {
      const isArchive = specialUse === '\\All' && isGmail && !hasArchive;
      const wanted = /^inbox$/i.test(path) ? 'inbox' : isArchive ? 'archive' : roles[specialUse];
      const role = wanted && !taken.has(wanted) ? wanted : null;
      if (role) taken.add(role);
      const depth = role ? 0 : parent.length - Number(/^inbox$/i.test(parent[0] ?? ''));
      return { id: path, role, name, depth, unread: status?.unseen ?? 0 };
    })
    .sort((one, other) => rank(one) - rank(other) || one.id.localeCompare(other.id));
}
