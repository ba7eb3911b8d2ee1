import { isSymbolFont, raisedText, symbolText } from './word-characters.ts';

/**
 * The plain text of an RTF document, read from its bytes as Latin-1 text. What is struck out stands between "~~". Any
 * other text is only trimmed.
 */
export function rtfToText(source: string): string {
  const rtf = source.replaceAll('\0', '').trim();
  if (!rtf.startsWith('{\\rtf')) return rtf;
  const codePage = /\\ansicpg(\d+)/.exec(rtf)?.[1] ?? '1252';
  const defaultFont = Number(/\\deff(\d+)/.exec(rtf)?.[1] ?? -1);
  const fonts = new Map<number, Font>();
  const fontInUse = (): Font => fonts.get(group.font) ?? { name: '' };
  const outer: Group[] = [];
  let group: Group = {
    ...{ content: 'text', fallbackLength: 1 },
    ...{ font: defaultFont, isStruck: false, isRaised: false },
  };
  let text = '';
  /** The characters that stand for a Unicode character in older programs. */
  let toSkip = 0;
  let isStruck = false;
  let fieldCode = '';
  const strike = (wanted: boolean) => {
    if (wanted !== isStruck) text += '~~';
    isStruck = wanted;
  };
  const write = (written: string) => {
    if (toSkip) toSkip--;
    else if (group.content === 'fonts') fontInUse().name = (fontInUse().name + written).replace(/^ |;/, '');
    else if (group.content === 'field code') fieldCode += written;
    else if (group.content === 'text' && written) {
      strike(group.isStruck && !/[\n\t]/.test(written));
      text += group.isRaised ? raisedText(written) : written;
    }
  };
  const writeCharacter = (character: string) =>
    write(group.content === 'text' ? symbolText(fontInUse().name, character) : character);
  const decode = (code: number, font = fontInUse()) =>
    isSymbolFont(font.name)
      ? String.fromCharCode(0xf000 + code)
      : decoderOf(font.codePage ?? codePage).decode(Uint8Array.of(code));
  for (const [token, word, parameter, byte, symbol] of rtf.matchAll(TOKENS)) {
    if (token === '{') outer.push({ ...group });
    else if (token === '}') {
      group = outer.pop() ?? group;
      toSkip = 0;
      // What follows the document is no part of it.
      if (!outer.length) break;
    } else if (byte) writeCharacter(decode(Number.parseInt(byte, 16)));
    else if (symbol) {
      if (symbol === '*') group.content = 'none';
      else write(symbols[symbol] ?? symbol);
    } else if (word === 'u') {
      toSkip = 0;
      writeCharacter(String.fromCharCode((Number(parameter) + 0x10000) % 0x10000));
      toSkip = group.fallbackLength;
    } else if (word === 'uc') group.fallbackLength = Number(parameter);
    else if (word === 'f') {
      group.font = Number(parameter);
      if (group.content === 'fonts') fonts.set(group.font, { name: '' });
    } else if (word === 'fcharset' && group.content === 'fonts')
      fontInUse().codePage = codePages[Number(parameter)];
    else if (word === 'plain') Object.assign(group, { font: defaultFont, isStruck: false, isRaised: false });
    else if (word && strikes.has(word)) group.isStruck = parameter !== '0';
    else if (word && positions.has(word)) group.isRaised = word === 'super' && parameter !== '0';
    // Its rows end in a group that older programs leave out.
    else if (word === 'nesttableprops') group.content = outer.at(-1)?.content ?? 'text';
    else if (word === 'fonttbl') group.content = 'fonts';
    else if (word === 'fldinst') {
      group.content = 'field code';
      fieldCode = '';
    } else if (word === 'fldrslt') {
      const [, code, name] = SYMBOL_FIELD.exec(fieldCode) ?? [];
      fieldCode = '';
      if (!name) continue;
      write(symbolText(name, decode(Number(code), { name })));
      group.content = 'none';
    } else if (word && hiddenGroups.has(word)) group.content = 'none';
    else if (word) {
      if (Object.hasOwn(words, word)) write(words[word]!);
    } else if (!/[\r\n]/.test(token)) writeCharacter(token);
  }
  strike(false);
  return text
    .replace(/(?<![ \t])[ \t]+$/gm, '')
    .replace(/\n{3,}/g, '\n\n')
    .trim();
}

interface Group {
  content: 'text' | 'fonts' | 'field code' | 'none';
  fallbackLength: number;
  font: number;
  isStruck: boolean;
  isRaised: boolean;
}

interface Font {
  name: string;
  /** Only if the font has a character set of its own. */
  codePage?: string;
}

const strikes = new Set(['strike', 'striked', 'deleted']);
const positions = new Set(['super', 'sub', 'nosupersub']);

/** By the number of a font's character set. */
const codePages: Record<number, string> = {
  ...{ 0: '1252', 161: '1253', 162: '1254', 163: '1258', 177: '1255', 178: '1256', 186: '1257' },
  ...{ 204: '1251', 222: '874', 238: '1250' },
};

/** Word writes an inserted symbol as a field, and may leave its result empty. */
const SYMBOL_FIELD = /^\s*SYMBOL +(\d{1,3}) .*\\f *"([^"]+)"/i;

/** A control word with its parameter, a character by its code, a control symbol, a bracket, or one character. */
const TOKENS = /\\([a-z]+)(-?\d+)? ?|\\'([\da-f]{2})|\\([^a-z])|[\s\S]/gi;

const hiddenGroups = new Set(
  'colortbl stylesheet info pict object header headerl headerr headerf footer footerl footerr footerf themedata datastore latentstyles listtable listoverridetable rsidtbl generator xmlnstbl nonesttables'.split(
    ' ',
  ),
);

const words: Record<string, string> = {
  ...{ par: '\n', line: '\n', sect: '\n', page: '\n', row: '\n', cell: '\t', tab: '\t' },
  ...{ nestrow: '\n', nestcell: '\t' },
  ...{ emdash: '—', endash: '–', bullet: '•', lquote: '‘', rquote: '’', ldblquote: '“', rdblquote: '”' },
};

const symbols: Record<string, string> = { '~': '\u00a0', '-': '', _: '-', '\n': '\n', '\r': '\n' };

const decoders = new Map<string, TextDecoder>();

function decoderOf(codePage: string): TextDecoder {
  let decoder = decoders.get(codePage);
  if (!decoder) {
    try {
      decoder = new TextDecoder(`windows-${codePage}`);
    } catch {
      decoder = new TextDecoder('windows-1252');
    }
    decoders.set(codePage, decoder);
  }
  return decoder;
}
