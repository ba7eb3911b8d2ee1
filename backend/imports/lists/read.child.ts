import { basename } from 'node:path';
import { columnsOfList, guessColumns } from '#shared/imports/lists/columns.ts';
import type { PersonListKind } from '#shared/imports/lists/person.ts';
import { writeFileAtomic } from '../../core/files.ts';
import { serveProcess } from '../../core/process.ts';
import { refuse } from '../../core/refusal.ts';
import { isDoctenaAppointmentFile } from './doctena.ts';
import { personLists } from './kinds.ts';
import type { ListFile, ListOptions } from './person-list.ts';
import { type StagedList, stagedText } from './staged-list.ts';
import { readListTable } from './tables.ts';

/** A cell can unpack to more than the page, or this process's parent, could hold. */
const LONGEST_HEADING = 200;

/** In a process of its own: a damaged or huge workbook can take all memory. */
export const readTasks = serveProcess({
  /** Writes the persons into a file, from which the review reads them. */
  async read(
    list: Pick<StagedList, 'id'> & { kind: PersonListKind },
    files: readonly ListFile[],
    options: ListOptions,
    target: string,
  ) {
    const { persons, leftOut } = await personLists[list.kind].read(files, options);
    writeFileAtomic(target, stagedText({ ...list, leftOut, persons }));
    return persons.length;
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
