/*
 * Answers what an import asks of a Medicus export: its doctors, its patients, their records and
 * invoices, and the document files it names. Reading relies on the own_ tables, so prepare must
 * have run first; the names of the staged tables serve to discover the doctors' folders.
 * listOwners settles the id of each doctor, normally the folder's name, and activity and invoices
 * carry that same folder, which lets a selection match them. People and invoices go through the
 * same kind of selection, while records get the choices handed on.
 */
import { importDay, recordId, valueText } from '#shared/imports/values.ts';
import { type Database, sql } from '../../core/database.ts';
import {
  activityByPatient,
  countsOfOwner,
  isInPeriod,
  type MapOwner,
  type OwnerCounts,
  oncePerChoices,
  ownerCounts,
  Selection,
} from '../selection.ts';
import type { ImportChoices, ImportSource, SourceOwner, SourcePerson } from '../source.ts';
import { type StagedRow, stagedTables } from '../staged-rows.ts';
import { medicusCard, splitFullName } from './card.ts';
import { medicusInvoice } from './invoices.ts';
import { doctorFolder } from './layout.ts';
import { documentPath, medicusRecords } from './records.ts';
import { medicusProblems, prepareMedicus, rowsOf } from './store.ts';

/** The doctors of a practice share everything but their invoices, which stand in a folder of each. */
export const medicus: ImportSource = {
  key: 'medicus',
  names: { table: 'patient', columns: ['PAT_NOM'] },
  // tables.ts is loaded on the call, so importing this source doesn't load it.
  recognise: async (path) => (await import('./tables.ts')).recogniseMedicus(path),
  async *tables(found) {
    yield* (await import('./tables.ts')).readMedicusTables(found);
  },
  prepare: prepareMedicus,
  ownChoices: {},
  owners: ({ db }) => listOwners(db),
  *namedFiles({ db }) {
    for (const row of db.all<StagedRow>`SELECT * FROM own_docext`)
      yield {
        patient: row.PAT_CLE!,
        names: [documentPath(row)],
        title: valueText(row.DOC_TXT),
        day: row.DOC_DCRE,
        isDeleted: Number(row.is_deleted) === 1,
      };
  },
  problems: medicusProblems,
  people: ({ db }, choices) => listPeople(db, choices),
  records: ({ db }, person, choices) => medicusRecords(db, person, choices),
  *invoices({ db }, person, choices) {
    // An invoice belongs to the doctor in whose folder it stands. Both tests must hold: the
    // selection takes that folder for this patient, and the invoice's day lies in the chosen
    // period.
    const selection = selectionOf(db, choices);
    for (const row of rowsOf(db, 'facture', 'PAT_CLE', person.reference))
      if (selection.takes(row.folder!, person.isOwn) && isInPeriod(importDay(row.FAC_DAT), choices))
        yield medicusInvoice(db, row);
  },
};

function listOwners(db: Database): SourceOwner[] {
  const folders = new Set(
    stagedTables(db)
      .map(({ name }) => name.toLowerCase().split('/')[0]!)
      .filter((folder) => doctorFolder.test(folder)),
  );
  // A row without a name is dropped here, but a folder of its key comes back below under the
  // folder's own name.
  const doctors = db.all<StagedRow>`SELECT * FROM own_doc ORDER BY row_number`.filter(({ NOM }) =>
    valueText(NOM),
  );
  // A key that isn't a number above zero names no folder. The row number then keeps the id
  // distinct, as in "doctor3".
  const listed = doctors.map((row) => ({ row, id: folderOf(row) ?? `doctor${row.row_number}` }));
  const unnamed = [...folders]
    .filter((folder) => !listed.some(({ id }) => id === folder))
    .map((id) => ({ row: null, id }));
  return [...listed, ...unnamed].map(({ row, id }) => {
    const counts = db.get<OwnerCounts & { last: string | null }>`
      SELECT ${countsOfOwner(sql`${id}`, 'facture')}, (SELECT max(last) FROM own_activity WHERE owner = ${id}) AS last`!;
    return {
      id,
      name: valueText(row?.NOM) || id,
      providerCode: valueText(row?.DOC_COD).replace(/\D/g, '') || null,
      ...ownerCounts(counts),
      visits: 0,
      lastRecordAt: counts.last,
      card: { ...splitFullName(valueText(row?.NOM)), specialty_text: valueText(row?.SPECI) },
    };
  });
}

/** The doctor with the key 1 has the folder "doc01". */
const folderOf = ({ DOC_CLE }: StagedRow): string | null =>
  Number(DOC_CLE) > 0 ? `doc${String(Number(DOC_CLE)).padStart(2, '0')}` : null;

type Person = { activity: ReturnType<typeof activityByPatient> extends Map<string, infer Of> ? Of : never };

const selectionOf = oncePerChoices((db, choices) => {
  // An owner whose DOC_COD has no digits, or a folder without a named doctor, is listed for the
  // user but doesn't count as a doctor in the selection.
  const doctors = new Set(
    listOwners(db)
      .filter(({ providerCode }) => providerCode)
      .map(({ id }) => id),
  );
  return new Selection<Person>(
    { ...choices, own: { foreignRecords: true } },
    (folder) => doctors.has(folder),
    // Whoever moves in alone takes all patients along.
    (person, mapOwner) => (choices.practice ? mostInvoices(person, mapOwner) : (choices.ownerIds[0] ?? null)),
  );
});

/**
 * Adds up the activity by mapped owner and takes the largest sum: doc01 with 3 and doc02 with 5
 * gives doc02. Rows without an owner don't count, a tie goes to the doctor met first, and no owned
 * activity gives null.
 */
function mostInvoices({ activity }: Person, mapOwner: MapOwner): string | null {
  const counts = new Map<string, number>();
  for (const { owner, count } of activity) {
    const doctor = owner && mapOwner(owner);
    if (doctor) counts.set(doctor, (counts.get(doctor) ?? 0) + count);
  }
  return [...counts].sort(([, one], [, other]) => other - one)[0]?.[0] ?? null;
}

function* listPeople(db: Database, choices: ImportChoices): Generator<SourcePerson> {
  const selection = selectionOf(db, choices);
  const activities = activityByPatient(db);
  // SQLite fills the plain columns from the row that supplies min(row_number), so the first of
  // several rows with one PAT_CLE wins. HAVING drops nothing, as row numbers start at 1.
  const patients = db.all<StagedRow>`SELECT patient.*, (SELECT CAISSE_COD FROM own_caisse AS insurer
      WHERE insurer.CAISSE_CLE = patient.CAISSE_CLE) AS insurer
    FROM own_patient AS patient GROUP BY PAT_CLE HAVING min(row_number) ORDER BY row_number`;
  for (const row of patients) {
    if (!recordId(row.PAT_CLE) || !valueText(row.PAT_NOM)) continue;
    // Patients without activity are put to the selection too, with an empty list; without a share
    // they stay out.
    const share = selection.shareOf({ activity: activities.get(row.PAT_CLE!) ?? [] });
    if (share)
      yield {
        ...{ reference: row.PAT_CLE!, ...share, isDeleted: false, card: medicusCard(row, row.insurer) },
        writtenBirthDate: null,
      };
  }
}
