import { deflateSync } from 'node:zlib';
import {
  decodePDFRawStream,
  PDFArray,
  PDFDict,
  type PDFDocument,
  PDFName,
  PDFNumber,
  type PDFObject,
  PDFRawStream,
  PDFRef,
  PDFStream,
} from '@cantoo/pdf-lib';

/**
 * PDF/A-1 forbids transparency. Merely dropping it would turn a signature's clear background black, so masked images
 * and translucent colours become what they look like on white paper.
 */
export function flattenTransparency(pdf: PDFDocument): void {
  const { context } = pdf;
  const seen = new Set<PDFRawStream>();
  for (const { node } of pdf.getPages()) {
    const contents = node.Contents();
    const parts =
      contents instanceof PDFArray ? contents.asArray().map((part) => context.lookup(part)) : [contents];
    const text = parts.map((part) => (part instanceof PDFRawStream ? textOf(part) : '')).join('\n');
    const blended = blendColours(text, node.Resources(), 1, seen);
    if (blended !== text)
      node.set(key('Contents'), context.register(context.flateStream(Buffer.from(blended, 'latin1'))));
  }
  const objects = context.enumerateIndirectObjects().map(([, object]) => object);
  const masks = objects.flatMap((object) => (object instanceof PDFRawStream ? blendImage(object) : []));
  for (const mask of masks) context.delete(mask);
  objects.forEach(makeOpaque);
}

/** Returns the number of components of an image whose colours an ICC profile defines. */
export function iccComponents(image: PDFDict): number | undefined {
  const space = image.lookup(key('ColorSpace'));
  if (!(space instanceof PDFArray) || space.lookup(0) !== key('ICCBased')) return undefined;
  return numberOf(space.lookup(1, PDFStream).dict, 'N');
}

const key = PDFName.of;
const numberOf = (dict: PDFDict | undefined, name: string) =>
  dict?.lookupMaybe(key(name), PDFNumber)?.asNumber();
const textOf = (stream: PDFRawStream) => Buffer.from(decodePDFRawStream(stream).decode()).toString('latin1');

function rewrite(stream: PDFRawStream, bytes: Uint8Array): void {
  stream.updateContents(deflateSync(bytes));
  stream.dict.set(key('Filter'), key('FlateDecode'));
  stream.dict.delete(key('DecodeParms'));
}

/** The operators that concern colour. Strings and inline images are matched too, so that they are skipped whole. */
const operators =
  /\((?:\\.|[^\\)])*\)|(?<!\S)BI\s.*?\sEI(?!\S)|(?<!\S)(?:(?<saving>[qQ])|(?<colour>(?:[\d.]+\s+){3}(?:rg|RG)|[\d.]+\s+[gG]))(?![^\s/[(<])|\/(?<name>[^\s/]+)\s+(?<use>gs|Do)(?![^\s/[(<])/gs;

/** Follows each change of colour or opacity in a content stream with the colours as they look on white. */
function blendColours(
  content: string,
  resources: PDFDict | undefined,
  groupAlpha: number,
  seen: Set<PDFRawStream>,
): string {
  const resource = (kind: string, name: string) =>
    resources?.lookupMaybe(key(kind), PDFDict)?.lookup(key(name));
  let state = { fill: [0], stroke: [0], ca: 1, CA: 1 };
  const saved: (typeof state)[] = [];
  const isOpaque = () => groupAlpha * state.ca * state.CA === 1;
  const onWhite = (colour: number[], alpha: number) =>
    `${colour.map((part) => (1 - (1 - part) * alpha * groupAlpha).toFixed(4)).join(' ')} ${colour.length === 1 ? 'g' : 'rg'}`;
  const colours = () => `${onWhite(state.fill, state.ca)} ${onWhite(state.stroke, state.CA).toUpperCase()}`;

  const start = isOpaque() ? '' : `${colours()}\n`;
  return (
    start +
    content.replace(operators, (operator, ...match) => {
      const { saving, colour, name = '', use }: Record<string, string | undefined> = match.at(-1);
      if (saving === 'q') saved.push(state);
      if (saving === 'Q') state = saved.pop() ?? state;
      const form = use === 'Do' && resource('XObject', name);
      if (
        form instanceof PDFRawStream &&
        form.dict.lookup(key('Subtype')) === key('Form') &&
        !seen.has(form)
      ) {
        seen.add(form);
        const own = form.dict.lookupMaybe(key('Resources'), PDFDict) ?? resources;
        rewrite(form, Buffer.from(blendColours(textOf(form), own, groupAlpha * state.ca, seen), 'latin1'));
      }
      if (!colour && use !== 'gs') return operator;
      const wasOpaque = isOpaque();
      const settings = resource('ExtGState', name);
      if (colour) {
        state = {
          ...state,
          [colour.endsWith('g') ? 'fill' : 'stroke']: colour.split(/\s+/).slice(0, -1).map(Number),
        };
      } else if (settings instanceof PDFDict) {
        state = {
          ...state,
          ca: numberOf(settings, 'ca') ?? state.ca,
          CA: numberOf(settings, 'CA') ?? state.CA,
        };
      }
      return wasOpaque && isOpaque() ? operator : `${operator} ${colours()}`;
    })
  );
}

/** Paints an image with a soft mask onto white. Returns the mask, which is no longer needed. */
function blendImage(image: PDFRawStream): PDFRef[] {
  const reference = image.dict.get(key('SMask'));
  const mask = image.dict.lookup(key('SMask'));
  if (!(mask instanceof PDFRawStream)) return [];
  const devices: Record<string, number> = { '/DeviceGray': 1, '/DeviceRGB': 3 };
  const components = iccComponents(image.dict) ?? devices[String(image.dict.lookup(key('ColorSpace')))] ?? 0;
  const [pixels, alpha] = [pixelsOf(image, components), pixelsOf(mask, 1)];
  const blended = pixels.bytes.map((part, at) => {
    const pixel = Math.floor(at / components);
    // The mask may have another resolution.
    const x = Math.floor(((pixel % pixels.width) * alpha.width) / pixels.width);
    const y = Math.floor((Math.floor(pixel / pixels.width) * alpha.height) / pixels.height);
    return Math.round(255 - ((255 - part) * alpha.bytes[y * alpha.width + x]!) / 255);
  });
  rewrite(image, blended);
  image.dict.delete(key('SMask'));
  image.dict.delete(key('Decode'));
  return reference instanceof PDFRef ? [reference] : [];
}

/** Throws unless the image is grey or RGB, a byte a component, without loss or prediction: a wrong picture is worse than none. */
function pixelsOf(image: PDFRawStream, components: number) {
  const [width = 0, height = 0] = ['Width', 'Height'].map((name) => numberOf(image.dict, name));
  const encoding = `${image.dict.lookup(key('Filter'))} ${image.dict.lookup(key('DecodeParms'))}`;
  const isPlain = [1, 3].includes(components) && !/DCT|JPX|Predictor (?!1\b)/.test(encoding);
  const bytes = isPlain ? decodePDFRawStream(image).decode() : null;
  if (!bytes || bytes.length !== width * height * components)
    throw new Error('convertToPdfA1b: a transparent image cannot be flattened');
  const decode = image.dict.lookupMaybe(key('Decode'), PDFArray);
  const isInverted = decode?.lookup(0, PDFNumber).asNumber() === 1;
  return { width, height, bytes: isInverted ? bytes.map((part) => 255 - part) : bytes };
}

/** Graphics states may also be written inside a page's resources, so this descends into direct objects. */
function makeOpaque(object: PDFObject): void {
  if (object instanceof PDFArray) object.asArray().forEach(makeOpaque);
  const dict = object instanceof PDFStream ? object.dict : object;
  if (!(dict instanceof PDFDict)) return;
  const group = dict.lookup(key('Group'));
  if (group instanceof PDFDict && group.lookup(key('S')) === key('Transparency')) dict.delete(key('Group'));
  if (dict.has(key('SMask'))) dict.set(key('SMask'), key('None'));
  if (dict.has(key('BM'))) dict.set(key('BM'), key('Normal'));
  for (const name of ['CA', 'ca']) {
    if (dict.lookup(key(name)) instanceof PDFNumber) dict.set(key(name), PDFNumber.of(1));
  }
  dict.values().forEach(makeOpaque);
}
