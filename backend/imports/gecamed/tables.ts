/*
 * Recognises an export by its content and yields its tables for staging. A file is judged by its
 * first bytes; a folder by whether its first XML file holds a patient, and failing that by the
 * dumps in it. The tables of a dump come from `readDump`. An XML export becomes the single table
 * `xml_files` with the text of its files, which `takeApart` turns into rows of the layout's
 * tables.
 */
import { readdir, readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { decodeText } from '#shared/text.ts';
import { childrenOf, parseXml, type XmlElement } from '#shared/xml/read.ts';
import { readDump } from '../readers/dump.ts';
import { openExportFile } from '../readers/texts.ts';
import type { FoundExport, SourceTable } from '../source.ts';
import { type GecamedTable, gecamedTables } from './layout.ts';

/** A database dump, or the folder of an XML export with one file a patient. */
export async function recogniseGecamed(path: string): Promise<FoundExport | null> {
  const found = await stat(path);
  if (found.isFile()) return (await isDump(path)) ? { path, form: 'dump', missing: [] } : null;
  const files = await listXmlFiles(path);
  const [first] = files;
  // A first file that can't be read or parsed counts as one without a patient, and the search goes
  // on to the dumps.
  if (first && (await readPatientFile(join(path, first)).catch(() => null))?.patient.length)
    return { path, form: 'xml', missing: [] };
  const dumps = (await readdir(path)).filter((name) => /\.(pgdump|dump|backup|sql|tar)$/i.test(name));
  // The second call gets a file and returns at `isFile`, so this goes one level deep, and the
  // result carries the path of the dump instead of the folder.
  for (const name of dumps) if (await isDump(join(path, name))) return recogniseGecamed(join(path, name));
  return null;
}

/** A dump in PostgreSQL's own format is recognised too, so that its refusal can say how to convert it. */
async function isDump(path: string): Promise<boolean> {
  const file = await openExportFile(path);
  try {
    const { bytesRead, buffer } = await file.read(Buffer.alloc(65_536), 0, 65_536, 0);
    // Latin-1 gives one character for each byte, so binary formats can be searched like text.
    // `bytesRead` cuts off the unused zeros after a short file.
    const start = buffer.toString('latin1', 0, bytesRead);
    return start.startsWith('PGDMP') || /PostgreSQL database dump|^toc\.dat\0/.test(start);
  } finally {
    await file.close();
  }
}

/**
 * Names that begin with a dot, underscore or tilde are passed over. The numeric order puts 2.xml
 * before 10.xml.
 */
export const listXmlFiles = async (folder: string): Promise<string[]> =>
  (await readdir(folder, { withFileTypes: true }))
    .filter((entry) => entry.isFile() && /^[^._~].*\.xml$/i.test(entry.name))
    .map(({ name }) => name)
    .sort((one, other) => one.localeCompare(other, 'en', { numeric: true }));

export function readGecamedTables(found: FoundExport): AsyncIterable<SourceTable> {
  return found.form === 'dump' ? readDump(found.path) : readXmlExport(found.path);
}

/** The patients' files as they are. `prepareGecamed` takes them apart. */
async function* readXmlExport(folder: string): AsyncGenerator<SourceTable> {
  async function* rows() {
    for (const name of await listXmlFiles(folder))
      yield [name, decodeText(await readFile(join(folder, name)))];
  }
  yield { name: 'xml_files', columns: ['name', 'xml'], rows: rows() };
}

export type PatientFile = Record<GecamedTable, Record<string, string>[]>;

export const readPatientFile = async (path: string): Promise<PatientFile> =>
  takeApart(decodeText(await readFile(path)));

/** The rows of each table that a patient's XML file holds. Throws for anything but well-formed XML. */
export function takeApart(xml: string): PatientFile {
  const tables = Object.fromEntries(gecamedTables.map((table) => [table, []])) as unknown as PatientFile;
  const isTable = (name: string | null): name is GecamedTable => gecamedTables.includes(name as GecamedTable);
  // Hands the ids of the surrounding rows down the tree: a prescription inside incident 7 of
  // patient 3 gets `incident_id` 7 and `patient_id` 3.
  const read = (parent: XmlElement, owners: Record<string, string>) => {
    for (const child of childrenOf(parent)) {
      const name = child.localName;
      // An element that is no table gives no row, but the tables inside it are still found and
      // keep the same owners.
      if (!isTable(name)) {
        read(child, owners);
        continue;
      }
      const inner = childrenOf(child);
      const row: Record<string, string> = { ...owners };
      // An element without children is a cell. Cells are written over the owners' ids, so a key
      // that the row states itself wins.
      for (const cell of inner)
        if (!isTable(cell.localName) && !childrenOf(cell).length)
          row[cell.localName!] = cell.textContent ?? '';
      tables[name].push(row);
      // Built from `owners` and not from `row`, so that inner rows inherit ids but no other cells.
      // A row without an id adds nothing.
      read(child, { ...owners, ...(row.id && { [`${name}_id`]: row.id }) });
    }
  };
  read(parseXml(xml), {});
  return tables;
}
