/**
 * An element's value: a text, a number of 16 bits, bytes, the fragments of a compressed image, or the bytes of a sequence
 * that was copied with its end.
 */
type Value = string | number | Uint8Array | Uint8Array[] | { open: Uint8Array };
/** By group, element and type. */
export type Elements = Record<string, Value>;

const longForms = ['OB', 'OD', 'OF', 'OL', 'OV', 'OW', 'SQ', 'UC', 'UN', 'UR', 'UT'];

/** Writes a DICOM file, little-endian with explicit types: `dicomFile({ '00100010 PN': 'Weber^Anna' })`. */
export function dicomFile(elements: Elements, transferSyntax = '1.2.840.10008.1.2.1'): Buffer {
  const sorted = Object.entries(elements).sort(([one], [other]) => (one < other ? -1 : 1));
  return Buffer.concat([
    fileHeader({
      '00020002 UI': elements['00080016 UI'] ?? '',
      '00020003 UI': elements['00080018 UI'] ?? '',
      '00020010 UI': transferSyntax,
    }),
    ...sorted.map(([name, value]) => element(name, value)),
  ]);
}

/** What precedes a dataset in a file. */
export function fileHeader(meta: Elements): Buffer {
  const all = {
    '00020001 OB': Uint8Array.of(0, 1),
    '00020012 UI': `${UID_ROOT}.1`,
    '00020013 SH': 'VENDALISS 1.0',
    ...meta,
  };
  const elements = Object.entries(all)
    .sort(([one], [other]) => (one < other ? -1 : 1))
    .map(([name, value]) => element(name, value));
  const length = Buffer.alloc(4);
  length.writeUInt32LE(Buffer.concat(elements).length);
  return Buffer.concat([Buffer.alloc(128), Buffer.from('DICM'), element('00020000 UL', length), ...elements]);
}

/** Made from a random UUID. */
export const UID_ROOT = '2.25.182654536900647575879505557020893849672';

function element(name: string, value: Value): Buffer {
  const [tag = '', type = ''] = name.split(' ');
  const head = Buffer.alloc(longForms.includes(type) ? 12 : 8);
  head.writeUInt16LE(Number.parseInt(tag.slice(0, 4), 16));
  head.writeUInt16LE(Number.parseInt(tag.slice(4), 16), 2);
  head.write(type, 4, 'latin1');
  const setLength = (length: number) =>
    head.length === 12 ? head.writeUInt32LE(length, 8) : head.writeUInt16LE(length, 6);
  if (typeof value === 'object' && 'open' in value) {
    setLength(0xffffffff);
    return Buffer.concat([head, value.open]);
  }
  if (Array.isArray(value)) {
    setLength(0xffffffff);
    return Buffer.concat([
      head,
      item(0xe000),
      ...value.flatMap((part) => [
        item(0xe000, part.length + (part.length % 2)),
        part,
        Buffer.alloc(part.length % 2),
      ]),
      item(0xe0dd),
    ]);
  }
  const bytes =
    typeof value === 'number' ? Buffer.from(Uint16Array.of(value).buffer) : Buffer.from(value as string);
  const even =
    bytes.length % 2 ? Buffer.concat([bytes, Buffer.from(/^(UI|O[BW])$/.test(type) ? '\0' : ' ')]) : bytes;
  setLength(even.length);
  return Buffer.concat([head, even]);
}

function item(kind: number, length = 0): Buffer {
  const head = Buffer.alloc(8);
  head.writeUInt16LE(0xfffe);
  head.writeUInt16LE(kind, 2);
  head.writeUInt32LE(length, 4);
  return head;
}
