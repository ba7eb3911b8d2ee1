/*
 * Shows figures in a table, with one line per category and one column per heading. Categories
 * whose figures are all zero are dropped, and when none is left a dimmed word stands in for the
 * table.
 */
import { Table, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import type { ExchangeCategory } from '#shared/exchange.ts';
import { formatNumber } from '../data/numbers.ts';
import { categoryNames } from './words.ts';

/** Figures by category. Those without any are left out. */
export function CountsTable({
  columns,
  rows,
}: {
  columns: readonly string[];
  /**
   * counts must follow the order of columns, since a figure finds its heading by index alone. The
   * headings also serve as React keys, so they have to differ from each other.
   */
  rows: readonly { category: ExchangeCategory; counts: readonly number[] }[];
}) {
  const { t } = useTranslation();
  // Boolean(0) is false: counts of [0, 3] stay, [0, 0] and an empty array go.
  const shown = rows.filter(({ counts }) => counts.some(Boolean));
  if (!shown.length) return <Text c="dimmed">{t('dataExchange.nothing', 'Rien')}</Text>;
  return (
    <Table>
      <Table.Thead>
        <Table.Tr>
          <Table.Th>{t('dataExchange.category', 'Données')}</Table.Th>
          {columns.map((column) => (
            <Table.Th key={column} ta="right">
              {column}
            </Table.Th>
          ))}
        </Table.Tr>
      </Table.Thead>
      <Table.Tbody>
        {shown.map(({ category, counts }) => (
          <Table.Tr key={category}>
            <Table.Td>{t(categoryNames[category].key, categoryNames[category].french)}</Table.Td>
            {counts.map((count, index) => (
              <Table.Td key={columns[index]} ta="right">
                {formatNumber(count, 0)}
              </Table.Td>
            ))}
          </Table.Tr>
        ))}
      </Table.Tbody>
    </Table>
  );
}
