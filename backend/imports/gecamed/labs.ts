/*
 * Gathers the staged rows of one laboratory result and builds a single XML text from them.
 * Analyses come first, then each antibiogram with its own cultures and antibiotics, and every row
 * ends up as one Result element behind a Header and a Body. Cells pass through texts, joined or
 * date, which leave it to optional or to a null to drop what is empty. Null as the outcome lets
 * the caller turn to the result's file instead.
 */
import { importDay, importTime, numberValue, valueText } from '#shared/imports/values.ts';
import { normalizeMatricule } from '#shared/patients/matricule.ts';
import { element, optional, verbatim, withDeclaration, type Xml } from '#shared/xml/write.ts';
import type { Database } from '../../core/database.ts';
import type { StagedRow } from '../staged-rows.ts';
import type { GecamedTable } from './layout.ts';
import { rowsOf } from './store.ts';

/** A result's rows in the form in which laboratories send theirs, one line after the other. Null if it has none. */
export function writeLabXml(db: Database, report: StagedRow): string | null {
  // Sorts by number, so that position 10 follows 9. A row whose number can't be read counts as 0
  // and comes first; rows with equal numbers keep the order in which rowsOf gave them.
  const inOrder = (table: GecamedTable, key: string, id: string | null | undefined, order = 'position') =>
    rowsOf(db, table, key, id ?? null).sort(
      (one, other) => (numberValue(one[order]) ?? 0) - (numberValue(other[order]) ?? 0),
    );
  const results = [
    ...inOrder('laboratory_analysis', 'laboratory_result_id', report.id).map(analysis),
    ...inOrder('laboratory_antibiogram', 'laboratory_result_id', report.id).flatMap((antibiogram) => {
      // The result keeps the order of the table names, which the destructuring relies on. These
      // two tables have a sequence_number and no position.
      const [cultures, antibiotics] = (['laboratory_culture', 'laboratory_antibiotic'] as const).map(
        (table) => inOrder(table, 'laboratory_antibiogram_id', antibiogram.id, 'sequence_number'),
      );
      return antibiogramLines(antibiogram, cultures!, antibiotics!);
    }),
  ];
  if (!results.length) return null;
  // Without a patient_id or a matching row, patient is undefined, hence the optional chaining
  // below.
  const [patient] = rowsOf(db, 'patient', 'id', report.patient_id ?? null);
  const header = element('Header', [
    element('LaboFileFormatVersion', '1.0'),
    element('CodeLabUCM', valueText(report.laboratory_code)),
    element('SSNPatient', normalizeMatricule(patient?.social_security_number)),
  ]);
  const body = element('Body', [
    optional('Sender', optional('Organisation', optional('OrganisationName', valueText(report.laboratory)))),
    // A newborn often has his mother's number.
    optional(
      'Patient',
      optional('Person', texts({ LastName: patient?.sur_name, FirstName: patient?.first_name })),
    ),
    date('ExaminationDate', report.examination_date),
    date('SpecimenDate', report.specimen_date),
    date('PrescriptionDate', report.prescription_date),
    ...texts({ ReferenceNumber: report.reference, ExaminationStatus: report.status }),
  ]);
  // Each part gets a line break before it: header, body and two results make eight children of
  // Record.
  const lines = [header, body, ...results].flatMap((part) => [verbatim('\n'), part]);
  return withDeclaration(element('File', element('Record', lines)));
}

const analysis = (row: StagedRow): Xml =>
  element('Result', [
    ...texts({ Title: row.title }),
    // A value without a name goes on with the one before. A title alone has neither.
    valueText(row.name) || valueText(row.value) ? element('DescriptionInternal', valueText(row.name)) : null,
    ...texts({
      ResultValue: row.value,
      Unit: row.unit,
      ReferenceValue: row.reference_value,
      PrecedingValue: row.previous_value,
    }),
    date('PrecedingDate', row.previous_date),
    ...texts({ Alarm: row.alarm, ResultComments: row.comment }),
  ]);

/** Its title, then the cultures, then what was tested on each. */
function antibiogramLines(
  { title, comment }: StagedRow,
  cultures: readonly StagedRow[],
  antibiotics: readonly StagedRow[],
): Xml[] {
  const line = (cells: Record<string, string | null | undefined>) => element('Result', texts(cells));
  return [
    line({ Title: valueText(title) || 'Antibiogramme' }),
    ...(valueText(comment) ? [line({ DescriptionInternal: comment })] : []),
    ...cultures.map(({ name, concentration, unit }) =>
      line({ DescriptionInternal: name, ResultValue: concentration, Unit: unit }),
    ),
    ...antibiotics.map(({ sequence_number, name, interpretation, mic, mic_unit }) => {
      // An antibiotic without a number, or whose number no culture has, is listed without a
      // culture.
      const culture = sequence_number && cultures.find((one) => one.sequence_number === sequence_number);
      // "Ampicilline" on "E. coli" gives "Ampicilline — E. coli". Without a name the
      // interpretation takes its place, and ResultValue below stays empty so that it isn't written
      // twice.
      const tested = joined(' — ', valueText(name) || interpretation, culture ? culture.name : null);
      return line({
        DescriptionInternal: tested,
        ResultValue: valueText(name) && interpretation,
        ResultComments: valueText(mic) && joined(' ', 'MIC', mic, mic_unit),
      });
    }),
  ];
}

/**
 * Empty cells go before the joining, so no separator is left dangling.
 */
const joined = (between: string, ...cells: (string | null | undefined)[]): string =>
  cells.map(valueText).filter(Boolean).join(between);

const texts = (cells: Record<string, string | null | undefined>) =>
  Object.entries(cells).map(([name, cell]) => optional(name, valueText(cell)));

/**
 * A cell without a readable day gives no element at all. A day without a time leaves hour and
 * minute undefined, and seconds are dropped.
 */
function date(name: string, cell: string | null | undefined): Xml | null {
  const [year, month, day] = importDay(cell)?.split('-') ?? [];
  const [hour, minute] = importTime(cell)?.split(':') ?? [];
  return year ? element(name, element('Date', null, { year, month, day, hour, minute })) : null;
}
