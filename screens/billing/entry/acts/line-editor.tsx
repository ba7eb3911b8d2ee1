import { Paper, Text } from '@mantine/core';
import {
  type FocusEvent,
  type KeyboardEvent,
  type ReactNode,
  useCallback,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import { useTranslation } from 'react-i18next';
import type { CnsCodeLine } from '#shared/billing/act-line.ts';
import type { CnsCodeTable } from '#shared/billing/codes/cns-codes.ts';
import { searchCodes } from '#shared/billing/codes/code-search.ts';
import type { Pricing } from '#shared/billing/pricing.ts';
import { awaitsDistance, isKilometreCode } from '#shared/billing/travel.ts';
import { isDentist } from '#shared/doctors/specialities.ts';
import { useAnswer } from '../../../data/operations.ts';
import { type ChangeLines, isFastText } from './act-lines.ts';
import { ActRow, type EditLine } from './act-row.tsx';
import type { Completion } from './code-field.tsx';
import { type Column, columnsOf, hasWrongDetail, type LineDetail } from './line-columns.ts';
import classes from './line-editor.module.css';

interface Props {
  /** Both from `useActLines`. */
  lines: readonly CnsCodeLine[];
  change: ChangeLines;
  pricing: Pricing;
  /** Fast texts suggested beside the codes. */
  shortcuts?: readonly Completion[];
  autoFocus?: boolean;
  /** The day of the first act, today by default. */
  day?: string;
  /** Shown in the table while it has no act. */
  hint?: string;
  /** The columns. By default they follow the doctor's speciality and setting. */
  detail?: LineDetail;
  /** A remark on an act, such as its official distance. It stands under the act, or beside a bare code. */
  noteOf?(line: CnsCodeLine): ReactNode;
  /** Called on Enter in the blank last line. */
  onDone?(): void;
}

/**
 * Act lines, made for typing: Enter goes to the next line, the arrow keys move through the table, and Backspace in an
 * empty code removes its line. A travel code leads to its kilometres first.
 */
export function LineEditor(props: Props) {
  const { lines, change, pricing, shortcuts = [], autoFocus = false, day = '', hint, onDone } = props;
  const { t } = useTranslation();
  const table = useRef<HTMLTableElement>(null);
  const open = lines.length - 1;
  const travel = props.detail === 'codes' ? -1 : lines.findIndex(awaitsDistance);
  const start = travel < 0 ? { row: open, field: 'code' } : { row: travel, field: 'number' };
  const goal = useRef<Place | null>(autoFocus ? start : null);
  // On a busy computer, a dialog gives the focus to its first field only after the first key was typed there.
  const focused = useRef<Place | null>(null);
  const here = goal.current ?? focused.current;
  const first = here && here.row <= open ? here : start;
  const settings = useAnswer('get-billing-settings', {}).data;
  const doctor = useAnswer('get-doctor', {}).data;
  const isOfDentist = !!doctor && isDentist(doctor);
  const usual = settings?.showCodeDetails ? 'all' : isOfDentist ? 'teeth' : 'none';
  // A wrong value must be seen to be corrected. Its column stays afterwards, or it would vanish under the user's hand.
  const [isCorrected, setIsCorrected] = useState(false);
  if (!isCorrected && hasWrongDetail(lines, pricing.codes)) setIsCorrected(true);
  const detail = props.detail ?? (isCorrected ? 'all' : usual);
  const columns = columnsOf[detail];

  // A line that was just added has no fields before this render.
  useLayoutEffect(() => {
    if (goal.current) focusCell(table.current, goal.current);
    goal.current = null;
  });

  const offersCodes = settings?.showCodeList ?? true;
  const completionsOf = useMemo(
    () => completer(offersCodes ? pricing.codes : {}, shortcuts, isOfDentist ? '92' : undefined),
    [offersCodes, pricing, shortcuts, isOfDentist],
  );
  const edit = useCallback<EditLine>(
    (uuid, next) => change((before) => before.flatMap((line) => (line.uuid === uuid ? next(line) : line))),
    [change],
  );
  const goTo = useCallback((row: number, field: string) => {
    goal.current = { row, field };
  }, []);

  const onKeyDown = (event: KeyboardEvent<HTMLTableElement>) => {
    const input = event.target;
    if (event.defaultPrevented || !(input instanceof HTMLInputElement)) return;
    const { row, field } = placeOf(input);
    const { key } = event;
    // Whoever types on without looking has begun the next act: "c2" would bill 272 km.
    if (/^[a-z]$/i.test(key) && !event.ctrlKey && !event.metaKey && !event.altKey) {
      if (field !== 'number' || !isKilometreCode(lines[row]!.code)) return;
      const digits = isAllMarked(input) ? '' : input.value;
      // The digit of "1B10" goes along, and the kilometres that it replaced come back. "1" and then "c1" are two entries.
      const isOfCode = digits && beginsCode(pricing.codes, digits + key) && !beginsCode(pricing.codes, key);
      if (isOfCode) {
        input.select();
        document.execCommand('delete');
      }
      focusCell(table.current, { row: open, field: 'code' });
      if (isOfCode) document.execCommand('insertText', false, digits);
      return;
    }
    let next: Place | undefined;
    if (key === 'Enter' && row === open && field === 'code') {
      if (open > 0) onDone?.();
    } else if (key === 'Enter')
      next = row + 1 < open ? { row: row + 1, field } : { row: open, field: 'code' };
    else if (key === 'ArrowDown') next = { row: Math.min(row + 1, open), field };
    else if (key === 'ArrowUp') next = { row: Math.max(row - 1, 0), field };
    else if (key === 'ArrowLeft' && isAtEdge(input, 0)) next = beside(columns, row, field, -1);
    else if (key === 'ArrowRight' && isAtEdge(input, input.value.length))
      next = beside(columns, row, field, 1);
    else if (key === 'Backspace' && event.repeat && isAllMarked(input)) {
      // Held too long, the key stops at the empty code, and leaves the line that has moved up.
    } else if (key === 'Backspace' && field === 'code' && !input.value && row < open) {
      edit(lines[row]!.uuid, () => []);
      goTo(row, 'code');
    } else return;
    event.preventDefault();
    if (next) focusCell(table.current, next);
  };

  return (
    <Paper className={classes.scroller} data-fills-page>
      <table
        ref={table}
        className={classes.table}
        data-detail={detail}
        aria-label={t('invoiceLines.label', 'Actes')}
        onKeyDown={onKeyDown}
        onFocus={({ target }: FocusEvent) => {
          if (target instanceof HTMLInputElement) focused.current = placeOf(target);
        }}
      >
        <thead>
          <tr>
            <th className={classes.count} />
            {columns.map(({ field, title, hint, width, align }) => (
              <th
                key={field}
                scope="col"
                style={{ width }}
                data-align={align}
                title={hint && t(hint.key, hint.french)}
              >
                {t(title.key, title.french)}
              </th>
            ))}
            {detail === 'codes' && <th scope="col">{t('invoiceLines.desc', 'Libellé')}</th>}
            <th className={classes.remove} />
          </tr>
        </thead>
        <tbody>
          {lines.map((line, row) => (
            <ActRow
              key={line.uuid}
              {...{ line, row, columns, pricing, completionsOf, edit, goTo }}
              startField={row === first.row ? first.field : undefined}
              dayAbove={lines[row - 1]?.dateOfService || day}
              isOpen={row === open}
              note={props.noteOf?.(line)}
            />
          ))}
        </tbody>
      </table>
      {open === 0 && hint && (
        <Text c="dimmed" ta="center" p="xl">
          {hint}
        </Text>
      )}
    </Paper>
  );
}

/**
 * Suggests codes by prefix, then shortcuts by name, then codes by the words of their labels, beginning with those of
 * the doctor's own nomenclature. Frequent bills with suffixes come last.
 */
export function completer(codes: CnsCodeTable, shortcuts: readonly Completion[], nomenclature?: string) {
  return (typed: string): readonly Completion[] => {
    const query = typed.trim().toLowerCase();
    if (!query) return shortcuts;
    if (isFastText(query)) return [];
    const found = searchCodes(codes, query, nomenclature).map(({ code, desc }) => ({
      text: code,
      label: desc,
    }));
    const named = shortcuts.filter(({ label }) => label.toLowerCase().startsWith(query));
    const isCode = found[0]?.text.toLowerCase().startsWith(query);
    const [usual, suffixed] = [false, true].map((has) => named.filter((each) => !!each.hasSuffixes === has));
    return withoutRepeats(isCode ? [...found, ...named] : [...usual!, ...found, ...suffixed!]);
  };
}

/** A usual act is also a code. A template of the same act stays: people look for it by its own name. */
const withoutRepeats = (completions: readonly Completion[]): Completion[] => [
  ...new Map(completions.map((each) => [`${each.text} ${each.label}`, each])).values(),
];

interface Place {
  row: number;
  field: string;
}

function placeOf(input: HTMLInputElement): Place {
  return { row: Number(input.closest('tr')?.dataset.row), field: input.dataset.field ?? '' };
}

function focusCell(table: HTMLTableElement | null, { row, field }: Place): void {
  table?.querySelector<HTMLInputElement>(`[data-row="${row}"] [data-field="${field}"]`)?.focus();
}

function beside(columns: readonly Column[], row: number, field: string, step: number): Place | undefined {
  const column = columns[columns.findIndex((each) => each.field === field) + step];
  return column && { row, field: column.field };
}

/**
 * A field that was just focused has its text selected. Once the user types, the arrow keys move within the text
 * first.
 */
function isAtEdge(input: HTMLInputElement, edge: number): boolean {
  const { selectionStart, selectionEnd } = input;
  return isAllMarked(input) || (selectionStart === selectionEnd && selectionStart === edge);
}

function isAllMarked({ value, selectionStart, selectionEnd }: HTMLInputElement): boolean {
  return selectionStart === 0 && selectionEnd === value.length;
}

const beginsCode = (codes: CnsCodeTable, typed: string): boolean =>
  Object.keys(codes).some((code) => code.startsWith(typed.toUpperCase()));
