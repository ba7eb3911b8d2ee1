/** The package's reader of ".doc" files, as far as `word-text.child.ts` changes it. */
declare module 'word-extractor/lib/word-ole-extractor.js' {
  export default class WordOleExtractor {
    _pieces: { text: string }[];
    writePieces(document: Buffer, table: Buffer): void;
  }
}
