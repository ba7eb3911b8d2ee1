import { type Word, wordsOf } from '#shared/spelling/words.ts';
import classes from './spelling.module.css';

/** A field as the spell checker sees it, whether it is a text area or formatted text. Offsets count its characters. */
export interface SpellcheckField {
  readonly element: HTMLElement;
  words(): Word[];
  /** The caret's offset, or null while text is selected or the caret is elsewhere. */
  caret(): number | null;
  textAt(start: number, end: number): string;
  /** Where these characters are drawn. */
  range(start: number, end: number): Range;
  placeCaret(offset: number): void;
  /** Replaces the characters as if they were typed, so that it can be undone. */
  replace(start: number, end: number, text: string): void;
  /** Takes over a changed text or scroll position. */
  update(): void;
  /** Takes over a changed size. */
  layOut(): void;
  remove(): void;
}

const fieldSelector = '[data-spellcheck-field]:not([spellcheck=false], [contenteditable=false])';

/** The field that an event's target belongs to, if its spelling is checked. */
export function findField(target: EventTarget | null): HTMLElement | null {
  const element = target instanceof Element ? target.closest<HTMLElement>(fieldSelector) : null;
  const isReadOnly = element instanceof HTMLTextAreaElement && (element.readOnly || element.disabled);
  return isReadOnly ? null : element;
}

export const openField = (element: HTMLElement): SpellcheckField =>
  element instanceof HTMLTextAreaElement ? new TextArea(element) : new FormattedText(element);

const copiedStyles = [
  'font',
  'font-variant-numeric',
  'letter-spacing',
  'word-spacing',
  'text-indent',
  'text-align',
  'text-transform',
  'tab-size',
  'direction',
  'padding',
  'border-width',
];

/** A text area can't mark or locate single words, so an invisible copy of its text lies over it. */
class TextArea implements SpellcheckField {
  readonly #copy = document.createElement('div');
  readonly #text = new Text();

  constructor(readonly element: HTMLTextAreaElement) {
    this.#copy.className = classes.copy!;
    // Neither read out, nor found by a search in the page.
    this.#copy.inert = true;
    // A line break at the end only has a height if something follows.
    this.#copy.append(this.#text, '\u200b');
    element.after(this.#copy);
    this.layOut();
  }

  words = () => wordsOf(this.element.value);

  caret() {
    const { selectionStart, selectionEnd } = this.element;
    return document.activeElement === this.element && selectionStart === selectionEnd ? selectionStart : null;
  }

  textAt = (start: number, end: number) => this.element.value.slice(start, end);

  range(start: number, end: number) {
    const range = new Range();
    range.setStart(this.#text, Math.min(start, this.#text.length));
    range.setEnd(this.#text, Math.min(end, this.#text.length));
    return range;
  }

  placeCaret(offset: number) {
    this.element.focus();
    this.element.setSelectionRange(offset, offset);
  }

  replace(start: number, end: number, text: string) {
    this.element.focus();
    this.element.setSelectionRange(start, end);
    document.execCommand('insertText', false, text);
  }

  update() {
    const { value } = this.element;
    const { data } = this.#text;
    if (value !== data) {
      // Only what differs, so that the browser lays out one line and not the whole text.
      let start = 0;
      while (start < value.length && value[start] === data[start]) start++;
      let rest = 0;
      const most = Math.min(value.length, data.length) - start;
      while (rest < most && value.at(-1 - rest) === data.at(-1 - rest)) rest++;
      this.#text.replaceData(start, data.length - rest - start, value.slice(start, value.length - rest));
    }
    this.#copy.scrollTop = this.element.scrollTop;
  }

  layOut() {
    const { element } = this;
    const style = getComputedStyle(element);
    for (const name of copiedStyles) this.#copy.style.setProperty(name, style.getPropertyValue(name));
    const borders = 2 * Number.parseFloat(style.borderLeftWidth);
    const hasScrollBar = element.offsetWidth - element.clientWidth > borders + 1;
    Object.assign(this.#copy.style, {
      left: `${element.offsetLeft}px`,
      top: `${element.offsetTop}px`,
      // To the fraction of a pixel, or a line could break earlier than in the field.
      width: style.width,
      height: style.height,
      scrollbarGutter: hasScrollBar ? 'stable' : 'auto',
    });
    this.update();
  }

  remove = () => this.#copy.remove();
}

/** Its words lie in the page as they are. One that is partly bold counts as two. */
class FormattedText implements SpellcheckField {
  constructor(readonly element: HTMLElement) {}

  words = () =>
    this.#nodes().flatMap(({ node, start }) =>
      wordsOf(node.data).map((found) => ({
        word: found.word,
        start: start + found.start,
        end: start + found.end,
      })),
    );

  caret() {
    const { focusNode, focusOffset, isCollapsed } = getSelection()!;
    if (!isCollapsed || !focusNode || !this.element.contains(focusNode)) return null;
    const before = new Range();
    before.setStart(this.element, 0);
    before.setEnd(focusNode, focusOffset);
    return before.toString().length;
  }

  textAt = (start: number, end: number) => (this.element.textContent ?? '').slice(start, end);

  range(start: number, end: number) {
    const nodes = this.#nodes();
    const range = new Range();
    // An offset between two nodes starts a range in the second, and ends one in the first.
    const first = nodes.findLast((each) => each.start <= start);
    const last = nodes.find((each) => each.start + each.node.length >= end);
    if (first && last) {
      range.setStart(first.node, Math.min(start - first.start, first.node.length));
      range.setEnd(last.node, end - last.start);
    }
    return range;
  }

  placeCaret(offset: number) {
    this.element.focus();
    const { endContainer, endOffset } = this.range(offset, offset);
    getSelection()!.collapse(endContainer, endOffset);
  }

  replace(start: number, end: number, text: string) {
    this.element.focus();
    const { startContainer, startOffset, endContainer, endOffset } = this.range(start, end);
    getSelection()!.setBaseAndExtent(startContainer, startOffset, endContainer, endOffset);
    document.execCommand('insertText', false, text);
  }

  update() {}
  layOut() {}
  remove() {}

  #nodes(): { node: Text; start: number }[] {
    const walker = document.createTreeWalker(this.element, NodeFilter.SHOW_TEXT);
    const nodes = [];
    for (let start = 0; walker.nextNode(); start += nodes.at(-1)!.node.length)
      nodes.push({ node: walker.currentNode as Text, start });
    return nodes;
  }
}
