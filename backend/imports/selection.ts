import { type Sql, sql } from '../core/database.ts';
import type { ImportChoices, SourceOwner } from './source.ts';

/** Maps an author to the doctor for whom he counts, or to null. */
export type MapOwner = (author: string) => string | null;

/** Decides whose patient somebody is, and which records of him go to the chosen doctors. */
export class Selection<Person> {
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

  ownerOf(person: Person): string | null {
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

  isOwn(owner: string | null): boolean {
    return !this.#chosen.size || (owner !== null && this.#chosen.has(owner));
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
