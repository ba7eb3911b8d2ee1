/*
 * Fills the demo practice with made-up results by sending them through the save function that also
 * takes posted deliveries. The generator first files the long follow-up with one diabetic patient
 * of the first doctor, then spreads the recent results over other adults of both doctors. For each
 * result, a single helper builds the page and the XML from the same data, so the two agree. The
 * yielded 0.5 and 1 mark the end of the two halves.
 */
import { localMoment } from '#shared/dates.ts';
import { IMAGING_LABEL, LAB_RESULT_LABEL } from '#shared/labs/type-words.ts';
import { withCheckDigits } from '#shared/patients/matricule.ts';
import type { DemoPractice } from '../../core/data/demo-practice.ts';
import { type DoctorData, type Sql, sql } from '../../core/database.ts';
import { pdfFromTextPages, updateFileData } from '../../files/files.ts';
import { saveRegiboxFileFromClient } from '../inbox/save-delivery.ts';
import { buildDemoLabResultXml, type DemoPerson } from './result-xml.ts';
import { type DemoResult, diabetesFollowUp, recentResults } from './results.ts';

const stranger = { ssn: withCheckDigits('19710422083'), surname: 'Oberlinden', name: 'Nadine' };
const hasDiabetes = sql`id IN (SELECT patient_id FROM fixed_data WHERE text LIKE 'Diabète%')`;

/** The last days' results among the incoming documents, and ten years of follow-up in the diabetic's record. */
export async function* seedDemo({ doctors }: DemoPractice): AsyncIterable<number> {
  // Takes the matching patient with the lowest id. If there is none, the follow-up is skipped and
  // the seeding goes on.
  const [diabetic] = adultsOf(doctors[0], hasDiabetes);
  if (diabetic) for (const result of diabetesFollowUp()) await deliver(doctors[0], result, diabetic, true);
  yield 0.5;
  // The position in the outer list picks the doctor, so there must be a doctor for each list. A
  // stranger's result uses up nobody. The others pop a different patient each, and with the
  // present samples each doctor needs three matching adults.
  for (const [index, results] of recentResults().entries()) {
    const people = adultsOf(doctors[index]!, sql`NOT ${hasDiabetes}`);
    for (const result of results)
      await deliver(doctors[index]!, result, result.isStranger ? stranger : people.pop()!);
  }
  yield 1;
}

/**
 * `IS NOT 1` also keeps patients whose `no_matricule` is null, which `<> 1` would drop.
 */
const adultsOf = ({ db }: DoctorData, condition: Sql) =>
  db.all<DemoPerson>`SELECT CAST(matricule AS TEXT) AS ssn, surname, name FROM patients
    WHERE ${condition} AND deleted_at IS NULL AND no_matricule IS NOT 1 AND birth_date < date('now', '-25 years')
    ORDER BY id LIMIT 8`;

/** Old results come without a PDF and without a notice. */
async function deliver(
  data: DoctorData,
  result: DemoResult,
  person: DemoPerson,
  isOld = false,
): Promise<void> {
  const { ref, title, rows, lines = [] } = result;
  const arrivedAt = localMoment(result.receivedAt);
  const page = [
    title,
    `${person.surname.toUpperCase()} ${person.name} (${person.ssn})`,
    `Référence : ${ref}`,
    '',
    ...(rows?.map(
      ({ name, value, unit, reference, alarm = '' }) =>
        `${name} : ${value} ${unit}   (${reference})   ${alarm}`,
    ) ?? lines),
    '',
    'Document fictif, pour la démonstration.',
  ];
  // The XML exists only for results with rows, and the document only for recent ones. A result
  // needs at least one of the two, so an old one must have rows.
  const { id } = await saveRegiboxFileFromClient(data, {
    document: isOld
      ? undefined
      : { name: `${ref}.pdf`, type: 'pdf', bytes: await pdfFromTextPages([page]), arrivedAt },
    xml: rows && {
      name: `${ref}.xml`,
      bytes: Buffer.from(buildDemoLabResultXml(data.doctor, result, person)),
      arrivedAt,
    },
    contentType: rows ? LAB_RESULT_LABEL : IMAGING_LABEL,
    matricule: person.ssn,
    silent: isOld,
  });
  // Titles are otherwise read from the XML. An imaging report has none, so its title is written
  // once the row exists.
  if (!rows) updateFileData(data, id!, { title });
}
