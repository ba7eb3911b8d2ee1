/*
 * Converts what Medicus keeps of one patient, except invoices, into records: a memo, visits,
 * prescriptions, certificates and documents, in that order. Each kind has a generator that looks
 * up its rows by the patient's key, joins numbered lines into a text and yields a record, or a
 * left-out entry that names what couldn't be taken. The results pass through the chosen period
 * before they reach the caller. References are built from the program's own keys, or from a
 * document's name and moment, so that a later run gives the same ones.
 */
import { localDay } from '#shared/dates.ts';
import {
  blockText,
  comingDay,
  importDay,
  joinLines,
  labelled,
  printed,
  textOrRtf,
  valueText,
} from '#shared/imports/values.ts';
import { fold } from '#shared/text.ts';
import type { Database } from '../../core/database.ts';
import { fileRecord } from '../documents.ts';
import { fileNameIn, pathKey } from '../named-files.ts';
import { ofPeriod } from '../selection.ts';
import type { ImportChoices, ImportRecord, LeftOut, SourcePerson } from '../source.ts';
import type { StagedRow } from '../staged-rows.ts';
import { medicusMemo } from './card.ts';
import { DEFAULT_CASE_TITLE, FORM_CERTIFICATE } from './layout.ts';
import { rowsOf } from './store.ts';
import { medicusMoment, medicusTime } from './values.ts';

type Converted = Generator<ImportRecord | LeftOut>;

/** Everything of a patient but his invoices. All doctors of the practice share these records. */
export function* medicusRecords(db: Database, person: SourcePerson, choices: ImportChoices): Converted {
  // A person who isn't the doctor's own yields nothing here.
  if (person.isOwn) yield* ofPeriod(allRecords(db, person.reference), choices);
}

function* allRecords(db: Database, patient: string): Converted {
  yield* memo(db, patient);
  yield* visits(db, patient);
  yield* prescriptions(db, patient);
  yield* certificates(db, patient);
  yield* documents(db, patient);
}

function* memo(db: Database, patient: string): Converted {
  const [row] = rowsOf(db, 'patient', 'PAT_CLE', patient);
  // If several rows name a doctor, the last one counts; rows with an empty name are passed over.
  const treatingDoctor = rowsOf(db, 'mep', 'PAT_CLE', patient).findLast(({ MED_NOM }) => valueText(MED_NOM));
  const text = medicusMemo(row!, {
    treatingDoctor: valueText(treatingDoctor?.MED_NOM),
    notes: linesText(rowsOf(db, 'patmem', 'PAT_CLE', patient), 'MEM_LIG', 'MEM_TXT'),
  });
  // A memo has no date of its own, so it gets today's and is marked as undated. An empty one gives
  // no record.
  if (text)
    yield {
      kind: 'fixed-text',
      type: 'antecedents',
      reference: `memo:${patient}`,
      at: `${localDay()} 00:00:00`,
      isUndated: true,
      text,
    };
}

function* visits(db: Database, patient: string): Converted {
  // The owner of each visit is already settled in own_visits; the rows of dosm and dosl carry only
  // a case number.
  const found = db.all<Record<'dossier' | 'day' | 'time', string> & { is_deleted: number }>`
    SELECT * FROM own_visits WHERE patient = ${patient} ORDER BY day, time`;
  // A case is read once and kept, since several visits may share it.
  const cases = new Map<string, ReturnType<typeof readCase>>();
  for (const { dossier, day, time, is_deleted } of found) {
    if (!cases.has(dossier)) cases.set(dossier, readCase(db, dossier));
    const { title, heads, lines } = cases.get(dossier)!;
    // This must be written just as visitOf in readCase writes it, or the visit finds neither its
    // head nor its lines.
    const key = `${day} ${time}`;
    const [head] = heads.get(key) ?? [];
    const reason = [title, textOrRtf(head?.DOS_RES)].filter(Boolean).join(' — ');
    const text = linesText(lines.get(key) ?? [], 'DOS_LIG', 'DOS_TXT');
    // A visit with neither reason nor text is dropped without an entry, even in a deleted case.
    if (!reason && !text) continue;
    const at = medicusMoment([head?.DOS_DAT, head?.DOS_DCRE, day], time);
    // A visit of a deleted case is reported, not imported, and this reason goes before a missing
    // date. The description is cut to 80 characters.
    if (is_deleted || !at)
      yield {
        kind: 'left-out',
        because: is_deleted ? 'deleted-case' : 'undated',
        what: ['Consultation', printed(at), (reason || text).slice(0, 80)].filter(Boolean).join(' '),
      };
    else
      yield {
        kind: 'visit',
        reference: `visit:${dossier}:${key}`,
        at,
        texts: [
          ...(reason ? [{ type: 'reason' as const, text: reason }] : []),
          ...(text ? [{ type: 'examination' as const, text }] : []),
        ],
      };
  }
}

/** A case's rows by the visit that they belong to. */
function readCase(db: Database, dossier: string) {
  // Day and time are normalised before they become a key, so that rows with the time "930" meet
  // the visit at 09:30.
  const visitOf = (row: StagedRow) => `${importDay(row.DOS_DCRE)} ${medicusTime(row.DOS_HCRE)}`;
  // The title is compared in folded form, so "Dossier" counts as the default "DOSSIER" and is left
  // empty. Otherwise each visit of an unnamed case would have it as its reason.
  const title = textOrRtf(db.value<string>`SELECT title FROM own_cases WHERE dossier = ${dossier}`);
  return {
    title: fold(title) === fold(DEFAULT_CASE_TITLE) ? '' : title,
    heads: Map.groupBy(rowsOf(db, 'dosm', 'DOS_CLE', dossier), visitOf),
    lines: Map.groupBy(rowsOf(db, 'dosl', 'DOS_CLE', dossier), visitOf),
  };
}

function* prescriptions(db: Database, patient: string): Converted {
  for (const row of rowsOf(db, 'mvtordh', 'PAT_CLE', patient)) {
    const text = linesText(
      rowsOf(db, 'mvtordl', 'MVTORD_CLE', row.MVTORD_CLE ?? null),
      'MVTORD_LIG',
      'MVTORD_TXT',
    );
    if (!text) continue;
    // DOS_HCRE supplies the time, whichever of the two days is used.
    const at = medicusMoment([row.ACC_DAT, row.DOS_DCRE], row.DOS_HCRE);
    const until = comingDay(row.ACC_FIN);
    if (!at) yield { kind: 'left-out', because: 'undated', what: `Ordonnance ${text.split('\n')[0]}` };
    else
      yield {
        kind: 'text',
        reference: `prescription:${row.MVTORD_CLE}`,
        at,
        text,
        validUntil: until && `${until} 00:00:00`,
      };
  }
}

function* certificates(db: Database, patient: string): Converted {
  for (const row of rowsOf(db, 'cerh', 'PAT_CLE', patient)) {
    const lines = rowsOf(db, 'cerl', 'MVTORD_CLE', row.MVTORD_CLE ?? null);
    // Only on a form does each line get its label in front; other certificates are plain text.
    const isForm = valueText(row.MVTORD_TYP).toUpperCase() === FORM_CERTIFICATE;
    const text = linesText(lines, 'MVTORD_LIG', 'MVTORD_TXT', isForm ? 'MVTORD_LIB' : undefined);
    if (!text) continue;
    // No time is passed, as the layout lists only a day for certificates.
    const at = medicusMoment([row.ACC_DAT]);
    if (!at) yield { kind: 'left-out', because: 'undated', what: `Certificat ${text.split('\n')[0]}` };
    else
      yield { kind: 'text', reference: `certificate:${row.MVTORD_CLE}`, at, text, countedAs: 'certificates' };
  }
}

function* documents(db: Database, patient: string): Converted {
  const rows = rowsOf(db, 'docext', 'PAT_CLE', patient).flatMap((row) => {
    // A deleted row and a row without a full file name are both dropped without an entry.
    const path = Number(row.is_deleted) ? null : documentPath(row);
    if (!path) return [];
    const at = medicusMoment([row.DOC_DCRE], row.DOC_HCRE);
    // The folder is left out of this name, so that two rows for one file in the same moment can be
    // recognised as namesakes.
    const plain = `document:${fileNameIn(path).toLowerCase()}:${at}`;
    return { path, at, plain, key: pathKey(path), title: valueText(row.DOC_TXT) };
  });
  // All rows are grouped before the loop, so a shorter path gives way to a longer one even if the
  // longer one comes later.
  const namesakes = Map.groupBy(rows, ({ plain }) => plain);
  const known = new Set<string>();
  for (const { path, at, plain, key, title } of rows) {
    const isLonger = (other: { key: string }) => other.key !== key && other.key.startsWith(key);
    // The same file may stand there a second time, also without its folder.
    if (known.has(`${plain} ${key}`) || namesakes.get(plain)!.some(isLonger)) continue;
    // One of the same name in another folder.
    const reference = known.has(plain) ? `document:${path.toLowerCase()}:${at}` : plain;
    // The first entry stops an exact repeat. The second makes a later namesake from another folder
    // take its full path as reference, so that the two don't share one.
    known.add(`${plain} ${key}`).add(plain);
    const what = [fileNameIn(path), title].filter(Boolean).join(' — ');
    yield fileRecord(db, { names: [path], patient, what }, { reference, at, title: title || null });
  }
}

/** Where the program had a document, or null for a row without one. */
export function documentPath(row: StagedRow): string | null {
  // The extension may be written with or without its dot and in any case: "SCAN1" with ".PDF"
  // gives "SCAN1.pdf".
  const [stem, extension] = [valueText(row.DOC_FIC), valueText(row.DOC_EXT).replace(/^\./, '').toLowerCase()];
  return stem && extension ? `${stem}.${extension}` : null;
}

/** The texts of rows in the order of their line numbers; one without a number comes first. */
function linesText(rows: readonly StagedRow[], order: string, column: string, label?: string): string {
  // toSorted leaves the caller's rows as they are, and rows with equal numbers keep the order they
  // were read in.
  const lines = rows
    .toSorted((one, other) => (Number(one[order]) || 0) - (Number(other[order]) || 0))
    .map((row) => {
      const text = textOrRtf(row[column]);
      return label && valueText(row[label]) ? labelled(valueText(row[label]), text) : text;
    });
  return blockText(joinLines(lines));
}
