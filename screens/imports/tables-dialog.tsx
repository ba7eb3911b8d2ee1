/*
 * Shows one table of an export at a time, with filters, sorting and pages. The dialog holds only
 * the choices; the rows come from a query that is built from all of them together, so filtering
 * and sorting cover the whole table and not just the page in view. Each choice that changes which
 * rows come first also sets the page back to 1. Filters pass through a debounce and filtersOf on
 * their way to the query, while table, page and order take effect at once.
 */
import { Button, Group, Pagination, Select, Stack, Table, Text, UnstyledButton } from '@mantine/core';
import { useDebouncedValue } from '@mantine/hooks';
import { IconArrowDown, IconArrowUp } from '@tabler/icons-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { formatNumber } from '../data/numbers.ts';
import { useAnswer } from '../data/operations.ts';
import { ColumnFilterButton } from '../ui/lists/column-filter.tsx';
import { Dialog } from '../ui/pages/dialog.tsx';
import { Answered } from '../ui/pages/states.tsx';
import type { LoadedImport } from './names.ts';

/**
 * Serves as the count of the query, as the factor of its offset and as the divisor for the number
 * of pages, so the three can't drift apart.
 */
const PAGE = 50;
/** A longer cell shows its beginning, and opens with a click. */
const LONGEST_SHOWN = 30;

/**
 * Filter text by column name. A column without a filter may be missing or hold an empty text;
 * filtersOf drops both.
 */
type Filters = Readonly<Record<string, string>>;

/** The export's tables as they are, to look up what became of a value. */
export function TablesDialog({ tables, onClose }: { tables: LoadedImport['tables']; onClose(): void }) {
  const { t } = useTranslation();
  // Opens on the first table of the list.
  const [table, setTable] = useState(tables[0]?.name ?? '');
  // The text exactly as typed, spaces included, because the filter fields show it back. Trimming
  // happens only in filtersOf.
  const [typed, setTyped] = useState<Filters>({});
  // Follows typed once 400 ms have passed without a change, so a word typed quickly costs one
  // query and not one for each letter.
  const [settled] = useDebouncedValue(typed, 400);
  // Counts from 1, as the pagination does; the offset is reckoned from it below.
  const [page, setPage] = useState(1);
  // The field names are those the query expects, since the object is spread into it. Null stands
  // for the export's own order and adds no fields.
  const [order, setOrder] = useState<{ sortBy: string; isDescending: boolean } | null>(null);
  // The long cell shown in full in a second dialog. It keeps a copy of the text, so it stays the
  // same if the rows behind it change.
  const [opened, setOpened] = useState<{ column: string; text: string } | null>(null);
  // Undefined for a column that isn't sorted, which leaves out both the aria-sort attribute and
  // the arrow.
  const directionOf = (name: string) =>
    order?.sortBy === name ? (order.isDescending ? 'descending' : 'ascending') : undefined;
  // Page 3 asks for offset (3 - 1) * 50 = 100, so rows 101 to 150. The filters come from the
  // settled text but need the typed one to be filled too: after "mar" becomes "mart" the query
  // keeps "mar" until the pause, whereas an emptied field drops its filter in the same render. The
  // previous answer stands in while the next one loads, so the headers with their filter buttons
  // needn't vanish between two queries.
  const answer = useAnswer(
    'read-import-table',
    { table, filters: filtersOf(typed, settled), offset: (page - 1) * PAGE, count: PAGE, ...order },
    { placeholderData: (before) => before },
  );
  /** A third click restores the export's order. */
  function sortBy(name: string) {
    // Another order puts other rows on each page, so reading starts again at the top.
    setPage(1);
    // Clicks on one column go from ascending to descending to none. A click on another column
    // starts that one ascending, whatever the direction was before.
    if (order?.sortBy !== name) setOrder({ sortBy: name, isDescending: false });
    else setOrder(order.isDescending ? null : { sortBy: name, isDescending: true });
  }
  return (
    <Dialog
      size="90%"
      title={t('imports.tablesTitle', 'Tables de l’export')}
      onClose={onClose}
      closeOnClickOutside
    >
      <Stack>
        <Select
          data-autofocus
          openOnFocus={false}
          searchable
          allowDeselect={false}
          w="20rem"
          label={t('imports.table', 'Table')}
          data={tables.map(({ name, rows }) => ({
            value: name,
            label: `${name} (${formatNumber(rows)})`,
          }))}
          value={table}
          onChange={(name) => {
            // The select doesn't allow deselecting, so the name isn't null here.
            setTable(name!);
            // Filters go by column name and would mean nothing in another table. As filtersOf also
            // looks at the typed text, the old ones are gone from the very next query, without
            // waiting for the pause.
            setTyped({});
            // The new table may have fewer pages: page 9 would start at row 401 of a table with
            // perhaps 30.
            setPage(1);
            // The sorted column may not exist in the new table.
            setOrder(null);
          }}
        />
        <Answered by={answer}>
          {({ columns, rows, total }) => (
            <>
              <Table.ScrollContainer minWidth="100%" maxHeight="60vh">
                <Table stickyHeader withRowBorders fz="sm">
                  <Table.Thead>
                    <Table.Tr>
                      {columns.map((name) => (
                        <Table.Th key={name} aria-sort={directionOf(name)}>
                          <Group gap={4} wrap="nowrap">
                            <Button
                              ml="calc(-1 * var(--button-padding-x))"
                              rightSection={
                                directionOf(name) &&
                                (order?.isDescending ? (
                                  <IconArrowDown size={14} />
                                ) : (
                                  <IconArrowUp size={14} />
                                ))
                              }
                              variant="subtle"
                              color="gray"
                              c="dimmed"
                              fw={500}
                              size="compact-sm"
                              onClick={() => sortBy(name)}
                            >
                              {name}
                            </Button>
                            <ColumnFilterButton
                              title={name}
                              value={typed[name] ?? ''}
                              onChange={(text) => {
                                // Copies the other columns' filters, so filters on several columns
                                // add up.
                                setTyped({ ...typed, [name]: text });
                                // Fewer rows may match than before, and the current page could
                                // then lie past the last one.
                                setPage(1);
                              }}
                            />
                          </Group>
                        </Table.Th>
                      ))}
                    </Table.Tr>
                  </Table.Thead>
                  <Table.Tbody>
                    {rows.map((cells, index) => (
                      <Table.Tr key={index}>
                        {cells.map((cell, at) => (
                          <Table.Td key={columns[at]} style={{ whiteSpace: 'nowrap' }}>
                            {cell.length > LONGEST_SHOWN ? (
                              <UnstyledButton
                                fz="inherit"
                                onClick={() => setOpened({ column: columns[at]!, text: cell })}
                              >
                                {cell.slice(0, LONGEST_SHOWN)}…
                              </UnstyledButton>
                            ) : (
                              cell
                            )}
                          </Table.Td>
                        ))}
                      </Table.Tr>
                    ))}
                  </Table.Tbody>
                </Table>
              </Table.ScrollContainer>
              <Group justify="space-between">
                <Text c="dimmed">
                  {t('imports.rows', 'Lignes : {{total}}', { total: formatNumber(total) })}
                </Text>
                {total > PAGE && (
                  <Pagination
                    total={Math.ceil(total / PAGE)}
                    value={page}
                    onChange={setPage}
                    getControlProps={(control) => ({ 'aria-label': control })}
                  />
                )}
              </Group>
            </>
          )}
        </Answered>
      </Stack>
      {opened && (
        <Dialog size="form" title={opened.column} onClose={() => setOpened(null)} closeOnClickOutside>
          <Text style={{ whiteSpace: 'pre-wrap', overflowWrap: 'anywhere' }}>{opened.text}</Text>
        </Dialog>
      )}
    </Dialog>
  );
}

/** What is typed counts after a pause; what is cleared, at once. */
const filtersOf = (typed: Filters, settled: Filters): Filters =>
  Object.fromEntries(
    Object.entries(settled).flatMap(([name, text]) =>
      text.trim() && typed[name]?.trim() ? [[name, text.trim()]] : [],
    ),
  );
