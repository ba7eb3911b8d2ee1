/** The plain text of an RTF document, read from its bytes as Latin-1 text. Any other text is only trimmed. */
export function rtfToText(source: string): string {
  const rtf = source.replaceAll('\0', '').trim();
  if (!rtf.startsWith('{\\rtf')) return rtf;
  const codePage = /\\ansicpg(\d+)/.exec(rtf)?.[1] ?? '1252';
  const decoder = decoderOf(codePage);
  const outer: Group[] = [];
  let group: Group = { isHidden: false, fallbackLength: 1 };
  let text = '';
  /** The characters that stand for a Unicode character in older programs. */
  let toSkip = 0;
  const write = (written: string) => {
    if (toSkip) toSkip--;
    else if (!group.isHidden) text += written;
  };
  for (const [token, word, parameter, byte, symbol] of rtf.matchAll(TOKENS)) {
    if (token === '{') outer.push({ ...group });
    else if (token === '}') {
      group = outer.pop() ?? group;
      toSkip = 0;
      // What follows the document is no part of it.
      if (!outer.length) break;
    } else if (byte) write(decoder.decode(Uint8Array.of(Number.parseInt(byte, 16))));
    else if (symbol) {
      if (symbol === '*') group.isHidden = true;
      else write(symbols[symbol] ?? symbol);
    } else if (word === 'u') {
      toSkip = 0;
      write(String.fromCharCode((Number(parameter) + 0x10000) % 0x10000));
      toSkip = group.fallbackLength;
    } else if (word === 'uc') group.fallbackLength = Number(parameter);
    else if (word && hiddenGroups.has(word)) group.isHidden = true;
    else if (word) {
      if (Object.hasOwn(words, word)) write(words[word]!);
    } else if (!/[\r\n]/.test(token)) write(token);
  }
  return text
    .replace(/[ \t]+$/gm, '')
    .replace(/\n{3,}/g, '\n\n')
    .trim();
}

interface Group {
  isHidden: boolean;
  fallbackLength: number;
}

/** A control word with its parameter, a character by its code, a control symbol, a bracket, or one character. */
const TOKENS = /\\([a-z]+)(-?\d+)? ?|\\'([\da-f]{2})|\\([^a-z])|[\s\S]/gi;

const hiddenGroups = new Set(
  'fonttbl colortbl stylesheet info pict object header headerl headerr headerf footer footerl footerr footerf fldinst themedata datastore latentstyles listtable listoverridetable rsidtbl generator xmlnstbl'.split(
    ' ',
  ),
);

const words: Record<string, string> = {
  ...{ par: '\n', line: '\n', sect: '\n', page: '\n', row: '\n', cell: '\t', tab: '\t' },
  ...{ emdash: '—', endash: '–', bullet: '•', lquote: '‘', rquote: '’', ldblquote: '“', rdblquote: '”' },
};

const symbols: Record<string, string> = { '~': '\u00a0', '-': '', _: '-', '\n': '\n', '\r': '\n' };

function decoderOf(codePage: string): TextDecoder {
  try {
    return new TextDecoder(`windows-${codePage}`);
  } catch {
    return new TextDecoder('windows-1252');
  }
}
