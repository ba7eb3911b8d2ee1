import { useLayoutEffect } from 'react';

/** Whoever pressed Enter so shortly before a page appeared hasn't seen it yet. */
export const UNSEEN_MS = 1000;
/** After a pause, Enter is meant for what is on screen. */
const PAUSE_MS = 500;
const MAX_HOLD_MS = 2000;

/**
 * Call it in what is shown during a wait. An Enter that is pressed impatiently must not choose what has the focus
 * afterwards, such as a way to pay: it does nothing there for a second, then until the user pauses, and never for more
 * than two seconds.
 */
export function useImpatientEnter(): void {
  // A layout effect ends before the next page takes the focus.
  useLayoutEffect(() => {
    const end = new AbortController();
    const options = { capture: true, signal: end.signal };
    let pressedAt = -Infinity;
    let shownAt: number | null = null;
    const onKeyDown = (event: KeyboardEvent) => {
      const { key, repeat } = event;
      if (['Control', 'Shift', 'Alt', 'Meta'].includes(key)) return;
      if (key !== 'Enter') return onOther();
      const now = performance.now();
      const isMeant = shownAt !== null && now > shownAt + UNSEEN_MS && now > pressedAt + PAUSE_MS;
      pressedAt = now;
      if (shownAt === null) return;
      if (!repeat && (isMeant || now > shownAt + MAX_HOLD_MS)) return end.abort();
      event.preventDefault();
      event.stopPropagation();
    };
    /** Another key or a click answers what is on screen. */
    const onOther = () => {
      pressedAt = -Infinity;
      if (shownAt !== null) end.abort();
    };
    /** The next page may still have had to load. */
    const onFocus = () => {
      if (shownAt !== null) shownAt = performance.now();
    };
    window.addEventListener('keydown', onKeyDown, options);
    window.addEventListener('pointerdown', onOther, options);
    window.addEventListener('focusin', onFocus, options);
    return () => {
      shownAt = performance.now();
      if (shownAt > pressedAt + UNSEEN_MS) end.abort();
    };
  }, []);
}
