/*
 * Shows the list of incoming documents with its views, search, sorting, bulk marks and preview.
 * One query answers with the ids that match the search; the rows themselves are read in groups
 * around the index being drawn. Opening a row or one of its badges sets the opened document, which
 * mounts the preview over the list. A single filing object serves the rows and the preview, and
 * its dialogs are drawn here once. The search, the marks, the row being edited and the opened
 * document are all state of the page, so they outlive the rows they concern.
 */
import { Button, Group, Text, TextInput } from '@mantine/core';
import { useDebouncedValue } from '@mantine/hooks';
import { IconSearch } from '@tabler/icons-react';
import { keepPreviousData } from '@tanstack/react-query';
import { useEffect, useMemo, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { printedLocalMoment } from '#shared/dates.ts';
import { useAction, useAnswer } from '../../data/operations.ts';
import { text, type Text as Wording } from '../../data/text.ts';
import { Slots } from '../../shell/extensions.tsx';
import { type Key, keysAround, LongTable, type Order, type TableColumn } from '../../ui/lists/long-table.tsx';
import { ListPage } from '../../ui/pages/layouts.tsx';
import { Answered, Empty, Loading } from '../../ui/pages/states.tsx';
import { incomingPageActions, incomingPageNotices } from '../extension-points.ts';
import { useFileLabels } from '../labels.ts';
import type { DocumentView } from '../stored/stored-document.ts';
import { DocumentCell, NoticeActions, PatientCell } from './cells.tsx';
import { IncomingDocumentPreview } from './incoming-preview.tsx';
import type { Notice } from './notice.ts';
import { useFiling } from './use-filing.ts';

/**
 * The keys are sent as the view of the search, so they have to be values that find-notifications
 * knows. Their order is the order of the buttons in the toolbar.
 */
const views = {
  new: text('notificationsPage.views.new', 'Nouveaux'),
  important: text('notificationsPage.views.important', 'Importants'),
  unfiled: text('notificationsPage.noPatient', 'Sans patient'),
  read: text('notificationsPage.views.read', 'Lus'),
};
type View = keyof typeof views;

const imaging = text('notificationsPage.sources.imaging', 'Imagerie');
const scanner = text('notificationsPage.sources.scan', 'Scanner');
/**
 * Maps the stored source of a file to its wording. Several sources may share one: both kinds of
 * scan read as the scanner, and the last three entries as imaging.
 */
const sources: Record<string, Wording> = {
  regibox: text('notificationsPage.sources.lab', 'Laboratoire'),
  scan: scanner,
  'scan-ai': scanner,
  upload: text('notificationsPage.sources.upload', 'Fichier'),
  'from-patient': text('notificationsPage.patient', 'Patient'),
  dicom: imaging,
  dbswin: imaging,
  sidexis: imaging,
};

/** What the columns are sorted by, from left to right. */
const sorts = ['date', 'title', 'patient', 'source'] as const;

/** The documents that have arrived and wait to be read and filed. */
export function IncomingDocumentsPage() {
  const { t } = useTranslation();
  const [view, setView] = useState<View>('new');
  const [typed, setTyped] = useState('');
  // The search follows the field 200 ms after the last change. Trimming comes before the delay, so
  // a space typed at the end doesn't start a new search.
  const [q] = useDebouncedValue(typed.trim(), 200);
  const [order, setOrder] = useState<Order | null>(null);
  // The index of the sorted column picks the name from sorts: column 2 gives 'patient'. With no
  // order chosen yet, this falls back to column 0, descending, which puts the latest date first.
  const search = { view, q, sort: sorts[order?.column ?? 0], descending: order?.descending ?? true };
  // The previous ids stay while a new search is under way, so the table isn't emptied at each
  // change of view or text.
  const found = useAnswer('find-notifications', search, { placeholderData: keepPreviousData });
  // Read before the table is there, which would otherwise draw its rows twice: empty, then filled.
  const firstRows = useNoticePage(found.data ?? [], 0);
  const [chosen, setChosen] = useState<Key | null>(null);
  const [marked, setMarked] = useState<ReadonlySet<Key>>(new Set());
  // Marks aren't cleared when the search changes, so they may concern documents that are no longer
  // listed. Only those still found are shown and sent: with 4, 7 and 9 marked and 7 gone from the
  // list, the bulk button acts on 4 and 9.
  const shownMarked = useMemo(
    () => new Set(found.data?.filter((id) => marked.has(id))),
    [found.data, marked],
  );
  // The view is set when a badge was clicked and left out when the row itself was opened. The
  // preview then picks the first view on its own.
  const [opened, setOpened] = useState<{ id: number; view?: DocumentView } | null>(null);
  // A single id, so starting to edit one row ends the editing of another.
  const [editedId, setEditedId] = useState<number | null>(null);
  const filing = useFiling();
  // Asked here, so that the labels come before the rows do.
  const { labelsById: labels } = useFileLabels();

  const list = useRef<HTMLDivElement>(null);
  // True when there are rows to move through and neither a patient field nor the preview is open.
  // It turns false when one of them opens and true again when it closes, which runs the effect
  // below and brings the keyboard back to the table.
  const isListInUse = Boolean(found.data?.length) && !firstRows.isPending && editedId === null && !opened;
  // The focus isn't taken from someone who is typing in the search field or working in a dialog.
  // Without preventScroll, the browser could scroll the page to the grid.
  useEffect(() => {
    if (isListInUse && !document.activeElement?.closest('input, [role=dialog]'))
      list.current?.querySelector<HTMLElement>('[role=grid]')?.focus({ preventScroll: true });
  }, [isListInUse]);

  // Keep the order in step with sorts, which names these columns by their index. A column inserted
  // in one place alone would sort by the wrong value.
  const columns: TableColumn<Notice>[] = [
    {
      title: t('historyColumn.date', 'Date'),
      width: '9.5rem',
      show: ({ created_at }) => printedLocalMoment(created_at),
    },
    {
      title: t('notificationsPage.document', 'Document'),
      show: (notice) => (
        <DocumentCell
          {...{ notice, labels }}
          onOpen={(view) => setOpened({ id: notice.notification_id, view })}
        />
      ),
    },
    {
      title: t('notificationsPage.patient', 'Patient'),
      isName: true,
      width: '24%',
      show: (notice) => (
        <PatientCell
          {...{ notice, filing }}
          isEditing={editedId === notice.notification_id}
          setEditing={(isEditing) => setEditedId(isEditing ? notice.notification_id : null)}
        />
      ),
    },
    {
      title: t('notificationsPage.source', 'Origine'),
      width: '8rem',
      room: 'some',
      // A source that isn't in the table shows its stored name as it is.
      show: ({ file_source }) => {
        const source = sources[file_source ?? ''];
        return source ? t(source.key, source.french) : file_source;
      },
    },
  ];
  const searchLabel = t('notificationsPage.search', 'Titre, note ou patient');
  return (
    <ListPage
      ref={list}
      actions={
        <>
          <Slots point={incomingPageActions} props={{}} />
          <TextInput
            w="18rem"
            leftSection={<IconSearch size={16} />}
            aria-label={searchLabel}
            placeholder={searchLabel}
            value={typed}
            onChange={({ currentTarget }) => setTyped(currentTarget.value)}
          />
        </>
      }
      toolbar={
        <>
          <Group gap="xs">
            {(Object.keys(views) as View[]).map((each) => (
              <Button
                key={each}
                aria-pressed={each === view}
                variant={each === view ? 'light' : 'subtle'}
                color={each === view ? undefined : 'gray'}
                onClick={() => setView(each)}
              >
                {t(views[each].key, views[each].french)}
              </Button>
            ))}
          </Group>
          {shownMarked.size > 0 && (
            <BulkMark ids={[...shownMarked]} isRead={view !== 'read'} onDone={() => setMarked(new Set())} />
          )}
        </>
      }
    >
      <Slots point={incomingPageNotices} props={{}} />
      <Answered
        by={found}
        empty={
          <Empty>
            {q || view !== 'new'
              ? t('ui.nothing', 'Rien à afficher.')
              : t(
                  'notificationsPage.empty',
                  'Tout est lu. Les résultats et les scans qui arrivent s’affichent ici.',
                )}
          </Empty>
        }
      >
        {(ids) =>
          firstRows.isPending ? (
            <Loading />
          ) : (
            <LongTable
              label={t('notificationsPage.title', 'Documents reçus')}
              list={JSON.stringify(search)}
              keys={ids}
              useRow={(index) => useNotice(ids, index)}
              {...{ columns, order, chosen }}
              actions={(notice) => (
                <NoticeActions
                  {...{ notice, filing }}
                  onEditPatient={() => setEditedId(notice.notification_id)}
                />
              )}
              actionsWidth="8.5rem"
              onOrder={setOrder}
              onChoose={setChosen}
              onOpen={(id) => setOpened({ id: Number(id) })}
              marked={shownMarked}
              onMark={setMarked}
            />
          )
        }
      </Answered>
      {opened && (
        <IncomingDocumentPreview
          key={opened.id}
          noticeId={opened.id}
          startView={opened.view}
          filing={filing}
          onClose={() => setOpened(null)}
        />
      )}
      {filing.dialogs.form}
      {filing.dialogs.menu}
    </ListPage>
  );
}

/**
 * Asks for a group of ids around the index and not for a single row, so that neighbours can share
 * one answer. The page calls it with index 0 for the first rows, and the table's rows go through
 * it too.
 */
function useNoticePage(ids: readonly number[], index: number) {
  const page = { ids: keysAround(ids, index) };
  return useAnswer('get-notification-rows', page, {
    placeholderData: keepPreviousData,
    enabled: ids.length > 0,
  });
}

/** A row keeps what it shows while its page is read again, so that a patient who is being typed in it isn't lost. */
function useNotice(ids: readonly number[], index: number) {
  const { data, error } = useNoticePage(ids, index);
  // Looked up by id and not by position, because the kept answer may belong to another group or an
  // earlier order. If the id isn't in it, data is undefined until the right answer arrives.
  return { data: data?.findLast((row) => row.notification_id === ids[index]), error };
}

/**
 * The caller passes isRead as the state to set: false in the view of read documents, where the
 * button marks them as unread, and true in the other views.
 */
function BulkMark({ ids, isRead, onDone }: { ids: number[]; isRead: boolean; onDone(): void }) {
  const { t } = useTranslation();
  // The marks are cleared on success only, so after a failure the same documents are still chosen
  // for another try.
  const mark = useAction('mark-notifications', { onSuccess: onDone });
  return (
    <Group gap="md" ml="auto">
      <Text role="status">
        {t('notificationsPage.selectedCount', {
          count: ids.length,
          defaultValue_one: '{{count}} document choisi',
          defaultValue_other: '{{count}} documents choisis',
        })}
      </Text>
      <Button loading={mark.isPending} onClick={() => mark.mutate({ ids, isRead })}>
        {isRead
          ? t('notificationsPage.markRead', 'Marquer comme lu')
          : t('notificationsPage.markUnread', 'Marquer comme non lu')}
      </Button>
    </Group>
  );
}
