import { Button, Group, Pagination, Select, Stack, Table, Text, TextInput } from '@mantine/core';
import { useDebouncedValue } from '@mantine/hooks';
import { IconArrowDown, IconArrowUp } from '@tabler/icons-react';
import i18next from 'i18next';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useAnswer } from '../data/operations.ts';
import { Dialog } from '../ui/dialog.tsx';
import { Answered } from '../ui/states.tsx';
import type { LoadedImport } from './names.ts';

const PAGE = 100;

/** The export's tables as they are, to look up what became of a value. */
export function TablesDialog({ tables, onClose }: { tables: LoadedImport['tables']; onClose(): void }) {
  const { t } = useTranslation();
  const [table, setTable] = useState(tables[0]?.name ?? '');
  const [typed, setTyped] = useState('');
  const [q] = useDebouncedValue(typed, 300);
  const [page, setPage] = useState(1);
  const [order, setOrder] = useState<{ sortBy: string; isDescending: boolean } | null>(null);
  const directionOf = (name: string) =>
    order?.sortBy === name ? (order.isDescending ? 'descending' : 'ascending') : undefined;
  const answer = useAnswer(
    'read-import-table',
    { table, q, offset: (page - 1) * PAGE, count: PAGE, ...order },
    { placeholderData: (before) => before },
  );
  return (
    <Dialog
      size="90%"
      title={t('imports.tablesTitle', 'Tables de l’export')}
      onClose={onClose}
      closeOnClickOutside
    >
      <Stack>
        <Group align="end">
          <Select
            searchable
            allowDeselect={false}
            w="20rem"
            label={t('imports.table', 'Table')}
            data={tables.map(({ name, rows }) => ({
              value: name,
              label: `${name} (${rows.toLocaleString(i18next.language)})`,
            }))}
            value={table}
            onChange={(name) => {
              setTable(name!);
              setPage(1);
              setOrder(null);
            }}
          />
          <TextInput
            data-autofocus
            w="20rem"
            label={t('imports.searchTable', 'Chercher dans toutes les colonnes')}
            value={typed}
            onChange={(event) => {
              setTyped(event.currentTarget.value);
              setPage(1);
            }}
          />
        </Group>
        <Answered by={answer}>
          {({ columns, rows, total }) => (
            <>
              <Table.ScrollContainer minWidth="100%" maxHeight="60vh">
                <Table stickyHeader withRowBorders fz="sm">
                  <Table.Thead>
                    <Table.Tr>
                      {columns.map((name) => (
                        <Table.Th key={name} aria-sort={directionOf(name)}>
                          <Button
                            ml="calc(-1 * var(--button-padding-x))"
                            rightSection={
                              directionOf(name) &&
                              (order?.isDescending ? <IconArrowDown size={14} /> : <IconArrowUp size={14} />)
                            }
                            variant="subtle"
                            color="gray"
                            size="compact-sm"
                            onClick={() =>
                              setOrder({
                                sortBy: name,
                                isDescending: order?.sortBy === name && !order.isDescending,
                              })
                            }
                          >
                            {name}
                          </Button>
                        </Table.Th>
                      ))}
                    </Table.Tr>
                  </Table.Thead>
                  <Table.Tbody>
                    {rows.map((cells, index) => (
                      <Table.Tr key={index}>
                        {cells.map((cell, at) => (
                          <Table.Td key={columns[at]} maw="24rem" style={{ whiteSpace: 'pre-wrap' }}>
                            {cell}
                          </Table.Td>
                        ))}
                      </Table.Tr>
                    ))}
                  </Table.Tbody>
                </Table>
              </Table.ScrollContainer>
              <Group justify="space-between">
                <Text c="dimmed">
                  {t('imports.rows', 'Lignes : {{total}}', { total: total.toLocaleString(i18next.language) })}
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
    </Dialog>
  );
}
