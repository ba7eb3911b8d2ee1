/*
 * Turns the counts of an import into a table with one row for each kind that has any. Callers can
 * put rows of their own before and after the categories, and all go through the same filter. If a
 * row that is left comes as text, a hint below the table explains the badge.
 */
import { Badge, Table, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { formatNumber } from '../data/numbers.ts';
import { categoryNames, comesAsText, type Review } from './names.ts';

type Counted = readonly [name: string, count: number];

interface Props {
  counts: Review['survey']['counts'];
  first?: readonly Counted[];
  last?: readonly Counted[];
}

/** How much of each kind an import takes over. Shows nothing where all is zero. */
export function CountsTable({ counts, first = [], last = [] }: Props) {
  const { t } = useTranslation();
  // The order of the keys in categoryNames is the order of the rows. The cast is needed because
  // Object.keys is typed as string[].
  const categories = Object.keys(categoryNames) as (keyof typeof categoryNames)[];
  // A category missing from the counts is taken as 0 and drops out with the other zeros: {
  // patients: 12, invoices: 0 } leaves one row. The name serves as the React key below, so names
  // in first and last must differ from each other and from the translated category names.
  const rows = [
    ...first.map(([name, count]) => ({ name, count, isText: false })),
    ...categories.map((category) => ({
      name: t(categoryNames[category].key, categoryNames[category].french),
      count: counts[category] ?? 0,
      isText: comesAsText.has(category),
    })),
    ...last.map(([name, count]) => ({ name, count, isText: false })),
  ].filter(({ count }) => count > 0);
  if (!rows.length) return null;
  return (
    <>
      <Table>
        <Table.Tbody>
          {rows.map(({ name, count, isText }) => (
            <Table.Tr key={name}>
              <Table.Td>
                {name}{' '}
                {isText && <Badge color="gray">{t('mediproXlsxImport.table.asText', 'en texte')}</Badge>}
              </Table.Td>
              <Table.Td ta="end">{formatNumber(count)}</Table.Td>
            </Table.Tr>
          ))}
        </Table.Tbody>
      </Table>
      {rows.some(({ isText }) => isText) && (
        <Text c="dimmed" size="sm">
          {t(
            'mediproXlsxImport.review.asTextHint',
            '« en texte » : Vuzo n’a pas de formulaire correspondant ; ils arrivent comme textes dans l’historique.',
          )}
        </Text>
      )}
    </>
  );
}
