const TEXT_BOX = 'svg:has(foreignObject)';

/**
 * Gives a text box a place of its own if it covers other text. In Word the text flows around it, but the renderer
 * draws one over the other, and neither can be read.
 */
export function uncoverText(pages: HTMLElement): void {
  if (!pages.querySelector(TEXT_BOX)) return;
  const lines = linesOf(pages);
  const places = new Map<SVGSVGElement, Line>();
  for (const line of lines) {
    if (!line.box) continue;
    const { left, top, right, bottom } = places.get(line.box) ?? line;
    places.set(line.box, {
      box: line.box,
      left: Math.min(left, line.left),
      top: Math.min(top, line.top),
      right: Math.max(right, line.right),
      bottom: Math.max(bottom, line.bottom),
    });
  }
  // No letter has as many, and each is compared with all lines.
  if (places.size > 500) return;
  const covering = [...places].flatMap(([box, place]) => {
    const height = place.bottom - box.getBoundingClientRect().top;
    return lines.some((line) => line.box !== box && overlap(place, line)) ? [{ box, height }] : [];
  });
  for (const { box, height } of covering) {
    Object.assign(box.style, { position: 'static', display: 'block', marginTop: '0', height: `${height}px` });
    if (box.closest('td')) box.style.marginLeft = '0';
  }
}

interface Line extends Pick<DOMRect, 'left' | 'top' | 'right' | 'bottom'> {
  box: SVGSVGElement | null;
}

function linesOf(pages: HTMLElement): Line[] {
  const range = pages.ownerDocument.createRange();
  const nodes = pages.ownerDocument.createTreeWalker(pages, NodeFilter.SHOW_TEXT);
  const lines: Line[] = [];
  while (nodes.nextNode()) {
    const text = nodes.currentNode;
    if (!text.textContent!.trim()) continue;
    const box = text.parentElement!.closest<SVGSVGElement>(TEXT_BOX);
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
