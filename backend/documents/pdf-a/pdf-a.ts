/*
 * Turns a PDF into PDF/A-1b by changing one loaded document step by step: transparency is
 * flattened, images and fonts are adjusted, then the colour profile, metadata and file id are set
 * before saving. `convertToPdfA1b` runs the steps, and the other functions each change or read one
 * part. Input that can't be converted faithfully ends in an error, not in a partial result.
 */
import { randomBytes } from 'node:crypto';
import {
  decodePDFRawStream,
  getDefaultSRGBProfile,
  PDFDict,
  PDFDocument,
  PDFHeader,
  PDFHexString,
  PDFName,
  PDFRawStream,
  PDFRef,
  PDFStream,
  PDFString,
} from '@cantoo/pdf-lib';
import { escapeHtml } from '#shared/documents/html.ts';
import { flattenTransparency, iccComponents } from './transparency.ts';

/**
 * `ccss` wins over `title` and `date`: both are left out even if given. Without it, a missing date
 * becomes the current time.
 */
export interface PdfAOptions {
  title?: string;
  producer?: string;
  creatorTool?: string;
  date?: Date;
  /** For the CNS, which accepts no metadata but the producer and the creator. */
  ccss?: boolean;
}

/** Rewrites a printed or scanned PDF as PDF/A-1b. Throws if it can't be read. The PDF library is large: import this on demand. */
export async function convertToPdfA1b(bytes: Uint8Array, options: PdfAOptions = {}): Promise<Uint8Array> {
  const pdf = await PDFDocument.load(bytes, { updateMetadata: false });
  const { context, catalog } = pdf;
  flattenTransparency(pdf);
  // Walks all indirect objects instead of the pages, so images and fonts used inside forms are
  // reached too.
  for (const [, object] of context.enumerateIndirectObjects()) {
    const dict = object instanceof PDFStream ? object.dict : object;
    if (!(dict instanceof PDFDict)) continue;
    const subtype = dict.lookup(key('Subtype'));
    // Comparing with `===` works because the library keeps one `PDFName` object per name.
    if (subtype === key('Image')) simplifyImage(dict);
    if (subtype === key('CIDFontType2')) addCidSet(dict);
  }

  const intent = context.obj({
    Type: 'OutputIntent',
    S: 'GTS_PDFA1',
    OutputConditionIdentifier: PDFString.of('sRGB'),
    Info: PDFString.of('sRGB IEC61966-2.1'),
    DestOutputProfile: context.register(context.flateStream(getDefaultSRGBProfile(), { N: 3 })),
  });
  catalog.set(key('OutputIntents'), context.obj([context.register(intent)]));
  writeMetadata(pdf, options);
  // PDF/A needs a file id in the trailer. Both halves are equal, as for a newly made file.
  const id = PDFHexString.of(randomBytes(16).toString('hex').toUpperCase());
  context.trailerInfo.ID = context.obj([id, id]);
  context.header = PDFHeader.forVersion(1, 4);

  // Object streams came with PDF 1.5, so a 1.4 file can't use them. Form fields keep the
  // appearance they already have.
  const saved = Buffer.from(await pdf.save({ useObjectStreams: false, updateFieldAppearances: false }));
  if (!saved.includes('pdfaid:part'))
    throw new Error('convertToPdfA1b: PDF/A conformance markers missing in output');
  // Overwrites the first eight bytes with as many, so the offsets in the cross-reference table
  // stay right.
  saved.write('%PDF-1.4');
  return saved;
}

const key = PDFName.of;

/** A CMYK image keeps its profile: the sRGB output intent allows no DeviceCMYK. */
function simplifyImage(image: PDFDict): void {
  image.delete(key('Interpolate'));
  // Undefined for an image without an ICC profile, whose colour space then stays as it is.
  const components = iccComponents(image);
  if (components === 1 || components === 3)
    image.set(key('ColorSpace'), key(components === 1 ? 'DeviceGray' : 'DeviceRGB'));
}

/** PDF/A-1 wants a subset font to list its glyphs, one bit each. */
function addCidSet(font: PDFDict): void {
  const descriptor = font.lookupMaybe(key('FontDescriptor'), PDFDict);
  const program = descriptor?.lookup(key('FontFile2'));
  // Leaves a font alone if it already lists its glyphs or embeds no TrueType program.
  if (!descriptor || descriptor.has(key('CIDSet')) || !(program instanceof PDFRawStream)) return;
  const glyphs = glyphCount(Buffer.from(decodePDFRawStream(program).decode()));
  // The highest bit of the first byte is glyph 0. For 10 glyphs there are two bytes: 0xff00 >> 8
  // gives 0xff, and 0xff00 >> 2 gives 0x3fc0, of which the array keeps the low byte 0xc0, two set
  // bits.
  const bits = Uint8Array.from(
    { length: Math.ceil(glyphs / 8) },
    (_, at) => 0xff00 >> Math.min(8, glyphs - 8 * at),
  );
  descriptor.set(key('CIDSet'), font.context.register(font.context.flateStream(bits)));
}

/** Reads `numGlyphs` from the "maxp" table of a TrueType font. */
function glyphCount(font: Buffer): number {
  for (let table = 0; table < font.readUInt16BE(4); table++) {
    // The table directory starts after a 12-byte header and has 16 bytes per table: the tag first,
    // the table's offset at byte 8. In "maxp", the count follows a 4-byte version.
    const at = 12 + 16 * table;
    if (font.toString('latin1', at, at + 4) === 'maxp')
      return font.readUInt16BE(font.readUInt32BE(at + 8) + 4);
  }
  throw new Error('convertToPdfA1b: an embedded font has no glyph count');
}

/** The information dictionary is replaced, because each of its entries must have its equal in the XMP packet. */
function writeMetadata(pdf: PDFDocument, options: PdfAOptions): void {
  const { producer = 'zuv', creatorTool = 'zuv', ccss } = options;
  const title = ccss ? null : (options.title ?? null);
  const date = ccss ? null : (options.date ?? new Date());
  const { context } = pdf;
  const before = context.trailerInfo.Info;
  if (before instanceof PDFRef) context.delete(before);
  // The empty dictionary must be in place before the setters below, which write into it.
  context.trailerInfo.Info = context.register(context.obj({}));
  pdf.setProducer(producer);
  pdf.setCreator(creatorTool);
  if (title !== null) pdf.setTitle(title);
  if (date) {
    pdf.setCreationDate(date);
    pdf.setModificationDate(date);
  }
  // The packet is stored uncompressed, so `convertToPdfA1b` can find its marker in the saved
  // bytes.
  const packet = Buffer.from(buildPdfaXmp(title, producer, creatorTool, date));
  pdf.catalog.set(
    key('Metadata'),
    context.register(context.stream(packet, { Type: 'Metadata', Subtype: 'XML' })),
  );
}

function buildPdfaXmp(
  title: string | null,
  producer: string,
  creatorTool: string,
  date: Date | null,
): string {
  // Returns lines, not one string, so each level of nesting indents its children by one more
  // space.
  const element = (name: string, attributes: string, children: string[]) => [
    `<${name}${attributes && ` ${attributes}`}>`,
    ...children.map((line) => ` ${line}`),
    `</${name}>`,
  ];
  const value = (name: string, text: string) => `<${name}>${escapeHtml(text)}</${name}>`;
  const description = (prefix: string, namespace: string, children: string[]) =>
    element('rdf:Description', `rdf:about="" xmlns:${prefix}="${namespace}"`, children);
  // PDF dates hold whole seconds, so the fraction is cut to keep both dates equal: 08:30:15.250Z
  // becomes 08:30:15Z.
  const moment = date?.toISOString().replace(/\.\d+/, '');
  const descriptions = [
    description('pdfaid', 'http://www.aiim.org/pdfa/ns/id/', [
      value('pdfaid:part', '1'),
      value('pdfaid:conformance', 'B'),
    ]),
    title === null
      ? []
      : description(
          'dc',
          'http://purl.org/dc/elements/1.1/',
          element(
            'dc:title',
            '',
            element('rdf:Alt', '', [`<rdf:li xml:lang="x-default">${escapeHtml(title)}</rdf:li>`]),
          ),
        ),
    description('xmp', 'http://ns.adobe.com/xap/1.0/', [
      value('xmp:CreatorTool', creatorTool),
      ...(moment ? [value('xmp:CreateDate', moment), value('xmp:ModifyDate', moment)] : []),
    ]),
    description('pdf', 'http://ns.adobe.com/pdf/1.3/', [value('pdf:Producer', producer)]),
  ];
  const rdf = element(
    'rdf:RDF',
    'xmlns:rdf="http://www.w3.org/1999/02/22-rdf-syntax-ns#"',
    descriptions.flat(),
  );
  return [
    '<?xpacket begin="\ufeff" id="W5M0MpCehiHzreSzNTczkc9d"?>',
    ...element('x:xmpmeta', 'xmlns:x="adobe:ns:meta/"', rdf),
    '<?xpacket end="w"?>',
  ].join('\n');
}
