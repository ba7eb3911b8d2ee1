/*
 * Renders the problems found in a refused file as an alert above a scrolling table, and nothing
 * when there are none.
 */
import { Table, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import type { Text as Wording } from '../data/text.ts';

/**
 * `Rule` ties the two fields together: the wording must cover every rule that the problems can
 * carry.
 */
interface Props<Rule extends string> {
  /** `row` is 0 for the file as a whole. */
  problems: readonly { row: number; column: string; value: string; rule: Rule }[];
  /** What each rule expects. */
  rules: Record<Rule, Wording>;
}

/** The mistakes for which a list's file was refused. */
export function ProblemTable<Rule extends string>({ problems, rules }: Props<Rule>) {
  const { t } = useTranslation();
  if (!problems.length) return null;
  // Only the first 100 problems are drawn, so 250 of them still give 100 rows. For row 0, `row >
  // 0` is false, which React renders as an empty cell.
  return (
    <>
      <Text c="var(--mantine-color-error)" role="alert">
        {t('nomenclature.problems', 'Rien n’a été changé : le fichier contient des erreurs.')}
      </Text>
      <Table.ScrollContainer minWidth={0} maxHeight="16rem">
        <Table>
          <Table.Tbody>
            {problems.slice(0, 100).map(({ row, column, value, rule }) => (
              <Table.Tr key={`${row} ${column}`}>
                <Table.Td>{row > 0 && t('nomenclature.row', 'Ligne {{row}}', { row })}</Table.Td>
                <Table.Td>{column}</Table.Td>
                <Table.Td>{value}</Table.Td>
                <Table.Td c="dimmed">{t(rules[rule].key, rules[rule].french)}</Table.Td>
              </Table.Tr>
            ))}
          </Table.Tbody>
        </Table>
      </Table.ScrollContainer>
    </>
  );
}
