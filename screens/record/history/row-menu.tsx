/*
 * Builds the menu of a history row from two sources: the actions that the row's kind offers, and
 * the rules that say where each action is allowed. `menuOf` joins them and keeps the order of
 * `rules`, so moving an entry there moves it in the menu. Mailing is decided here and not by the
 * kind, and deleting passes through a confirmation first. What an action throws or rejects with
 * ends up in a notification.
 */
import { ActionIcon, Menu } from '@mantine/core';
import { IconDots } from '@tabler/icons-react';
import { useTranslation } from 'react-i18next';
import { joined } from '#shared/documents/people.ts';
import { notifyError } from '../../data/notifications.ts';
import { type Text, text } from '../../data/text.ts';
import { Slots } from '../../shell/extensions.tsx';
import { RowMenu } from '../../ui/lists/row-menu.tsx';
import { confirm } from '../../ui/pages/confirm.tsx';
import { documentEmailDialog } from '../extension-points.ts';
import type { HistoryItem, RowAction, RowActions, RowHost } from './history-kind.ts';

interface Rule {
  label: Text;
  color?: string;
  /** "own": never on a colleague's row. "unlocked": not on a locked row either. */
  only?: 'own' | 'unlocked';
  /** Not on a document that another doctor wrote. */
  isAuthors?: true;
}

/** The row menu's entries in their order, and on which rows each is allowed. */
const rules: Record<RowAction, Rule> = {
  open: { label: text('historyRowMenu.open', 'Ouvrir') },
  restore: { label: text('historyRowMenu.restore', 'Reprendre dans la consultation'), only: 'own' },
  copy: { label: text('historyRowMenu.copy', 'Copier') },
  edit: { label: text('historyRowMenu.edit', 'Modifier'), only: 'unlocked', isAuthors: true },
  download: { label: text('historyRowMenu.download', 'Télécharger') },
  print: { label: text('historyRowMenu.print', 'Imprimer') },
  email: { label: text('historyRowMenu.sendByEmail', 'Envoyer par e-mail') },
  move: {
    label: text('historyRowMenu.move', 'Déplacer vers un autre patient'),
    only: 'unlocked',
  },
  saveAsChronic: { label: text('historyRowMenu.saveAsChronic', 'Garder comme traitement chronique') },
  checkCnsTransmission: {
    label: text('historyRowMenu.checkCnsTransmission', 'Vérifier la transmission CNS'),
    color: 'orange',
    only: 'own',
    isAuthors: true,
  },
  revoke: { label: text('historyRowMenu.revoke', 'Annuler'), color: 'orange', only: 'own', isAuthors: true },
  delete: { label: text('historyRowMenu.delete', 'Supprimer'), color: 'red', only: 'unlocked' },
};

/** Returns the actions that a kind offers and the row allows. */
export const menuOf = (
  { origin, author, isLocked }: Pick<HistoryItem, 'origin' | 'author' | 'isLocked'>,
  actions: RowActions,
) =>
  (Object.keys(rules) as RowAction[]).filter((action) => {
    const { only, isAuthors } = rules[action];
    // Either value of `only` bars a colleague's row, and "unlocked" bars a locked one too. On a
    // locked row of the doctor's own, `edit` and `delete` go but `revoke` stays. On a row with an
    // `author`, `edit` and `revoke` go but `delete` stays.
    return (
      actions[action] && !(isAuthors && author) && !(only && origin) && !(only === 'unlocked' && isLocked)
    );
  });

interface Props {
  item: HistoryItem;
  host: RowHost;
  /** Names the row for assistive technology. */
  name: string;
  isTabStop: boolean;
  /**
   * Left out for a row without a readable date, which then has no such entry.
   */
  filterByDay?(): void;
}

export function HistoryRowMenu({ item, host, name, isTabStop, filterByDay }: Props) {
  const { t } = useTranslation();
  return (
    <RowMenu
      transitionProps={{ duration: 0 }}
      button={
        <ActionIcon
          size="sm"
          tabIndex={isTabStop ? 0 : -1}
          aria-label={t('historyRowMenu.label', 'Actions : {{name}}', { name })}
        >
          <IconDots size={16} />
        </ActionIcon>
      }
    >
      {filterByDay && (
        <Menu.Item onClick={filterByDay}>
          {t('historyRowMenu.filterByDay', 'Afficher seulement ce jour')}
        </Menu.Item>
      )}
      <Actions item={item} host={host} name={name} />
    </RowMenu>
  );
}

/**
 * Calls the kind's hook in a component of its own inside the menu, so that `HistoryRowMenu`, drawn
 * for each row, doesn't run it itself. While this is mounted the item must keep its kind, since
 * another kind's `useActions` could call other hooks.
 */
function Actions({ item, host, name }: Pick<Props, 'item' | 'host' | 'name'>) {
  const { t } = useTranslation();
  const { document } = item;
  // `email` comes after the spread, so it replaces whatever the kind returns under that name. When
  // it is undefined, `menuOf` drops the entry.
  const actions: RowActions = {
    ...item.rows.useActions(item, host),
    // A colleague's document would leave from this doctor's mailbox, under this doctor's name.
    email:
      document && !item.origin
        ? () =>
            host.openDialog((onClose) => (
              <Slots point={documentEmailDialog} props={{ patientId: host.patientId, document, onClose }} />
            ))
        : undefined,
  };
  // The message repeats the row's name and its marks, so that the user sees which entry is about
  // to go.
  const confirmDelete = () =>
    confirm({
      title: t('historyRowMenu.confirmDelete', 'Êtes-vous sûr de vouloir supprimer ?'),
      message: joined(' · ', name, ...(item.marks ?? [])),
      yes: t('historyRowMenu.delete', 'Supprimer'),
    });
  // Being async, it turns an error thrown directly by an action into a rejection too, so the one
  // `catch` below covers both. If the user declines a deletion, it ends quietly without calling
  // the action.
  const run = async (action: RowAction) => {
    if (action !== 'delete' || (await confirmDelete())) await actions[action]?.();
  };
  return menuOf(item, actions).map((action) => (
    <Menu.Item key={action} color={rules[action].color} onClick={() => run(action).catch(notifyError)}>
      {t(rules[action].label.key, rules[action].label.french)}
    </Menu.Item>
  ));
}
