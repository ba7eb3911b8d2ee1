import type { Appointment } from '#shared/agenda/appointment.ts';
import type { Person } from '#shared/patients/same-person.ts';
import { type DoctorData, sql } from '../../core/database.ts';
import type { PatientRow } from '../../patients/patients.ts';
import { areStrangers, keptFamilies } from '../accounts/strangers.ts';

/** How the service knows a patient: by his account, or by an entry of the agenda, and the number of his card. */
interface KnownPatient
  extends Partial<Pick<Appointment, 'patientId' | 'patientTempId' | 'externalPatientId'>> {
  /** Who has the account. */
  holder?: Person;
}

/**
 * Returns each patient's card here, or null if he has none or it is deleted. The service keeps one card number for all
 * places of a doctor, so it may be another place's: the card that holds the account counts first, then the one that
 * holds the entry. An account's number counts only if the card isn't a stranger's.
 */
export async function liveCardsOf(
  here: DoctorData,
  patients: readonly KnownPatient[],
): Promise<(number | null)[]> {
  const list = (key: 'patientId' | 'patientTempId' | 'externalPatientId') =>
    sql.list(patients.flatMap((patient) => patient[key] ?? []));
  // Of several cards with one account, the lowest counts.
  const cards = here.db.all<PatientRow>`
    SELECT id, backend_patient_id, remote_temp_id, name, surname, maiden_name, matricule, no_matricule, birth_date
    FROM patients
    WHERE deleted_at IS NULL AND (id IN ${list('externalPatientId')}
      OR backend_patient_id IN ${list('patientId')} OR remote_temp_id IN ${list('patientTempId')})
    ORDER BY id DESC`;
  const byKey = (key: keyof PatientRow) => new Map(cards.map((card) => [card[key], card]));
  const [byNumber, byAccount, byEntry] = [byKey('id'), byKey('backend_patient_id'), byKey('remote_temp_id')];
  const found = patients.map(({ patientId, patientTempId, externalPatientId, holder }) => {
    const held = (patientId && byAccount.get(patientId)) || (patientTempId && byEntry.get(patientTempId));
    if (held) return { card: held };
    const card = externalPatientId ? byNumber.get(externalPatientId) : undefined;
    if (!card || !patientId) return { card };
    const account = card.backend_patient_id;
    if (account && account !== patientId) return {};
    return { card, numbered: holder && { account: patientId, holder, card } };
  });
  const numbered = found.flatMap((each) => each.numbered ?? []);
  const strangers = await areStrangers(here, numbered, keptFamilies);
  const isHis = new Map(numbered.map((each, index) => [each, strangers[index] === false]));
  return found.map((each) =>
    each.card && (!each.numbered || isHis.get(each.numbered)) ? each.card.id : null,
  );
}
