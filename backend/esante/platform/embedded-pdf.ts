/** No document has a longer header. */
const HEAD_BYTES = 256 * 1024;

/** The file that a CDA carries in place of a text, or null. Only the beginning is read as text: the file may be large. */
export function extractEmbeddedPdf(document: Buffer): { mimeType: string; base64: string } | null {
  // One character for each byte, so that a place in the text is the place in the file.
  const head = document
    .toString('latin1', 0, HEAD_BYTES)
    .replace(/<!--.*?-->/gs, (comment) => ' '.repeat(comment.length));
  if (!/^(?:\u00ef\u00bb\u00bf)?\s*</.test(head)) return null;
  for (const { 0: tag, index } of head.matchAll(/<(?:[\w.-]+:)?text\s[^>]*>/gi)) {
    if (!/\srepresentation\s*=\s*["'][^"']*b64/i.test(tag)) continue;
    const start = index + tag.length;
    const base64 = document.toString('latin1', start, document.indexOf('<', start));
    const mimeType = /\smediaType\s*=\s*["']([^"']+)["']/i.exec(tag)?.[1] ?? 'application/pdf';
    if (base64.trim()) return { mimeType, base64 };
  }
  return null;
}
