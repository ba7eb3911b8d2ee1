/*
 * Renders one section of a lab report: its headings, then a table of its results. The layout
 * chooses the columns after the description, and `Cell` fills each of them by reading the row's
 * field of the same name. `rangeMarks` is shared with the compact table, so both mark an abnormal
 * result alike.
 */
import { Table, Text, Title } from '@mantine/core';
import { IconAlertTriangle, IconArrowDown, IconArrowUp } from '@tabler/icons-react';
import { type LabColumn, type LaidOutSection, printedLabDate } from '#shared/labs/layout.ts';
import type { LabResultRow } from '#shared/labs/sections.ts';
import classes from './lab-results.module.css';

export function LabSection({ section }: { section: LaidOutSection }) {
  // `columns` drives both the header and the body, which keeps titles above their values. The
  // fixed table layout gives the description 34% and leaves the rest to these columns.
  const { hierarchyToShow, title, subTitle, columns, results } = section;
  return (
    <section className={classes.section}>
      {hierarchyToShow.map((group, level) => (
        <Title key={level} order={3} c="var(--accent-text)">
          {group}
        </Title>
      ))}
      {title && <Title order={3}>{title}</Title>}
      {subTitle && <Text fw={500}>{subTitle}</Text>}
      <Table striped withTableBorder highlightOnHover layout="fixed">
        <Table.Thead>
          <Table.Tr>
            <Table.Th w="34%">Analyse</Table.Th>
            {columns.map((column) => (
              <Table.Th key={column.field}>{column.title}</Table.Th>
            ))}
          </Table.Tr>
        </Table.Thead>
        <Table.Tbody>
          {results.map((row, index) => (
            <Table.Tr key={index} data-out-of-range={row.rangeDirection}>
              <Table.Td>
                <Text fw={500}>{row.description}</Text>
                {row.comments && (
                  <Text size="xs" c="dimmed">
                    {row.comments}
                  </Text>
                )}
              </Table.Td>
              {columns.map(({ field }) => (
                <Table.Td key={field} data-column={field}>
                  <Cell row={row} field={field} />
                </Table.Td>
              ))}
            </Table.Tr>
          ))}
        </Table.Tbody>
      </Table>
    </section>
  );
}

/**
 * Indexed by a row's `rangeDirection`, so each direction needs an entry here. The labels put the
 * mark into words for screen readers, as the icons carry no text.
 */
export const rangeMarks = {
  high: <IconArrowUp size={16} role="img" aria-label="élevé" />,
  low: <IconArrowDown size={16} role="img" aria-label="bas" />,
  abnormal: <IconAlertTriangle size={16} role="img" aria-label="anormal" />,
};

/**
 * Most fields are printed as they are. A `value` with the direction `high` is followed by the
 * upward arrow, and a `precedingValue` by its date, which is left out when there is no earlier
 * value.
 */
function Cell({ row, field }: { row: LabResultRow; field: LabColumn['field'] }) {
  return (
    <>
      {row[field]} {field === 'value' && row.rangeDirection && rangeMarks[row.rangeDirection]}
      {field === 'precedingValue' && row.precedingValue && (
        <Text component="span" size="xs" c="dimmed">
          {printedLabDate(row.precedingDate)}
        </Text>
      )}
    </>
  );
}
