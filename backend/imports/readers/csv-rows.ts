/** A row that hasn't ended after so many characters may be one with a stray quotation mark. Letters with pictures are longer. */
const LONG_ROW = 2 << 20;
/** From this length on, a quoted text is judged by what it holds. Two marks without a counterpart look like a sound row. */
const LONG_TEXT = 2 << 10;
/** So many of its rows tell. */
const MOST_JUDGED = 20;
/** Nobody writes so many separators into each line of a text. */
const MANY_CELLS = 6;

interface Row {
  cells: string[];
  end: number;
  /** Every quotation mark has its counterpart, and stands where it should. */
  isSound: boolean;
  /** A quoted cell may go on beyond the text. */
  isOpen?: boolean;
}

/**
 * Splits a text into rows. Other programs forget to double the quotation marks in a cell: `"Angine" traitée` would take in all
 * that follows until the next one. So if a doubtful cell holds whole rows, its line is read by itself.
 */
export class CsvRows {
  readonly #delimiter: string;
  readonly #newline: string;
  readonly #strayQuotes: number[];
  #line = 1;
  #headingWidth = 0;
  /** Some programs end all rows but the heading with a separator. */
  #lastWidth = 0;

  /** `strayQuotes` gets the number of each line that was read by itself. */
  constructor(delimiter: string, newline: string, strayQuotes: number[]) {
    this.#delimiter = delimiter;
    this.#newline = newline;
    this.#strayQuotes = strayQuotes;
  }

  /** Returns the rows of a text, and where the first one begins that may go on in the next piece. */
  read(text: string, isLast: boolean): { rows: string[][]; end: number } {
    const rows: string[][] = [];
    let start = 0;
    let quote = text.indexOf('"');
    while (start < text.length) {
      const found = text.indexOf(this.#newline, start);
      if (found < 0 && !isLast) break;
      const lineEnd = found < 0 ? text.length : found;
      if (quote >= 0 && quote < start) quote = text.indexOf('"', start);
      let cells: string[];
      let isSound = true;
      if (quote < 0 || quote >= lineEnd) {
        cells = text.slice(start, lineEnd).split(this.#delimiter);
        start = lineEnd + this.#newline.length;
        this.#line++;
      } else {
        const row = this.#readDoubtful(text, start, lineEnd, isLast);
        if (!row) break;
        ({ cells, isSound } = row);
        this.#line += this.#countLines(text, start, row.end);
        start = row.end;
      }
      if (cells.length === 1 && !cells[0]) continue;
      this.#headingWidth ||= cells.length;
      if (isSound) this.#lastWidth = cells.length;
      rows.push(cells);
    }
    return { rows, end: start };
  }

  #readDoubtful(text: string, start: number, lineEnd: number, isLast: boolean): Row | null {
    const next = lineEnd + this.#newline.length;
    const row = this.#readRow(text, start, { isLast, next });
    if (row === null && text.length - start <= LONG_ROW) return null;
    const line = this.#readLine(text.slice(start, lineEnd), 0);
    if (row !== 'stray' && !this.#hasStrayQuote(row, text, next, line)) return row;
    // Its other cells may have line breaks.
    const whole = this.#readLine(text, start);
    const isCut = !isLast && (whole.isOpen || whole.end >= text.length);
    if (isCut && text.length - start <= LONG_ROW) return null;
    const isWhole = this.#isUsual(whole.cells) && !this.#hasStrayQuote(whole, text, next, line);
    this.#strayQuotes.push(this.#line);
    return { ...(isWhole ? whole : { ...line, end: next }), isSound: false };
  }

  /** Judges a row by its number of cells, and by what it has taken in from the next line on. `line` is its first one. */
  #hasStrayQuote(row: Row | null, text: string, next: number, line: Row): boolean {
    const isUsual = row !== null && this.#isUsual(row.cells);
    if (row && row.end <= next) return !row.isSound && !isUsual;
    if (row && !row.isSound && !isUsual) return true;
    const taken = text.slice(next, row?.end);
    if (this.#isWideRow(line) && this.#hasOnlyWideRows(taken)) return true;
    return !(row?.isSound && isUsual && taken.length < LONG_TEXT) && this.#holdsRows(taken);
  }

  /**
   * Reads a row as most programs mean it: a quoted cell ends with a quotation mark before a separator or the end of a line. Returns
   * null if it isn't complete, and "stray" once it has taken in whole rows.
   */
  #readRow(
    text: string,
    start: number,
    { isLast, next }: { isLast: boolean; next: number },
  ): Row | null | 'stray' {
    const cells: string[] = [];
    let isSound = true;
    let isJudged = false;
    for (let at = start; ; at += this.#delimiter.length) {
      let end: number;
      if (text[at] === '"') {
        let close = at;
        for (;;) {
          close = text.indexOf('"', close + 1);
          if (close < 0) break;
          if (text[close + 1] === '"') close++;
          else {
            const isEnd = this.#endsCell(text, close + 1, isSound, isLast);
            if (isEnd === null) return null;
            if (isEnd) break;
            isSound = false;
            if (isJudged || close - start < LONG_TEXT) continue;
            if (this.#holdsRows(text.slice(next, close))) return 'stray';
            isJudged = true;
          }
        }
        if (close < 0 && !isLast) return null;
        if (close < 0) isSound = false;
        const value = text.slice(at + 1, close < 0 ? text.length : close);
        cells.push(value.includes('""') ? value.replaceAll('""', '"') : value);
        end = close < 0 ? text.length : this.#endOfCell(text, close + 1);
      } else {
        end = this.#endOfPlainCell(text, at);
        cells.push(text.slice(at, end));
      }
      if (end === text.length && !isLast) return null;
      at = end;
      if (!text.startsWith(this.#delimiter, at)) return { cells, end: at + this.#newline.length, isSound };
    }
  }

  /** Reads a row in which a quotation mark without its counterpart is a part of the text. */
  #readLine(text: string, start: number): Row {
    const cells: string[] = [];
    let isSound = true;
    let isOpen = false;
    for (let at = start; ; at += this.#delimiter.length) {
      let close = text[at] === '"' ? text.indexOf('"', at + 1) : -1;
      while (close >= 0 && text[close + 1] === '"') close = text.indexOf('"', close + 2);
      let end = close < 0 ? -1 : this.#endOfCell(text, close + 1);
      if (end >= 0) cells.push(text.slice(at + 1, close).replaceAll('""', '"'));
      else {
        isOpen ||= close < 0 && text[at] === '"';
        end = this.#endOfPlainCell(text, at);
        const cell = text.slice(at, end);
        cells.push(cell);
        // The last line of a quoted text.
        if (cell.endsWith('"') && !cell.startsWith('"')) isSound = false;
      }
      at = end;
      if (!text.startsWith(this.#delimiter, at))
        return { cells, end: at + this.#newline.length, isSound, isOpen };
    }
  }

  /**
   * Whether a quotation mark ends its cell; null if the next piece must tell. Where others aren't doubled, `"oui"` may also end a
   * line of the text: then no row follows.
   */
  #endsCell(text: string, from: number, isSound: boolean, isLast: boolean): boolean | null {
    let at = this.#endOfCell(text, from);
    if (at < 0 || isSound || text.startsWith(this.#delimiter, at)) return at >= 0;
    while (text.startsWith(this.#newline, at)) at += this.#newline.length;
    if (at >= text.length) return isLast || null;
    const row = this.#readLine(text, at);
    if (!isLast && (row.isOpen || row.end >= text.length)) return null;
    return row.isSound && this.#isUsual(row.cells);
  }

  #hasOnlyWideRows(text: string): boolean {
    for (let at = 0, lines = 0; at < text.length && lines < MOST_JUDGED; lines++) {
      const line = this.#readLine(text, at);
      if (!this.#isWideRow(line)) return false;
      at = line.end;
    }
    return true;
  }

  #isWideRow = ({ cells }: Row): boolean => cells.length >= MANY_CELLS && this.#isUsual(cells);

  /** Whether most of a text are rows by themselves. */
  #holdsRows(text: string): boolean {
    let all = 0;
    let own = 0;
    for (let at = 0; at < text.length && all < MOST_JUDGED; all++) {
      const row = this.#readLine(text, at);
      if (row.isSound && row.cells.length > 1 && this.#isUsual(row.cells)) own++;
      at = row.end;
    }
    return own * 2 > all;
  }

  #isUsual = ({ length }: readonly string[]): boolean =>
    !this.#headingWidth || length === this.#headingWidth || length === this.#lastWidth;

  /** Where the separator or the end of the line stands, if nothing but blanks is before it. Else -1. */
  #endOfCell(text: string, from: number): number {
    for (let at = from; ; at++) {
      if (at >= text.length || text.startsWith(this.#delimiter, at) || text.startsWith(this.#newline, at))
        return Math.min(at, text.length);
      if (text[at] !== ' ' && text[at] !== '\t' && text[at] !== '\r') return -1;
    }
  }

  #endOfPlainCell(text: string, from: number): number {
    const ends = [this.#delimiter, this.#newline].map((each) => text.indexOf(each, from));
    return Math.min(...ends.map((end) => (end < 0 ? text.length : end)));
  }

  /** As an editor counts them: in a cell, a line may end otherwise than a row. */
  #countLines(text: string, start: number, end: number): number {
    const mark = this.#newline.at(-1)!;
    let lines = 0;
    for (let at = text.indexOf(mark, start); at >= 0 && at < end; at = text.indexOf(mark, at + 1)) lines++;
    return lines;
  }
}
