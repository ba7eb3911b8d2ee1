import type { ListPerson } from '#shared/imports/lists/person.ts';
import { type Cell, valueText } from '#shared/imports/values.ts';
import { refuse } from '../../core/refusal.ts';
import { openRecordTable } from '../readers/record-table.ts';
import type { PersonList, ReadList } from './person-list.ts';

/** A record by the names of its columns, each value as text. */
export type Columns = Readonly<Record<string, string>>;

interface RecordList {
  /** Without it, the file is another table. */
  needs: string;
  /** A person, or the reason why the record is none to import. */
  personOf(record: Columns, flags: Readonly<Record<string, boolean>>): ListPerson | string;
  /** The program writes its texts so, whatever the header says. */
  codePage?: number;
}

/** The patient table of a program that stores it as dBase or Paradox. */
export const recordList = (list: RecordList): PersonList => ({
  async read([file], { flags, codePage = list.codePage }) {
    const table = await openRecordTable(file!.path, { codePage, withoutMemos: true });
    const names = table.columns.map(({ name }) => name.toUpperCase());
    if (!names.includes(list.needs)) refuse('import_other_list', { file: file!.name });
    async function* records() {
      for await (const { isDeleted, cells } of table.rows())
        if (!isDeleted)
          yield Object.fromEntries(names.map((name, column) => [name, valueText(cells[column] as Cell)]));
    }
    return personsOf(records(), (record) => list.personOf(record, flags));
  },
});

export async function personsOf<Entry>(
  records: AsyncIterable<Entry> | Iterable<Entry>,
  personOf: (record: Entry) => ListPerson | string,
): Promise<ReadList> {
  const read: ReadList = { persons: [], leftOut: {} };
  for await (const record of records) {
    const person = personOf(record);
    if (typeof person === 'string') read.leftOut[person] = (read.leftOut[person] ?? 0) + 1;
    else read.persons.push(person);
  }
  return read;
}
