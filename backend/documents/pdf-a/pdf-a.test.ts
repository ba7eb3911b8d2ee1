/*
 * Checks what the PDF/A conversion does to images. Each case builds a PDF around one pixel,
 * converts it, loads the result and looks at the image's dictionary or its decoded bytes.
 */
import { decodePDFRawStream, PDFDocument, PDFName, type PDFRawStream } from '@cantoo/pdf-lib';
import { expect, test } from 'vitest';
import { convertToPdfA1b } from './pdf-a.ts';

/** Converts a PDF that holds one black pixel with an ICC profile, and returns that image. */
async function convertedPixel(components: number, mask?: object) {
  const pdf = await PDFDocument.create();
  const { context } = pdf;
  const pixel = { Subtype: 'Image', Width: 1, Height: 1, BitsPerComponent: 8 };
  // The profile stream is empty, because the conversion reads only its `N`. An undefined `SMask`
  // leaves the image without a mask.
  const image = context.register(
    context.flateStream(new Uint8Array(components), {
      ...pixel,
      ColorSpace: ['ICCBased', context.register(context.stream('', { N: components }))],
      SMask: mask && context.register(context.flateStream(Uint8Array.of(55), { ...pixel, ...mask })),
    }),
  );
  pdf.addPage().node.newXObject('Image', image);
  const converted = await PDFDocument.load(await convertToPdfA1b(await pdf.save()));
  // The image is found by its old reference, so this relies on the conversion keeping object
  // numbers.
  return converted.context.lookup(image) as PDFRawStream;
}

test.each([
  [1, '/DeviceGray'],
  [3, '/DeviceRGB'],
  [4, '/ICCBased'],
])('an image of %i components gets the colour space %s', async (components, space) => {
  const { dict } = await convertedPixel(components);
  expect(String(dict.lookup(PDFName.of('ColorSpace')))).toContain(space);
});

// The mask's sample is 55 and the pixel is 0: 255 - 255 * 55 / 255 = 200. An inverted mask counts
// as 200, which gives 55.
test.each([
  [{}, 200],
  [{ Decode: [0, 1] }, 200],
  [{ Decode: [1, 0] }, 55],
])('a pixel with the mask %j is painted onto white', async (mask, grey) => {
  expect([...decodePDFRawStream(await convertedPixel(1, mask)).decode()]).toEqual([grey]);
});

test('a mask that would be misread is refused', async () => {
  await expect(convertedPixel(1, { DecodeParms: { Predictor: 2 } })).rejects.toThrow('cannot be flattened');
});
