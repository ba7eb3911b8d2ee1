import type { Word } from '#shared/spelling/words.ts';
import type { SpellcheckField } from './fields.ts';

/** Scrolls the field, then each container around it, by the least that shows the word. */
export function scrollIntoView(field: SpellcheckField, { start, end }: Word): void {
  for (let box: HTMLElement | null = field.element; box; box = box.parentElement) {
    if (!/auto|scroll/.test(getComputedStyle(box).overflow)) continue;
    const word = field.range(start, end).getBoundingClientRect();
    const outer = box.getBoundingClientRect();
    const top = outer.top + box.clientTop;
    const left = outer.left + box.clientLeft;
    box.scrollTop += distance(word.top, word.bottom, top, top + box.clientHeight);
    box.scrollLeft += distance(word.left, word.right, left, left + box.clientWidth);
    field.update();
  }
}

/** How far a stretch lies outside a frame. What is larger than the frame shows its start. */
const distance = (start: number, end: number, frameStart: number, frameEnd: number): number =>
  start < frameStart ? start - frameStart : Math.max(0, Math.min(end - frameEnd, start - frameStart));
