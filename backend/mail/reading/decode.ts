import type { TextPart } from '../mailboxes/mailbox.ts';

/**
 * Attachments are decoded in the back end itself, so this is one pass over the bytes. Splitting or replacing by a
 * pattern lets a crafted file take gigabytes and many seconds.
 */
export function decodeTransfer(bytes: Uint8Array, encoding = '7bit'): Buffer {
  if (encoding === 'base64') return decodeBase64(bytes);
  if (encoding === 'quoted-printable') return decodeQuotedPrintable(bytes);
  const plain = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length);
  return /^(x-)?uue(ncode)?$/.test(encoding) ? decodeUuencoded(plain) : plain;
}

const [EQUALS, SPACE, TAB, CR, LF] = Buffer.from('= \t\r\n');

/** Maps each byte to its value as a digit, or to -1. */
function digitValues(...alphabets: string[]): Int8Array {
  const values = new Int8Array(256).fill(-1);
  for (const alphabet of alphabets)
    for (const [value, byte] of Buffer.from(alphabet).entries()) values[byte] = value;
  return values;
}
const base64Digits = digitValues('ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/');
const hexDigits = digitValues('0123456789ABCDEF', '0123456789abcdef');

/** Some programs pad each line, and Node.js would stop at the first padding. */
function decodeBase64(bytes: Uint8Array): Buffer {
  const decoded = Buffer.alloc(Math.ceil(bytes.length * 0.75));
  let length = 0;
  let bits = 0;
  let bitCount = 0;
  for (let index = 0; index < bytes.length; index++) {
    const value = base64Digits[bytes[index]!]!;
    if (value < 0) {
      if (bytes[index] === EQUALS) bitCount = 0;
      continue;
    }
    bits = (bits << 6) | value;
    bitCount += 6;
    if (bitCount < 8) continue;
    bitCount -= 8;
    decoded[length++] = bits >> bitCount;
  }
  return decoded.subarray(0, length);
}

function decodeQuotedPrintable(bytes: Uint8Array): Buffer {
  const decoded = Buffer.alloc(bytes.length);
  let length = 0;
  for (let index = 0; index < bytes.length; index++) {
    if (bytes[index] !== EQUALS) {
      decoded[length++] = bytes[index]!;
      continue;
    }
    const high = hexDigits[bytes[index + 1] ?? 0]!;
    const low = hexDigits[bytes[index + 2] ?? 0]!;
    if (high >= 0 && low >= 0) {
      decoded[length++] = high * 16 + low;
      index += 2;
      continue;
    }
    // At the end of a line, the sign joins it to the next. Anywhere else it stands for itself.
    let end = index + 1;
    while (bytes[end] === SPACE || bytes[end] === TAB || bytes[end] === CR) end++;
    if (bytes[end] === LF) index = end;
    else decoded[length++] = bytes[index]!;
  }
  return decoded.subarray(0, length);
}

/** Each line starts with its number of bytes. The first line names the file, and an empty one ends it. */
function decodeUuencoded(bytes: Buffer): Buffer {
  const decoded = Buffer.alloc(Math.ceil(bytes.length * 0.75));
  let length = 0;
  const endOfLine = (start: number) => (bytes.indexOf(LF!, start) + 1 || bytes.length + 1) - 1;
  const sixBits = (index: number) => (bytes[index]! > SPACE! ? (bytes[index]! - SPACE!) & 63 : 0);
  const header = bytes.indexOf('begin ');
  let start = header < 0 ? 0 : endOfLine(header) + 1;
  while (start < bytes.length && sixBits(start)) {
    const end = endOfLine(start);
    const count = Math.min(sixBits(start), Math.floor((end - start - 1) * 0.75));
    for (let at = 0; at < count; at++) {
      const digit = start + 1 + at + Math.floor(at / 3);
      const shift = 2 * ((at % 3) + 1);
      decoded[length++] = (sixBits(digit) << shift) | (sixBits(digit + 1) >> (6 - shift));
    }
    start = end + 1;
  }
  return decoded.subarray(0, length);
}

/** Programs also put these labels on UTF-8. Text that is really Western European is hardly ever valid UTF-8. */
const WESTERN_LABEL = /ascii|8859-15?$|1252$|latin-?[19]$/i;

/** The bytes may be only the start of the text. */
export function decodeTextPart({ bytes, encoding, charset = '', flowed, delSp }: TextPart): string {
  const content = decodeTransfer(bytes, encoding);
  const read = (label: string) => {
    try {
      const text = new TextDecoder(label, { fatal: true }).decode(content, { stream: true });
      // In a text that is plain but for its last byte, this is no cut character: it is a Western European "é".
      return content.at(-1)! > 0x7f && !/[^\0-\x7f]/.test(text) ? null : text;
    } catch {
      return null;
    }
  };
  // A label that is missing, unknown or wrong mostly stands for UTF-8 or for Western European text.
  const [first, second] = WESTERN_LABEL.test(charset) ? ['utf-8', charset] : [charset, 'utf-8'];
  const text = read(first!) ?? read(second!) ?? read('windows-1252') ?? content.toString('latin1');
  return flowed ? unwrapFlowedText(text, delSp) : text;
}

/** Joins the lines that the sender's program wrapped (RFC 3676). */
function unwrapFlowedText(text: string, delSp = false): string {
  const paragraphs: { depth: number; text: string; isOpen: boolean }[] = [];
  for (const line of text.split(/\r?\n/)) {
    const depth = /^>*/.exec(line)![0].length;
    const content = line.slice(depth).replace(/^ /, '');
    const isOpen = content.endsWith(' ') && content !== '-- ';
    const last = paragraphs.at(-1);
    const before = last?.isOpen && last.depth === depth ? paragraphs.pop()!.text : '';
    paragraphs.push({ depth, text: before + (isOpen && delSp ? content.slice(0, -1) : content), isOpen });
  }
  return paragraphs.map(({ depth, text }) => (depth ? `${'>'.repeat(depth)} ${text}` : text)).join('\n');
}

/** The start of a text on one line. */
export function previewOf(part: TextPart): string {
  const text = decodeTextPart(part);
  const plain = part.html
    ? text
        .replace(/<(head|style|script)\b.*?(<\/\1>|$)|<[^>]*(>|$)/gis, ' ')
        .replace(/&(#?\w+);/g, (_, name: string) => entityText(name))
    : text;
  return plain.replace(/\s+/g, ' ').trim().slice(0, 200);
}

const accents = {
  ...{ acute: '\u0301', grave: '\u0300', circ: '\u0302', uml: '\u0308' },
  ...{ cedil: '\u0327', tilde: '\u0303', ring: '\u030a' },
};
const signs = new Map(
  Object.entries({
    ...{ amp: '&', lt: '<', gt: '>', quot: '"', apos: "'", lsquo: '‘', rsquo: '’', ldquo: '“', rdquo: '”' },
    ...{ laquo: '«', raquo: '»', hellip: '…', ndash: '–', mdash: '—', euro: '€', deg: '°', middot: '·' },
    ...{ oelig: 'œ', OElig: 'Œ', aelig: 'æ', AElig: 'Æ', szlig: 'ß', oslash: 'ø', bull: '•', times: '×' },
  }),
);

function entityText(name: string): string {
  const code = name.startsWith('#') ? Number(`0${name.slice(1)}`) : 0;
  if (code) return code <= 0x10ffff ? String.fromCodePoint(code) : ' ';
  const accent = Object.entries(accents).find(([ending]) => name.slice(1) === ending)?.[1];
  return accent ? (name[0] + accent).normalize() : (signs.get(name) ?? ' ');
}
