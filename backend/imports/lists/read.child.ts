import { basename, join } from 'node:path';
import { columnsOfList, guessColumns } from '#shared/imports/lists/columns.ts';
import type { PersonListKind } from '#shared/imports/lists/person.ts';
import { writeFileAtomic } from '../../core/files/files.ts';
import { serveProcess } from '../../core/processes/process.ts';
import { refuse } from '../../core/refusal.ts';
import { listXmlFiles } from '../gecamed/tables.ts';
import { refuseUnreadable } from '../readers/unreadable.ts';
import { isDoctenaAppointmentFile } from './doctena.ts';
import { personLists } from './kinds.ts';
import type { ListFile, ListOptions } from './person-list.ts';
import { readStagedList, type StagedList, stagedText } from './staged-list.ts';
import { readListTable } from './tables.ts';

/** A cell can unpack to more than the page, or this process's parent, could hold. */
const LONGEST_HEADING = 200;

type NewList = Pick<StagedList, 'id'> & { kind: PersonListKind };

/** In a process of its own: a damaged or huge workbook can take all memory. */
export const readTasks = serveProcess({
  /** For a list that comes in parts, `earlier` is the file with the persons before. */
  read: (list: NewList, files: readonly ListFile[], options: ListOptions, target: string, earlier?: string) =>
    readInto(target, list, files, options, earlier),

  /** All files of an XML export, however large it is. */
  async readFolder(list: NewList, folder: string, target: string) {
    const names = await listXmlFiles(folder).catch((error) => refuseUnreadable(error, folder));
    if (!names.length) refuse('import_other_list', { file: folder });
    const files = names.map((name) => ({ name, path: join(folder, name) }));
    return readInto(target, list, files, { columns: {}, flags: {} });
  },

  /** The headings, each with the first value below it, and what the columns seem to hold. */
  async columns(kind: PersonListKind, file: ListFile) {
    const table = await readListTable(file);
    // The user is told before she wonders at its columns.
    if (kind === 'doctena' && isDoctenaAppointmentFile(table))
      refuse('import_other_list', { file: basename(file.path) });
    const { columns, rows } = table;
    const samples: string[] = [];
    let seen = 0;
    for await (const row of rows) {
      for (const [column, cell] of row.entries()) samples[column] ||= cell.slice(0, 100);
      if (++seen === 20) break;
    }
    const shown = Array.from({ length: Math.max(columns.length, samples.length) }, (_, column) => ({
      heading: (columns[column] ?? '').slice(0, LONGEST_HEADING),
      sample: samples[column] ?? '',
    }));
    return { columns: shown, mapping: guessColumns(columnsOfList(kind)?.fields ?? {}, columns) };
  },
});

/** Writes the persons into a file, from which the review reads them. Returns their number. */
async function readInto(
  target: string,
  list: NewList,
  files: readonly ListFile[],
  options: ListOptions,
  earlier?: string,
): Promise<number> {
  const { persons, leftOut, strayQuotes } = await personLists[list.kind].read(files, options);
  const before = earlier ? readStagedList(earlier) : { persons: [], leftOut: {} };
  for (const [reason, count] of Object.entries(before.leftOut))
    leftOut[reason] = (leftOut[reason] ?? 0) + count;
  const all = [...before.persons, ...persons];
  writeFileAtomic(
    target,
    stagedText({ ...list, leftOut, ...(strayQuotes && { strayQuotes }), persons: all }),
  );
  return all.length;
}
