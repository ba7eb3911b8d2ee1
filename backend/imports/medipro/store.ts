import { importDay, isTrueCell, plausibleDay, recordId, valueText } from '#shared/imports/values.ts';
import { compareCards } from '#shared/patients/same-person.ts';
import { type Database, type Sql, sql } from '../../core/database.ts';
import type { SourceProblem, Staged } from '../source.ts';
import {
  createOwnView,
  literal,
  ownRows,
  recordsOfNobody,
  type StagedRow,
  stagedTables,
  unknownColumns,
} from '../staged-rows.ts';
import { quoted } from '../staging/staging-file.ts';
import { missingKeys, refuseIncomplete, wordsOf } from '../table-layout.ts';
import { isDeletedCard, mediproCard } from './card.ts';
import {
  attachedTables,
  expectedTables,
  fileOf,
  isInvoiceTable,
  knowsColumn,
  lacksHeading,
  type MediproForm,
  type MediproTable,
  mediproLayout,
  mediproTables,
  prescriptionServices,
} from './layout.ts';

/** The tables whose rows belong to a patient and to a user, with the columns of their day, the best first. */
export const recordTables = {
  consultation: { kind: 'record', days: ['ch_date', 'idt_partir_de'] },
  certificats: { kind: 'record', days: ['date_creation', 'date_document'] },
  lettres: { kind: 'record', days: ['date_creation', 'date_document'] },
  prescriptions: { kind: 'record', days: ['date', 'date_rapport'] },
  radio: { kind: 'document', days: ['date', 'date_rapport'] },
  biologie: { kind: 'record', days: ['date_creation', 'date_document'] },
  cr_specialiste: { kind: 'document', days: ['date', 'date_rapport'] },
  ordonnances: { kind: 'record', days: ['date_creation', 'date_document'] },
  formulaires: { kind: 'record', days: ['date_creation', 'date_document'] },
  comptes_rendus: { kind: 'record', days: ['date_creation', 'date_document'] },
  vaccin: { kind: 'fixed', days: ['date'] },
  allergie: { kind: 'fixed', days: ['date_creation'] },
  ttt_chronique: { kind: 'fixed', days: ['date_creation'] },
  facture: { kind: 'invoice', days: ['date_facture'] },
} as const satisfies Partial<Record<MediproTable, { kind: string; days: string[] }>>;
export type RecordTable = keyof typeof recordTables;

/** Gives every table of the layout a view, finds whose document each one is, and counts what each user wrote for whom. */
export async function* prepareMedipro({ db, found }: Staged): AsyncGenerator<void> {
  const form = found.form as MediproForm;
  const tables = stagedTables(db);
  // One of the invoices' tables without the others would make wrong invoices.
  const withInvoices = !tables.some(lacksHeading);
  const staged = new Map(
    tables
      .map((table) => [table.name.toLowerCase(), table] as const)
      .filter(([name]) => withInvoices || !isInvoiceTable(name)),
  );
  refuseIncomplete(
    mediproTables.flatMap((table) =>
      missingKeys(staged.get(fileOf(table, form) ?? ''), mediproLayout[table]),
    ),
  );
  for (const table of mediproTables) {
    const { keys, columns } = mediproLayout[table];
    const isSplit = form !== 'xlsx' && (table === 'radio' || table === 'prescriptions');
    const file = isSplit ? 'radio' : fileOf(table, form);
    const service = staged.get('radio')?.columns.find((column) => column.toLowerCase() === 'service_radio');
    const isPrescription = service
      ? sql`lower(coalesce(${quoted(service)}, '')) IN (${sql.join(prescriptionServices.map(literal), ', ')})`
      : sql`0`;
    const condition = table === 'radio' ? sql`WHERE NOT (${isPrescription})` : sql`WHERE ${isPrescription}`;
    createOwnView(
      db,
      table,
      file === null ? undefined : staged.get(file),
      { keys: wordsOf(keys), columns: wordsOf(columns) },
      isSplit ? condition : sql.none,
    );
    yield;
  }
  yield* countActivity(db);
  // By which the visits of the program before MediPro are known again.
  db.script(`DROP TABLE IF EXISTS own_visit_texts; CREATE TABLE own_visit_texts AS
    SELECT import_day(ch_date) AS day, PATIENT_ID_ AS patient, concat_ws(' ', Plaintes, Examen, Diagnostic, traitement) AS text
    FROM own_consultation WHERE EXISTS (SELECT 1 FROM own_zz_visites);
    CREATE INDEX own_visit_texts_day ON own_visit_texts (day);
    DROP TABLE IF EXISTS own_old_archive; CREATE TABLE own_old_archive AS SELECT max(day) AS last_day FROM
      (SELECT import_day(DATE) AS day FROM own_zz_documents UNION ALL SELECT import_day(DDATE) FROM own_zz_visites)`);
  yield;
  placeAttachments(db);
  findLabFiles(db);
}

function* countActivity(db: Database): Generator<void> {
  db.connection.function('import_day', (value) => importDay(value as string), { deterministic: true });
  db.connection.function('is_true', (value) => Number(isTrueCell(value as string)), { deterministic: true });
  db.script(`DROP TABLE IF EXISTS own_activity;
    CREATE TABLE own_activity (patient TEXT, owner TEXT, source TEXT, kind TEXT, count INTEGER, last TEXT)`);
  for (const [table, { kind, days }] of Object.entries(recordTables)) {
    const day = sql.join([...days.map((column) => sql`import_day(${sql.named(column)})`), sql`NULL`], ', ');
    db.run`INSERT INTO own_activity SELECT PATIENT_ID_, DA_OWNER, ${table}, ${kind}, count(*), max(coalesce(${day}))
      FROM ${sql.named(`own_${table}`)} GROUP BY PATIENT_ID_, DA_OWNER`;
    yield;
  }
  db.run`INSERT INTO own_activity SELECT PATIENT_ID_,
      (SELECT id_users FROM own_utilisateurs WHERE ${isPrescriber(sql`CodePhysicianUCM`)} ORDER BY row_number) AS owner,
      'analyses', 'document', count(*), max(coalesce(import_day(ExaminationDate), import_day(SpecimenDate)))
    FROM own_analyses GROUP BY PATIENT_ID_, owner`;
  db.script('CREATE INDEX own_activity_patient ON own_activity (patient)');
}

/** Whether a user has the provider code for which a laboratory has written its report. */
export const isPrescriber = (code: Sql): Sql => sql`${digitsOf(code)} <> ''
  AND ${digitsOf(sql`no_practicien`)} = ${digitsOf(code)}`;

const digitsOf = (code: Sql): Sql => sql`replace(replace(${code}, '-', ''), ' ', '')`;

/**
 * Each attached document belongs to one record that keeps its documents, else to the patient whom a link names. One that
 * a laboratory's report refers to comes with that report.
 */
function placeAttachments(db: Database): void {
  db.script(`DROP TABLE IF EXISTS own_attachments;
    CREATE TABLE own_attachments (document TEXT PRIMARY KEY, patient TEXT, source TEXT, record TEXT, is_on_record INTEGER)`);
  const usable = new Set(
    db.all<{ id: string }>`SELECT id_ext_document AS id FROM own_ext_docs
      WHERE NOT is_true(supprimer) AND NOT is_true(Doc_Introuvable)
        AND id_ext_document NOT IN (SELECT Doc_attach_ID FROM own_analyses WHERE Doc_attach_ID IS NOT NULL)`.map(
      ({ id }) => id,
    ),
  );
  const links = db.all<Record<'document' | 'code' | 'record' | 'patient', string | null>>`
    SELECT DOCUMENT_ID_ AS document, TABLE_ID_ AS code, FICHE_ID_ AS record, PATIENT_ID_ AS patient
    FROM own_nn_docs_attach ORDER BY row_number`;
  const placeAll = (isFirstPass: boolean) => {
    for (const { document, code, record, patient } of links) {
      if (!document || !usable.has(document)) continue;
      const table = attachedTables[code ?? ''];
      const found = table && table !== 'patient' && record ? findRecord(db, table, record) : undefined;
      // The record must be the patient's whom the link names.
      const place = found && (!recordId(patient) || found.patient === patient) ? found : undefined;
      const isKept = !!place && keepsDocuments.has(place.table);
      if (isKept !== isFirstPass) continue;
      const ofPatient = place ? place.patient : table === 'patient' ? record : patient;
      if (!ofPatient || !db.value`SELECT 1 FROM own_patient WHERE id_patients = ${ofPatient}`) continue;
      db.run`INSERT INTO own_attachments VALUES (${document}, ${ofPatient}, ${place?.table ?? null},
        ${place ? record : null}, ${isKept})`;
      usable.delete(document);
    }
  };
  db.transaction(() => {
    placeAll(true);
    placeAll(false);
  });
  db.script('CREATE INDEX own_attachments_patient ON own_attachments (patient)');
}

/**
 * A laboratory's file that nothing refers to has its patient's number: "1985071412345_05_11_2019_1.xml". A newborn's often
 * has his mother's, so that `readLabFiles` looks whom it names.
 */
function findLabFiles(db: Database): void {
  db.script(`DROP TABLE IF EXISTS own_lab_files;
    CREATE TABLE own_lab_files (document TEXT, holder TEXT, patient TEXT, day TEXT, is_his INTEGER)`);
  const files = db.all<{ id: string; name: string }>`
    SELECT id_ext_document AS id, nom_originale AS name FROM own_ext_docs WHERE nom_originale LIKE '%.xml'
      AND NOT is_true(supprimer) AND NOT is_true(Doc_Introuvable)
      AND id_ext_document NOT IN (SELECT DOCUMENT_ID_ FROM own_nn_docs_attach WHERE DOCUMENT_ID_ IS NOT NULL)
      AND id_ext_document NOT IN (SELECT Doc_attach_ID FROM own_analyses WHERE Doc_attach_ID IS NOT NULL)`;
  if (!files.length) return;
  const cards = db.all<StagedRow>`SELECT * FROM own_patient WHERE id_patients IS NOT NULL ORDER BY row_number`;
  const byNumber = Map.groupBy(cards, ({ matricule }) => valueText(matricule).replace(/\D/g, ''));
  db.transaction(() => {
    for (const { id, name } of files) {
      const [, matricule, date] = /(\d{11,13})_(\d\d_\d\d_\d{4})_\d+\.xml$/i.exec(name) ?? [];
      const people = peopleOf((matricule && byNumber.get(matricule)) || []);
      for (const { id_patients: patient } of people)
        db.run`INSERT INTO own_lab_files VALUES (${id}, ${people[0]!.id_patients}, ${patient},
          ${plausibleDay(date!.replaceAll('_', '/'))}, ${people.length === 1 ? 1 : null})`;
    }
  });
  db.script(`CREATE INDEX own_lab_files_patient ON own_lab_files (patient);
    CREATE INDEX own_lab_files_document ON own_lab_files (document)`);
}

/** One card of each person, and deleted ones only if there is no other. */
function peopleOf(cards: readonly StagedRow[]): StagedRow[] {
  const living = cards.filter((card) => !isDeletedCard(card));
  const people: StagedRow[] = [];
  for (const card of living.length ? living : cards)
    if (!people.some((other) => compareCards(mediproCard(other), mediproCard(card)) === 'same'))
      people.push(card);
  return people;
}

const keepsDocuments = new Set<MediproTable>(['radio', 'biologie', 'cr_specialiste', 'comptes_rendus']);

/** A record among the imaging records may be a prescription. */
const findRecord = (db: Database, table: MediproTable, id: string) =>
  (table === 'radio' ? (['radio', 'prescriptions'] as const) : [table])
    .map((name) => ({
      table: name,
      patient: db.value<string>`SELECT PATIENT_ID_ FROM ${sql.named(`own_${name}`)}
        WHERE ${sql.named(idColumn(name))} = ${id} ORDER BY row_number`,
    }))
    .find(({ patient }) => patient !== undefined);

/** The column that numbers a table's rows. */
export const idColumn = (table: MediproTable): string => wordsOf(mediproLayout[table].keys)[0]!;

export const rowsOf: (db: Database, table: MediproTable, key: string, value: string | null) => StagedRow[] =
  ownRows;

/** What the layout doesn't know, what every practice has and this export lacks, and the records of nobody. */
export function mediproProblems({ db, found }: Staged): SourceProblem[] {
  const form = found.form as MediproForm;
  const unknown = stagedTables(db).flatMap((staged): SourceProblem[] => {
    const { name, rows } = staged;
    const known = mediproTables.filter((table) => fileOf(table, form) === name.toLowerCase());
    if (!rows) return [];
    if (lacksHeading(staged)) return [{ kind: 'missing-heading', table: name, rows }];
    if (!known.length) return [{ kind: 'unknown-table', table: name, rows }];
    return unknownColumns(db, staged, (column) => known.some((table) => knowsColumn(table, column)));
  });
  const there = new Set(stagedTables(db).map(({ name }) => name.toLowerCase()));
  const missing = expectedTables.flatMap((table): SourceProblem[] => {
    const file = fileOf(table, form);
    return file === null || there.has(file) ? [] : [{ kind: 'missing-table', table: file, rows: 0 }];
  });
  return [...missing, ...unknown, ...recordsOfNobody(db, 'patient', 'id_patients')];
}
