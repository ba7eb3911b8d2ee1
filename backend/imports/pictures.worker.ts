import { decode } from 'bmp-ts';
import sharp from 'sharp';
import { serveTasks } from '../core/processes/worker.ts';

export const tasks = serveTasks({
  /** Returns null for a picture that can't be read. */
  async convertBmpToJpeg(bytes: Uint8Array): Promise<Uint8Array | null> {
    try {
      const { data, width, height } = decode(Buffer.from(bytes), { toRGBA: true });
      // The fourth byte is padding, not transparency.
      for (let alpha = 3; alpha < data.length; alpha += 4) data[alpha] = 255;
      return await sharp(data, { raw: { width, height, channels: 4 } })
        .jpeg({ quality: 90 })
        .toBuffer();
    } catch (error) {
      console.warn('Failed to convert BMP to JPEG:', error);
      return null;
    }
  },
});
