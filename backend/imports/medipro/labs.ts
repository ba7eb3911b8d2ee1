/*
 * Turns a patient's stored laboratory data into import records, in two passes. Rows of `analyses`
 * come first: each is dated and named, then becomes an XML built from its result rows, or falls
 * back on the document it refers to. After them come the files tied to the patient only through
 * `own_lab_files`. `takes` decides by author whether a report or those files belong to this
 * import. What is taken but has no date or no usable file is yielded as left out, with the reason.
 */
import { numberValue, plausibleDay, valueText } from '#shared/imports/values.ts';
import { type Content, element, verbatim, type Xml } from '#shared/xml/write.ts';
import { type Database, sql } from '../../core/database.ts';
import { type FoundDocument, findDocument } from '../documents.ts';
import { fileNameIn } from '../named-files.ts';
import type { ImportRecord, LeftOut } from '../source.ts';
import type { StagedRow } from '../staged-rows.ts';
import { namesOf } from './files.ts';
import { isPrescriber, rowsOf } from './store.ts';

const TITLE = 'Résultats de laboratoire';

/** The laboratories' reports of a patient, from their values or from the file that the laboratory sent. */
export function* labReports(
  db: Database,
  patient: StagedRow,
  takes: (author: string | null) => boolean,
): Generator<ImportRecord | LeftOut> {
  for (const report of rowsOf(db, 'analyses', 'PATIENT_ID_', patient.id_patients ?? null)) {
    // If several users match the physician's code, the one with the lowest row number counts. A
    // code without a match ends as null, so such a report is decided like the files below, which
    // have no author either.
    const author = db.value<string>`SELECT id_users FROM own_utilisateurs
      WHERE ${isPrescriber(sql`${report.CodePhysicianUCM}`)} ORDER BY row_number`;
    if (takes(author ?? null)) yield* labReport(db, patient, report);
  }
  // Nothing says who ordered these: they go with their patient.
  if (takes(null)) yield* labFiles(db, patient);
}

/**
 * Yields one or two records. With result rows, the built XML comes first, and the document follows
 * only if it is neither an XML nor a found PDF. Without them, the document alone stands for the
 * report.
 */
function* labReport(db: Database, patient: StagedRow, report: StagedRow): Generator<ImportRecord | LeftOut> {
  const id = valueText(report.ID_analyse);
  const reference = valueText(report.ReferenceValue);
  // The first plausible date wins, in this order. A report without an examination date but with a
  // specimen of 2025-03-04 is dated 2025-03-04, whatever the later cells say.
  const day = [report.ExaminationDate, report.SpecimenDate, report.RetrieveDate, report.PrescriptionDate]
    .map((cell) => plausibleDay(cell))
    .find(Boolean);
  // Built before the check of the date, because an undated report is listed under this name. `\w`
  // knows only ASCII letters, so id 12 with reference "É/7" gives `medipro_labo_12___7.xml`;
  // without a reference it is `medipro_labo_12.xml`.
  const name = `medipro_labo_${[id, reference]
    .filter(Boolean)
    .join('_')
    .replace(/[^\w.-]/g, '_')}.xml`;
  if (!day) {
    yield { kind: 'left-out', because: 'undated', what: name };
    return;
  }
  const [laboratory] = rowsOf(db, 'laboratoires', 'CodeLabUCM', report.CodeLabUCM ?? null);
  const title = [TITLE, laboratory?.OrganisationName, report.ExaminationStatus];
  const lab = {
    kind: 'lab-result' as const,
    reference: `analyses:${id}`,
    at: `${day} 00:00:00`,
    name,
    title: title.map(valueText).filter(Boolean).join(' — '),
    comments: valueText(report.RecordComments),
  };
  // Null means that the report refers to no usable name. Otherwise `found` is either the document
  // or, as a string, the reason why there is none.
  const sent = sentFile(db, report);
  // Sorted as numbers, since as text "10" would come before "9". A row without a usable number
  // counts as 0 and so precedes the positive ones.
  const results = rowsOf(db, 'resultats', 'ANALYSE_ID_', report.ID_analyse ?? null).sort(
    (one, other) => (numberValue(one.ID_resultat) ?? 0) - (numberValue(other.ID_resultat) ?? 0),
  );
  const file = sent && typeof sent.found !== 'string' ? sent.found.file : null;
  const isXml = /\.xml$/i.test(sent?.name ?? '');
  if (results.length) {
    const xml = writeLabXml(report, results, patient, laboratory ?? {});
    // Judged by the file that was found, not by the name in the report: a PDF that can't be found
    // leaves this falsy, so the code goes on and reports it as left out. `isXml` goes by the name
    // alone, so a missing XML isn't reported when the values are there.
    const isPdf = file && /\.pdf$/i.test(file.name);
    yield { ...lab, xml, ...(isPdf && { pdf: { ...file, name: name.replace(/xml$/, 'pdf') } }) };
    // An XML holds the same values.
    if (!sent || isXml || isPdf) return;
  } else if (file && isXml) {
    yield { ...lab, xml: file };
    return;
  }
  const { at, title: heading, comments: description } = lab;
  // The XML has already used `analyses:12`, so a document that comes in addition is
  // `analyses:12:file`. Two records of one report must not share a reference.
  const own = results.length ? `${lab.reference}:file` : lab.reference;
  if (file) yield { kind: 'file', reference: own, at, file, title: heading, description };
  else
    yield {
      kind: 'left-out',
      because: typeof sent?.found === 'string' ? sent.found : 'file-missing',
      what: sent?.name ?? name,
    };
}

/** The document that the report refers to, unless the report's archive names another one. */
function sentFile(db: Database, report: StagedRow): { name: string; found: FoundDocument } | null {
  const [document] = rowsOf(db, 'ext_docs', 'id_ext_document', report.Doc_attach_ID ?? null);
  const name = document && fileNameIn(valueText(document.nom_originale));
  const archived = fileNameIn(valueText(report.Archive));
  // An empty `Archive` doesn't contradict the document. If both have a name, they must be equal,
  // including upper and lower case.
  if (!name || (archived && archived !== name)) return null;
  return { name, found: findDocument(db, namesOf(document), report.PATIENT_ID_ ?? null) };
}

/** The laboratories' files that nothing refers to, but whose names have the patient's number. See `readLabFiles`. */
function* labFiles(db: Database, patient: StagedRow): Generator<ImportRecord | LeftOut> {
  // `is_his IS NOT 0` keeps 1 and also null, which `<> 0` would drop. Rows with null are yielded
  // below as left out; those with 0 disappear without a trace. `people` counts the rows that the
  // same document has in `own_lab_files`, and only chooses between two reasons.
  const files = db.all<StagedRow & { people: number }>`SELECT document.*, day, holder, is_his,
      (SELECT count(*) FROM own_lab_files AS other WHERE other.document = file.document) AS people
    FROM own_lab_files AS file
    JOIN own_ext_docs AS document ON id_ext_document = file.document
    WHERE file.patient = ${patient.id_patients} AND is_his IS NOT 0`;
  for (const row of files) {
    const original = fileNameIn(valueText(row.nom_originale));
    const day = row.day ?? plausibleDay(row.date_read);
    // Looked up for `holder`, not for the patient at hand. A missing date is still reported before
    // a failed search, so each file gets one reason.
    const found = findDocument(db, namesOf(row), row.holder ?? null);
    if (!day) yield { kind: 'left-out', because: 'undated', what: original };
    else if (typeof found === 'string') yield { kind: 'left-out', because: found, what: original };
    else if (row.is_his === null)
      yield {
        kind: 'left-out',
        because: row.people > 1 ? 'file-of-others' : 'other-person',
        what: original,
      };
    else
      yield {
        kind: 'lab-result',
        reference: `ext_docs:${row.id_ext_document}`,
        at: `${day} 00:00:00`,
        title: TITLE,
        name: `medipro_labo_${row.id_ext_document}_${original.replace(/\.xml$/i, '').replace(/[^\w.-]/g, '_')}.xml`,
        xml: found.file,
      };
  }
}

/** The report as laboratories send it. Every part has its own line, and is written also when it is empty. */
export function writeLabXml(
  report: StagedRow,
  results: readonly StagedRow[],
  patient: StagedRow,
  laboratory: StagedRow,
): string {
  const value = (row: StagedRow, column: string) => valueText(row[column]);
  // The keys are the names of the elements, the values the columns. The elements come in the order
  // in which the keys are written.
  const parts = (row: StagedRow, names: Record<string, string>): Xml[] =>
    Object.entries(names).map(([name, column]) => element(name, value(row, column)));
  // 2025-03-04 becomes a `Date` with year 2025, month 03 and day 04. An empty or implausible cell
  // splits into a single empty string, so `year` is falsy and the element stays empty.
  const date = (name: string, cell: string | null | undefined) => {
    const [year, month, day] = (plausibleDay(cell) ?? '').split('-');
    return element(name, year ? element('Date', '', { year, month, day }) : '');
  };
  // For the parts that are omitted when they have no value, instead of being written empty.
  const filled = (row: StagedRow, name: string, column: string) =>
    value(row, column) ? element(name, value(row, column)) : null;
  const line = (row: StagedRow): Xml =>
    element('Result', [
      ...parts(row, { Title: 'Titre', SubTitle: 'SousTitres', CodeTestInternal: 'CodeTestInternal' }),
      filled(row, 'CodeTestLOINC', 'CodeTestLOINC'),
      ...parts(row, {
        DescriptionInternal: 'DescriptionInternal',
        ResultValue: 'ResultValue',
        Unit: 'Unit',
        UnitType: 'UnitType',
        ReferenceValue: 'ReferenceValue',
        PrecedingValue: 'PrecedValue',
      }),
      date('PrecedingDate', row.PrecedDate),
      filled(row, 'Alarm', 'Alarm'),
      filled(row, 'ResultComments', 'ResultComment'),
    ]);
  const name = { LastName: 'Nom', FirstName: 'Prenom' };
  const body: Content[] = [
    element('Sender', [
      element('Organisation', [
        ...parts(laboratory, { OrganisationName: 'OrganisationName' }),
        element(
          'ContactPerson',
          parts(laboratory, {
            LastName: 'Ctc_LastName',
            FirstName: 'Ctc_FirstName',
            Function: 'Ctc_Function',
          }),
        ),
        element(
          'Address',
          parts(laboratory, {
            Street: 'Street',
            POBox: 'POBox',
            ZipCode: 'ZipCode',
            Town: 'Town',
            Country: 'Country',
          }),
        ),
        ...parts(laboratory, { Phone: 'Phone', GSM: 'GSM', Fax: 'FAX', EMail: 'Email' }),
      ]),
    ]),
    element(
      'Destination',
      element('Organisation', [
        ...parts(report, { OrganisationName: 'Dest_OrganisationName' }),
        element('ContactPerson', parts(report, { LastName: 'Dest_LastName', FirstName: 'Dest_FirstName' })),
      ]),
    ),
    element(
      'Patient',
      element('Person', [
        ...parts(patient, { ...name, Phone: 'Tel_prive' }),
        element('Address', [
          element('Street', [value(patient, 'Numero'), value(patient, 'adresse')].filter(Boolean).join(' ')),
          ...parts(patient, { ZipCode: 'CP', Town: 'Ville', Country: 'Pays' }),
        ]),
      ]),
    ),
    date('ExaminationDate', report.ExaminationDate),
    date('SpecimenDate', report.SpecimenDate),
    date('PrescriptionDate', report.PrescriptionDate),
    ...parts(report, {
      ReferenceNumber: 'ReferenceValue',
      ExaminationStatus: 'ExaminationStatus',
      RecordComments: 'RecordComments',
    }),
  ];
  // Puts the line break before each part, so whoever calls it adds the last one. A null part goes
  // together with its break and leaves no blank line.
  const lines = (content: readonly Content[]) =>
    content.flatMap((part) => (part === null ? [] : [verbatim('\n'), part]));
  const header = element('Header', [
    element('LaboFileFormatVersion', '1.0'),
    ...parts(report, {
      CodeLabUCM: 'CodeLabUCM',
      CodePhysicianUCM: 'CodePhysicianUCM',
      SSNPatient: 'SSNPatient',
    }),
  ]);
  // The results follow the body as its siblings, not inside it, each on one line in the order
  // given.
  const record = element('Record', [
    ...lines([header, element('Body', [...lines(body), verbatim('\n')]), ...results.map(line)]),
    verbatim('\n'),
  ]);
  return `<?xml version="1.0" encoding="UTF-8"?>\n${element('File', [verbatim('\n'), record, verbatim('\n')])}`;
}
