import iconv from 'iconv-lite';

/** Returns a decoder for the texts of a table. A code page that nobody knows is read as Windows-1252. */
export function textDecoder(codePage: number): (bytes: Buffer) => string {
  const encoding = iconv.encodingExists(`cp${codePage}`) ? `cp${codePage}` : 'cp1252';
  return (bytes) => {
    const text = bytes.toString('latin1');
    return beyondAscii.test(text) ? iconv.decode(bytes, encoding) : text;
  };
}
const beyondAscii = /[\x80-\xff]/;
