/*
 * Draws the mailbox's navigation column: a select for the box and, below it, one button per folder
 * that also takes drops. What is chosen lives in the parent, which passes it in and hears of
 * changes through the callbacks. The only state kept here is the folder that a drag is over.
 * Unread numbers of the boxes come from the "mail-unread" answers, those of the folders from the
 * folders themselves.
 */
import { Select } from '@mantine/core';
import {
  IconAlertOctagon,
  IconArchive,
  IconFolder,
  IconInbox,
  IconPencil,
  IconSend,
  IconTag,
  IconTrash,
} from '@tabler/icons-react';
import { use, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { MailFolder } from '#shared/mail/mail.ts';
import { moveFocus } from '../../ui/lists/arrow-keys.ts';
import { folderLabel } from '../format.ts';
import { ScopeContext, sourceKey, useScopeAnswers } from '../scope.ts';
import { folderKey } from './folders.ts';
import classes from './mailbox.module.css';
import { ALL_BOXES } from './session.ts';

/**
 * Looked up by a folder's role. A role without an entry would leave Icon undefined, which React
 * can't render.
 */
const icons = {
  inbox: IconInbox,
  drafts: IconPencil,
  sent: IconSend,
  archive: IconArchive,
  junk: IconAlertOctagon,
  trash: IconTrash,
};

interface Props {
  boxKey: string;
  folders: MailFolder[];
  /**
   * Compared with folderKey. Null marks no folder as current.
   */
  activeFolder: string | null;
  onSelectBox(key: string): void;
  onSelectFolder(key: string): void;
  canDrop(folder: MailFolder): boolean;
  onDrop(folder: MailFolder): void;
}

export function MailSidebar({
  boxKey,
  folders,
  activeFolder,
  onSelectBox,
  onSelectFolder,
  canDrop,
  onDrop,
}: Props) {
  const { t } = useTranslation();
  const { sources } = use(ScopeContext);
  const [target, setTarget] = useState<MailFolder | null>(null);
  // Keyed like the sources, so that each box finds its own count. Until the answer is there the
  // map is empty, and the boxes show without numbers.
  const counts = new Map(
    useScopeAnswers('mail-unread', [{ scope: 'doctor' }]).data?.flatMap(({ doctor, answer }) =>
      answer.accounts.map((count) => [sourceKey(doctor, count.accountId), count] as const),
    ),
  );
  // Zero and a missing count both leave the label bare: 3 gives "label (3)", 0 gives "label".
  const counted = (label: string, unread = 0) => (unread ? `${label} (${unread})` : label);
  const boxes = sources.map(({ key, account }) => ({
    value: key,
    label: (counts.get(key)?.broken ? '⚠ ' : '') + counted(account.email, counts.get(key)?.unread),
  }));
  // A source without a count adds nothing: 4, none and 2 make 6.
  const total = sources.reduce((sum, { key }) => sum + (counts.get(key)?.unread ?? 0), 0);
  const all = { value: ALL_BOXES, label: counted(t('mail.allMailboxes', 'Toutes les boîtes'), total) };
  return (
    <nav className={classes.sidebar} aria-label={t('mail.folderList', 'Dossiers')}>
      <Select
        aria-label={t('mail.mailbox', 'Boîte')}
        allowDeselect={false}
        comboboxProps={{ width: 'max-content', position: 'bottom-start' }}
        data={sources.length > 1 ? [all, ...boxes] : boxes}
        value={boxKey}
        onChange={(key) => key && onSelectBox(key)}
      />
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the arrow keys of the buttons inside */}
      <div className={classes.folders} onKeyDown={moveFocus}>
        {folders.map((folder) => {
          const key = folderKey(folder);
          // The category goes before the role, so a folder that has both gets the tag.
          const Icon = folder.gmailCategory ? IconTag : folder.role ? icons[folder.role] : IconFolder;
          return (
            <button
              key={key}
              type="button"
              className={classes.folder}
              style={{ paddingLeft: `${0.5 + folder.depth}rem` }}
              aria-current={key === activeFolder}
              data-drop={(target && folderKey(target) === key) || undefined}
              onClick={() => onSelectFolder(key)}
              onDragOver={(event) => {
                // A browser refuses a drop unless dragover is cancelled. Returning early is
                // therefore what keeps onDrop from being called for this folder.
                if (!canDrop(folder)) return;
                event.preventDefault();
                // Dragover repeats during a drag, so the mark comes back after a dragleave that
                // only came from crossing the icon or the label.
                setTarget(folder);
              }}
              onDragLeave={() => setTarget(null)}
              onDrop={(event) => {
                event.preventDefault();
                // A drop fires no dragleave, so the mark has to be cleared here too.
                setTarget(null);
                onDrop(folder);
              }}
            >
              <Icon size={16} />
              <span className={classes.cut}>{folderLabel(folder)}</span>
              {folder.unread > 0 && <b>{folder.unread}</b>}
            </button>
          );
        })}
      </div>
    </nav>
  );
}
