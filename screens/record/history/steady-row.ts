import { useWindowEvent } from '@mantine/hooks';
import { type RefObject, useLayoutEffect, useRef } from 'react';

/**
 * Keeps the row under the pointer in its place while a new one comes in above it, or a click would take another than the
 * one aimed at. A list that was at its top goes back there once the pointer leaves or a key is pressed.
 *
 * What belongs to the list from the start may answer late, such as a colleague's visits. `answered` counts these reads. The
 * list then stays at its top, unless somebody has pressed in it: the newest visit would be out of sight.
 */
export function useSteadyRow(
  scroller: RefObject<HTMLElement | null>,
  items: readonly unknown[],
  answered: number,
) {
  const drawn = useRef({ items, answered });
  const isAimed = useRef(false);
  const isPressed = useRef(false);
  /** How far a list was scrolled that was at its top. */
  const hidden = useRef(0);
  // Read before the new rows are drawn.
  const isLate = answered > drawn.current.answered && !isPressed.current && !scroller.current?.scrollTop;
  const isHeld = drawn.current.items !== items && isAimed.current && !isLate;
  const row = isHeld ? scroller.current?.querySelector('li:hover') : null;
  const top = row?.getBoundingClientRect().top ?? 0;
  useLayoutEffect(() => {
    drawn.current = { items, answered };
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
  }, [items, answered]);
  const release = () => {
    isAimed.current = false;
    isPressed.current = false;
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
    onPointerDown() {
      isPressed.current = true;
    },
    onPointerLeave: release,
  };
}
