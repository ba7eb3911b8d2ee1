/** The width that a text takes in the font of the printed pages, in millimetres; `size` is in points. */
export function textWidthMm(text: string, size: number): number {
  let thousandths = 0;
  for (const sign of text) thousandths += widthOf(sign);
  return (thousandths / 1000) * size * mmPerPoint;
}

export const mmPerPoint = 25.4 / 72;

/** Arial is on every Windows and Mac; the others, found on Linux, are cut to the same widths. */
export const printFont = "Arial, 'Liberation Sans', Arimo, Helvetica, sans-serif";

/**
 * Character widths in thousandths of the font size. An accented letter that isn't listed is as wide as its base
 * letter.
 */
const signsByWidth: Readonly<Record<number, string>> = {
  191: "'",
  222: 'ijlł‘’‚',
  260: '|¦',
  278: ' !,./:;I[\\]ft\u00a0·ìíîïĩīĭı',
  333: '()-`r\u00ad²³¹‐‑“”„‹›',
  334: '{}',
  350: '•',
  355: '"',
  365: 'º',
  370: 'ª',
  389: '*',
  400: '°',
  469: '^',
  500: 'Jcksvxyz',
  549: '±÷≤≥',
  556: '#$0123456789?L_abdeghnopqu£§«»ðþđŁ–†‡€',
  576: 'µ',
  584: '+<=>~¬×−',
  611: 'FTZ¿ßø',
  667: '&ABEKPSVXYÞ',
  722: 'CDHNRUwÐĐ',
  737: '©®',
  778: 'GOQØ',
  833: 'Mm',
  834: '¼½¾',
  889: '%æ',
  944: 'Wœ',
  1000: 'ÆŒ—…‰™',
  1015: '@',
};
const widths = new Map(
  Object.entries(signsByWidth).flatMap(([width, signs]) => [...signs].map((sign) => [sign, Number(width)])),
);

/** An unknown character counts as a wide capital: better a smaller print than a cut one. */
function widthOf(sign: string): number {
  return widths.get(sign) ?? widths.get(sign.normalize('NFD').charAt(0)) ?? 722;
}
