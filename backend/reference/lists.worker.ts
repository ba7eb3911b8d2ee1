import type { Icd10Code, ListProblem, LoadableList } from '#shared/reference/entries.ts';
import { wordsOf } from '#shared/spelling/words.ts';
import { writeFileAtomic } from '../core/files/files.ts';
import { encodeJson, serveTasks } from '../core/processes/worker.ts';
import { readingConnection } from '../db/reading.ts';
import { getDrugs } from './drug-search-list.ts';
import { parseAddressFile } from './files/address-file.ts';
import { parseDrugFile } from './files/drug-file.ts';
import { parseIcd10File } from './files/icd10-file.ts';
import { fileProblem, type Parsed } from './files/parsed.ts';

const parsers: Record<LoadableList, (bytes: Uint8Array) => Parsed<unknown>> = {
  drugs: parseDrugFile,
  'icd10-fr': (bytes) => parseIcd10File(bytes, 'fr'),
  'icd10-de': (bytes) => parseIcd10File(bytes, 'de'),
  addresses: parseAddressFile,
};

const MOST_PROBLEMS = 100;

export const listTasks = serveTasks({
  /** Writes a list's entries to `file` as JSON. A list with problems writes nothing. */
  convert(list: LoadableList, bytes: Uint8Array, file: string): { entries: number; problems: ListProblem[] } {
    const parsed = parsers[list](bytes);
    const { entries, problems } =
      parsed.entries.length || parsed.problems.length ? parsed : fileProblem('empty');
    if (!problems.length) writeFileAtomic(file, JSON.stringify(entries));
    return { entries: entries.length, problems: problems.slice(0, MOST_PROBLEMS) };
  },
  drugs: (databaseFile: string) => encodeJson(getDrugs(readingConnection(databaseFile))),
  /** The different words of the medicines, analyses and diseases, separated by blanks. */
  words(databaseFile: string, diseases: Uint8Array | Icd10Code[]): string {
    const db = readingConnection(databaseFile);
    const codes: Icd10Code[] =
      diseases instanceof Uint8Array ? JSON.parse(new TextDecoder().decode(diseases)) : diseases;
    const labels = [
      ...getDrugs(db).map(({ full_name }) => full_name),
      ...db.all<{ label: string }>`SELECT label FROM cns_codes_official`.map(({ label }) => label),
      ...codes.map(({ label }) => label),
    ];
    return [...new Set(labels.flatMap((label) => wordsOf(label ?? '').map(({ word }) => word)))].join(' ');
  },
});
