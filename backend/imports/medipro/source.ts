/*
 * Describes MediPro to the import as one object: how to recognise and read an export, which
 * choices it offers, and how to list its owners, people, records and invoices. Most entries only
 * pass the staged database on; the lists of owners and people and the selection of invoices are
 * worked out here. The tables named own_ that these queries read are made by prepareMedipro, so
 * prepare has to run before them. The people listed then serve as the input of records and
 * invoices, one person at a time.
 */
import { importDay, plausibleDay, recordId, valueText } from '#shared/imports/values.ts';
import { type Database, sql } from '../../core/database.ts';
import type { DoctorCard } from '../../doctors/doctors.ts';
import { activityByPatient, countsOfOwner, isInPeriod, type OwnerCounts, ownerCounts } from '../selection.ts';
import type { ImportChoices, ImportSource, SourceOwner, SourcePerson } from '../source.ts';
import type { StagedRow } from '../staged-rows.ts';
import { isDeletedCard, mediproCard } from './card.ts';
import { mediproFiles, readLabFiles } from './files.ts';
import { mediproInvoice } from './invoices.ts';
import { mediproRecords } from './records.ts';
import { ownerRules, selectionOf } from './selection.ts';
import { mediproProblems, prepareMedipro, rowsOf } from './store.ts';

export const medipro: ImportSource = {
  key: 'medipro',
  // The readers of workbooks, text files and XML are loaded when somebody has an export.
  recognise: async (path) => (await import('./tables.ts')).recogniseMedipro(path),
  async *tables(found) {
    yield* (await import('./tables.ts')).readMediproTables(found);
  },
  prepare: prepareMedipro,
  ownChoices: {
    ownerRule: ownerRules,
    foreignRecords: true,
    scannedDocuments: true,
    implausibleMeasures: false,
  },
  owners: ({ db }) => listOwners(db),
  namedFiles: mediproFiles,
  readDocuments: ({ db }) => readLabFiles(db),
  problems: mediproProblems,
  people: ({ db }, choices) => listPeople(db, choices),
  records: ({ db }, person, choices) => mediproRecords(db, person, choices),
  *invoices({ db }, person, choices) {
    const selection = selectionOf(db, choices);
    for (const row of rowsOf(db, 'facture', 'PATIENT_ID_', person.reference)) {
      const day = importDay(row.date_facture);
      // Both tests come before the conversion: the invoice's user must be taken for this person,
      // and its day must lie in the chosen period.
      if (!selection.takes(recordId(row.DA_OWNER), person.isOwn) || !isInPeriod(day, choices)) continue;
      yield mediproInvoice(db, row);
    }
  },
};

/** The users with a provider code, and whoever else has written something. */
function listOwners(db: Database): SourceOwner[] {
  // Grouping by the user's number gives one entry per user even if the export repeats a row. Those
  // with the most patients come first.
  const owners = db.all<StagedRow & OwnerCounts>`
    SELECT user.*, ${countsOfOwner(sql`id_users`, 'consultation')},
      (SELECT max(last) FROM own_activity WHERE owner = id_users) AS last
    FROM own_utilisateurs AS user WHERE id_users IS NOT NULL GROUP BY id_users ORDER BY people DESC, row_number`;
  // The provider code keeps only its digits, so "123456-78" becomes "12345678", and one without
  // digits becomes null. A user with neither a code nor a patient is dropped at the end.
  return owners
    .map((row) => ({
      id: row.id_users!,
      name: [row.firstname, row.lastname].map(valueText).filter(Boolean).join(' ') || valueText(row.username),
      providerCode: valueText(row.no_practicien).replace(/\D/g, '') || null,
      ...ownerCounts(row),
      lastRecordAt: row.last ?? null,
      card: doctorCard(row),
    }))
    .filter(({ providerCode, people }) => providerCode || people);
}

/** Without what is empty, so that the directory can complete it. */
const doctorCard = (row: StagedRow): DoctorCard =>
  Object.fromEntries(
    Object.entries({
      name: row.firstname,
      surname: row.lastname || row.username,
      numeroRue: row.Numero,
      rue: row.adresse,
      codePostal: row.CP,
      localite: row.Ville,
      telephone: row.telephone,
      fax: row.fax,
      email: row.Email,
      specialty_text: row.profession,
    }).flatMap(([field, value]) => (valueText(value) ? [[field, valueText(value)]] : [])),
  );

function* listPeople(db: Database, choices: ImportChoices): Generator<SourcePerson> {
  const selection = selectionOf(db, choices);
  const activities = activityByPatient(db);
  // In SQLite, a query with a single min() takes its other columns from the row that holds the
  // minimum. The HAVING clause is there for that effect: of several rows with the same patient
  // number, the first one is used. Without it, which row is taken would be arbitrary.
  const patients = db.all<StagedRow>`SELECT * FROM own_patient WHERE id_patients IS NOT NULL
    GROUP BY id_patients HAVING min(row_number) ORDER BY row_number`;
  for (const row of patients) {
    const reference = row.id_patients!;
    // A patient for whom nobody has written anything passes an empty activity, so ownerBy can then
    // only go by the referent on the card. Without a share the patient is not listed at all.
    const share = selection.shareOf({ row, activity: activities.get(reference) ?? [] });
    if (share)
      yield {
        ...{ reference, ...share, isDeleted: isDeletedCard(row), card: mediproCard(row) },
        writtenBirthDate: plausibleDay(row.date_naissance),
      };
  }
}
