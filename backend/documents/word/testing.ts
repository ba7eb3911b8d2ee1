/** A piece of text, with the formats of its characters and of its paragraph in hexadecimal digits. */
export type Part = [text: string, characters?: string, paragraph?: string];

/**
 * A compound file with the streams of a Word 97 document that has nothing but text, formats and two fonts. A paragraph's
 * formats stand in the stream "Data" if they take much room.
 */
export function word97Document(...parts: Part[]): Buffer {
  const text = parts.map(([part]) => part).join('');
  const file = Buffer.alloc(512 * 27);
  const numbers = (at: number, ...values: number[]) =>
    values.forEach((value, index) => void file.writeInt32LE(value, at + 4 * index));
  const sector = (number: number) => 512 * (number + 1);
  file.write('d0cf11e0a1b11ae1', 'hex');
  numbers(24, 0x0003003e, 0x0009fffe, 6, 0, 0, 1, 1, 0, 4096, -2, 0, -2, 0, 0, ...Array(108).fill(-1));
  // Each stream has eight sectors.
  const next = Array.from({ length: 24 }, (_, index) => (index % 8 === 7 ? -2 : index + 3));
  numbers(sector(0), -3, -2, ...next, ...Array(102).fill(-1));
  for (const [index, [name, type, right, child, start]] of (
    [
      ['Root Entry', 5, -1, 1, -2],
      ['WordDocument', 2, 2, -1, 2],
      ['1Table', 2, 3, -1, 10],
      ['Data', 2, -1, -1, 18],
    ] as const
  ).entries()) {
    const entry = sector(1) + 128 * index;
    file.write(name, entry, 'utf16le');
    file.writeUInt16LE(2 * name.length + 2, entry + 64);
    file.writeUInt8(type, entry + 66);
    numbers(entry + 68, -1, right, child);
    numbers(entry + 116, start, type === 2 ? 4096 : 0);
  }
  const document = sector(2);
  numbers(document, 0xa5ec);
  file.writeUInt16LE(0x0200, document + 10);
  numbers(document + 0x4c, text.length);
  file.write(text, document + 1024, 'utf16le');
  const table = sector(10);
  file.writeUInt8(2, table);
  numbers(table + 1, 16, 0, text.length);
  numbers(table + 15, 1024);

  let dataEnd = sector(18);
  const moveToData = (formats: Buffer) => {
    const place = Buffer.from('466600000000', 'hex');
    place.writeUInt32LE(dataEnd - sector(18), 2);
    file.writeUInt16LE(formats.length, dataEnd);
    dataEnd += 2 + formats.copy(file, dataEnd + 2);
    return place;
  };
  for (const [index, entrySize] of [1, 13].entries()) {
    const page = document + 512 * (4 + index);
    const list = 100 + 50 * index;
    numbers(document + 0xfa + 8 * index, list, 12);
    numbers(table + list + 8, 4 + index);
    file.writeUInt8(parts.length, page + 511);
    let end = 1024;
    for (const [entry, part] of parts.entries()) {
      const ownFormats = Buffer.from(part[index + 1] ?? '', 'hex');
      const formats = ownFormats.length > 17 ? moveToData(ownFormats) : ownFormats;
      const place = 200 + 20 * entry;
      numbers(page + 4 * entry, end, end + 2 * part[0].length);
      end += 2 * part[0].length;
      if (formats.length) file.writeUInt8(place / 2, page + 4 * (parts.length + 1) + entrySize * entry);
      // Those of a paragraph follow its style, and have their length in pairs of bytes.
      file.writeUInt8(index ? Math.ceil((formats.length + 3) / 2) : formats.length, page + place);
      formats.copy(file, page + place + (index ? 3 : 1));
    }
  }
  const fonts = ['Arial', 'Symbol'];
  numbers(document + 0x112, 200, 4 + 60 * fonts.length);
  file.writeUInt16LE(fonts.length, table + 200);
  for (const [index, font] of fonts.entries()) {
    file.writeUInt8(59, table + 204 + 60 * index);
    file.write(font, table + 244 + 60 * index, 'utf16le');
  }
  return file;
}
