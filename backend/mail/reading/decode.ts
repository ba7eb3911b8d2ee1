import type { TextPart } from '../mailboxes/mailbox.ts';

export function decodeTransfer(bytes: Uint8Array, encoding = '7bit'): Buffer {
  const buffer = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length);
  if (encoding === 'base64') {
    // Some programs pad each line, and Node.js stops at the first padding.
    const runs = buffer.toString('latin1').split(/=+/);
    return Buffer.concat(runs.map((run) => Buffer.from(run, 'base64')));
  }
  if (encoding !== 'quoted-printable') return buffer;
  const decoded = buffer
    .toString('latin1')
    .replace(/=(?:[ \t]{0,76}\r?\n|([\da-f]{2}))/gi, (_, hex) =>
      hex ? String.fromCharCode(Number.parseInt(hex, 16)) : '',
    );
  return Buffer.from(decoded, 'latin1');
}

/** The bytes may be only the start of the text. */
export function decodeTextPart({ bytes, encoding, charset, flowed, delSp }: TextPart): string {
  const content = decodeTransfer(bytes, encoding);
  const read = (label: string) => {
    try {
      return new TextDecoder(label, { fatal: true }).decode(content, { stream: true });
    } catch {
      return null;
    }
  };
  // A label that is missing, unknown or wrong mostly stands for UTF-8 or for Western European text.
  const declared = charset && !/ascii/i.test(charset) ? read(charset) : null;
  const text = declared ?? read('utf-8') ?? read('windows-1252') ?? content.toString('latin1');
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

const accents = { acute: '\u0301', grave: '\u0300', circ: '\u0302', uml: '\u0308', cedil: '\u0327' };
const signs = new Map(Object.entries({ amp: '&', lt: '<', gt: '>', quot: '"', apos: "'", rsquo: '’' }));

function entityText(name: string): string {
  if (name.startsWith('#')) return String.fromCharCode(Number(`0${name.slice(1)}`) || 32);
  const accent = Object.entries(accents).find(([ending]) => name.slice(1) === ending)?.[1];
  return accent ? (name[0] + accent).normalize() : (signs.get(name) ?? ' ');
}
