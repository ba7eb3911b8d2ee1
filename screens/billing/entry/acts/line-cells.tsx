/*
 * The input cells of an act's row, which report changes as partial lines through `onChange`.
 * `TextCell` keeps no state: each accepted keystroke goes straight into the line, and a refused
 * one disappears because the input is redrawn from it. `DayCell` holds the typed text itself until
 * the field is left, since a half-typed date can't be read yet.
 */
import { type InputHTMLAttributes, useState } from 'react';
import type { CnsCodeLine } from '#shared/billing/act-line.ts';
import type { CnsCodeTable } from '#shared/billing/codes/cns-codes.ts';
import { readSuffixes } from '#shared/billing/codes/suffixes.ts';
import { typedAmount } from '#shared/billing/payments.ts';
import { localDay, printedShortDay } from '#shared/dates.ts';
import { euros } from '#shared/money.ts';
import { typedDay } from '../../../ui/forms/date-typing.ts';
import type { Column } from './line-columns.ts';
import classes from './line-editor.module.css';

type Change = (change: Partial<CnsCodeLine>) => void;
type InputProps = Omit<InputHTMLAttributes<HTMLInputElement>, 'onChange'>;

/** A field of an act. It rejects keystrokes that can't lead to a valid value. */
export function TextCell(
  props: InputProps & { column: Column; line: CnsCodeLine; codes: CnsCodeTable; onChange: Change },
) {
  const { column, line, codes, onChange, ...input } = props;
  const { field, admits, plain, shown = String, isWrong } = column;
  const isPrice = field === 'tarif';
  // The text is normalised by `plain` before `admits` judges it. A column without `admits` accepts
  // everything, and suffixes skip that check because they are parsed into a list.
  const take = (typed: string) => {
    const text = plain?.(typed) ?? typed;
    if (field === 'suffixes') onChange({ suffixes: readSuffixes(text) });
    else if (admits?.(text) ?? true) onChange({ [field]: text });
  };
  return (
    <input
      {...input}
      className={classes.field}
      autoComplete="off"
      aria-invalid={isWrong?.(line, codes)}
      value={field === 'suffixes' ? line.suffixes.join('') : shown(String(line[field] ?? ''))}
      onFocus={(event) => event.currentTarget.select()}
      onChange={(event) => take(event.currentTarget.value)}
      onBlur={() => {
        // A comma alone is no price.
        const written = /\d/.test(line.tarif) ? euros(typedAmount(line.tarif)) : '';
        // Rewrites the price in its standard form on leaving the field. A lone "," has no digit,
        // so it becomes empty; an empty price or one already in that form causes no change.
        if (isPrice && line.tarif && line.tarif !== written) onChange({ tarif: written });
      }}
    />
  );
}

/** Accepts a date as people type it: "3/4", "0304", "h". Once emptied, it is the date in grey. */
export function DayCell(props: InputProps & { day: string; fallback: string; onChange: Change }) {
  const { day, fallback, onChange, ...input } = props;
  // Null means that nothing was typed and `day` is shown. An empty string counts as typed, which
  // is how clearing the field selects `fallback`.
  const [typed, setTyped] = useState<string | null>(null);
  const [isWrong, setWrong] = useState(false);
  const take = () => {
    // Merely passing through the field must not date the line.
    if (typed === null) return;
    const read = typed.trim() ? typedDay(typed, localDay(), 'last') : fallback;
    // No act is billed before it is done.
    const isRead = read !== null && read <= localDay();
    // A refused text stays visible and marked, and the line keeps its earlier day. Today is
    // accepted, tomorrow isn't. The mark is renewed on leaving the field after typing, not with
    // each keystroke.
    setWrong(!isRead);
    if (!isRead) return;
    setTyped(null);
    if (read !== day) onChange({ dateOfService: read });
  };
  return (
    <input
      {...input}
      className={classes.field}
      autoComplete="off"
      placeholder={printedShortDay(fallback)}
      aria-invalid={isWrong}
      value={typed ?? printedShortDay(day)}
      onFocus={(event) => event.currentTarget.select()}
      onChange={(event) => setTyped(event.currentTarget.value)}
      onBlur={take}
    />
  );
}
