/** Placing more would take seconds, and most of all within one paragraph. */
const MOST_TABS = 1500;
const MOST_STEPS = 50_000;
/** In pixels. Two columns must not run into each other. */
const NARROWEST = 4;

/** Of one paragraph, in pixels. */
export interface TabStops {
  own: { place: number; kind: string }[];
  /** Further stops follow the last one of its own at multiples of this. */
  distance: number;
}

interface Tab {
  tab: HTMLElement;
  /** The tab or line break at which its column ends. */
  next: HTMLElement | undefined;
}

interface Line {
  paragraph: HTMLElement;
  stops: TabStops;
  /** Those that are still to be placed. */
  tabs: Tab[];
}

/**
 * Widens each tab up to its stop, as Word does, so that a cross stands under its heading: the renderer draws a wide blank.
 * Returns false if there are too many tabs, or if their stops depend on a font that this computer lacks.
 */
export function placeTabs(pages: HTMLElement, tabStops: TabStops[]): boolean {
  const lines = [...pages.querySelectorAll<HTMLElement>('p[lang]')].flatMap((paragraph): Line[] => {
    const stops = tabStops[Number(paragraph.lang)];
    paragraph.removeAttribute('lang');
    // A text box has paragraphs of its own.
    const marks = [...paragraph.querySelectorAll<HTMLElement>('br, :is(span, sup, sub) > span')].filter(
      (mark) => (isBreak(mark) || isTab(mark)) && mark.closest('p') === paragraph,
    );
    const tabs = marks.flatMap((tab, index) => (isTab(tab) ? { tab, next: marks[index + 1] } : []));
    const { direction } = getComputedStyle(paragraph);
    return stops && tabs.length && direction === 'ltr' ? [{ paragraph, stops, tabs }] : [];
  });
  const counts = lines.map(({ tabs }) => tabs.length);
  const count = counts.reduce((sum, one) => sum + one, 0);
  if (count > MOST_TABS || count * Math.max(0, ...counts) > MOST_STEPS) return false;
  const isCertain = lines.every(isMeasurable);
  // Word places the tabs before it aligns a line.
  const alignments = lines.map(({ paragraph }) => paragraph.style.textAlign);
  for (const { paragraph, tabs } of lines) {
    paragraph.style.textAlign = 'left';
    // A line may end before a tab, which would otherwise take the column before it along.
    for (const { tab } of tabs) if (!isBreak(tab.previousSibling)) tab.before(document.createElement('wbr'));
  }
  // The numbers of their lists end at the indentation, too.
  const lists = new Set(lines.map(({ paragraph }) => listOf(paragraph)));
  const items = [...pages.querySelectorAll<HTMLElement>('p[class*="-num-"]')].filter((item) =>
    lists.has(listOf(item)),
  );
  const indents = items.map((item) => getComputedStyle(item).textIndent);
  for (const [index, item] of items.entries())
    if (indents[index]!.startsWith('-')) item.style.setProperty('--number', indents[index]!.slice(1));
  // One tab of each paragraph at a time, since the browser lays out the page again after each change.
  for (let left = lines; left.length; left = left.filter(({ tabs }) => tabs.length)) {
    const widths = left.map(widthOfFirst);
    for (const [index, { tabs }] of left.entries()) {
      const width = widths[index]!;
      if (width === null) tabs[0]!.tab.before(document.createElement('br'));
      else tabs.shift()!.tab.style.letterSpacing = `${width}px`;
    }
  }
  for (const [index, { paragraph }] of lines.entries()) paragraph.style.textAlign = alignments[index]!;
  return isCertain;
}

const listOf = (paragraph: Element) => /-num-\d+/.exec(paragraph.className)?.[0];
const isBreak = (element: Node | null | undefined) => element?.nodeName === 'BR';
const isTab = (element: Element) => element.textContent === '\u2003';

/** Several tabs behind a text lead to another stop if the text is wider. */
function isMeasurable({ paragraph, stops, tabs }: Line): boolean {
  const columns = paragraph.textContent.split('\u2003');
  return (
    stops.own.length > 0 ||
    !columns.slice(0, -2).some((text) => text.trim()) ||
    isInstalled(
      getComputedStyle(tabs[0]!.tab.parentElement!).fontFamily.split(',')[0]!,
      paragraph.ownerDocument,
    )
  );
}

function isInstalled(font: string, document: Document): boolean {
  const canvas = document.createElement('canvas').getContext('2d')!;
  const widthIn = (fonts: string) => {
    canvas.font = `99px ${fonts}`;
    return canvas.measureText('Willi').width;
  };
  return ['serif', 'monospace'].some((other) => widthIn(`${font}, ${other}`) !== widthIn(other));
}

/** Whether a text ends, or has its middle or comma, at the stop. */
const isAligned = ({ kind }: { kind: string }) => ['center', 'right', 'end', 'decimal'].includes(kind);

/** Returns by how much the first tab must be wider, or null if it belongs to the next line. */
function widthOfFirst({ paragraph, stops, tabs }: Line): number | null {
  const { tab, next } = tabs[0]!;
  const style = getComputedStyle(paragraph);
  const lengthOf = (name: string) => Number.parseFloat(style.getPropertyValue(name));
  const box = paragraph.getBoundingClientRect();
  const blank = tab.getBoundingClientRect();
  // Places count from the margin of the page or cell.
  const origin = box.left - lengthOf('margin-left');
  const start = blank.left - origin;
  const end = box.right - lengthOf('padding-right') - origin - 1;
  const hanging = lengthOf('text-indent') < 0 ? lengthOf('margin-left') + lengthOf('padding-left') : 0;
  const text = document.createRange();
  text.setStartAfter(tab);
  if (next) text.setEndBefore(next);
  else text.setEndAfter(paragraph.lastChild!);
  const { width } = text.getBoundingClientRect();
  // Word writes into the margin of a page, but nothing may leave the paper.
  const edge = paragraph.closest('td')
    ? end
    : paragraph.closest('section')!.getBoundingClientRect().right - origin;
  const { place, kind } = [...stops.own, { place: hanging, kind: 'left' }]
    .filter((stop) => stop.place > start + 0.2)
    .filter((stop) => stop.place <= end || (edge > end && (isAligned(stop) || stop.place + width <= edge)))
    .reduce((nearest, stop) => (stop.place < nearest.place ? stop : nearest), {
      place: Number.POSITIVE_INFINITY,
      kind: 'none',
    });
  if (kind === 'none') {
    const usual = (Math.floor((start + 0.2) / stops.distance) + 1) * stops.distance;
    return usual > end && !isBreak(tab.previousSibling)
      ? null
      : Math.max(usual - start, NARROWEST) - blank.width;
  }

  if (!isAligned({ kind })) {
    if (place > end) paragraph.style.marginRight = `${lengthOf('margin-right') + end - place - width}px`;
    return Math.max(place - start, NARROWEST) - blank.width;
  }
  if (kind === 'decimal') endBeforeDecimals(text, tab, paragraph);
  const before = kind === 'center' ? width / 2 : text.getBoundingClientRect().width;
  return Math.max(Math.min(place - before, end - width) - start, NARROWEST) - blank.width;
}

/** Ends the text before the decimals of its first number. */
function endBeforeDecimals(text: Range, tab: Element, paragraph: Element): void {
  const [beginning, number = ''] = /^\D*(\d[\d\s.,]*)?/.exec(text.toString().slice(0, 99))!;
  let length = beginning.length - /[.,]\d+\s*$|\s*$/.exec(number)![0].length;
  const nodes = paragraph.ownerDocument.createTreeWalker(paragraph, NodeFilter.SHOW_TEXT);
  nodes.currentNode = tab.firstChild!;
  for (let node = nodes.nextNode(); node; node = nodes.nextNode()) {
    const size = node.textContent!.length;
    if (length <= size) {
      text.setEnd(node, length);
      return;
    }
    length -= size;
  }
}
