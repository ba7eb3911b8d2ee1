import { type MouseEvent, useRef } from 'react';

const REPEATED_MS = 500;

/**
 * The `onClickCapture` of a group of buttons. If one of them is pressed again within half a second, by a double click or
 * an impatient Enter, only the first press counts.
 */
export function useFirstPress(): (event: MouseEvent) => void {
  const last = useRef<{ button: Element | null; at: number }>(null);
  return (event) => {
    const button = (event.target as Element).closest('button');
    const isRepeated = button === last.current?.button && event.timeStamp < last.current.at + REPEATED_MS;
    last.current = { button, at: event.timeStamp };
    if (isRepeated) event.stopPropagation();
  };
}
