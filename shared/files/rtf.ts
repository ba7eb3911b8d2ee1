import { isSymbolFont, symbolText } from './word-characters.ts';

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
    ...{ isHidden: false, isFontTable: false, fallbackLength: 1 },
    ...{ font: defaultFont, isStruck: false },
  };
  let text = '';
  /** The characters that stand for a Unicode character in older programs. */
  let toSkip = 0;
  let isStruck = false;
  const strike = (wanted: boolean) => {
    if (wanted !== isStruck) text += '~~';
    isStruck = wanted;
  };
  const write = (written: string) => {
    if (toSkip) toSkip--;
    else if (group.isFontTable) fontInUse().name = (fontInUse().name + written).replace(/^ |;/, '');
    else if (!group.isHidden && written) {
      strike(group.isStruck && !/[\n\t]/.test(written));
      text += written;
    }
  };
  const writeCharacter = (character: string) =>
    write(group.isFontTable ? character : symbolText(fontInUse().name, character));
  const decode = (code: number) =>
    isSymbolFont(fontInUse().name)
      ? String.fromCharCode(0xf000 + code)
      : decoderOf(fontInUse().codePage ?? codePage).decode(Uint8Array.of(code));
  for (const [token, word, parameter, byte, symbol] of rtf.matchAll(TOKENS)) {
    if (token === '{') outer.push({ ...group });
    else if (token === '}') {
      group = outer.pop() ?? group;
      toSkip = 0;
      // What follows the document is no part of it.
      if (!outer.length) break;
    } else if (byte) writeCharacter(decode(Number.parseInt(byte, 16)));
    else if (symbol) {
      if (symbol === '*') Object.assign(group, { isHidden: true, isFontTable: false });
      else write(symbols[symbol] ?? symbol);
    } else if (word === 'u') {
      toSkip = 0;
      writeCharacter(String.fromCharCode((Number(parameter) + 0x10000) % 0x10000));
      toSkip = group.fallbackLength;
    } else if (word === 'uc') group.fallbackLength = Number(parameter);
    else if (word === 'f') {
      group.font = Number(parameter);
      if (group.isFontTable) fonts.set(group.font, { name: '' });
    } else if (word === 'fcharset' && group.isFontTable) fontInUse().codePage = codePages[Number(parameter)];
    else if (word === 'plain') Object.assign(group, { font: defaultFont, isStruck: false });
    else if (word && strikes.has(word)) group.isStruck = parameter !== '0';
    // Its rows end in a group that older programs leave out.
    else if (word === 'nesttableprops') group.isHidden = outer.at(-1)?.isHidden ?? false;
    else if (word && hiddenGroups.has(word))
      Object.assign(group, { isHidden: true, isFontTable: word === 'fonttbl' });
    else if (word) {
      if (Object.hasOwn(words, word)) write(words[word]!);
    } else if (!/[\r\n]/.test(token)) writeCharacter(token);
  }
  strike(false);
  return text
    .replace(/[ \t]+$/gm, '')
    .replace(/\n{3,}/g, '\n\n')
    .trim();
}

interface Group {
  isHidden: boolean;
  isFontTable: boolean;
  fallbackLength: number;
  font: number;
  isStruck: boolean;
}

interface Font {
  name: string;
  /** Only if the font has a character set of its own. */
  codePage?: string;
}

const strikes = new Set(['strike', 'striked', 'deleted']);

/** By the number of a font's character set. */
const codePages: Record<number, string> = {
  ...{ 0: '1252', 161: '1253', 162: '1254', 163: '1258', 177: '1255', 178: '1256', 186: '1257' },
  ...{ 204: '1251', 222: '874', 238: '1250' },
};

/** A control word with its parameter, a character by its code, a control symbol, a bracket, or one character. */
const TOKENS = /\\([a-z]+)(-?\d+)? ?|\\'([\da-f]{2})|\\([^a-z])|[\s\S]/gi;

const hiddenGroups = new Set(
  'fonttbl colortbl stylesheet info pict object header headerl headerr headerf footer footerl footerr footerf fldinst themedata datastore latentstyles listtable listoverridetable rsidtbl generator xmlnstbl nonesttables'.split(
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
