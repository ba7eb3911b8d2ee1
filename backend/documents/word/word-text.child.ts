import WordExtractor from 'word-extractor';
import { serveProcess } from '../../core/process.ts';

export const wordTasks = serveProcess({
  async read(file: Buffer) {
    const document = await new WordExtractor().extract(file);
    return {
      body: document.getBody().trim(),
      headers: document.getHeaders().trim(),
      footnotes: document.getFootnotes().trim(),
      textboxes: document.getTextboxes().trim(),
    };
  },
});
