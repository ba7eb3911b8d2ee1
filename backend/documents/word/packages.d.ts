/** The package's reader of ".doc" files, as far as `word-97.ts` changes it. */
declare module 'word-extractor/lib/word-ole-extractor.js' {
  export interface Piece {
    text: string;
    /** Its place in the whole text. */
    startCp: number;
    /** Its place in the file, and the bytes of each character. */
    startFilePos: number;
    bpc: number;
  }
  export default class WordOleExtractor {
    _pieces: Piece[];
    writePieces(document: Buffer, table: Buffer): void;
    writeCharacterProperties(document: Buffer, table: Buffer): void;
    writeParagraphProperties(document: Buffer, table: Buffer): void;
  }
}
