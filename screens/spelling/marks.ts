/*
 * Paints misspelt words through one CSS highlight, without changing the text. Listeners on the
 * document open a field when it gets the focus, and from then on typing, mutations, scrolling and
 * resizing keep its ranges current. Drawing uses the verdicts the judge already has; words without
 * one are asked for after a pause, and the answer draws all fields again. An instance has to be
 * stopped before another starts, because both register under the same highlight name.
 */
import type { Word } from '#shared/spelling/words.ts';
import { findField, openField, type SpellcheckField } from './fields.ts';
import type { Judge } from './judge.ts';

/** Words are asked for once somebody stops typing for so long. */
const PAUSE_MS = 250;

interface Marked {
  field: SpellcheckField;
  ranges: Range[];
  textChanges: MutationObserver;
}

/** Underlines the misspelt words of each field, from its first focus on. */
export class Marks {
  readonly #fields = new Map<HTMLElement, Marked>();
  readonly #highlight = new Highlight();
  readonly #stopped = new AbortController();
  readonly #sizes = new ResizeObserver((changed) => {
    for (const { target } of changed) {
      const marked = this.#fields.get(target as HTMLElement);
      // An element taken out of the page loses its size, which is reported here too, so its entry
      // goes without waiting for the next focus.
      if (!target.isConnected) this.#forget(marked);
      else marked?.field.layOut();
    }
  });
  /** The field in which somebody types. A word isn't marked before it is finished. */
  #typedIn: HTMLElement | null = null;
  #pause: ReturnType<typeof setTimeout> | undefined;

  constructor(readonly judge: Judge) {
    CSS.highlights.set('misspelt', this.#highlight);
    const listen = (type: string, react: (event: Event) => void) =>
      document.addEventListener(type, react, { capture: true, signal: this.#stopped.signal });
    listen('focusin', ({ target }) => this.#enter(target));
    listen('focusout', () => this.#finishWord());
    listen('input', ({ target }) => {
      this.#typedIn = findField(target);
      this.#draw(this.#typedIn);
    });
    listen('selectionchange', () => {
      const typedIn = this.#typedIn && this.fieldOf(this.#typedIn);
      if (!typedIn) return;
      const caret = typedIn.caret();
      // With “helo” at 0 to 4, a caret at 4 still touches the word; a typed space moves it to 5,
      // and the word can be marked.
      if (!typedIn.words().some((word) => touches(word, caret))) this.#finishWord();
    });
    // Scroll events of an element don't bubble, but a capturing listener gets them all the same.
    listen('scroll', ({ target }) => this.#fields.get(target as HTMLElement)?.field.update());
    this.#enter(document.activeElement);
  }

  /** The field that an element belongs to, if its spelling is checked. */
  fieldOf(target: EventTarget | null): SpellcheckField | undefined {
    const element = findField(target);
    if (!element) return undefined;
    const known = this.#fields.get(element);
    if (known) return known.field;
    const field = openField(element);
    // React and the editors change texts without an event.
    const textChanges = new MutationObserver(() => this.#draw(element));
    // Drawing doesn't set this off again: highlights leave the DOM alone, and the copy of a text
    // area lies beside the element, not in it.
    textChanges.observe(element, { childList: true, characterData: true, subtree: true });
    this.#fields.set(element, { field, ranges: [], textChanges });
    this.#sizes.observe(element);
    return field;
  }

  drawAll(): void {
    for (const element of this.#fields.keys()) this.#draw(element);
  }

  stop(): void {
    this.#stopped.abort();
    clearTimeout(this.#pause);
    // With the map empty, an answer that arrives later finds no field to draw.
    for (const marked of this.#fields.values()) this.#forget(marked);
    this.#sizes.disconnect();
    CSS.highlights.delete('misspelt');
  }

  #enter(target: EventTarget | null): void {
    for (const marked of this.#fields.values()) if (!marked.field.element.isConnected) this.#forget(marked);
    const field = this.fieldOf(target);
    if (!field) return;
    this.#draw(field.element);
    // The lists of medicines and diseases may have changed since.
    void this.judge.judge(field.words().map(({ word }) => word)).then(() => this.#draw(field.element));
  }

  #finishWord(): void {
    const field = this.#typedIn;
    // Cleared before drawing, since #draw spares the word at the caret only in the field named
    // here.
    this.#typedIn = null;
    this.#draw(field);
  }

  #draw(element: HTMLElement | null): void {
    const marked = element && this.#fields.get(element);
    if (!marked) return;
    const { field } = marked;
    // The copy of a text area has to hold the current text before ranges are placed in it.
    field.update();
    const caret = this.#typedIn === element ? field.caret() : null;
    const words = field.words().filter((word) => !touches(word, caret));
    for (const range of marked.ranges) this.#highlight.delete(range);
    marked.ranges = words
      .filter(({ word }) => this.judge.isMisspelt(word))
      .map(({ start, end }) => field.range(start, end));
    for (const range of marked.ranges) this.#highlight.add(range);

    const unknown = words.filter(({ word }) => !this.judge.isKnown(word));
    if (!unknown.length) return;
    // One timer serves all fields, so a draw elsewhere can displace this request. The drawAll that
    // follows finds those words still unknown and asks again. This comes to an end because the
    // judge records a verdict for every word asked, even after a failure.
    clearTimeout(this.#pause);
    this.#pause = setTimeout(
      () => void this.judge.judge(unknown.map(({ word }) => word)).then(() => this.drawAll()),
      PAUSE_MS,
    );
  }

  #forget(marked: Marked | undefined): void {
    if (!marked) return;
    const { field, ranges, textChanges } = marked;
    for (const range of ranges) this.#highlight.delete(range);
    textChanges.disconnect();
    this.#sizes.unobserve(field.element);
    field.remove();
    this.#fields.delete(field.element);
  }
}

/**
 * Both ends count, so a caret just before or just after a word touches it. Without a caret nothing
 * is touched.
 */
const touches = ({ start, end }: Word, caret: number | null): boolean =>
  caret !== null && start <= caret && caret <= end;
