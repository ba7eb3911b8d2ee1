/*
 * Goes through a person's fixed texts one at a time: the run is opened in the database that holds
 * the text, and the text is added there under that database's journal.
 */
import { fullName } from '#shared/documents/people.ts';
import { addImportedText } from '../../record/record.ts';
import { journalled } from '../journal/journal.ts';
import type { SourcePerson } from '../source.ts';
import { addPerson, findPerson, openRun } from './books.ts';
import type { Job } from './person.ts';
import type { TextElsewhere } from './person-records.ts';

/** Writes fixed texts at a colleague's, who holds them for all doctors: in his own database, with its own journal. */
export function writeElsewhere(
  { run, doctor }: Job,
  person: SourcePerson,
  texts: readonly TextElsewhere[],
): void {
  // With the doctor in it, two doctors' person 12 stay two entries at the colleague's.
  const reference = `${doctor} ${person.reference}`;
  for (const { home, typeId, text } of texts) {
    const { db, patientId } = home;
    const theirs = openRun(db, run, {});
    const add = () =>
      addPerson(db, theirs, {
        reference,
        patientId,
        name: fullName(person.card),
        outcome: 'elsewhere',
        details: { counts: {}, known: 0, notes: [] },
      });
    // The first text adds the person's entry, later ones find it.
    journalled(
      db,
      () => findPerson(db, theirs, reference)?.id ?? add(),
      () => addImportedText(home, typeId, text),
    );
  }
}
