const TEXT_BOX = 'svg:has(foreignObject)';

/**
 * Gives a text box a place of its own if it covers other text. In Word the text flows around it, but the renderer
 * draws one over the other, and neither can be read.
 */
export function uncoverText(pages: HTMLElement): void {
  const boxes = [...pages.querySelectorAll<SVGSVGElement>(TEXT_BOX)];
  if (!boxes.length) return;
  const lines = linesOf(pages, (text) => !text.parentElement!.closest(TEXT_BOX));
  const covering = boxes.flatMap((box) => {
    const own = linesOf(box);
    const height = Math.max(...own.map(({ bottom }) => bottom)) - box.getBoundingClientRect().top;
    return own.some((one) => lines.some((other) => overlap(one, other))) ? [{ box, height }] : [];
  });
  for (const { box, height } of covering)
    Object.assign(box.style, { position: 'static', display: 'block', marginTop: '0', height: `${height}px` });
}

function linesOf(within: Element, isMeant = (_text: Node) => true): DOMRect[] {
  const { ownerDocument } = within;
  const range = ownerDocument.createRange();
  const nodes = ownerDocument.createTreeWalker(within, NodeFilter.SHOW_TEXT);
  const lines: DOMRect[] = [];
  while (nodes.nextNode()) {
    const text = nodes.currentNode;
    if (!text.textContent!.trim() || !isMeant(text)) continue;
    range.selectNodeContents(text);
    lines.push(...range.getClientRects());
  }
  return lines;
}

/** By more than the edges of two neighbouring lines. */
const overlap = (one: DOMRect, other: DOMRect): boolean =>
  Math.min(one.right, other.right) - Math.max(one.left, other.left) > 3 &&
  Math.min(one.bottom, other.bottom) - Math.max(one.top, other.top) > 3;
