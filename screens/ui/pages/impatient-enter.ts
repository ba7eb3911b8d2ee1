import { useLayoutEffect, useRef } from 'react';
import { isTypingText } from './awaited-page.ts';

/** Nobody reads a page and answers it sooner. */
const SEEN_MS = 200;
/** Whoever pressed Enter so shortly before a page appeared hasn't seen it yet. */
export const UNSEEN_MS = 1000;

/**
 * Call it in what is shown during a wait. What has the focus afterwards, such as a way to pay, takes an Enter only if it
 * was pressed once the page could be seen. Whoever already pressed Enter before that may be tapping it, so he gets a
 * second. The returned function ends this: the user has ended the wait himself.
 */
export function useImpatientEnter(): () => void {
  const end = useRef(new AbortController());
  // A layout effect ends before the next page takes the focus.
  useLayoutEffect(() => {
    end.current = new AbortController();
    const { signal } = end.current;
    const options = { capture: true, signal };
    let isOver = false;
    let wasPressed = false;
    let hasTyped = false;
    let paintedAt = Infinity;
    let paint = 0;
    const awaitPaint = () => {
      paintedAt = Infinity;
      const awaited = ++paint;
      requestAnimationFrame(() =>
        setTimeout(() => {
          if (awaited === paint) paintedAt = performance.now();
        }),
      );
    };
    const onKeyDown = (event: KeyboardEvent) => {
      const { key, repeat, timeStamp } = event;
      if (['Control', 'Shift', 'Alt', 'Meta'].includes(key)) return;
      const isPress = key === 'Enter' || (key === ' ' && (event.target as Element).matches('button'));
      if (!isPress) {
        hasTyped = isTypingText();
        return onOther(event);
      }
      // This Enter belongs to a text, such as the next patient's name typed before its field is painted.
      if (hasTyped && isTypingText()) return;
      // On a slow computer, a key may be handled long after it was pressed.
      const isMeant = !repeat && timeStamp > paintedAt + (wasPressed ? UNSEEN_MS : SEEN_MS);
      if (isMeant) return end.current.abort();
      wasPressed = true;
      if (!isOver) return;
      event.preventDefault();
      event.stopPropagation();
    };
    /** Another key or a click answers what is on screen. */
    const onOther = ({ timeStamp }: Event) => {
      if (timeStamp > paintedAt) end.current.abort();
    };
    window.addEventListener('keydown', onKeyDown, options);
    window.addEventListener('pointerdown', onOther, options);
    return () => {
      if (signal.aborted) return;
      isOver = true;
      awaitPaint();
      // What comes may still have to load, and then takes the focus.
      window.addEventListener('focusin', awaitPaint, options);
    };
  }, []);
  return () => end.current.abort();
}
