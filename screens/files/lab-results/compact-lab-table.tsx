/*
 * Prints a whole lab report as a single table of three or four columns. The sections come laid out
 * from `layOutSections`, and their headings become rows across the full width. `ResultRow` then
 * decides for each result whether it fits the columns or needs a full-width line. The column count
 * is settled once for the report and handed down, so that spans and cells agree.
 */
import { Table } from '@mantine/core';
import { Fragment } from 'react';
import { layOutSections, printedLabDate } from '#shared/labs/layout.ts';
import type { LabReport } from '#shared/labs/report.ts';
import type { LabResultRow } from '#shared/labs/sections.ts';
import classes from './lab-results.module.css';
import { rangeMarks } from './lab-section.tsx';

/** A longer value is a text, which takes the whole width. */
const LONGEST_VALUE = 40;

interface Props {
  report: LabReport;
  /** Missing values are still to come. */
  isPartial: boolean;
}

/** A lab result as one narrow table, without what stands around it. It is French in every language. */
export function CompactLabTable({ report, isPartial }: Props) {
  const sections = layOutSections(report.sections);
  // One earlier value anywhere adds the fourth column for the whole report. Rows without one then
  // get an empty cell.
  const hasPreceding = sections.some(({ results }) => results.some((row) => row.precedingValue));
  const width = hasPreceding ? 4 : 3;
  // An empty or missing text is returned as it is, and React renders nothing for it, so no blank
  // row appears.
  const heading = (text: string | undefined, level: 'group' | 'title') =>
    text && (
      <Table.Tr data-level={level}>
        <Table.Th colSpan={width}>{text}</Table.Th>
      </Table.Tr>
    );
  return (
    <Table lang="fr" className={classes.compact} horizontalSpacing="xs" verticalSpacing={4}>
      <Table.Thead>
        <Table.Tr>
          <Table.Th>Analyse</Table.Th>
          <Table.Th>Résultat</Table.Th>
          <Table.Th>Référence</Table.Th>
          {hasPreceding && <Table.Th>Précédent</Table.Th>}
        </Table.Tr>
      </Table.Thead>
      <Table.Tbody>
        {sections.map(({ hierarchyToShow, title, subTitle, results }, index) => (
          <Fragment key={index}>
            {hierarchyToShow.map((group) => (
              <Fragment key={group}>{heading(group, 'group')}</Fragment>
            ))}
            {heading(title, 'title')}
            {heading(subTitle, 'title')}
            {results.map((row, at) => (
              <ResultRow key={at} {...{ row, width, isPartial, hasPreceding }} />
            ))}
          </Fragment>
        ))}
      </Table.Tbody>
    </Table>
  );
}

function ResultRow({
  row,
  width,
  isPartial,
  hasPreceding,
}: { row: LabResultRow; width: number; hasPreceding: boolean } & Pick<Props, 'isPartial'>) {
  const { description, value = '', unit, referenceValue, precedingValue, alarm, comments } = row;
  // A row with nothing but a description or comments is a remark, not a measurement. An alarm
  // counts as a value here, because the column form shows it as the tooltip of the value cell.
  const hasValues = value || unit || referenceValue || precedingValue || alarm;
  // A value of 40 characters still stays in its column, and one of 41 takes the full width. That
  // form prints only the description, the value and the comments.
  if (!hasValues || value.length > LONGEST_VALUE)
    return (
      <Table.Tr>
        <Table.Td colSpan={width}>
          {description && <b>{description}</b>}
          {value && `${description && ' · '}${value}`}
          {comments && <small>{comments}</small>}
        </Table.Td>
      </Table.Tr>
    );
  // In a partial report a row without a value says "en cours". Its unit is held back until there
  // is a value to go with it.
  return (
    <Table.Tr data-out-of-range={row.rangeDirection}>
      <Table.Td>
        {description}
        {comments && <small>{comments}</small>}
      </Table.Td>
      <Table.Td data-column="value" title={alarm}>
        {value || (isPartial && 'en cours')} {row.rangeDirection && rangeMarks[row.rangeDirection]}{' '}
        {value && unit}
      </Table.Td>
      <Table.Td data-column="referenceValue">{referenceValue}</Table.Td>
      {hasPreceding && (
        <Table.Td>
          {precedingValue} {precedingValue && <small>{printedLabDate(row.precedingDate)}</small>}
        </Table.Td>
      )}
    </Table.Tr>
  );
}
