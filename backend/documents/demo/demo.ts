/*
 * Fills the demo practice with documents, dated back from today so that they look recent whenever
 * it is seeded. For each age group it picks one patient, takes the sample body of each kind for
 * the day in question and adds it through that kind's store. As a generator, it writes nothing
 * until the caller asks for its first value.
 */
import { addDays, localDay } from '#shared/dates.ts';
import type { DocumentKind } from '#shared/documents/kinds/kinds.ts';
import type { DemoPractice } from '../../core/data/demo-practice.ts';
import type { DoctorData } from '../../core/database.ts';
import { identityOf, patientIdsOf } from '../../record/record.ts';
import { formStore, printedPatient } from '../store.ts';
import { sampleBodies } from './samples.ts';

/** A few certificates for the adult, the senior and the child who have the fullest records, and one of the colleague's. */
export function* seedDemo({ doctors: [here, colleague] }: DemoPractice): Iterable<number> {
  const write = (youngest: number, oldest: number, certificates: [DocumentKind, daysAgo: number][]) => {
    // The age is a fraction of years, so somebody aged 55.5 is outside 25 to 55. The most
    // consultation data wins, and the lowest id breaks a tie.
    const patientId = here.db.value<number>`SELECT id FROM patients WHERE no_matricule IS NOT 1
        AND (julianday('now') - julianday(birth_date)) / 365.25 BETWEEN ${youngest} AND ${oldest}
      ORDER BY (SELECT count(*) FROM consultation_data WHERE patient_id = patients.id) DESC, id`!;
    for (const [kind, daysAgo] of certificates) {
      const day = addDays(localDay(), -daysAgo);
      const body = { ...sampleBodies(day)[kind], createdAt: `${day} 10:05:00` };
      formStore(kind).add(here, patientId, kind === 'pai' ? withPupil(body, here, patientId) : body);
    }
    return patientId;
  };
  const writeAtColleague = (identity: ReturnType<typeof identityOf>) => {
    // The same person has another id in the colleague's database, so he is looked up by identity.
    // If he isn't found there, nothing is written.
    const [patientId] = identity ? patientIdsOf(colleague.db, identity) : [];
    if (!patientId) return;
    const day = addDays(localDay(), -6);
    formStore('certPresence').add(colleague, patientId, {
      ...sampleBodies(day).certPresence,
      createdAt: `${day} 10:05:00`,
    });
  };
  here.db.transaction(() => {
    write(25, 55, [
      ['certTravail', 190],
      ['certTravail', 9],
      ['demandes', 75],
      ['demandesGenetique', 120],
      ['imagerie', 12],
      ['kine', 9],
    ]);
    // The id is kept, because the colleague's certificate is for this same patient.
    const senior = write(58, 120, [
      ['certDriving', 130],
      ['certCureMondorf', 40],
      ['certPresence', 18],
      ['demandesProtocolesCns', 90],
      ['demandesCarteStationnement', 60],
      ['demandesAssuranceDependance', 55],
      ['dietetique', 75],
      ['compression', 40],
      ['demandesTransfertEtranger', 30],
    ]);
    writeAtColleague(identityOf(here.db, senior));
    write(3, 9, [
      ['certScolaire', 25],
      ['certFamiliales', 25],
      ['pai', 100],
      ['aidesVisuelles', 60],
    ]);
  });
  yield 1;
}

/** A care plan prints the names that it stores, not those of the record. */
function withPupil(body: object, { db }: DoctorData, patientId: number) {
  const { surname, name } = printedPatient(db, patientId)!;
  // The names come last, so they replace any in the sample, which itself stays unchanged.
  return { ...body, data: { ...(body as { data: object }).data, eleveNom: surname, elevePrenom: name } };
}
