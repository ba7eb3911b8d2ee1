import iconv from 'iconv-lite';

/**
 * Returns a decoder for the texts of a table, which gets each byte as the character of its number ("latin1"). A code page
 * that nobody knows is read as Windows-1252.
 */
export function textDecoder(codePage: number): (bytes: string) => string {
  const encoding = iconv.encodingExists(`cp${codePage}`) ? `cp${codePage}` : 'cp1252';
  const upperHalf = iconv.decode(Buffer.from(Array.from({ length: 128 }, (_, at) => 128 + at)), encoding);
  const decode =
    upperHalf.length === 128
      ? (text: string) => text.replace(beyondAscii, (sign) => upperHalf[sign.charCodeAt(0) - 128]!)
      : (text: string) => iconv.decode(Buffer.from(text, 'latin1'), encoding);
  return (text) => (text.search(beyondAscii) < 0 ? text : decode(text));
}
const beyondAscii = /[\x80-\xff]/g;
