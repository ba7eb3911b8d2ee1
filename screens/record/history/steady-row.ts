import { useWindowEvent } from '@mantine/hooks';
import { type RefObject, useLayoutEffect, useRef } from 'react';

/**
 * Keeps the row under the pointer in its place while a new one comes in above it, or a click would take another than the
 * one aimed at. A list that was at its top goes back there once the pointer leaves or a key is pressed.
 */
export function useSteadyRow(scroller: RefObject<HTMLElement | null>, items: readonly unknown[]) {
  const drawn = useRef(items);
  const isAimed = useRef(false);
  /** How far a list was scrolled that was at its top. */
  const hidden = useRef(0);
  // Read before the new rows are drawn.
  const row = drawn.current !== items && isAimed.current ? scroller.current?.querySelector('li:hover') : null;
  const top = row?.getBoundingClientRect().top ?? 0;
  useLayoutEffect(() => {
    drawn.current = items;
    if (!row) return;
    // By then, the list has measured the new rows, and placed the others accordingly.
    queueMicrotask(() => {
      const list = scroller.current;
      const moved = row.isConnected ? row.getBoundingClientRect().top - top : 0;
      if (!list || !moved) return;
      const wasAtTop = list.scrollTop === hidden.current;
      // A short list gets room to scroll.
      const end = list.scrollTop + moved + list.clientHeight;
      list.style.paddingBottom = `${Math.max(0, end - list.firstElementChild!.clientHeight)}px`;
      list.scrollTop += moved;
      if (wasAtTop) hidden.current = list.scrollTop;
    });
  }, [items]);
  const release = () => {
    isAimed.current = false;
    const list = scroller.current;
    if (hidden.current && list?.scrollTop === hidden.current) list.scrollTop = 0;
    list?.style.removeProperty('padding-bottom');
    hidden.current = 0;
  };
  useWindowEvent('keydown', release);
  return {
    onPointerMove() {
      isAimed.current = true;
    },
    onPointerLeave: release,
  };
}
