import { defaultRangeExtractor, useVirtualizer } from '@tanstack/react-virtual';
import { type KeyboardEvent, type ReactNode, useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { useTranslation } from 'react-i18next';
import classes from './history.module.css';
import type { HistoryItem, RowHost } from './history-kind.ts';
import { HistoryRow } from './history-row.tsx';
import { useWantedVisit, wantedVisit } from './open-visit.ts';
import { useSteadyRow } from './steady-row.ts';

interface Props {
  patientId: number;
  items: readonly HistoryItem[];
  /** How many of the reads that make up the history have answered. */
  answered: number;
  words: readonly string[];
  setDay(day: string): void;
  openDialog(dialog: ReactNode): void;
}

/** Draws only the rows near the view. The list is one tab stop, and the arrow keys move between its rows. */
export function HistoryList({ patientId, items, answered, words, setDay, openDialog }: Props) {
  const { t } = useTranslation();
  const scroller = useRef<HTMLDivElement>(null);
  const [chosen, setChosen] = useState(0);
  const active = Math.min(chosen, items.length - 1);
  const rows = useVirtualizer({
    count: items.length,
    getScrollElement: () => scroller.current,
    estimateSize: () => 110,
    // Otherwise the page is laid out once without any row, only to learn the list's height.
    initialRect: { width: 0, height: window.innerHeight / 2 },
    getItemKey: useCallback((index: number) => items[index]!.key, [items]),
    // The row with the tab stop stays mounted, or scrolling would drop the focus.
    rangeExtractor: useCallback(
      (range) => [...new Set([...defaultRangeExtractor(range), active])].sort((a, b) => a - b),
      [active],
    ),
    overscan: 2,
  });
  const steadyRow = useSteadyRow(scroller, items, answered);
  const visit = useWantedVisit();
  useEffect(() => {
    if (visit?.patientId !== patientId) return;
    const index = items.findIndex(({ key }) => key === `:consultation-${visit.consultationId}`);
    if (index >= 0) {
      setChosen(index);
      rows.scrollToIndex(index, { align: 'start' });
    }
    // Another history on the page scrolls too.
    queueMicrotask(() => wantedVisit.want(null));
  }, [visit]);
  const host = useMemo<RowHost>(
    () => ({ patientId, openDialog: (render) => openDialog(render(() => openDialog(null))) }),
    [patientId, openDialog],
  );
  const onKeyDown = (event: KeyboardEvent) => {
    const target = { ArrowDown: active + 1, ArrowUp: active - 1, Home: 0, End: items.length - 1 }[event.key];
    const isMenuOpen = (event.target as Element).closest('[role=menu], [aria-expanded=true]');
    if (target === undefined || isMenuOpen) return;
    event.preventDefault();
    if (!items[target]) return;
    flushSync(() => setChosen(target));
    // A prescription's check box comes first, so that Space renews it.
    scroller.current
      ?.querySelector<HTMLElement>(`[data-index="${target}"] :is(input, button)`)
      ?.focus({ preventScroll: true });
    rows.scrollToIndex(target);
  };
  return (
    <div ref={scroller} className={classes.scroller} {...steadyRow}>
      <ol
        aria-label={t('historyColumn.title', 'Historique')}
        style={{ height: rows.getTotalSize() }}
        onKeyDownCapture={onKeyDown}
      >
        {rows.getVirtualItems().map(({ key, index, start }) => (
          <li
            key={key}
            ref={rows.measureElement}
            className={classes.row}
            style={{ transform: `translateY(${start}px)` }}
            data-index={index}
            data-colleague={items[index]!.origin ? '' : undefined}
            aria-setsize={items.length}
            aria-posinset={index + 1}
            onFocus={() => setChosen(index)}
          >
            <HistoryRow item={items[index]!} isTabStop={index === active} {...{ host, words, setDay }} />
          </li>
        ))}
      </ol>
    </div>
  );
}
