import { type RefObject, useLayoutEffect, useState } from 'react';
import { flushSync } from 'react-dom';

/** So many rows beyond each end are drawn too, so that a small step scrolls onto rows that are there. */
const BEYOND = 6;

/**
 * Which rows of a scrolling list are drawn: from the first up to `end`. All rows have the same height, so that a list of
 * any length costs nothing to measure.
 */
export function useVisibleRows(
  scroller: RefObject<HTMLElement | null>,
  count: number,
  height: number,
): { first: number; end: number } {
  const [view, setView] = useState<{ top: number; rows: number } | null>(null);
  useLayoutEffect(() => {
    const element = scroller.current!;
    const read = () => {
      const top = Math.floor(element.scrollTop / height);
      const rows = Math.ceil(element.clientHeight / height) + 1;
      setView((before) => (before?.top === top && before.rows === rows ? before : { top, rows }));
    };
    read();
    // Drawn later, rows would be blank for a moment.
    const readAtOnce = () => flushSync(read);
    element.addEventListener('scroll', readAtOnce, { passive: true });
    const sizes = new ResizeObserver(readAtOnce);
    sizes.observe(element);
    return () => {
      element.removeEventListener('scroll', readAtOnce);
      sizes.disconnect();
    };
  }, [scroller, height]);
  // Until the height is known, a first few rows would only be drawn twice.
  if (!view) return { first: 0, end: 0 };
  // The list may just have become shorter than what was scrolled to.
  const top = Math.min(view.top, Math.max(0, count - view.rows));
  return { first: Math.max(0, top - BEYOND), end: Math.min(count, top + view.rows + BEYOND) };
}
