/*
 * Walks through what a staged Gecamed database holds on one person and yields it record by record.
 * Incidents lead to their visits, documents and prescriptions, while laboratory results, memos and
 * permanent data are found by the patient. Dated material passes through ofPeriod, and each author
 * is put to the selection before his rows are converted. Visits, prescriptions and results without
 * a date are yielded as left out; memos and permanent data get today's date and a mark that it
 * isn't theirs.
 */
import { localDay } from '#shared/dates.ts';
import {
  cleanText,
  comingDay,
  importDay,
  importTime,
  isTrueCell,
  joinBlocks,
  numberValue,
  textOrRtf,
  valueText,
} from '#shared/imports/values.ts';
import { type MeasureKey, measures } from '#shared/records/measures.ts';
import { fold, foldForKey } from '#shared/text.ts';
import type { Database } from '../../core/database.ts';
import { fileRecord, findDocument } from '../documents.ts';
import { fileNameIn } from '../named-files.ts';
import { ofPeriod, type Selection } from '../selection.ts';
import type { Accident, ImportChoices, ImportRecord, LeftOut, SourcePerson, VisitText } from '../source.ts';
import type { StagedRow } from '../staged-rows.ts';
import { writeLabXml } from './labs.ts';
import { permanentTypes, visitTypes } from './layout.ts';
import { rowsOf } from './store.ts';

type Converted = Generator<ImportRecord | LeftOut>;

export function* gecamedRecords(
  db: Database,
  person: SourcePerson,
  choices: ImportChoices,
  selection: Pick<Selection<never>, 'takes'>,
): Converted {
  // Binds whether the person is the doctor's own, so the walk below passes an author alone.
  const takes = (author: string | null) => selection.takes(author, person.isOwn);
  yield* ofPeriod(allRecords(db, person, choices.own, takes), choices);
  // Fixed texts have no date of their own.
  if (person.isOwn && choices.own.fixedTexts) yield* permanentData(db, person.reference);
}

function* allRecords(
  db: Database,
  { reference, isOwn }: SourcePerson,
  own: ImportChoices['own'],
  takes: (author: string | null) => boolean,
): Converted {
  for (const incident of rowsOf(db, 'incident', 'patient_id', reference)) {
    // An empty cell counts as no author, like a missing one.
    const author = incident.physician_id || null;
    const entries = rowsOf(db, 'incident_entry', 'incident_id', incident.id ?? null);
    if (takes(author)) {
      if (own.visits) yield* visit(db, incident, entries);
      if (own.scannedDocuments) for (const entry of entries) yield* document(db, incident, entry, reference);
    }
    // Stands outside the check above because a prescription may have another author than its
    // incident. If only physician 2 is taken, his prescription in an incident of physician 1 still
    // comes, without the visit.
    if (own.prescriptions)
      for (const row of rowsOf(db, 'prescription', 'incident_id', incident.id ?? null))
        if (takes(row.physician_id || author)) yield* prescription(incident, row);
  }
  if (own.labResults)
    for (const row of rowsOf(db, 'laboratory_result', 'patient_id', reference))
      if (takes(row.physician_id || null)) yield* labResult(db, row, reference);
  // Memos come only with the doctor's own patients, and their author isn't checked.
  if (!isOwn || !own.memos) return;
  for (const row of rowsOf(db, 'patient_memo', 'patient_id', reference)) {
    const text = cleanText(textOrRtf(row.note));
    const day = importDay(row.created);
    const at = `${day ?? localDay()} 00:00:00`;
    if (text) yield { kind: 'memo', reference: `patient_memo:${row.id}`, at, isUndated: !day, text };
  }
}

/**
 * The first cell with a readable day wins, so callers list their dates by preference. Day and time
 * come from the same cell, and a missing time becomes midnight.
 */
const momentOf = (...cells: (string | null | undefined)[]): string | null => {
  const cell = cells.find((one) => importDay(one));
  return cell ? `${importDay(cell)} ${importTime(cell) ?? '00:00:00'}` : null;
};

const accidentOf = (row: StagedRow): Accident | undefined => {
  const number = valueText(row.accident_number) || null;
  const date = importDay(row.accident_date);
  return number || date ? { number, date } : undefined;
};

/** The name of an entry's type, which the XML export writes beside the entry. */
function typeOf(db: Database, entry: StagedRow): string {
  // With neither a type text nor a matching row the name is empty, and visit then writes the entry
  // without a heading.
  const [type] = rowsOf(db, 'incident_entry_types', 'id', entry.entry_type_id ?? null);
  return valueText(entry.type) || valueText(type?.name);
}

function* visit(db: Database, incident: StagedRow, entries: readonly StagedRow[]): Converted {
  const texts = new Map<VisitText, string>();
  for (const entry of entries) {
    const text = textOrRtf(entry.content);
    // An entry with a file is left to document, where its content becomes the description.
    if (!text || valueText(entry.file_name)) continue;
    const name = typeOf(db, entry);
    const type = visitTypes[fold(name)];
    // What has no block of its own stands under the examination, with its name.
    const written = type || !name ? text : `${name} : ${text}`;
    // Adds to what earlier entries wrote. "Normal" under "examen" and then "Grippe" under "vaccin"
    // give an examination of "Normal" and, on the next line, "vaccin : Grippe".
    texts.set(type ?? 'examination', joinBlocks([texts.get(type ?? 'examination'), written], '\n'));
  }
  const values = measuresOf(rowsOf(db, 'measurement', 'incident_id', incident.id ?? null));
  // Measures travel as JSON in a text of their own. They are added only if there are some, so that
  // an incident without any content still ends at the next check.
  if (Object.keys(values).length) texts.set('measures', JSON.stringify(values));
  if (!texts.size) return;
  const at = momentOf(incident.incident_date, ...entries.map(({ created }) => created));
  if (!at) {
    yield {
      kind: 'left-out',
      because: 'undated',
      what: `Consultation ${[...texts.values()][0]!.slice(0, 80)}`,
    };
    return;
  }
  yield {
    kind: 'visit',
    reference: `incident:${incident.id}`,
    at,
    texts: [...texts].map(([type, text]) => ({ type, text })),
    accident: accidentOf(incident),
  };
}

/** By the names that both programs may use for a measure. */
function measuresOf(rows: readonly StagedRow[]): Partial<Record<MeasureKey, string>> {
  const values: Partial<Record<MeasureKey, string>> = {};
  for (const { name, value } of rows) {
    // Spaces, hyphens and other signs are removed from the folded name, so that "body-weight" can
    // meet a key "bodyweight".
    const known = measures.find(({ key, layoutKey }) =>
      [key, layoutKey.toLowerCase()].includes(fold(valueText(name)).replace(/[^a-z0-9]/g, '')),
    );
    const number = numberValue(value);
    // Unreadable values and 0 are passed over. If a measure occurs twice, the later row replaces
    // the earlier one.
    if (known && number) values[known.key] = String(number);
  }
  return values;
}

function* document(db: Database, incident: StagedRow, entry: StagedRow, patient: string): Converted {
  const stored = fileNameIn(valueText(entry.file_name));
  if (!stored) return;
  const name = valueText(entry.original_name) || stored;
  // Either name may lead to the file. The entry's own date goes before that of the incident, and
  // only the last extension leaves the title: "scan.1.pdf" becomes "scan.1".
  const record = fileRecord(
    db,
    { names: [valueText(entry.file_name), valueText(entry.original_name)], patient, what: name },
    {
      reference: `incident_entry:${entry.id}`,
      at: momentOf(entry.created, incident.incident_date),
      title: name.replace(/\.\w+$/, ''),
      description: textOrRtf(entry.content) || null,
    },
  );
  // A found file is shown under its original name; a record of any other kind passes unchanged.
  yield record.kind === 'file' ? { ...record, file: { ...record.file, name } } : record;
}

function* prescription(incident: StagedRow, row: StagedRow): Converted {
  const text = cleanText(textOrRtf(row.content));
  if (!text || isTrueCell(row.deleted)) return;
  const at = momentOf(row.prescription_date, incident.incident_date);
  // Without a day from comingDay, validUntil stays empty.
  const expiry = comingDay(row.expiry_date);
  if (!at) yield { kind: 'left-out', because: 'undated', what: `Ordonnance ${text.split('\n')[0]}` };
  else
    yield {
      kind: 'text',
      reference: `prescription:${row.id}`,
      at,
      text,
      validUntil: expiry && `${expiry} 00:00:00`,
      accident: accidentOf(row),
    };
}

/** A result with values and their printed report is one document. */
function* labResult(db: Database, row: StagedRow, patient: string): Converted {
  const reference = `laboratory_result:${row.id}`;
  const file = fileNameIn(valueText(row.file_name));
  // The day of download goes before the examination, specimen and prescription dates.
  const at = momentOf(row.downloaded, row.examination_date, row.specimen_date, row.prescription_date);
  const isXml = /\.xml$/i.test(file);
  const name = isXml ? file : `gecamed_labo_${row.id}.xml`;
  const what = file || name;
  if (!at) {
    yield { kind: 'left-out', because: 'undated', what };
    return;
  }
  const title = ['Résultats de laboratoire', valueText(row.laboratory)].filter(Boolean).join(' — ');
  // XML stored in the row is taken as it is. Only without it are the single values written out,
  // which may give null.
  const values = valueText(row.xml) ? row.xml! : writeLabXml(db, row);
  // The file isn't looked up when there are values and it is itself XML or not named at all. In
  // all other cases it is, and a string in place of an object is the reason why it wasn't found.
  const found = values && (isXml || !file) ? null : findDocument(db, [row.file_name], patient);
  const document = found && typeof found === 'object' ? found.file : null;
  // Values with "report.pdf" give both parts of one record. Without values, "result.xml" supplies
  // the XML itself, and "report.pdf" goes on alone as a file.
  const [xml, pdf] = [values ?? (isXml && document), /\.pdf$/i.test(file) && document];
  if (xml) yield { kind: 'lab-result', reference, at, name, xml, title, ...(values && pdf && { pdf }) };
  // A file that can't be found is reported even if the values have already gone out. One that is
  // found but not part of that record follows as its own, with ":file" added so that the two
  // references differ.
  if (typeof found === 'string') yield { kind: 'left-out', because: found, what };
  else if (document && !(xml && (isXml || pdf)))
    yield { kind: 'file', reference: xml ? `${reference}:file` : reference, at, file: document, title };
}

function* permanentData(db: Database, patient: string): Converted {
  const undated = { at: `${localDay()} 00:00:00`, isUndated: true };
  const texts = new Map<string, string>();
  for (const row of rowsOf(db, 'permanent_data', 'patient_id', patient)) {
    // A number such as "1" is looked up in the table; a type that isn't there keeps its folded
    // name as the key. Rows of the same type are joined into one text.
    const type = permanentTypes[valueText(row.type)] ?? foldForKey(valueText(row.type));
    texts.set(type, joinBlocks([texts.get(type), textOrRtf(row.text)], '\n'));
  }
  for (const [type, text] of texts) {
    const reference = `patient:${patient}:${type}`;
    if (!text) continue;
    // Each non-empty line becomes a treatment of its own with quantity 1, so three lines with a
    // blank one among them give two. A type that is none of the four known ones ends as a memo
    // headed by its name.
    if (type === 'treatments')
      yield {
        ...undated,
        kind: 'chronic-list',
        reference,
        name: null,
        versions: [
          {
            date: localDay(),
            lines: text
              .split('\n')
              .filter(Boolean)
              .map((name) => ({ name, instructions: '', quantity: 1, cnsId: null })),
          },
        ],
      };
    else if (type === 'allergies' || type === 'antecedents' || type === 'problems')
      yield { ...undated, kind: 'fixed-text', reference, type, text };
    else yield { ...undated, kind: 'memo', reference, text: `${type} : ${text}` };
  }
}
