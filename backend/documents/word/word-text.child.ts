import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate';
import WordExtractor from 'word-extractor';
import { raisedText, writeWordCharacters } from '#shared/files/word-characters.ts';
import { writeTabs } from '#shared/files/word-tables.ts';
import { serveProcess } from '../../core/processes/process.ts';
import { markParagraphs, markStruckOut, OBJECT, SOFT_HYPHEN, UNKNOWN } from './word-97.ts';

interface Upload {
  /** Returns undefined at the end. */
  next(): Promise<Buffer | undefined>;
}

export const wordTasks = serveProcess({
  async read(withTables: boolean, upload: Upload) {
    const chunks: Buffer[] = [];
    for (let chunk = await upload.next(); chunk; chunk = await upload.next()) chunks.push(chunk);
    const bytes = Buffer.concat(chunks);
    const isDocx = bytes.toString('latin1', 0, 2) === 'PK';
    const document = await new WordExtractor().extract(isDocx ? toReadableDocx(bytes) : bytes);
    const clean = (text: string) =>
      cleanText(isDocx ? joinStruck(text) : markParagraphs(markStruckOut(text)));
    // A letterhead's logo is nothing to read.
    const cleanHeader = (text: string) => clean(text.replaceAll(OBJECT, ''));
    const write = (...texts: string[]) => {
      const text = texts.filter((one) => writeTabs(one).trim()).join('\r');
      return withTables ? text : writeTabs(text).trimEnd();
    };
    return {
      body: write(clean(document.getBody())),
      headers: write(cleanHeader(document.getHeaders())),
      footnotes: write(clean(document.getFootnotes()), clean(document.getEndnotes())),
      textboxes: write(
        clean(document.getTextboxes({ includeHeadersAndFooters: false })),
        cleanHeader(document.getTextboxes({ includeBody: false })),
      ),
    };
  },
});

/** In bytes, of all parts that are read: an archive can unpack to a thousand times its size. */
const MOST_XML = 200_000_000;

/** The document's parts without pictures, and with the characters that the package leaves out as plain text. */
function toReadableDocx(docx: Buffer): Buffer {
  let left = MOST_XML;
  const entries = unzipSync(docx, {
    filter({ name, originalSize }) {
      if (!/\.(xml|rels)$/.test(name)) return false;
      left -= originalSize;
      return left >= 0;
    },
  });
  for (const [name, bytes] of Object.entries(entries)) {
    const source = strFromU8(bytes).replace(OTHER_MAIN_TYPE, MAIN_TYPE);
    if (!source.includes('wordprocessingml')) continue;
    const text = markFormats(
      writeWordCharacters(source.replace(INDENTATION, '><')).replace(FORMER_FORMAT, ''),
    )
      // Moved text also stands where it was.
      .replace(/(<\/?w:)moveFrom\b/g, '$1del')
      .replace(/<w:sym\b[^>]*(\/>|><\/w:sym>)/g, `<w:t>${UNKNOWN}</w:t>`)
      // The package reads these only outside of tables and text boxes.
      .replace(/<w:br\b[^>]*(\/>|><\/w:br>)/g, '<w:t>\n</w:t>')
      .replace(/<w:tab\/>/g, '<w:t>\t</w:t>')
      // It decodes each 4 KB by themselves, and would cut a longer character in two.
      .replace(/[^\0-\x7f]/gu, (character) => `&#${character.codePointAt(0)};`);
    entries[name] = strToU8(text);
  }
  return Buffer.from(zipSync(entries, { level: 0 }));
}

const MAIN_TYPE = 'application/vnd.openxmlformats-officedocument.wordprocessingml.document.main+xml';
/** The main part of a template, or of a document with macros, has a type that the package doesn't know. */
const OTHER_MAIN_TYPE =
  /application\/vnd\.(openxmlformats-officedocument\.wordprocessingml\.template|ms-word\.(document|template)\.macroEnabled\w*)\.main\+xml/g;

/** Blanks between two tags, which the package takes for text. A single one within a text parts two words. */
const INDENTATION = />\s+<(?!\/(?:\w+:)?t>)/g;

/** What a tracked change has replaced. */
const FORMER_FORMAT = /<w:rPrChange\b(?:(?!<w:rPrChange\b).)*?<\/w:rPrChange>/gs;

/** A run of text with its properties. A text box within it has runs of its own. */
const RUN = /<w:r(?: [^<>]*)?><w:rPr>((?:(?!<\/?w:r(?:Pr)?[ >]).)*)<\/w:rPr>(?:(?!<\/?w:r[ >]).)*<\/w:r>/gs;
const isStruck = /<w:d?strike(?! w:val="(?:0|false|off)")[ />]/;
const isRaised = /<w:vertAlign w:val="superscript"/;
const isHidden = /<w:vanish(?! w:val="(?:0|false|off)")[ />]/;

/** A medicine that is struck out must not read as a valid one. */
const markFormats = (xml: string): string =>
  xml.replace(RUN, (run, properties) => {
    if (isHidden.test(properties)) return `<w:del>${run}</w:del>`;
    const written = isRaised.test(properties)
      ? run.replace(/(?<=<w:t(?: [^<>]*)?>)[^<&]+(?=<)/g, raisedText)
      : run;
    return isStruck.test(properties) ? written.replace(/(<w:t(?: [^<>]*)?>)([^<]+)/g, '$1~~$2~~') : written;
  });

/** Two runs that are both struck out may stand side by side. */
const joinStruck = (text: string) => text.replaceAll(SOFT_HYPHEN, '').replaceAll('~~~~', '');

/** Only its own font can show a character of the second kind. */
const cleanText = (text: string) =>
  text
    .replaceAll(SOFT_HYPHEN, '')
    .replace(/[\uf000-\uf0ff]/g, UNKNOWN)
    // Tabs before the first line place its text, such as "Oui" and "Non" above their crosses.
    .replace(/^\s*[\r\n]/, '')
    .trimEnd();
