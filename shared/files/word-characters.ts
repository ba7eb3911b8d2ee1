import { escapeHtml } from '../documents/html.ts';

/**
 * Writes as ordinary text what a Word document keeps as elements or in a symbol font: unbreakable hyphens, symbols,
 * ticks and chosen words. Takes and returns the XML of one part. Whoever reads only its text would find "12" for "1‑2",
 * and "50 g" for "50 μg".
 */
export function writeWordCharacters(xml: string): string {
  let font: string | undefined;
  // One for each open field: whether its code is being read. A field within, such as a condition's, has a text there.
  const codes: boolean[] = [];
  const isWhole = xml.split('fldCharType="begin"').length === xml.split('fldCharType="end"').length;
  return writeFormFields(xml).replace(MARKUP, (markup, prefix, name, attributes, text) => {
    const attribute = (key: string) => new RegExp(`\\b${key}=["']([^"']*)`).exec(attributes)?.[1];
    const write = (written: string) => `<${prefix}t xml:space="preserve">${written}</${prefix}t>`;
    if (name === 'fldChar') {
      const type = attribute('fldCharType');
      if (type !== 'begin') codes.pop();
      if (type !== 'end') codes.push(false);
    }
    if (name === 'instrText' && codes.length) codes[codes.length - 1] = true;
    if (/^(t|sym|noBreakHyphen)$/.test(name) && isWhole && codes.includes(true)) return '';
    if (name === 'noBreakHyphen') return write('\u2011');
    if (name === 'cr') return `<${prefix}br/>`;
    if (name === 'ptab') return `<${prefix}tab/>`;
    if (name === 'sym') {
      const code = Number.parseInt(attribute('char') ?? '', 16);
      const character = symbolText(attribute('font'), String.fromCharCode(code));
      return code > 0x1f && !isUnknownSymbol(character) ? write(escapeHtml(character)) : markup;
    }
    if (name === 't' && text && isSymbolFont(font))
      return write(
        text.replace(/&#(x?[\da-f]+);|&\w+;|./gis, (one: string, code?: string) => {
          if (!code && one.length > 1) return one;
          const character = code ? String.fromCharCode(Number(code.replace(/^x/i, '0x'))) : one;
          return escapeHtml(symbolText(font, character));
        }),
      );
    if (name === 'r') font = undefined;
    // The earlier font of a tracked change follows the one that counts.
    else if (name === 'rPrChange') font ??= '';
    else if (name === 'rFonts') font ??= attribute('ascii') ?? '';
    return markup;
  });
}

const MARKUP =
  /<((?:\w+:)?)(r|rPrChange|rFonts|fldChar|instrText|t|sym|noBreakHyphen|cr|ptab)(?=[\s/>])([^<>]*)>(?:([^<]*)<\/\1\2>)?/g;

/** One form field. The look-ahead keeps a crafted file from having each beginning tried up to the file's end. */
const FORM_FIELD = /<((?:\w+:)?)ffData>((?:(?!<\1ffData>).)*?)<\/\1ffData>\s*<\/\1fldChar>/gs;

/** A tick box and a list of an older form have no text of their own. */
const writeFormFields = (xml: string) =>
  xml.replace(FORM_FIELD, (markup, prefix, field) => {
    const values = (name: string): string[] =>
      [...field.matchAll(new RegExp(`<${prefix}${name}(?: ${prefix}val="([^"]*)")?`, 'g'))].map(
        ([, value]) => value ?? '1',
      );
    const [chosen = '0'] = [...values('checked'), ...values('result'), ...values('default')];
    const box = ['0', 'false', 'off'].includes(chosen) ? '☐' : '☒';
    const text = field.includes('checkBox') ? box : values('listEntry')[Number(chosen)];
    return text ? `${markup}<${prefix}t>${text}</${prefix}t>` : markup;
  });

export const isSymbolFont = (font: string | null | undefined): boolean =>
  Object.hasOwn(symbolFonts, font ?? '');

/** "10" with a raised "9" is no "109". */
export const raisedText = (text: string): string =>
  text.replace(/[\d-]/g, (character) => '⁰¹²³⁴⁵⁶⁷⁸⁹'[Number(character)] ?? '⁻');

/** Whether the text has a character that only its own font can show. */
export const isUnknownSymbol = (text: string): boolean => /[\uf000-\uf0ff]/.test(text);

/** The same character in Unicode. One that isn't known gets the code by which only its font shows it. */
export function symbolText(font: string | undefined, character: string): string {
  const code = character.charCodeAt(0);
  const isSymbol = code <= 0xff ? character !== '\u00a0' : isUnknownSymbol(character);
  if (!isSymbolFont(font) || !isSymbol) return character;
  const position = code & 0xff;
  const known = symbolFonts[font!]!.map(([start, characters]) => characters[position - start]).find(Boolean);
  return known ?? String.fromCharCode(0xf000 + position);
}

/** Each font's characters, from the given positions on. */
const symbolFonts: Record<string, [position: number, characters: string][]> = {
  Symbol: [
    [0x20, ' !∀#∃%&∋()∗+,−./0123456789:;<=>?'],
    [0x40, '≅ΑΒΧΔΕΦΓΗΙϑΚΛΜΝΟΠΘΡΣΤΥςΩΞΨΖ[∴]⊥_'],
    [0x60, '‾αβχδεφγηιϕκλμνοπθρστυϖωξψζ{|}∼'],
    [0xa0, '€ϒ′≤⁄∞ƒ♣♦♥♠↔←↑→↓°±″≥×∝∂•÷≠≡≈…⏐⎯↵'],
    [0xc0, 'ℵℑℜ℘⊗⊕∅∩∪⊃⊇⊄⊂⊆∈∉∠∇®©™∏√⋅¬∧∨⇔⇐⇑⇒⇓'],
    [0xe0, '◊〈®©™∑⎛⎜⎝⎡⎢⎣⎧⎨⎩⎪'],
    [0xf1, '〉∫⌠⎮⌡⎞⎟⎠⎤⎥⎦⎫⎬⎭'],
  ],
  Wingdings: [
    [0x20, ' '],
    [0x22, '✂✁'],
    [0x28, '☎✆✉'],
    [0x45, '☜☞☝☟'],
    [0x4a, '☺'],
    [0x4c, '☹'],
    [0x6c, '●❍■□'],
    [0x71, '❑❒'],
    [0x75, '◆❖◆☒'],
    [0x80, '⓪①②③④⑤⑥⑦⑧⑨⑩⓿❶❷❸❹❺❻❼❽❾❿'],
    [0x9e, '·•'],
    [0xa7, '▪☐'],
    [0xab, '★'],
    [0xd8, '➢'],
    [0xdf, '←→↑↓↖↗↙↘←➔↑↓↖↗↙↘⇦⇨⇧⇩'],
    [0xfb, '✗✓☒☑'],
  ],
  'Wingdings 2': [
    [0x20, ' '],
    [0x4f, '✗✓☒☑☒☒'],
    [0xa3, '☐'],
  ],
  'Wingdings 3': [
    [0x20, ' ←→↑↓↖↗↙↘'],
    [0x70, '▲▼△▽◀▶◁▷'],
  ],
  Webdings: [
    [0x20, ' '],
    [0x61, '✔'],
    [0x63, '□'],
    [0x67, '■'],
    [0x6e, '●'],
    [0x72, '✖'],
  ],
};
