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
  export interface CompoundFile {
    /** Has no sectors if there is none of that name. A short one has short sectors. */
    stream(name: string): { _secIds?: number[]; _shortStream?: boolean };
    _header: { secSize: number; shortSecSize: number };
    _getFileOffsetForSec(id: number): number;
    _getFileOffsetForShortSec(id: number): number;
    _reader: { buffer(): Buffer };
  }
  export default class WordOleExtractor {
    /** Added by `word-97.ts`. */
    largeFormats?: Buffer;
    _pieces: Piece[];
    extractWordDocument(file: CompoundFile, document: Buffer): Promise<unknown>;
    writePieces(document: Buffer, table: Buffer): void;
    writeCharacterProperties(document: Buffer, table: Buffer): void;
    writeParagraphProperties(document: Buffer, table: Buffer): void;
  }
}

declare module 'word-extractor/lib/ole-allocation-table.js' {
  export default class AllocationTable {
    /** The sector that follows each one. The last has a negative number. */
    _table: number[];
    getSecIdChain(first: number): number[];
  }
}
