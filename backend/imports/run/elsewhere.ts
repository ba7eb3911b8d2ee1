import { fullName } from '#shared/documents/people.ts';
import { addImportedText } from '../../record/record.ts';
import { journalled } from '../journal/journal.ts';
import type { SourcePerson } from '../source.ts';
import { addPerson, findPerson, openRun, type PersonDetails } from './books.ts';
import type { Job } from './person.ts';
import type { TextElsewhere } from './person-records.ts';

/** Writes fixed texts at a colleague's, who holds them for all doctors: in his own database, with its own journal. */
export function writeElsewhere(
  { run, doctor, mayWriteAt }: Job,
  person: SourcePerson,
  texts: readonly TextElsewhere[],
  details: PersonDetails,
): void {
  const reference = `${doctor} ${person.reference}`;
  for (const { home, typeId, text } of texts) {
    if (!mayWriteAt(home.doctor)) {
      details.notes.push({ because: 'no-right-at-home', what: text.slice(0, 80) });
      continue;
    }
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
    journalled(
      db,
      () => findPerson(db, theirs, reference)?.id ?? add(),
      () => addImportedText(home, typeId, text),
    );
  }
}
