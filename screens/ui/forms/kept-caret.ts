import { type RefObject, useEffect, useLayoutEffect, useRef } from 'react';

export function putCaretAtEnd(field: HTMLTextAreaElement | null): void {
  field?.setSelectionRange(field.value.length, field.value.length);
}

/**
 * Puts the caret at the end of a text that was already there, so that typing goes on behind it, and keeps it at its word when
 * somebody else's change arrives.
 */
export function useKeptCaret(field: RefObject<HTMLTextAreaElement | null>, text: string): void {
  const caret = useRef({ text, start: 0, end: 0 });
  useEffect(() => putCaretAtEnd(field.current), [field]);
  useLayoutEffect(() => {
    const area = field.current;
    const note = () => {
      if (area) caret.current = { text: area.value, start: area.selectionStart, end: area.selectionEnd };
    };
    // The area's own listener runs before React's, so what the user types is known before it is rendered.
    area?.addEventListener('input', note);
    document.addEventListener('selectionchange', note);
    return () => {
      area?.removeEventListener('input', note);
      document.removeEventListener('selectionchange', note);
    };
  }, [field]);
  useLayoutEffect(() => {
    const { text: before, start, end } = caret.current;
    if (document.activeElement !== field.current || before === text) return;
    field.current?.setSelectionRange(movedPlace(before, text, start), movedPlace(before, text, end));
  }, [field, text]);
}

/** Where a place in a text is after a change before or behind it. */
export function movedPlace(before: string, after: string, place: number): number {
  const start = before.slice(0, place).lastIndexOf('\n') + 1;
  const [line = ''] = before.slice(start).split('\n', 1);
  // The line that is being typed: somebody else's may begin alike.
  if (`${after}\n`.startsWith(`${before.slice(0, start)}${line}\n`)) return place;
  const moved = line ? `\n${after}\n`.lastIndexOf(`\n${line}\n`) : -1;
  if (moved >= 0) return moved + place - start;
  if (after.startsWith(before.slice(0, place))) return place;
  if (after.endsWith(before.slice(place))) return after.length - (before.length - place);
  return Math.min(place, after.length);
}
