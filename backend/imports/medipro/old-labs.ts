/*
 * Turns the laboratory reports that the old program kept as XML text in a patient's document rows
 * into `lab-result` records. Each matching row is parsed once into an `OldReport`, and the later
 * steps, from filtering to `writeLabXml`, work on that parsed form. The order of the steps
 * matters: empty reports and those whose reference is already in `own_analyses` go first, then
 * those that another report contains, and what remains is checked for the person and the day. The
 * early steps drop a report silently, while a wrong person or a missing day yields a `left-out`
 * entry.
 */
import { importDay, nameTokens, plausibleDay, valueText } from '#shared/imports/values.ts';
import { fold } from '#shared/text.ts';
import type { Database } from '../../core/database.ts';
import type { ImportRecord, LeftOut } from '../source.ts';
import type { StagedRow } from '../staged-rows.ts';
import { writeLabXml } from './labs.ts';
import { OLD_LAB_TYPE } from './layout.ts';
import { rowsOf } from './store.ts';

/**
 * One parsed document row. Elements that the XML lacks are empty strings here, so that the
 * fallbacks on these cells use `||` and not `??`.
 */
interface OldReport {
  row: StagedRow;
  /**
   * The day of the archive row, not of the examination. `withoutContained` groups reports by it,
   * and it dates a report only if the XML has no plausible day.
   */
  day: string | null;
  report: StagedRow;
  laboratory: StagedRow;
  lastName: string;
  firstName: string;
  results: StagedRow[];
  /** "test=value" of every result, by which a later report contains an earlier one. */
  keys: Set<string>;
}

/** The laboratory reports that only the old program has. A report that another one contains stays behind. */
export function* oldLabReports(
  db: Database,
  patient: StagedRow,
  documents: readonly StagedRow[],
): Generator<ImportRecord | LeftOut> {
  // A report without results is still kept for its comments. One without a reference skips the
  // lookup, as nothing could link it to an analysis that is already there.
  const reports = documents
    .filter((row) => valueText(row.TYPEDOC) === OLD_LAB_TYPE)
    .map(readReport)
    .filter(({ results, report }) => results.length || report.RecordComments)
    .filter(
      ({ report }) =>
        !report.ReferenceValue ||
        !db.value`SELECT 1 FROM own_analyses WHERE ReferenceValue = ${report.ReferenceValue}`,
    );
  for (const old of withoutContained(reports)) {
    const { row, report, results } = old;
    const reference = valueText(report.ReferenceValue);
    const names = [old.lastName, old.firstName, report.SSNPatient].map(valueText).filter(Boolean).join(' ');
    if (!isOf(old, patient)) {
      yield { kind: 'left-out', because: 'other-person', what: `Résultats de laboratoire : ${names}` };
      continue;
    }
    // The examination day is preferred to the specimen's and the prescription's, and the row's own
    // day comes last.
    const day =
      [report.ExaminationDate, report.SpecimenDate, report.PrescriptionDate]
        .map(plausibleDay)
        .find(Boolean) ?? old.day;
    // DOSS 12, SERIE 3 and the reference `A/7` give `medipro_labo_ancien_12_3_A_7`. The row number
    // steps in when both cells are empty.
    const number = [row.DOSS, row.SERIE].map(valueText).filter(Boolean).join('_') || row.row_number;
    const name = `medipro_labo_ancien_${[number, reference].filter(Boolean).join('_')}`.replace(
      /[^\w.-]/g,
      '_',
    );
    if (!day) {
      yield { kind: 'left-out', because: 'undated', what: `${name}.xml` };
      continue;
    }
    // The imported table's entry for the laboratory wins over the sender in the XML, which serves
    // when the code finds no row.
    const [known] = rowsOf(db, 'laboratoires', 'CodeLabUCM', report.CodeLabUCM ?? null);
    const laboratory = known ?? old.laboratory;
    const title = ['Résultats de laboratoire', laboratory.OrganisationName, report.ExaminationStatus];
    yield {
      kind: 'lab-result',
      reference: `zz_documents:${row.row_number}`,
      at: `${day} 00:00:00`,
      name: `${name}.xml`,
      title: title.map(valueText).filter(Boolean).join(' — '),
      xml: writeLabXml(report, results, patient, laboratory),
      comments: valueText(report.RecordComments),
    };
  }
}

/** The archive cuts long texts, so that this XML may lack a tag. Each element is read by itself. */
function readReport(row: StagedRow): OldReport {
  // Broken tags must be joined first, because the patterns below match whole tags only. An element
  // with no closing tag anywhere after it reads as an empty string, and the others are still
  // found.
  const xml = mendTags(row.TEXTE2 ?? '');
  const within = (name: string, text = xml) =>
    new RegExp(`<${name}(?:\\s[^>]*)?>([\\s\\S]*?)</${name}>`).exec(text)?.[1] ?? '';
  // Without `text` the first match in the whole document counts. Names that occur in several
  // sections, such as `LastName`, therefore have to be read within their own section.
  const cell = (name: string, text = xml) => plain(within(name, text));
  // The parts are attributes of an element inside the named one, in the order year, month, day:
  // `year="2009" month="3" day="7"` gives `7/3/2009`.
  const date = (name: string, text = xml) => {
    const [, year, month, day] =
      /year="(\d{4})"[^>]*month="(\d{1,2})"[^>]*day="(\d{1,2})"/.exec(within(name, text)) ?? [];
    return year ? `${day}/${month}/${year}` : '';
  };
  const [sender, destination, person] = ['Sender', 'Destination', 'Patient'].map((name) => within(name)) as [
    string,
    string,
    string,
  ];
  const contact = within('ContactPerson', sender);
  // A placeholder such as `.....` becomes empty, so that its result stays only if it has a
  // comment.
  const results = Array.from(
    xml.matchAll(/<Result>([\s\S]*?)<\/Result>/g),
    ([, result = '']): StagedRow => ({
      Titre: cell('Title', result),
      SousTitres: cell('SubTitle', result),
      CodeTestInternal: cell('CodeTestInternal', result),
      CodeTestLOINC: cell('CodeTestLOINC', result),
      DescriptionInternal: cell('DescriptionInternal', result),
      // A line of dots or dashes stands for a value that comes later.
      ResultValue: cell('ResultValue', result).replace(/^[\s.\-_]+$/, ''),
      Unit: cell('Unit', result),
      UnitType: cell('UnitType', result),
      ReferenceValue: cell('ReferenceValue', result),
      PrecedValue: cell('PrecedingValue', result),
      PrecedDate: date('PrecedingDate', result),
      Alarm: cell('Alarm', result),
      ResultComment: cell('ResultComments', result),
    }),
  ).filter(({ ResultValue, ResultComment }) => ResultValue || ResultComment);
  return {
    row,
    day: importDay(row.DATE),
    lastName: cell('LastName', person),
    firstName: cell('FirstName', person),
    results,
    keys: new Set(
      results.map((result) => {
        // The description identifies a test that has no internal code. A result with only a
        // comment adds the bare test, which differs from the same test with a value.
        const test = fold(valueText(result.CodeTestInternal) || valueText(result.DescriptionInternal));
        return result.ResultValue ? `${test}=${result.ResultValue}` : test;
      }),
    ),
    report: {
      CodeLabUCM: cell('CodeLabUCM'),
      CodePhysicianUCM: cell('CodePhysicianUCM'),
      SSNPatient: cell('SSNPatient'),
      Dest_OrganisationName: cell('OrganisationName', destination),
      Dest_LastName: cell('LastName', destination),
      Dest_FirstName: cell('FirstName', destination),
      ExaminationDate: date('ExaminationDate'),
      SpecimenDate: date('SpecimenDate'),
      PrescriptionDate: date('PrescriptionDate'),
      ReferenceValue: cell('ReferenceNumber'),
      ExaminationStatus: cell('ExaminationStatus'),
      RecordComments: cell('RecordComments'),
    },
    laboratory: {
      OrganisationName: cell('OrganisationName', sender),
      Ctc_LastName: cell('LastName', contact),
      Ctc_FirstName: cell('FirstName', contact),
      Ctc_Function: cell('Function', contact),
      Street: cell('Street', sender),
      POBox: cell('POBox', sender),
      ZipCode: cell('ZipCode', sender),
      Town: cell('Town', sender),
      Country: cell('CountryCode', sender) || cell('Country', sender),
      Phone: cell('Phone', sender),
      GSM: cell('GSM', sender),
      FAX: cell('Fax', sender) || cell('FAX', sender),
      Email: cell('EMail', sender),
    },
  };
}

/** A line may end within a tag. The next one goes on with the rest, or begins the tag again. */
const mendTags = (xml: string): string =>
  xml
    .replace(/(<\/?[\w:.-]*)\r?\n[ \t]*(?=\1)/g, '')
    .replace(/(<\/?[\w:.-]*)\r?\n[ \t]*(?=[\w:.-]*(?:\s[^<>]*)?>)/g, '$1');

/**
 * Tags go before entities are decoded, or the `<` of a value such as `&lt;5` could be taken for
 * the start of a tag. `&amp;` comes last, so that `&amp;lt;` ends as `&lt;` and isn't decoded
 * twice.
 */
const plain = (text: string): string =>
  text
    .replace(/<[^>]*>/g, ' ')
    .replace(/&lt;/g, '<')
    .replace(/&gt;/g, '>')
    .replace(/&quot;/g, '"')
    .replace(/&apos;/g, "'")
    .replace(/&amp;/g, '&')
    .trim();

/** Of several reports with one reference and day, the final one, or the one that holds the others' results. */
function withoutContained(reports: readonly OldReport[]): OldReport[] {
  // A status with none of these words is neither partial nor final, and such a report is judged by
  // its results alone.
  const isPartial = ({ report }: OldReport) => /partiel|partial|provis/i.test(report.ExaminationStatus ?? '');
  const isFinal = ({ report }: OldReport) => /final|complet|définitif/i.test(report.ExaminationStatus ?? '');
  return reports.filter((one, index) => {
    const { ReferenceValue } = one.report;
    // Without a reference this list stays empty, so the report is kept.
    const same = reports
      .map((other, at) => ({ other, at }))
      .filter(
        ({ other, at }) =>
          at !== index &&
          ReferenceValue &&
          other.report.ReferenceValue === ReferenceValue &&
          other.day === one.day,
      );
    // This holds even if the final report lacks some of the partial one's results.
    if (isPartial(one) && same.some(({ other }) => isFinal(other))) return false;
    // Of two reports with equal keys at positions 0 and 1, the first goes because 1 > 0 and the
    // second stays because 0 > 1 is false. Without the comparison of positions both would stay;
    // with a plain test for equal keys both would go.
    return !same.some(
      ({ other, at }) =>
        [...one.keys].every((key) => other.keys.has(key)) && (other.keys.size > one.keys.size || at > index),
    );
  });
}

/** Laboratories' reports were filed by hand, sometimes with somebody else. */
function isOf({ report, lastName, firstName }: OldReport, patient: StagedRow): boolean {
  // Only the first eleven digits count, so that a number written with more digits still matches
  // its shorter form.
  const [own, written] = [patient.matricule, report.SSNPatient].map((cell) =>
    valueText(cell).replace(/\D/g, '').slice(0, 11),
  ) as [string, string];
  // Two usable numbers decide alone, whatever the names say. A number of zeros counts as not
  // filled in.
  if (written.length === 11 && !/^0+$/.test(written) && own.length === 11) return own === written;
  const names = nameTokens(`${patient.Nom} ${patient.Nomjf} ${patient.Prenom}`);
  const tokens = nameTokens(`${lastName} ${firstName}`);
  // At least half of the written name parts must be the patient's: one of two is enough, but of
  // three it takes two, since 1 × 2 < 3. A report without a name is accepted.
  return !tokens.length || tokens.filter((token) => names.includes(token)).length * 2 >= tokens.length;
}
