import { importDay, isTrueCell, plausibleDay, valueText } from '#shared/imports/values.ts';
import { nameCnsAccount } from '../../billing/billing.ts';
import { type Database, sql } from '../../core/database.ts';
import { activityByPatient, countsOfOwner, isInPeriod, type OwnerCounts, ownerCounts } from '../selection.ts';
import type { ImportChoices, ImportSource, SourceOwner, SourcePerson } from '../source.ts';
import type { StagedRow } from '../staged-rows.ts';
import { praxisCard } from './card.ts';
import { renameFixedDataTypes } from './fixed-data.ts';
import { bankOfCns, praxisInvoice } from './invoices.ts';
import { praxisRecords } from './records.ts';
import { scopes, selectionOf } from './selection.ts';
import { praxisFiles, praxisProblems, preparePraxis, rowsOf } from './store.ts';

export const praxis: ImportSource = {
  key: 'praxis',
  // The readers of tables are loaded when somebody has an export.
  recognise: async (path) => (await import('./tables.ts')).recognisePraxis(path),
  async *tables(found) {
    yield* (await import('./tables.ts')).readPraxisTables(found);
  },
  prepare: preparePraxis,
  names: { table: 'Patients', columns: ['NAME', 'FORNAME'] },
  ownChoices: { scope: scopes },
  owners: ({ db }) => listPhysicians(db),
  namedFiles: praxisFiles,
  problems: praxisProblems,
  people: ({ db }, choices) => listPeople(db, choices),
  records: ({ db }, person, choices) => praxisRecords(db, person, choices),
  *invoices({ db }, person, choices) {
    const selection = selectionOf(db, choices);
    for (const row of rowsOf(db, 'Invoice', 'REFPAT', person.reference))
      if (
        row.INVNUMBER &&
        selection.takesInvoice(row.REFDOC || null, person) &&
        isInPeriod(importDay(row.INVDATE), choices)
      )
        yield praxisInvoice(db, row);
  },
  ofDoctor: ({ db }, choices, here) => {
    if (choices.own.scope === 'patients') renameFixedDataTypes(db, choices, here);
    const bank = choices.withInvoices && bankOfCns(db, choices.ownerIds);
    if (bank) nameCnsAccount(here, bank);
  },
};

/** Whoever has patients or has written something, with the name that the practice's physicians or its users have. */
function listPhysicians(db: Database): SourceOwner[] {
  const names = new Map<string, StagedRow>();
  for (const row of db.all<StagedRow>`SELECT * FROM own_Users WHERE REFDOC IS NOT NULL ORDER BY row_number DESC`)
    if (valueText(row.FULLNAME) && valueText(row.CODE).toUpperCase() !== 'ADMIN') names.set(row.REFDOC!, row);
  for (const row of db.all<StagedRow>`SELECT * FROM own_Doctors WHERE DOCCODE IS NOT NULL ORDER BY row_number`)
    if (isTrueCell(row.CABINET) && valueText(row.FULLNAME)) names.set(row.DOCCODE!, row);
  const physicians = db.all<OwnerCounts & { id: string; patients: number; last: string | null }>`
    SELECT id, ${countsOfOwner(sql`id`, 'Mds')}, (SELECT max(last) FROM own_activity WHERE owner = id) AS last,
      (SELECT count(*) FROM own_Patients WHERE REFDOC = id) AS patients
    FROM (SELECT REFDOC AS id FROM own_Patients UNION SELECT owner FROM own_activity) WHERE id IS NOT NULL
    ORDER BY patients DESC, id`;
  return physicians.map(({ id, patients, last, ...counts }) => {
    const name = valueText(names.get(id)?.FULLNAME) || `Médecin ${id}`;
    const code = valueText(names.get(id)?.MATRICULE).replace(/\D/g, '');
    return {
      id,
      name,
      providerCode: /^\d{6,8}$/.test(code) ? code : null,
      ...ownerCounts({ ...counts, people: patients }),
      lastRecordAt: last,
      card: { surname: name },
    };
  });
}

function* listPeople(db: Database, choices: ImportChoices): Generator<SourcePerson> {
  const selection = selectionOf(db, choices);
  const activities = activityByPatient(db);
  const patients = db.all<StagedRow>`SELECT * FROM own_Patients WHERE row_number IN
    (SELECT min(row_number) FROM own_Patients WHERE PATCODE IS NOT NULL GROUP BY PATCODE) ORDER BY row_number`;
  for (const row of patients) {
    const reference = row.PATCODE!;
    if (!valueText(row.FORNAME) && !valueText(row.NAME)) continue;
    const share = selection.shareOf({ row, activity: activities.get(reference) ?? [] });
    if (share)
      yield {
        ...{ reference, ...share, isDeleted: false, card: praxisCard(row) },
        writtenBirthDate: plausibleDay(row.BIRTHDATE),
      };
  }
}
