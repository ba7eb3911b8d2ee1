/*
 * Turns the staged rows of one patient into import records: fixed texts first, then notes,
 * prescriptions and documents. Each step is a generator, and the choice of a period is applied
 * around the whole chain. One Dates object goes through all four steps and settles what a record
 * without a day gets. The views and the activity table must have been prepared before, since the
 * rows and the last known day come from them.
 */
import { localDay } from '#shared/dates.ts';
import { importDay, joinLines, textOrRtf, valueText } from '#shared/imports/values.ts';
import { CHRONIC_TREATMENT_TYPE } from '#shared/records/fixed-data.ts';
import type { Database } from '../../core/database.ts';
import { distinctReferences } from '../distinct-references.ts';
import { fileRecord } from '../documents.ts';
import { comparableName, fileNameIn, pathKey } from '../named-files.ts';
import { ofPeriod } from '../selection.ts';
import type { ImportChoices, ImportRecord, LeftOut, SourcePerson } from '../source.ts';
import type { StagedRow } from '../staged-rows.ts';
import { gestomedMemo } from './card.ts';
import { type DocumentTable, documentTables, noteTables, UNDESCRIBED } from './layout.ts';
import { splitNotes } from './notes.ts';
import { lastKnownDay, registerName, rowsOf } from './store.ts';

type Converted = Generator<ImportRecord | LeftOut>;

/**
 * The last known day is looked up once, so all undated records of a patient share it. They reach
 * ofPeriod with that day already filled in.
 */
export function* gestomedRecords(db: Database, person: SourcePerson, choices: ImportChoices): Converted {
  const dates = new Dates(lastKnownDay(db, person.reference));
  yield* ofPeriod(allRecords(db, person.reference, dates), choices);
}

function* allRecords(db: Database, patient: string, dates: Dates): Converted {
  yield* fixedData(db, patient, dates);
  yield* notes(db, patient, dates);
  yield* prescriptions(db, patient, dates);
  yield* documents(db, patient, dates);
}

/** Gives a record without a date the last one that is known of its patient. A later export may know a later one. */
class Dates {
  readonly #last: string | null;

  constructor(last: string | null) {
    this.#last = last;
  }

  of(day: string | null): { at: string; isUndated?: true } {
    // With a last day of 2019-03-12, null gives "2019-03-12 00:00:00" and isUndated; without any
    // known day it gives today. A dated record doesn't get the key isUndated at all.
    return { at: `${day ?? this.#last ?? localDay()} 00:00:00`, ...(!day && { isUndated: true }) };
  }

  /** Says in the text that its date is none of its own. */
  explain(day: string | null, text: string): string {
    if (day) return text;
    return `(Sans date dans Gestomed${this.#last ? ' : classé à la dernière date connue' : ''})\n${text}`;
  }
}

function* fixedData(db: Database, patient: string, dates: Dates): Converted {
  const [row] = rowsOf(db, 'clients', patient);
  const text = gestomedMemo(row!, rowsOf(db, 'cltsuppl', patient).at(-1));
  // Neither text has a day of its own. A later export may move `at`, while the references, built
  // from the patient alone, stay the same.
  const fixed = { kind: 'fixed-text' as const, ...dates.of(null) };
  if (text) yield { ...fixed, type: 'antecedents', reference: `memo:${patient}`, text };
  // The last row that has text wins, so an empty last row doesn't hide an earlier treatment. Rows
  // aren't joined.
  const treatments = rowsOf(db, 'medicam', patient)
    .map(({ TXT }) => textOrRtf(TXT))
    .findLast(Boolean);
  if (treatments)
    yield { ...fixed, type: CHRONIC_TREATMENT_TYPE, reference: `medicam:${patient}`, text: treatments };
}

function* notes(db: Database, patient: string, dates: Dates): Converted {
  // Two notes of one day in one register build the same text, such as "rtfnotes:17:2019-03-12", so
  // each goes through this one function, made once per patient.
  const refer = distinctReferences();
  for (const table of noteTables) {
    const register = registerName(db, table);
    for (const row of rowsOf(db, table, patient))
      for (const { day, text } of splitNotes(textOrRtf(row.TXT)))
        yield {
          kind: 'visit',
          reference: refer(`${table}:${patient}:${day ?? 'undated'}`),
          ...dates.of(day),
          texts: [
            ...(register ? [{ type: 'reason' as const, text: register }] : []),
            { type: 'examination', text: dates.explain(day, text) },
          ],
        };
  }
}

/** What was prescribed on one day is one prescription. */
function* prescriptions(db: Database, patient: string, dates: Dates): Converted {
  // Rows whose ORD_DT gives no day share the key null and become one undated prescription.
  // Grouping by day also keeps the reference unique within the patient.
  const days = Map.groupBy(rowsOf(db, 'ordonn', patient), ({ ORD_DT }) => importDay(ORD_DT));
  for (const [day, rows] of days) {
    const text = joinLines(rows.flatMap(({ ORDTXT, ORDFREE }) => [textOrRtf(ORDTXT), textOrRtf(ORDFREE)]));
    if (text)
      yield {
        kind: 'text',
        reference: `prescription:${patient}:${day ?? 'undated'}`,
        ...dates.of(day),
        text: dates.explain(day, text),
      };
  }
}

/** What each table of documents says of a file. */
const aboutDocuments: Readonly<Record<DocumentTable, (row: StagedRow) => (string | null | undefined)[]>> = {
  cltimage: ({ REMARQUES }) => [REMARQUES],
  // The empty text is filtered out when the title is joined, so "ImportFile" with the remark
  // "Radio" gives just "Radio".
  document: ({ CONCERNE, REMARQUES }) => [valueText(CONCERNE) === UNDESCRIBED ? '' : CONCERNE, REMARQUES],
  patdoc: ({ EXP, SUITES, REM }) => [EXP, SUITES, REM],
};

function* documents(db: Database, patient: string, dates: Dates): Converted {
  // Kept across all the tables: the first row that names a file gives the record, and later rows
  // for the same file are skipped.
  const known: { name: string; key: string }[] = [];
  for (const table of Object.keys(documentTables) as DocumentTable[])
    for (const row of rowsOf(db, table, patient)) {
      const { file, day } = documentTables[table];
      const path = valueText(row[file]);
      const [name, key] = [fileNameIn(path), pathKey(path)];
      const namesakes = known.filter((other) => other.name === comparableName(name));
      // Several tables may have the same file, with its folder or without it.
      if (!name || namesakes.some((other) => other.key.startsWith(key) || key.startsWith(other.key)))
        continue;
      known.push({ name: comparableName(name), key });
      const title = aboutDocuments[table](row).map(textOrRtf).filter(Boolean).join(', ');
      // The first file of a name is referred to by its name, a different file of the same name by
      // its whole path, so that the two don't collide. Which one comes first depends on the order
      // of tables and rows, so changing that order changes references.
      yield fileRecord(
        db,
        { names: [path], patient, what: [name, title].filter(Boolean).join(' — ') },
        {
          reference: `document:${patient}:${(namesakes.length ? path : name).toLowerCase()}`,
          ...dates.of(importDay(row[day])),
          title: title || null,
        },
      );
    }
}
