/**
 * Copies tables with their columns into plain text, too. The browser writes each cell on a line of its own there and leaves
 * out the empty ones, so that nobody could tell "Oui" from "Non".
 */
export function copyColumns(event: ClipboardEvent): void {
  const selection = (event.currentTarget as Document).getSelection();
  if (!selection?.rangeCount || !event.clipboardData) return;
  const range = selection.getRangeAt(0);
  const common = elementOf(range.commonAncestorContainer);
  const owner = common.closest('td, :not(td, tr, table)')!;
  const copy = copyWithin(owner, range, common);
  const filled = [...copy.querySelectorAll('td')].filter((cell) => cell.textContent.trim());
  if (filled.length < 2) return;

  const { anchorNode, anchorOffset, focusNode, focusOffset } = selection;
  const formatted = copy.cloneNode(true) as HTMLElement;
  // Beside the original, both have its styles.
  owner.after(copy);
  keepPlaces(range, owner, copy);
  event.clipboardData.setData('text/plain', writeText(copy, selection));
  copy.replaceWith(formatted);
  event.clipboardData.setData('text/html', writeHtml(formatted));
  formatted.remove();
  selection.setBaseAndExtent(anchorNode!, anchorOffset, focusNode!, focusOffset);
  event.preventDefault();
}

const elementOf = (node: Node) =>
  node.nodeType === Node.ELEMENT_NODE ? (node as HTMLElement) : node.parentElement!;

/** Copies the selected part of an element. */
function copyWithin(owner: Element, range: Range, common: Element): HTMLElement {
  let copy = common.cloneNode() as HTMLElement;
  copy.append(range.cloneContents());
  for (let parent = common; parent !== owner; ) {
    parent = parent.parentElement!;
    const outer = parent.cloneNode() as HTMLElement;
    outer.append(copy);
    copy = outer;
  }
  return copy;
}

/** Puts empty cells before the first one of a selection that begins within a row. */
function keepPlaces(range: Range, owner: Element, copy: Element): void {
  const cells: HTMLTableCellElement[] = [];
  let cell = elementOf(range.startContainer).closest('td');
  for (; cell && !cell.contains(owner); cell = cell.parentElement!.closest('td')) cells.unshift(cell);
  const rows = copy.querySelectorAll('tr');
  for (const [index, { parentElement, cellIndex }] of cells.entries())
    rows[index]!.prepend(...[...parentElement!.children].slice(0, cellIndex).map((one) => one.cloneNode()));
}

/** The text as the browser copies it, but with the cells of a row beside each other. */
function writeText(copy: Element, selection: Selection): string {
  // A table within another comes first.
  for (const table of [...copy.querySelectorAll('table')].reverse()) {
    const text = document.createElement('div');
    text.style.whiteSpace = 'pre-wrap';
    text.textContent = [...table.rows].map(writeRow).join('\n');
    table.replaceWith(text);
  }
  selection.selectAllChildren(copy);
  return String(selection);
}

function writeRow(row: HTMLTableRowElement): string {
  const cells = [...row.cells].map((cell) => ({ cell, lines: linesOf(cell) }));
  const last = cells.findLastIndex(({ lines }) => lines.length);
  // A letter may stand in a table, also beside a list of doctors, and each of its medicines on a line.
  const most = Math.max(2, cells[last]?.lines.filter(Boolean).length ?? 0);
  const isInLines = cells.slice(0, last).every(({ lines }) => lines.length < most);
  return cells
    .slice(0, last + 1)
    .map(({ cell, lines }, index) => {
      if (index < last) return lines.join('; ') + ' | '.repeat(cell.colSpan);
      return isInLines ? shownText(cell).trim() : lines.join('; ');
    })
    .join('');
}

// biome-ignore lint/performance/useDomNodeTextContent: with the line breaks
const shownText = (element: Element) => (element as HTMLElement).innerText;

/** Blank lines before another are kept, since they place it beside a line of the next cell. */
function linesOf(cell: HTMLTableCellElement): string[] {
  // It belongs to the cell above.
  if (cell.style.display === 'none') return [];
  const paragraphs = cell.querySelector('p') ? [...cell.children] : [cell];
  const lines = paragraphs
    .flatMap((paragraph) => shownText(paragraph).split('\n'))
    .map((line) => line.trim());
  return lines.slice(0, lines.findLastIndex(Boolean) + 1);
}

/** Word, Excel and the editors of letters don't know the styles of the page. */
function writeHtml(copy: HTMLElement): string {
  const rules = [...copy.ownerDocument.styleSheets].flatMap((sheet) => [...sheet.cssRules]);
  for (const rule of rules.reverse()) {
    if (!('selectorText' in rule)) continue;
    const { selectorText, style } = rule as CSSStyleRule;
    for (const element of copy.querySelectorAll<HTMLElement>(selectorText))
      element.style.cssText = style.cssText + element.style.cssText;
  }
  for (const hidden of copy.querySelectorAll('style, td[style*="display: none"]')) hidden.remove();
  // Of a page, only what its text inherits.
  for (const page of copy.querySelectorAll('section')) page.style.cssText = inheritedStyle(page);
  const written = copy.ownerDocument.createElement('div');
  written.style.cssText = inheritedStyle(copy);
  written.append(...copy.childNodes);
  return written.outerHTML;
}

function inheritedStyle(element: Element): string {
  const { font, color, whiteSpace } = getComputedStyle(element);
  return `font: ${font}; color: ${color}; white-space: ${whiteSpace}`;
}
