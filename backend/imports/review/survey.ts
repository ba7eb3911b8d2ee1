import { fullName } from '#shared/documents/people.ts';
import type { Database } from '../../core/database.ts';
import { bankAccountOf, categoriesOf, type ImportCategory } from '../categories.ts';
import { isInPeriod } from '../selection.ts';
import type {
  ImportChoices,
  ImportFile,
  ImportInvoice,
  ImportRecord,
  ImportSource,
  InvoiceNote,
  LeftOut,
  LeftOutReason,
  SourcePerson,
  Staged,
} from '../source.ts';
import { type OtherDoctors, ofOtherDoctors, type Taken } from './other-doctors.ts';
import { RelativesNumbers } from './relatives-numbers.ts';

/** What the import of these choices would write, and what stays behind. */
export interface Survey {
  counts: Partial<Record<ImportCategory, number>>;
  /** For each doctor. */
  documentBytes: number[];
  /** In cents, without the cancelled ones. */
  invoiceTotal: number;
  /** The days of the first and the last invoice. */
  invoiceDays: readonly [first: string, last: string] | null;
  /** Records that an earlier import has brought. */
  known: number;
  leftOut: Listed<LeftOutReason | OtherDoctors>;
  /** What comes otherwise than it was. */
  notes: Listed<InvoiceNote>;
}

interface Listed<Because extends string> {
  counts: Partial<Record<Because, number>>;
  /** The first ones by name. `count` stands for so many records of the person. */
  records: { name: string; because: Because; what: string; count?: number }[];
}

/** How many of each reason are listed by name. */
const MOST_LISTED = 2000;

/** Converts every record once without writing it: what can't come over is known before the run. */
export function surveyExport(
  staged: Staged,
  source: ImportSource,
  doctors: readonly ImportChoices[],
  report: (people: number) => void,
): Survey {
  const survey: Survey = {
    ...{ counts: {}, documentBytes: doctors.map(() => 0), invoiceTotal: 0, invoiceDays: null, known: 0 },
    ...{ leftOut: { counts: {}, records: [] }, notes: { counts: {}, records: [] } },
  };
  const seen = new Set<string>();
  const taken = new Map<string, Taken>();
  const accounts = new Set<string>();
  const numbers = new RelativesNumbers();
  const listed: Partial<Record<string, number>> = {};
  let people = 0;
  function list<Because extends string>(
    { counts, records }: Listed<Because>,
    { card }: SourcePerson,
    { because, what, count }: { because: Because; what: string; count?: number },
  ): void {
    raise(counts, because, count);
    if (raise(listed, because) <= MOST_LISTED)
      records.push({ name: fullName(card), because, what, ...(count && { count }) });
  }
  staged.db.script(`DROP TABLE IF EXISTS own_people; DROP TABLE IF EXISTS own_references;
    CREATE TABLE own_people (id INTEGER PRIMARY KEY, doctor INTEGER, person TEXT);
    CREATE TABLE own_references (person INTEGER, reference TEXT); BEGIN`);
  for (const [index, choices] of doctors.entries())
    for (const person of source.people(staged, choices)) {
      report(++people);
      numbers.addOwner(person);
      const { isOwn = false, counts = [] } = taken.get(person.reference) ?? {};
      taken.set(person.reference, { isOwn: isOwn || person.isOwn, counts: [...counts, person.counts] });
      const records = [
        ...source.records(staged, person, choices),
        ...(choices.withInvoices ? (source.invoices?.(staged, person, choices) ?? []) : []),
      ];
      // Of a period come the people who were there in it.
      if ((choices.from || choices.until) && !records.some((record) => isDatedIn(record, choices))) continue;
      if (person.isDeleted && records.every(({ kind }) => kind === 'left-out')) {
        list(survey.leftOut, person, { because: 'deleted-card', what: person.card.matricule ?? '' });
        continue;
      }
      const { id } = staged.db.run`INSERT INTO own_people (doctor, person)
        VALUES (${index}, ${JSON.stringify(person)})`;
      numbers.addDoubtful(id, person);
      if (!seen.has(person.reference)) raise(survey.counts, 'patients');
      seen.add(person.reference);
      for (const record of records) {
        if (record.kind !== 'left-out') {
          staged.db.run`INSERT INTO own_references VALUES (${id}, ${record.reference})`;
          for (const category of categoriesOf(record)) raise(survey.counts, category);
          const account = bankAccountOf(record);
          if (account) accounts.add(account);
          if ('file' in record && record.file) survey.documentBytes[index]! += sizeOf(record.file);
          if (record.kind === 'invoice')
            for (const note of record.notes ?? []) list(survey.notes, person, note);
          if (record.kind === 'invoice' && !record.invoice.deletedAt) {
            survey.invoiceTotal += record.invoice.totalAmount;
            const day = record.at.slice(0, 10);
            const days = [day, ...(survey.invoiceDays ?? [])].sort();
            survey.invoiceDays = [days[0]!, days.at(-1)!];
          }
        } else list(survey.leftOut, person, record);
      }
    }
  numbers.correct(staged.db);
  for (const { person, ...left } of ofOtherDoctors(staged, source, doctors, taken))
    list(survey.leftOut, person, left);
  staged.db.script(`COMMIT; CREATE INDEX own_references_person ON own_references (person);
    CREATE INDEX own_people_reference ON own_people (doctor, person ->> 'reference')`);
  if (accounts.size) survey.counts.bankAccounts = accounts.size;
  return survey;
}

/** The people that the survey has met, for the doctor at this place of its list. */
export function* surveyedPeople(db: Database, doctor: number): Generator<SourcePerson> {
  for (let last = 0; ; ) {
    const rows = db.all<{ id: number; person: string }>`
      SELECT id, person FROM own_people WHERE doctor = ${doctor} AND id > ${last} ORDER BY id LIMIT 200`;
    if (!rows.length) return;
    last = rows.at(-1)!.id;
    for (const { person } of rows) yield JSON.parse(person);
  }
}

const isDatedIn = (record: ImportRecord | ImportInvoice | LeftOut, period: ImportChoices): boolean =>
  record.kind !== 'left-out' && !record.isUndated && isInPeriod(record.at.slice(0, 10), period);

function raise<Key extends string>(counts: Partial<Record<Key, number>>, key: Key, by = 1): number {
  const count = (counts[key] ?? 0) + by;
  counts[key] = count;
  return count;
}

const sizeOf = (file: ImportFile): number => ('bytes' in file ? file.bytes.length : file.size);
