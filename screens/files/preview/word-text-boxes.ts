const TEXT_BOX = 'svg:has(foreignObject)';

/**
 * Gives a text box a place of its own if it covers other text. In Word the text flows around it, but the renderer
 * draws one over the other, and neither can be read.
 */
export function uncoverText(pages: HTMLElement): void {
  if (!pages.querySelector(TEXT_BOX)) return;
  const lines = linesOf(pages);
  const covering = [...pages.querySelectorAll<SVGSVGElement>(TEXT_BOX)].flatMap((box) => {
    const own = lines.filter((line) => line.box === box);
    const isCovering = own.some((one) => lines.some((other) => other.box !== box && overlap(one, other)));
    const height = Math.max(...own.map(({ bottom }) => bottom)) - box.getBoundingClientRect().top;
    return isCovering ? [{ box, height }] : [];
  });
  for (const { box, height } of covering) {
    Object.assign(box.style, { position: 'static', display: 'block', marginTop: '0', height: `${height}px` });
    if (box.closest('td')) box.style.marginLeft = '0';
  }
}

interface Line extends Pick<DOMRect, 'left' | 'top' | 'right' | 'bottom'> {
  box: Element | null;
}

function linesOf(pages: HTMLElement): Line[] {
  const range = pages.ownerDocument.createRange();
  const nodes = pages.ownerDocument.createTreeWalker(pages, NodeFilter.SHOW_TEXT);
  const lines: Line[] = [];
  while (nodes.nextNode()) {
    const text = nodes.currentNode;
    if (!text.textContent!.trim()) continue;
    const box = text.parentElement!.closest(TEXT_BOX);
    range.selectNodeContents(text);
    for (const { left, top, right, bottom } of range.getClientRects())
      lines.push({ box, left, top, right, bottom });
  }
  return lines;
}

/** By more than the edges of two neighbouring lines. */
const overlap = (one: Line, other: Line): boolean =>
  Math.min(one.right, other.right) - Math.max(one.left, other.left) > 3 &&
  Math.min(one.bottom, other.bottom) - Math.max(one.top, other.top) > 3;
