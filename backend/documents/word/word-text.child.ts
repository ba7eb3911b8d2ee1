import WordExtractor from 'word-extractor';
import { serveProcess } from '../../core/processes/process.ts';

interface Upload {
  /** Returns undefined at the end. */
  next(): Promise<Buffer | undefined>;
}

export const wordTasks = serveProcess({
  async read(upload: Upload) {
    const chunks: Buffer[] = [];
    for (let chunk = await upload.next(); chunk; chunk = await upload.next()) chunks.push(chunk);
    const document = await new WordExtractor().extract(Buffer.concat(chunks));
    return {
      body: document.getBody().trim(),
      headers: document.getHeaders().trim(),
      footnotes: document.getFootnotes().trim(),
      textboxes: document.getTextboxes().trim(),
    };
  },
});
