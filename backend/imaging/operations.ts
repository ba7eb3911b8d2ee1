/*
 * Offers the image decoder to the desktop, for uploads of up to 1 GiB.
 */
import { operation } from '../core/operation.ts';
import { decodeImage } from './decoding/decoder.ts';

export const imagingOperations = {
  'decode-image': operation('desktop', {
    needs: 'user',
    upload: { maxBytes: 1024 ** 3 },
    run: (_, { upload }) => decodeImage(upload),
  }),
};
