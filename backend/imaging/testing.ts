import type { Elements } from './dicom/write.ts';

/** The elements of an image with one sample for each pixel. */
export const greyImage = (width: number, samples: readonly number[], others: Elements = {}) => ({
  '00280002 US': 1,
  '00280004 CS': 'MONOCHROME2',
  '00280010 US': samples.length / width,
  '00280011 US': width,
  '00280100 US': 16,
  '00280101 US': 16,
  '00280102 US': 15,
  '00280103 US': 0,
  '7FE00010 OW': new Uint8Array(Uint16Array.from(samples).buffer),
  ...others,
});
