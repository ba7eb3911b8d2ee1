/*
 * Shows the editor's changes as a long table that reads its rows page by page. The first page
 * gives the total count, from which one key per row is made; each row then asks for the page it
 * lies on. Opening a row puts its entry into a dialog with the data before and after. The filter
 * by table is part of every request, so a new filter leads to a new count and new pages.
 */
import { Code } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { printedMoment } from '#shared/dates.ts';
import { type AnswerOf, fetchAnswer, useAnswer } from '../data/operations.ts';
import { type Key, LongTable } from '../ui/lists/long-table.tsx';
import { Dialog } from '../ui/pages/dialog.tsx';
import { Answered, Empty } from '../ui/pages/states.tsx';

/**
 * The requests and the index arithmetic below must use the same size, or rows would show up in the
 * wrong places.
 */
const PAGE = 100;

type Entry = AnswerOf<'get-db-editor-log'>['rows'][number];

/** What was changed with the editor, the newest first. */
export function EditorLog() {
  const { t } = useTranslation();
  const [table, setTable] = useState('');
  // A position in the list and not the id of an entry, as the keys of the table are the indexes
  // from 0 to totalCount - 1.
  const [chosen, setChosen] = useState<Key | null>(null);
  const [opened, setOpened] = useState<Entry | null>(null);
  // A blank filter is sent as null, for no filter. While one is set, the table is drawn even with
  // no rows found, since the field to clear it sits in the table's header.
  const wanted = { pageSize: PAGE, table: table.trim() || null };
  const first = useAnswer('get-db-editor-log', { ...wanted, page: 0 });
  // Row 250 is row 50 of page 2. The data is undefined while its page is loading, or if the page
  // has become shorter.
  const useRow = (index: number) => {
    const { data, error } = useAnswer('get-db-editor-log', { ...wanted, page: Math.floor(index / PAGE) });
    return { data: data?.rows[index % PAGE], error };
  };
  // The row may not be at hand here, so its page is asked for again by the same arithmetic. If the
  // entry isn't there, null keeps the dialog closed.
  async function open(index: number) {
    const { rows } = await fetchAnswer('get-db-editor-log', { ...wanted, page: Math.floor(index / PAGE) });
    setOpened(rows[index % PAGE] ?? null);
  }
  return (
    <Answered by={first}>
      {({ totalCount }) => (
        <>
          {(totalCount > 0 || wanted.table) && (
            <LongTable<Entry>
              label={t('dbEditor.log', 'Journal')}
              columns={[
                {
                  title: t('dbEditor.at', 'Quand'),
                  show: ({ created_at }) => printedMoment(created_at),
                  width: '10rem',
                  isUnsorted: true,
                },
                {
                  title: t('dbEditor.table', 'Table'),
                  show: (entry) => entry.table_name,
                  width: '14rem',
                  isUnsorted: true,
                  filter: { value: table, onChange: setTable },
                },
                {
                  title: t('dbEditor.operation', 'Opération'),
                  show: (entry) => entry.operation,
                  width: '7rem',
                  isUnsorted: true,
                },
                {
                  title: t('dbEditor.key', 'Clé'),
                  show: (entry) => entry.row_id,
                  width: '8rem',
                  isUnsorted: true,
                },
                { title: t('dbEditor.before', 'Avant'), show: (entry) => entry.old_data, isUnsorted: true },
                { title: t('dbEditor.after', 'Après'), show: (entry) => entry.new_data, isUnsorted: true },
              ]}
              keys={Array.from({ length: totalCount }, (_, index) => index)}
              useRow={useRow}
              list={JSON.stringify(wanted)}
              order={null}
              onOrder={() => {}}
              chosen={chosen}
              onChoose={setChosen}
              onOpen={(index) => open(Number(index))}
            />
          )}
          {!totalCount && <Empty>{t('dbEditor.logEmpty', 'Rien n’a été changé ici.')}</Empty>}
          {opened && (
            <Dialog
              size="wide"
              title={`${opened.operation} · ${opened.table_name}`}
              onClose={() => setOpened(null)}
            >
              {[opened.old_data, opened.new_data].map(
                (data) =>
                  data && (
                    <Code key={data} block mb="sm">
                      {data}
                    </Code>
                  ),
              )}
            </Dialog>
          )}
        </>
      )}
    </Answered>
  );
}
