import { foldName, searchedName } from '#shared/patients/names.ts';
import { type Database, type Sql, sql } from '../../core/database.ts';
import { cardAsJson, cardColumns, cardOf, type PatientRow, shownRow } from '../cards/card.ts';
import { searchRow } from './search.ts';

/** The live cards, all of them or those asked for, the newest first, with what the record holds of each. */
export function listPatientsWithCounts(db: Database, ids?: readonly number[]) {
  const among = (column: string) => (ids ? sql`AND ${sql.named(column)} IN ${sql.list(ids)}` : sql.none);
  const cards = db.value<string>`SELECT json_group_array(${cardAsJson}) FROM patients
    WHERE deleted_at IS NULL ${among('id')}`!;
  const prescriptions = countPrescriptions(db, among('patient_id'));
  const consultations = countConsultations(db, among('patient_id'));
  const payers = perPatient<string>(
    db,
    sql`SELECT patient_id, group_concat(name, ', ' ORDER BY position, link.id) AS value
      FROM patient_payer_organizations AS link JOIN payer_organizations ON payer_organizations.id = organization_id
      WHERE 1 ${among('patient_id')} GROUP BY patient_id`,
  );
  const newestFirst = (JSON.parse(cards) as PatientRow[]).sort((one, other) => other.id - one.id);
  return newestFirst.map((card) =>
    Object.assign(searchRow(card), {
      updated_at: card.updated_at,
      prescriptionsCount: prescriptions.get(card.id) ?? 0,
      consultationsCount: consultations.get(card.id) ?? 0,
      payerOrganizations: payers.get(card.id) ?? null,
    }),
  );
}

const payerNames = sql`(SELECT group_concat(payer_organizations.name) FROM patient_payer_organizations
  JOIN payer_organizations ON payer_organizations.id = organization_id WHERE patient_id = patients.id)`;

/** "14/07/1985", also of a card that has it in its number only. */
const bornOn = sql`coalesce(strftime('%d/%m/%Y', birth_date),
  concat_ws('/', substr(matricule, 7, 2), substr(matricule, 5, 2), substr(matricule, 1, 4)))`;

const folded = (text: Sql) => sql`nullif(lower(remove_diacritics(${text})), '')`;

/** What the columns of the patient list are sorted and filtered by. Empty values come last in both directions. */
const orders = {
  newest: sql`id`,
  title: folded(sql`title`),
  name: folded(sql`concat_ws(' ', surname, maiden_name, name)`),
  matricule: sql`matricule`,
  birthDate: sql`coalesce(strftime('%Y%m%d', birth_date), nullif(substr(matricule, 1, 8), ''))`,
  sex: sql`coalesce(nullif(sex, ''), CASE title WHEN 'Monsieur' THEN 'male' WHEN 'Madame' THEN 'female' END)`,
  phone: sql`nullif(phone, '')`,
  address: folded(sql`concat_ws(' ', address, house_number)`),
  postalCode: folded(sql`postal_code`),
  city: folded(sql`city`),
  country: folded(sql`country`),
  insurance: folded(sql`insurance`),
  additionalInsurance: folded(sql`additional_insurance`),
  additionalPhone: sql`nullif(additional_phone, '')`,
  email: folded(sql`email`),
  payers: folded(payerNames),
  prescriptions: sql`(SELECT count(*) FROM texts WHERE patient_id = patients.id)`,
  consultations: sql`(SELECT count(*) FROM consultation_data
    WHERE patient_id = patients.id AND consultation_data.deleted_at IS NULL)`,
};
export type PatientOrder = keyof typeof orders;
export const patientOrders = Object.keys(orders) as [PatientOrder, ...PatientOrder[]];

interface ListSearch {
  q: string;
  filters?: readonly { column: PatientOrder; text: string }[];
  order: PatientOrder;
  descending: boolean;
}

/** Returns the ids of the live cards that contain every typed word. The screen then fetches the visible rows. */
export function findListedPatients(
  db: Database,
  { q, filters = [], order, descending }: ListSearch,
): number[] {
  const all = sql`lower(remove_diacritics(concat_ws(' ', surname, maiden_name, name, matricule, phone, additional_phone,
    email, house_number, address, postal_code, city, country, insurance, additional_insurance,
    phone_clean, ${bornOn}, ${payerNames})))`;
  const words = wordsOf(q);
  const conditions = [
    sql`1`,
    ...words.map((word) => sql`instr(texts_of_card, ${word})`),
    ...filters.flatMap(({ column, text }) => wordsOf(text).map((word) => columnHolds(column, word))),
  ];
  const found = db.value<string>`
    SELECT json_group_array(id ORDER BY ${orders[order]} ${descending ? sql`DESC` : sql`ASC`} NULLS LAST, id DESC)
    FROM (SELECT *, ${words.length ? all : sql`''`} AS texts_of_card FROM patients WHERE deleted_at IS NULL) AS patients
    WHERE ${sql.join(conditions, ' AND ')}`!;
  return JSON.parse(found);
}

const wordsOf = (text: string): string[] => foldName(searchedName(text)).split(' ').filter(Boolean);

function columnHolds(column: PatientOrder, word: string): Sql {
  // "female" contains "male".
  if (column === 'sex') return sql`${orders.sex} = ${word}`;
  return sql`instr(${column === 'birthDate' ? bornOn : orders[column]}, ${word})`;
}

/** Of each patient who has any; removed ones count. */
export const countPrescriptions = (db: Database, which = sql.none) =>
  perPatient<number>(
    db,
    sql`SELECT patient_id, count(*) AS value FROM texts WHERE 1 ${which} GROUP BY patient_id`,
  );

export const countConsultations = (db: Database, which = sql.none) =>
  perPatient<number>(
    db,
    sql`SELECT patient_id, count(*) AS value FROM consultation_data
      WHERE deleted_at IS NULL ${which} GROUP BY patient_id`,
  );

function perPatient<Value>(db: Database, query: Sql): Map<number, Value> {
  const rows = db.all<{ patient_id: number; value: Value }>`${query}`;
  return new Map(rows.map(({ patient_id, value }) => [patient_id, value]));
}

/** These cards in full, for the agenda's queue. */
export const listQueueCards = (db: Database, ids: readonly number[]) =>
  db.all<PatientRow>`SELECT ${cardColumns} FROM patients WHERE id IN ${sql.list(ids)}`.map((card) => ({
    id: card.id,
    matricule: String(card.matricule),
    ...cardOf(card),
    birthDate: shownRow(card).birth_date,
    sex: shownRow(card).sex,
    // The names under which other programs read the address.
    street: card.address,
    house_number: card.house_number,
    backendPatientId: card.backend_patient_id,
  }));

/** These cards, removed ones included, for lists that only know the ids. */
export function getPatientsByIds(db: Database, ids: readonly number[]) {
  return db.all<PatientRow>`SELECT ${cardColumns} FROM patients WHERE id IN ${sql.list(ids)}`.map((card) => ({
    ...searchRow(card),
    backend_patient_id: card.backend_patient_id,
  }));
}

/** Where patients live in Luxembourg, which spares typing the next one's address. */
export function listKnownAddresses(db: Database): string[] {
  return db.all<{ known: string }>`
    SELECT concat_ws(', ', trim(city), trim(postal_code), trim(address)) AS known, count(*) AS patients
    FROM patients
    WHERE country LIKE 'lux%' AND city <> '' AND postal_code <> '' AND address <> ''
      AND instr(city || postal_code || address, ',') = 0
    GROUP BY known ORDER BY patients DESC`.map(({ known }) => known);
}
