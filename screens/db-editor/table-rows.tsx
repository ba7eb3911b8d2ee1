/*
 * Lets the user pick a database table and browse, sort, filter and edit its rows. The picker holds
 * the table name and mounts a fresh row list for each choice, so order, filters and selection
 * don't carry over to another table. The row list first asks for page 0 to learn the total, then
 * hands the table widget one position per row and a hook that reads the page around a position.
 * Sort and filters go into the same request object, so page reads and opening a row agree on what
 * a position means.
 */
import { Button, Group, Select, Text } from '@mantine/core';
import { useDebouncedValue } from '@mantine/hooks';
import { IconPlus } from '@tabler/icons-react';
import { keepPreviousData } from '@tanstack/react-query';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { type AnswerOf, fetchAnswer, useAnswer } from '../data/operations.ts';
import { type Key, LongTable, type Order } from '../ui/lists/long-table.tsx';
import { Answered, Empty } from '../ui/pages/states.tsx';
import { Cell } from './cell.tsx';
import { RowDialog } from './row-dialog.tsx';

/**
 * Rows per request. The same number is sent as pageSize and used to turn a position into page and
 * offset, so the two must stay equal.
 */
const PAGE = 100;
const COLUMN_REM = 11;

type Row = AnswerOf<'get-db-editor-rows'>['rows'][number];

/** The rows of a table, which are read from the database as they come into view. */
export function TableRows() {
  const { t } = useTranslation();
  const tables = useAnswer('get-db-editor-tables', {});
  const [table, setTable] = useState<string | null>(null);
  return (
    <Answered by={tables}>
      {(names) => (
        <>
          <Group mb="sm">
            <Select
              searchable
              autoFocus
              openOnFocus={false}
              w="20rem"
              aria-label={t('dbEditor.table', 'Table')}
              placeholder={t('dbEditor.chooseTable', 'Choisir une table')}
              data={names}
              value={table}
              onChange={setTable}
            />
          </Group>
          {table ? (
            <RowsOf key={table} table={table} />
          ) : (
            <Empty>{t('dbEditor.noTable', 'Choisissez une table pour voir ses lignes.')}</Empty>
          )}
        </>
      )}
    </Answered>
  );
}

function RowsOf({ table }: { table: string }) {
  const { t } = useTranslation();
  // Holds a column position, not a name; it is translated to the name when the request is built.
  const [order, setOrder] = useState<Order | null>(null);
  const [typed, setTyped] = useState<Record<string, string>>({});
  // The inputs show `typed` at once, while requests wait until typing has paused for 200 ms.
  const [filters] = useDebouncedValue(typed, 200);
  const [chosen, setChosen] = useState<Key | null>(null);
  // A row opens the dialog on its key, 'new' opens it without one, and null keeps it closed.
  const [edited, setEdited] = useState<Row | 'new' | null>(null);
  const structure = useAnswer('get-db-editor-columns', { table });
  // Empty until the structure arrives. The sort column is looked up in this list, so an order must
  // refer to a column in it.
  const columns = structure.data?.columns ?? [];
  const wanted = {
    table,
    pageSize: PAGE,
    sortColumn: order && columns[order.column]!.name,
    sortDirection: order?.descending ? 'desc' : 'asc',
    filters: Object.entries(filters).map(([id, value]) => ({ id, value })),
  };
  // Keeps the former answer on screen while a changed sort or filter loads, so the table and its
  // filter inputs stay mounted during typing.
  const first = useAnswer(
    'get-db-editor-rows',
    { ...wanted, page: 0 },
    { placeholderData: keepPreviousData },
  );
  // A hook, because it calls useAnswer. Position 250 is read from page 2 at offset 50; data stays
  // undefined until that page is there.
  const useRow = (index: number) => {
    const page = Math.floor(index / PAGE);
    const { data, error } = useAnswer('get-db-editor-rows', { ...wanted, page });
    return { data: data?.rows[index % PAGE], error };
  };
  // Fetches with the current sort and filters, so the position finds the same row as in the list.
  async function openRow(index: number) {
    const { rows } = await fetchAnswer('get-db-editor-rows', { ...wanted, page: Math.floor(index / PAGE) });
    // A position past the end of the returned page opens nothing.
    setEdited(rows[index % PAGE] ?? null);
  }
  return (
    <>
      <Group mb="sm" justify="space-between">
        <Text c="dimmed">
          {first.data &&
            t('dbEditor.rows', {
              count: first.data.totalCount,
              defaultValue_one: '{{count}} ligne',
              defaultValue_other: '{{count}} lignes',
            })}
        </Text>
        <Button variant="default" leftSection={<IconPlus size={16} />} onClick={() => setEdited('new')}>
          {t('dbEditor.newRow', 'Nouvelle ligne')}
        </Button>
      </Group>
      <Answered by={first}>
        {({ totalCount }) => (
          <LongTable<Row>
            label={table}
            columns={columns.map(({ name }) => ({
              title: name,
              show: ({ values }) => <Cell value={values[name]} />,
              filter: {
                value: typed[name] ?? '',
                // A cleared filter stays in the record as an empty string and is still sent with
                // the request.
                onChange: (text) => setTyped({ ...typed, [name]: text }),
              },
            }))}
            minWidth={`${columns.length * COLUMN_REM}rem`}
            keys={Array.from({ length: totalCount }, (_, index) => index)}
            useRow={useRow}
            list={JSON.stringify(wanted)}
            {...{ order, chosen }}
            onOrder={setOrder}
            onChoose={setChosen}
            onOpen={(index) => openRow(Number(index))}
          />
        )}
      </Answered>
      {edited && structure.data && (
        <RowDialog
          table={table}
          columns={columns}
          rowKey={edited === 'new' ? null : edited.key}
          onClose={() => setEdited(null)}
        />
      )}
    </>
  );
}
