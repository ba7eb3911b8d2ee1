/** An element's value: a text, numbers of 16 bits, bytes, or the fragments of a compressed image. */
type Value = string | number | Uint8Array | Uint8Array[];

/**
 * Elements of these types have a head of 12 bytes: tag, type, two empty bytes and a length of 32
 * bits. The others have 8 bytes, with a length of 16 bits.
 */
const longForms = ['OB', 'OW', 'UT', 'UN', 'SQ'];

/** Writes a small DICOM file, little-endian with explicit types: `dicomFile({ '00100010 PN': 'Weber^Anna' })`. */
export function dicomFile(elements: Record<string, Value>, transferSyntax = '1.2.840.10008.1.2.1'): Buffer {
  // DICOM wants ascending tags. As hexadecimal texts of equal length they sort like numbers, as
  // long as their letters have the same case.
  const sorted = Object.entries(elements).sort(([one], [other]) => (one < other ? -1 : 1));
  // Built before the element that precedes it, which states its length in bytes: the default
  // syntax has 19 characters, padded to 20, and with 8 for the head makes 28.
  const meta = element('00020010 UI', transferSyntax);
  return Buffer.concat([
    Buffer.alloc(128),
    Buffer.from('DICM'),
    element('00020000 UL', Uint8Array.of(meta.length, 0, 0, 0)),
    meta,
    ...sorted.map(([name, value]) => element(name, value)),
  ]);
}

function element(name: string, value: Value): Buffer {
  const [tag = '', type = ''] = name.split(' ');
  const head = Buffer.alloc(longForms.includes(type) ? 12 : 8);
  head.writeUInt16LE(Number.parseInt(tag.slice(0, 4), 16));
  head.writeUInt16LE(Number.parseInt(tag.slice(4), 16), 2);
  head.write(type, 4, 'latin1');
  const setLength = (length: number) =>
    head.length === 12 ? head.writeUInt32LE(length, 8) : head.writeUInt16LE(length, 6);
  // A compressed image has no length of its own. It starts with an empty offset table, then each
  // fragment follows as an item, and a delimiter ends it.
  if (Array.isArray(value)) {
    setLength(0xffffffff);
    return Buffer.concat([
      head,
      item(0xe000),
      ...value.flatMap((part) => [item(0xe000, part.length), part]),
      item(0xe0dd),
    ]);
  }
  const bytes =
    typeof value === 'number' ? Buffer.from(Uint16Array.of(value).buffer) : Buffer.from(value as string);
  // DICOM values have an even length. A UID is filled up with a null byte, other texts with a
  // space.
  const even = bytes.length % 2 ? Buffer.concat([bytes, Buffer.from(type === 'UI' ? '\0' : ' ')]) : bytes;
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

/** The elements of an image with one sample for each pixel. */
export const greyImage = (width: number, samples: readonly number[], others: Record<string, Value> = {}) => ({
  '00280002 US': 1,
  '00280004 CS': 'MONOCHROME2',
  '00280010 US': samples.length / width,
  '00280011 US': width,
  '00280100 US': 16,
  '00280101 US': 16,
  '00280102 US': 15,
  '00280103 US': 0,
  '7FE00010 OW': new Uint8Array(Uint16Array.from(samples).buffer),
  ...others,
});
