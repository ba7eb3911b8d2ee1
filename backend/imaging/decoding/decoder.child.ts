import codecs from 'dcmjs-codecs';
import { packImage } from '#shared/imaging/decoded-image.ts';
import { reportSpent, serveProcess } from '../../core/processes/process.ts';
import { decodeDicomImage } from './decode.ts';
import { Undecodable } from './undecodable.ts';

interface Upload {
  /** Returns undefined at the end. */
  next(): Promise<Buffer | undefined>;
}

/** A long loop may leave a gigabyte behind. */
const MOST_MEMORY = 512 * 1024 ** 2;

await codecs.NativeCodecs.initializeAsync();

export const decoderTasks = serveProcess({
  async decode(upload: Upload): Promise<Uint8Array> {
    const chunks: Buffer[] = [];
    for (let chunk = await upload.next(); chunk; chunk = await upload.next()) chunks.push(chunk);
    try {
      const { header, pixels } = decodeDicomImage(Buffer.concat(chunks));
      if (process.memoryUsage.rss() > MOST_MEMORY) reportSpent();
      return packImage(header, pixels);
    } catch (error) {
      // After some damaged files the codecs fail for ever.
      reportSpent();
      const problem = error instanceof Undecodable ? error.problem : 'damaged';
      return packImage({ problem }, new Uint8Array());
    }
  },
});
