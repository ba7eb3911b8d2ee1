/*
 * Unpacks a flat XML package into named byte arrays and zips them in memory. The exported function
 * collects the `part` elements, gets each one's content from `bytesOf`, and builds the list of
 * content types alongside, which goes into the archive as an entry of its own. Input without parts
 * ends in an error.
 */
import { strToU8, zipSync } from 'fflate';
import { escapeHtml } from '#shared/documents/html.ts';

const FLAT_WORD_NAMESPACE = 'http://schemas.microsoft.com/office/2006/xmlPackage';

/** Repacks a Word document that was saved as a single XML file (Flat OPC) as a DOCX package. */
export function flatWordXmlToDocx(xml: string): Uint8Array {
  const flat = /<!DOCTYPE/i.test(xml) ? null : new DOMParser().parseFromString(xml, 'application/xml');
  const parts = [...(flat?.getElementsByTagNameNS(FLAT_WORD_NAMESPACE, 'part') ?? [])];
  if (parts.length === 0) throw new Error('Not a Word document');
  const entries: Record<string, Uint8Array> = {};
  let overrides = '';
  for (const part of parts) {
    // Zip entries carry no leading slash: `/word/document.xml` is stored as `word/document.xml`,
    // and the override below puts the slash back.
    const name = part.getAttributeNS(FLAT_WORD_NAMESPACE, 'name')?.replace(/^\/+/, '');
    const bytes = bytesOf(part);
    if (!name || !bytes) continue;
    entries[name] = bytes;
    const type = part.getAttributeNS(FLAT_WORD_NAMESPACE, 'contentType');
    if (type) overrides += `<Override PartName="/${escapeHtml(name)}" ContentType="${escapeHtml(type)}"/>`;
  }
  entries['[Content_Types].xml'] = strToU8(
    '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>' +
      `<Types xmlns="http://schemas.openxmlformats.org/package/2006/content-types">${overrides}</Types>`,
  );
  return zipSync(entries, { level: 0 });
}

function bytesOf(part: Element): Uint8Array | undefined {
  const child = (name: string) => part.getElementsByTagNameNS(FLAT_WORD_NAMESPACE, name)[0];
  const root = child('xmlData')?.firstElementChild;
  if (root) return strToU8(new XMLSerializer().serializeToString(root));
  const base64 = child('binaryData')?.textContent.replace(/\s/g, '');
  // `atob` gives one character per byte. The `true` keeps it that way; as UTF-8, each byte above
  // 127 would become two.
  return base64 === undefined ? undefined : strToU8(atob(base64), true);
}
