/**
 * The file that a CDA carries in place of a text, or null. A large one isn't parsed: its base64 is cut out, since nothing
 * else in the document can look like this element.
 */
export function extractEmbeddedPdf(document: Uint8Array): { mimeType: string; base64: string } | null {
  const text = new TextDecoder()
    .decode(document)
    .replace(/<!--.*?-->/gs, '')
    .trimStart();
  if (!text.startsWith('<')) return null;
  for (const [tag] of text.matchAll(/<(?:[\w.-]+:)?text\s[^>]*>/gi)) {
    if (!/\srepresentation\s*=\s*["'][^"']*b64/i.test(tag)) continue;
    const start = text.indexOf(tag) + tag.length;
    const base64 = text.slice(start, text.indexOf('<', start)).replace(/\s/g, '');
    const mimeType = /\smediaType\s*=\s*["']([^"']+)["']/i.exec(tag)?.[1] ?? 'application/pdf';
    if (base64) return { mimeType, base64 };
  }
  return null;
}
