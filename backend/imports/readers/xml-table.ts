import type { SourceTable } from '../source.ts';
import { readText, unreadable } from './texts.ts';

/**
 * Reads a table that is written as one element a row, with one element a cell. Cells hold markup that isn't escaped, so
 * this is no real XML: a value ends at its own closing tag. `decode` gets what isn't empty.
 */
export async function readXmlTable(
  path: string,
  name: string,
  decode: (text: string, column: string) => string | null,
): Promise<SourceTable> {
  // Columns that are empty in a row may be missing there, so that only all rows name them all.
  const columns = new Map<string, number>();
  for await (const row of readRows(path))
    for (const column of row.keys()) if (!columns.has(column)) columns.set(column, columns.size);
  async function* rows() {
    for await (const row of readRows(path)) {
      const cells: (string | null)[] = Array(columns.size).fill(null);
      for (const [column, text] of row) if (text) cells[columns.get(column)!] = decode(text, column);
      yield cells;
    }
  }
  return { name, columns: [...columns.keys()], rows: rows() };
}

async function* readRows(path: string): AsyncGenerator<Map<string, string>> {
  let rest = '';
  let tag: string | undefined;
  let isChecked = false;
  for await (const piece of readText(path)) {
    rest += piece;
    if (!isChecked && /<!DOCTYPE/i.test(rest.slice(0, 10_000))) unreadable(path, 'doctype');
    isChecked = true;
    tag ??= rowTag(rest);
    if (!tag) continue;
    let from = 0;
    for (;;) {
      const start = rest.indexOf(`<${tag}>`, from);
      const end = start < 0 ? -1 : endOfRow(rest, tag, start);
      if (end < 0) break;
      yield readRow(rest.slice(start + tag.length + 2, end));
      from = end + tag.length + 3;
    }
    rest = rest.slice(from);
  }
  // After the last row, only the root is left to be closed.
  if (
    tag
      ? !/^\s*<\/[^<>]+>\s*$/.test(rest)
      : !/<[^<>?]+(?:\/>|><\/[^<>]+>)\s*$/.test(rest.replace(/>\s+</g, '><'))
  )
    unreadable(path, 'cut-off');
}

/** A column may have the name of its table. */
function endOfRow(text: string, tag: string, start: number): number {
  let inner = start + 1;
  for (let end = start; ; ) {
    end = text.indexOf(`</${tag}>`, end + 1);
    inner = text.indexOf(`<${tag}>`, inner);
    if (end < 0 || inner < 0 || inner > end) return end;
    inner++;
  }
}

/** The name of the elements within the root. */
function rowTag(start: string): string | undefined {
  const [, inner] = start.slice(0, 65_536).matchAll(/<([A-Za-z_][\w.:-]*)[^<>]*>/g);
  return inner?.[1];
}

function readRow(text: string): Map<string, string> {
  const row = new Map<string, string>();
  for (let from = 0; ; ) {
    const start = text.indexOf('<', from);
    const end = start < 0 ? -1 : text.indexOf('>', start);
    if (end < 0) return row;
    from = end + 1;
    if (text[start + 1] === '/') continue;
    if (text[end - 1] === '/') {
      row.set(text.slice(start + 1, end - 1).trim(), '');
      continue;
    }
    const name = text.slice(start + 1, end);
    const closing = text.indexOf(`</${name}>`, from);
    const valueEnd = closing < 0 ? text.indexOf('<', from) : closing;
    row.set(name, unescapeXml(text.slice(from, valueEnd < 0 ? undefined : valueEnd)));
    from = closing < 0 ? (valueEnd < 0 ? text.length : valueEnd) : closing + name.length + 3;
  }
}

const entities: Record<string, string> = { lt: '<', gt: '>', amp: '&', quot: '"', apos: "'" };

const unescapeXml = (text: string): string =>
  text.includes('&')
    ? text.replace(/&(?:#(\d+)|#x([\da-f]+)|(lt|gt|amp|quot|apos));/gi, (written, decimal, hex, name) => {
        if (name) return entities[name.toLowerCase()]!;
        const code = decimal ? Number(decimal) : Number.parseInt(hex, 16);
        return code >= 1 && code <= 0x10ffff ? String.fromCodePoint(code) : written;
      })
    : text;
