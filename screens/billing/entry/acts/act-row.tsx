import { ActionIcon } from '@mantine/core';
import { IconX } from '@tabler/icons-react';
import { memo, type ReactNode, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { type CnsCodeLine, isFilled } from '#shared/billing/act-line.ts';
import { changeLine, type Pricing } from '#shared/billing/pricing.ts';
import { isKilometreCode } from '#shared/billing/travel.ts';
import { localDay } from '#shared/dates.ts';
import { isFastText, linesOfFastText } from './act-lines.ts';
import { CodeField, type Completion } from './code-field.tsx';
import { DayCell, TextCell } from './line-cells.tsx';
import type { Column } from './line-columns.ts';
import classes from './line-editor.module.css';

/** Replaces a line by the result of `next`: one line, several or none. */
export type EditLine = (
  uuid: string,
  next: (line: CnsCodeLine) => CnsCodeLine | readonly CnsCodeLine[],
) => void;

interface Props {
  line: CnsCodeLine;
  row: number;
  /** True for the blank last line. */
  isOpen: boolean;
  /** A new act defaults to the date of the act above it. */
  dayAbove: string;
  columns: readonly Column[];
  pricing: Pricing;
  completionsOf(typed: string): readonly Completion[];
  edit: EditLine;
  /** The field that gets the focus first. */
  startField?: string;
  note?: ReactNode;
  goTo(row: number, field: string): void;
}

/** One act. Memoised, so that typing redraws only this row. */
export const ActRow = memo((props: Props) => {
  const { line, row, isOpen, dayAbove, columns, pricing, completionsOf, edit, startField, goTo } = props;
  const { t } = useTranslation();
  /** The line before its code was typed, so that a half-typed code never leaves its price behind. */
  const before = useRef(line);
  const usualDay = dayAbove || localDay();
  const day = () => before.current.dateOfService || usualDay;

  const isBare = !columns.some(({ field }) => field === 'tarif');

  const withCode = (current: CnsCodeLine, code: string) => {
    // Its kilometres may have come since the code was typed.
    if (current.code.toUpperCase() === code.trim().toUpperCase()) return current;
    const dated = { ...before.current, dateOfService: day() };
    return isFastText(code) ? { ...dated, code } : changeLine(dated, { code }, pricing);
  };
  const typeCode = (code: string) => edit(line.uuid, (current) => withCode(current, code));
  const takeCode = (text: string, isDone: boolean) => {
    const lines = isFastText(text) ? linesOfFastText(text, day(), pricing) : undefined;
    if (lines) edit(line.uuid, () => lines);
    else typeCode(text);
    if (!isDone) return;
    const taken = lines ?? [withCode(line, text)];
    // Also if they are known already: whoever bills every house call by the same keys must not pay the second one with them.
    const travel = isBare ? -1 : taken.findIndex(({ code }) => isKilometreCode(code));
    if (travel < 0) goTo(row + taken.length, 'code');
    else goTo(row + travel, 'number');
  };
  const change = (changed: Partial<CnsCodeLine>) =>
    edit(line.uuid, (current) => {
      // Without a price, `changeLine` would drop the suffixes.
      if (isBare) return { ...current, suffixes: changed.suffixes ?? current.suffixes };
      // An act may begin with its label or price.
      const begun = { dateOfService: current.dateOfService || usualDay, number: current.number || '1' };
      return changeLine(isFilled(current) ? current : { ...current, ...begun }, changed, pricing);
    });

  const cellOf = (column: Column) => {
    const { field, title, align } = column;
    const common = {
      'data-field': field,
      'data-align': align,
      'data-autofocus': field === startField || undefined,
      'aria-label': t(title.key, title.french),
    };
    if (field === 'dateOfService') {
      return <DayCell {...common} day={line.dateOfService} fallback={usualDay} onChange={change} />;
    }
    if (field !== 'code')
      return <TextCell {...common} {...{ column, line }} codes={pricing.codes} onChange={change} />;
    return (
      <CodeField
        {...common}
        value={line.code}
        completionsOf={completionsOf}
        onFocus={(event) => event.currentTarget.select()}
        onStart={() => {
          before.current = line;
        }}
        onType={typeCode}
        onTake={takeCode}
      />
    );
  };
  return (
    <>
      <tr data-row={row}>
        <td className={classes.count}>{isFilled(line) && row + 1}</td>
        {columns.map((column) => (
          <td key={column.field}>{cellOf(column)}</td>
        ))}
        {isBare && <td className={classes.note}>{props.note}</td>}
        <td className={classes.remove}>
          {!isOpen && (
            <ActionIcon
              size="sm"
              tabIndex={-1}
              aria-label={t('invoiceLines.remove', 'Retirer cet acte')}
              onClick={() => edit(line.uuid, () => [])}
            >
              <IconX size={14} />
            </ActionIcon>
          )}
        </td>
      </tr>
      {!isBare && props.note && (
        <tr>
          <td />
          <td colSpan={columns.length + 1} className={classes.note} role="status">
            {props.note}
          </td>
        </tr>
      )}
    </>
  );
});
