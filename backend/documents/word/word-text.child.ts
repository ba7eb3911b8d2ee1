import { buffer } from 'node:stream/consumers';
import WordExtractor from 'word-extractor';
import type { WordText } from './word-text.ts';

const document = await new WordExtractor().extract(await buffer(process.stdin));
const texts: WordText = {
  body: document.getBody().trim(),
  headers: document.getHeaders().trim(),
  footnotes: document.getFootnotes().trim(),
  textboxes: document.getTextboxes().trim(),
};
if (Object.values(texts).some(Boolean)) process.stdout.write(JSON.stringify(texts));
else process.exitCode = 1;
