import { readFile } from 'node:fs/promises';
import { readPdfText } from '../../core/files/pdf-text.ts';
import { serveProcess } from '../../core/processes/process.ts';

export const tasks = serveProcess({
  /** Whom a result is for stands on its first page, or under a covering letter. */
  async firstPages(path: string): Promise<string> {
    const { pages } = await readPdfText(await readFile(path), { mostPages: 3 });
    return pages.map(({ text }) => text ?? '').join('\n');
  },
});
