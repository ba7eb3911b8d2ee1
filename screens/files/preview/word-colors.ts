/** Of text that has no colour of its own. It looks black, and nobody chooses it. */
export const AUTOMATIC_COLOR = '000001';
const automatic = 'rgb(0, 0, 1)';

/** Draws text without a colour of its own in white where its ground is dark, as Word does. */
export function contrastText(pages: HTMLElement): void {
  const isOnDark = new Map<Element | null, boolean>();
  const texts: HTMLElement[] = [];
  const paragraphs: { style: CSSStyleDeclaration; marginLeft: number; indent: number }[] = [];
  for (const element of pages.querySelectorAll<HTMLElement>('*')) {
    const { color, backgroundColor, textIndent, marginLeft } = getComputedStyle(element);
    // A text box may be drawn beside the paragraph that holds it.
    const isDark = element.matches('svg') ? false : isDarkColor(backgroundColor);
    isOnDark.set(element, isDark ?? isOnDark.get(element.parentElement) ?? false);
    if (color === automatic) texts.push(element);
    const indent = Number.parseFloat(textIndent);
    if (isDark && element.matches('p') && indent < 0)
      paragraphs.push({ style: element.style, marginLeft: Number.parseFloat(marginLeft), indent });
  }
  if (![...isOnDark.values()].includes(true)) return;
  for (const text of texts) text.style.color = isOnDark.get(text) ? 'white' : 'black';
  // Their first words would stand beside their ground.
  for (const { style, marginLeft, indent } of paragraphs)
    Object.assign(style, { marginLeft: `${marginLeft + indent}px`, paddingLeft: `${-indent}px` });
}

/** Returns null for a ground that lets the one behind it through. */
function isDarkColor(color: string): boolean | null {
  const [red = 0, green = 0, blue = 0, opacity = 1] = (color.match(/[\d.]+/g) ?? []).map(Number);
  return opacity ? 0.3 * red + 0.59 * green + 0.11 * blue < 63 : null;
}
