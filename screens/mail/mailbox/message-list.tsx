/*
 * Shows the search field, the filter chips and a virtual list of message rows. Query, filters and
 * selection come from the session and the rows from the list store, so typing or switching a chip
 * only writes to the session, and the parent answers with the list that fits. The patients filter
 * is the exception: it hides loaded rows here, without the store knowing. The component asks the
 * store for further pages while the end of the rows is in sight. Clicks, keys and drags become
 * rows that go to the parent or to the message actions.
 */
import { ActionIcon, Button, Chip, Group, Stack, Text, TextInput } from '@mantine/core';
import { IconFlag, IconFlagFilled, IconPaperclip, IconSearch } from '@tabler/icons-react';
import { useVirtualizer } from '@tanstack/react-virtual';
import { type KeyboardEvent, type MouseEvent, type ReactNode, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { joined } from '#shared/documents/people.ts';
import { useSlice } from '../../data/observable.ts';
import { useDelayElapsed } from '../../ui/pages/delay-elapsed.ts';
import { Empty, Loading } from '../../ui/pages/states.tsx';
import { MailFailure } from '../failure.tsx';
import { folderLabel, formatMailListDate, subjectOf } from '../format.ts';
import { type ScopePatient, useSenderPatients } from '../scope.ts';
import type { MessageActions } from './actions.ts';
import { type Box, boxOf, folderOf, isOutgoing } from './folders.ts';
import type { MessageListStore, MessageRow } from './list-store.ts';
import classes from './mailbox.module.css';
import { type MailSession, noFilters } from './session.ts';

interface Props {
  session: MailSession;
  list: MessageListStore;
  boxes: Box[];
  actions: MessageActions;
  isWideSearch: boolean;
  onOpen(row: MessageRow): void;
  /**
   * Gets the dragged rows at the start and an empty array at the end, whether or not they were
   * dropped.
   */
  onDrag(rows: MessageRow[]): void;
  /** The failures of whole mailboxes. */
  children: ReactNode;
}

/**
 * No row is measured, so this estimate is the real height of each: 100 rows make a list of 7200
 * pixels. The three lines of a row have to fit into it.
 */
const ROW_HEIGHT = 72;
/** How many pages load by themselves in a row without adding to the list, as under the patients filter. */
const MOST_FRUITLESS_PAGES = 5;

/** The search, the filters and the rows. Only the rows in sight are drawn. */
export function MessageList({
  session,
  list,
  boxes,
  actions,
  isWideSearch,
  onOpen,
  onDrag,
  children,
}: Props) {
  const { t } = useTranslation();
  const { query, filters, searchesFolder, selected } = useSlice(session, (all) => all);
  const { rows: loaded, isLoading, awaited, hasMore, errors } = useSlice(list, (all) => all);
  // Takes the senders of all loaded rows, not just those drawn, because the patients filter needs
  // an answer for each of them.
  const patientsOf = useSenderPatients(loaded.map(({ from }) => from?.address ?? ''));
  // From here on `rows` is what the user sees, and all indexes refer to it. It can be empty while
  // the store holds many messages and has more.
  const rows = filters.patients ? loaded.filter(({ from }) => patientsOf(from?.address).length > 0) : loaded;
  const scroller = useRef<HTMLDivElement>(null);
  const virtual = useVirtualizer({
    count: rows.length,
    getScrollElement: () => scroller.current,
    estimateSize: () => ROW_HEIGHT,
    overscan: 8,
  });
  // These include up to 8 rows beyond the visible ones on either side.
  const inSight = virtual.getVirtualItems();

  const [fruitless, setFruitless] = useState(0);
  // The filtered rows are counted, so a page whose messages the patients filter all hides does not
  // reset the number.
  useEffect(() => setFruitless(0), [list, rows.length]);
  // The scrolling element outlives a change of list, and would otherwise keep the position of the
  // old one.
  useEffect(() => void scroller.current?.scrollTo(0, 0), [list]);
  // With 40 rows this is true once index 39 is drawn, which the overscan brings about 8 rows
  // early. Without rows it compares -1 with -1 and is true as well, so a list that the filter has
  // emptied still asks for more.
  const isEndInSight = (inSight.at(-1)?.index ?? -1) >= rows.length - 1;
  const wantsMore = hasMore && !isLoading && isEndInSight;
  useEffect(() => {
    // The counts 0 to 4 each load a page, and at 5 the loading stops. The button under the rows
    // sets the count to 0, which runs this effect again.
    if (!wantsMore || fruitless >= MOST_FRUITLESS_PAGES) return;
    setFruitless(fruitless + 1);
    // The store reports that it is loading before this call returns. That turns wantsMore off
    // until the page is in, so the raised count does not ask for a second page at once.
    void list.loadMore();
  }, [wantsMore, fruitless, list]);

  function click(row: MessageRow, { ctrlKey, metaKey, shiftKey }: MouseEvent) {
    const keys = rows.map(({ key }) => key);
    // The first selected key is the anchor of a range. Its index is -1 if nothing is selected or
    // its row is no longer listed, and a shift click is then treated like a click without shift.
    const [anchor, at] = [keys.indexOf(selected[0] ?? ''), keys.indexOf(row.key)];
    // A single row that is left opens as if it had been clicked.
    const select = (chosen: string[]) => {
      // An empty choice, or a single key whose row is gone, opens nothing and only sets the
      // selection.
      const only = chosen.length === 1 && rows.find(({ key }) => key === chosen[0]);
      return only ? onOpen(only) : session.set({ selected: chosen, opened: null });
    };
    // The reversal keeps the anchor first. With rows a, b, c, d and the anchor d, a shift click on
    // b selects d, c, b, so the next shift click still measures from d. The range replaces what
    // was selected before.
    if (shiftKey && anchor >= 0 && anchor !== at)
      select(anchor < at ? keys.slice(anchor, at + 1) : keys.slice(at, anchor + 1).reverse());
    else if ((ctrlKey || metaKey) && selected.length)
      select(selected.includes(row.key) ? selected.filter((key) => key !== row.key) : [...selected, row.key]);
    else onOpen(row);
  }
  // A row outside the selection is acted on alone, and the selection stays as it is. Otherwise all
  // selected rows still in the list come along, in list order.
  const withSelected = (row: MessageRow) =>
    selected.includes(row.key) ? rows.filter(({ key }) => selected.includes(key)) : [row];
  // Finds only rows that are drawn, and does nothing past either end. The overscan keeps the
  // neighbours of a visible row in the document, and the first button of a row is the one that
  // opens it.
  const focusRow = (index: number) =>
    scroller.current?.querySelector<HTMLElement>(`[data-index="${index}"] > button`)?.focus();
  function onKey(index: number, event: KeyboardEvent) {
    // Delete moves down like the arrow, so that the focus has somewhere to go when the row
    // disappears.
    const step = { ArrowDown: 1, ArrowUp: -1, Delete: 1 }[event.key];
    // Other keys keep their usual effect. A held Delete counts once, or it would run down the list
    // and remove message after message.
    if (!step || (event.key === 'Delete' && event.repeat)) return;
    event.preventDefault();
    // The focus moves before the removal, while the row and its neighbour are both still drawn.
    focusRow(index + step);
    if (event.key === 'Delete') void actions.remove(withSelected(rows[index]!));
  }
  // The folder is named only in a wide search, where rows can come from different folders. The
  // mailbox is named by the part of its address before the @, and only if several are shown.
  const badgeOf = (row: MessageRow) => {
    const folder = isWideSearch && folderOf(boxes, row);
    return joined(
      ' · ',
      folder ? folderLabel(folder) : '',
      boxes.length > 1 ? boxOf(boxes, row)?.source.account.email.split('@')[0] : '',
    );
  };

  const filterNames = {
    unread: t('mail.filters.unread', 'Non lus'),
    patients: t('mail.filters.patients', 'Patients'),
    flagged: t('mail.filters.flagged', 'Suivis'),
  };
  const isFiltered = Object.values(filters).includes(true);
  // A mailbox with neither folders nor an error is still on its way, even if the store is loading
  // nothing. Without this the list could claim to be empty too early.
  const isWaiting = isLoading || boxes.some(({ folders, error }) => !folders && !error);
  // Once its folders are known, a mailbox counts as awaited while the store has not had a first
  // page for it. Before that it is awaited unless it has failed.
  const isAwaited = ({ source, folders, error }: Box) =>
    folders
      ? awaited.some((part) => part.doctor === source.doctor && part.accountId === source.account.id)
      : !error;
  // A failure keeps the text for an empty folder away, since nobody knows what the failed mailbox
  // holds.
  const hasFailed = errors.length > 0 || boxes.some(({ error }) => error);
  const search = t('mail.search', 'Rechercher dans les e-mails');
  // Below the rows, the button is for the point where automatic loading has stopped. The loading
  // sign appears only if more is to come or no row is shown, so a background refresh of a complete
  // list does not flicker. The retry of a failed part matches the part object itself, so the other
  // accounts are not asked again.
  return (
    <div className={classes.list}>
      <Stack gap="sm" p="sm">
        <TextInput
          type="search"
          aria-label={search}
          placeholder={search}
          leftSection={<IconSearch size={16} />}
          value={query}
          onChange={(event) => session.set({ query: event.currentTarget.value })}
          onKeyDown={({ key }) => key === 'ArrowDown' && focusRow(0)}
        />
        <Group gap="xs">
          {(['unread', 'patients', 'flagged'] as const).map((name) => (
            <Chip
              key={name}
              size="xs"
              checked={filters[name]}
              onChange={(isOn) => session.set({ filters: { ...filters, [name]: isOn } })}
            >
              {filterNames[name]}
            </Chip>
          ))}
          {query && (
            <Chip
              size="xs"
              checked={searchesFolder}
              onChange={(isOn) => session.set({ searchesFolder: isOn })}
            >
              {t('mail.filters.folder', 'Ce dossier')}
            </Chip>
          )}
        </Group>
        {children}
        {boxes.length > 1 &&
          boxes
            .filter(isAwaited)
            .map(({ source }) => <SlowMailbox key={source.key} email={source.account.email} />)}
        {errors.map(({ part, error }) => (
          <MailFailure
            key={`${part.doctor}:${part.accountId}`}
            error={error}
            retry={() => list.refresh((other) => other === part)}
          />
        ))}
      </Stack>
      <div ref={scroller} className={classes.rows}>
        <ul aria-label={t('mail.messages', 'Messages')} style={{ height: virtual.getTotalSize() }}>
          {inSight.map(({ index, start, size }) => {
            const row = rows[index]!;
            // The first selected row and the first drawn one take part in tabbing, and the arrows
            // reach the rest. The first drawn row keeps the list reachable when the selected row
            // is scrolled away and not in the document.
            const tabIndex = row.key === selected[0] || index === inSight[0]?.index ? 0 : -1;
            return (
              <li
                key={row.key}
                className={classes.row}
                style={{ top: start, height: size }}
                data-index={index}
                data-unread={!row.seen || undefined}
              >
                <button
                  type="button"
                  className={classes.open}
                  draggable
                  tabIndex={tabIndex}
                  aria-current={selected.includes(row.key)}
                  onClick={(event) => click(row, event)}
                  onKeyDown={(event) => onKey(index, event)}
                  onDragStart={() => onDrag(withSelected(row))}
                  onDragEnd={() => onDrag([])}
                >
                  <RowLines
                    row={row}
                    isOutgoing={row.draft || isOutgoing(boxes, row)}
                    patients={patientsOf(row.from?.address)}
                    badge={badgeOf(row)}
                  />
                </button>
                <ActionIcon
                  size="sm"
                  className={classes.flag}
                  tabIndex={tabIndex}
                  aria-label={t('mail.flag', 'Suivre')}
                  aria-pressed={row.flagged}
                  onClick={() => actions.setFlags([row], { flagged: !row.flagged })}
                >
                  {row.flagged ? (
                    <IconFlagFilled size={14} color="var(--accent-text)" />
                  ) : (
                    <IconFlag size={14} />
                  )}
                </ActionIcon>
              </li>
            );
          })}
        </ul>
        {!isEndInSight ? null : hasMore && !isLoading ? (
          <Button variant="subtle" fullWidth onClick={() => setFruitless(0)}>
            {t('mail.showMore', 'Afficher la suite')}
          </Button>
        ) : isWaiting && (hasMore || !rows.length) ? (
          <Loading height="4rem" />
        ) : (
          !rows.length &&
          !hasFailed && (
            <Empty
              action={
                isFiltered && (
                  <Button variant="default" onClick={() => session.set({ filters: noFilters })}>
                    {t('topToolbar.resetTooltip', 'Effacer les filtres')}
                  </Button>
                )
              }
            >
              {query || isFiltered
                ? t('mail.noResults', 'Aucun résultat.')
                : t('mail.noMessages', 'Ce dossier est vide.')}
            </Empty>
          )
        )}
      </div>
    </div>
  );
}

/** The list shows what the other mailboxes have, and would seem complete. */
function SlowMailbox({ email }: { email: string }) {
  const { t } = useTranslation();
  // The list mounts this only while the mailbox is awaited, so one that answers within a second
  // never shows the notice.
  if (!useDelayElapsed(1000)) return null;
  return (
    <Text size="sm" c="dimmed" role="status">
      {t('mail.mailboxLoading', '{{email}} se charge…', { email })}
    </Text>
  );
}

interface LinesProps {
  row: MessageRow;
  isOutgoing: boolean;
  patients: ScopePatient[];
  badge: string;
}

/**
 * The caller counts drafts as outgoing too, so they show their recipients, or a text saying that
 * there are none, in place of the sender.
 */
function RowLines({ row, isOutgoing, patients, badge }: LinesProps) {
  const { t } = useTranslation();
  const to = row.to.map(({ name, address }) => name || address).join(', ');
  // One address can belong to several patients. The set prints a name they share only once.
  const names = [...new Set(patients.map(({ name }) => name))].join(', ');
  return (
    <>
      <span>
        <span className={classes.cut} data-main>
          {!isOutgoing
            ? row.from?.name || row.from?.address
            : to
              ? t('mail.toLine', 'À : {{to}}', { to })
              : t('mail.noRecipient', '(sans destinataire)')}
        </span>
        {names && (
          <small className={classes.tag} title={names}>
            {names}
          </small>
        )}
        <small>{formatMailListDate(row.date)}</small>
      </span>
      <span>
        {row.draft && <small className={classes.tag}>{t('mail.draftTag', 'Brouillon')}</small>}
        <span className={classes.cut} data-main>
          {subjectOf(row)}
        </span>
        {row.hasAttachments && (
          <IconPaperclip size={14} role="img" aria-label={t('mail.attachments', 'Pièces jointes')} />
        )}
      </span>
      <span>
        <small className={classes.cut}>{row.preview}</small>
        {badge && <small className={classes.tag}>{badge}</small>}
      </span>
    </>
  );
}
