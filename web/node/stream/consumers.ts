/**
 * Reads a source to its end into one buffer. Text is decoded only after joining, so a character
 * split between two chunks stays whole.
 */
export async function buffer(source: AsyncIterable<Uint8Array | string>): Promise<Buffer> {
  const chunks: Buffer[] = [];
  for await (const chunk of source) chunks.push(Buffer.from(chunk as Uint8Array));
  return Buffer.concat(chunks);
}

export const text = async (source: AsyncIterable<Uint8Array>): Promise<string> =>
  String(await buffer(source));
