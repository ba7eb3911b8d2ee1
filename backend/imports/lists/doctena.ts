/*
 * Reads Doctena's two exports into one list of persons. The appointments are recognised by their
 * columns and indexed first, because grouping the accounts into persons needs that index. Then
 * persons without a full name go, and shared mailboxes are dropped among those who remain. Counts
 * of what was left out travel with the persons.
 */
import {
  appointmentColumns,
  type DoctenaAppointment,
  indexDoctenaAppointments,
} from '#shared/imports/doctena/appointments.ts';
import {
  type DoctenaAccount,
  dropSharedMailboxes,
  groupDoctenaRowsIntoPersons,
} from '#shared/imports/doctena/persons.ts';
import { listColumns } from '#shared/imports/lists/columns.ts';
import { refuse } from '../../core/refusal.ts';
import type { ListFile, PersonList } from './person-list.ts';
import { type ListTable, readListTable, readMappedRows } from './tables.ts';

/** The two exports of Doctena, in either order: the patients' accounts and the appointments. */
export const doctena: PersonList = {
  async read(files, { columns }) {
    const tables = await Promise.all(files.map(async (file) => ({ file, table: await readListTable(file) })));
    const appointments = tables.find(({ table }) => isDoctenaAppointmentFile(table));
    // Compared by identity with the table found above, so the order of the files does not matter.
    const accounts = tables.find((each) => each !== appointments);
    if (!appointments || !accounts) return refuse('import_other_list', { file: missingName(files) });
    const index = indexDoctenaAppointments(await readAppointments(appointments.table, appointments.file));
    const rows: DoctenaAccount[] = [];
    for await (const row of readMappedRows(accounts.table, accounts.file, columns))
      rows.push(accountOf(row, columns));
    const all = groupDoctenaRowsIntoPersons(rows, index);
    const usable = all.filter(({ surname, name }) => surname && name);
    const { persons, shared } = dropSharedMailboxes(usable);
    // The persons who were never seen are counted here but stay in the list, unlike those without
    // a name.
    return {
      persons,
      leftOut: {
        'without-name': all.length - usable.length,
        'never-seen': persons.filter(({ seen }) => !seen).length,
        'shared-mailboxes': shared,
      },
      strayQuotes: accounts.table.strayQuotes,
    };
  },
};

const missingName = (files: readonly ListFile[]): string => files.at(-1)!.name;

/**
 * Two column names are enough to tell the appointments from the accounts, whatever their capitals
 * or outer spaces.
 */
export const isDoctenaAppointmentFile = ({ columns }: ListTable): boolean => {
  const names = columns.map((name) => name.trim().toLowerCase());
  return names.includes('status') && names.includes('practicepatient');
};

async function readAppointments(
  { columns, rows }: ListTable,
  { name }: ListFile,
): Promise<DoctenaAppointment[]> {
  const names = columns.map((column) => column.trim().toLowerCase());
  // A column that the file lacks gets the place -1, where a row has nothing, so its value becomes
  // an empty string.
  const places = appointmentColumns.map((column) => [column, names.indexOf(column.toLowerCase())] as const);
  const read: DoctenaAppointment[] = [];
  for await (const row of rows)
    read.push(
      Object.fromEntries(places.map(([column, at]) => [column, row[at] ?? ''])) as DoctenaAppointment,
    );
  return read.length ? read : refuse('import_other_list', { file: name });
}

/**
 * An empty or missing value falls back to the column of the same name with "Alt" behind it, and
 * then to an empty string. An unmapped field reads at -1, which finds nothing.
 */
const accountOf = (row: readonly string[], columns: Readonly<Record<string, number>>): DoctenaAccount =>
  Object.fromEntries(
    Object.keys(listColumns.doctena.fields).map((field) => [
      field,
      row[columns[field] ?? -1] || row[columns[`${field}Alt`] ?? -1] || '',
    ]),
  ) as DoctenaAccount;
