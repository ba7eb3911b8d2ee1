import { type Database, type Sql, sql } from '../core/database.ts';
import type { ImportChoices, ImportRecord, LeftOut, SourceOwner, SourcePerson } from './source.ts';

/** Maps an author to the doctor for whom he counts, or to null. */
export type MapOwner = (author: string) => string | null;

/** How much an author has written for a patient, in one of the export's tables. */
export interface Activity {
  patient: string;
  owner: string | null;
  source: string;
  kind: 'record' | 'document' | 'fixed' | 'invoice';
  count: number;
  last: string | null;
}

export const activityByPatient = <Of extends Activity>(db: Database): Map<string, Of[]> =>
  Map.groupBy(db.all<Of>`SELECT * FROM own_activity WHERE patient IS NOT NULL`, ({ patient }) => patient);

/** Decides whose patient somebody is, and which records of him go to the chosen doctors. */
export class Selection<Person extends { activity: readonly Activity[] }> {
  readonly #chosen: ReadonlySet<string>;

  constructor(
    readonly choices: ImportChoices,
    /** Assistants write too, but their records belong to a doctor. */
    readonly isDoctor: (author: string) => boolean,
    /** The doctor whose patient he is by the program's own rule, among those whom the map knows. */
    readonly ownerBy: (person: Person, mapOwner: MapOwner) => string | null,
  ) {
    this.#chosen = new Set(choices.ownerIds);
  }

  /** What the chosen doctors have of somebody; null if he stays behind. */
  shareOf(person: Person): Pick<SourcePerson, 'ownerId' | 'isOwn' | 'counts' | 'lastRecordAt'> | null {
    const ownerId = this.#ownerOf(person);
    const isOwn = !this.#chosen.size || (ownerId !== null && this.#chosen.has(ownerId));
    // A colleague's patient comes only with what the chosen doctors have written.
    const isWritten = ({ kind }: Activity) =>
      isOwn || (kind === 'invoice' ? this.choices.withInvoices : kind !== 'fixed');
    const taken = person.activity.filter((one) => this.takes(one.owner, isOwn) && isWritten(one));
    if (!isOwn && (!this.choices.own.foreignRecords || !taken.length)) return null;
    const count = (kind: Activity['kind']) =>
      taken.reduce((sum, one) => (one.kind === kind ? sum + one.count : sum), 0);
    return {
      ownerId,
      isOwn,
      counts: { records: count('record'), documents: count('document'), invoices: count('invoice') },
      lastRecordAt: taken.reduce<string | null>(
        (last, one) => (one.last && (!last || one.last > last) ? one.last : last),
        null,
      ),
    };
  }

  #ownerOf(person: Person): string | null {
    const { practice } = this.choices;
    if (!practice) return this.ownerBy(person, (author) => author);
    const mainAuthor: MapOwner = (author) => practice.find((doctor) => doctor.includes(author))?.[0] ?? null;
    return (
      this.ownerBy(person, mainAuthor) ??
      // He may be the patient of a doctor who stays behind.
      this.ownerBy(person, (author) => (this.isDoctor(author) ? author : null)) ??
      practice[0]?.[0] ??
      null
    );
  }

  /** Whether a record goes to the chosen doctors. One that no doctor wrote goes with its patient. */
  takes(author: string | null, isOwnPatient: boolean): boolean {
    if (!this.#chosen.size || (author && this.#chosen.has(author))) return true;
    const { practice } = this.choices;
    const isNobodys =
      !author ||
      (!!practice && !practice.some((doctor) => doctor.includes(author)) && !this.isDoctor(author));
    return isOwnPatient && isNobodys;
  }
}

/** Every record asks for the selection of its choices, which is made once. */
export function oncePerChoices<Made>(
  make: (db: Database, choices: ImportChoices) => Made,
): (db: Database, choices: ImportChoices) => Made {
  const made = new WeakMap<ImportChoices, Made>();
  return (db, choices) => {
    const known = made.get(choices) ?? make(db, choices);
    made.set(choices, known);
    return known;
  };
}

/** The records of the chosen period. One without a date belongs to any. */
export function* ofPeriod(
  records: Iterable<ImportRecord | LeftOut>,
  choices: ImportChoices,
): Generator<ImportRecord | LeftOut> {
  for (const record of records)
    if (record.kind === 'left-out' || record.isUndated || isInPeriod(record.at.slice(0, 10), choices))
      yield record;
}

export const isInPeriod = (day: string | null, { from, until }: ImportChoices): boolean =>
  (!from || (!!day && day >= from)) && (!until || (!!day && day <= until));

export type OwnerCounts = Pick<SourceOwner, 'people' | 'visits' | 'documents' | 'invoices'>;

/** Columns that count what an author has written, from the table of the export's activity. */
export const countsOfOwner = (owner: Sql, visits: string): Sql =>
  sql`(SELECT count(DISTINCT patient) FROM own_activity WHERE owner = ${owner}) AS people,
    (SELECT total(count) FROM own_activity WHERE owner = ${owner} AND source = ${visits}) AS visits,
    (SELECT total(count) FROM own_activity WHERE owner = ${owner} AND kind = 'document') AS documents,
    (SELECT total(count) FROM own_activity WHERE owner = ${owner} AND kind = 'invoice') AS invoices`;

export const ownerCounts = ({ people, visits, documents, invoices }: OwnerCounts): OwnerCounts => ({
  people,
  visits,
  documents,
  invoices,
});
