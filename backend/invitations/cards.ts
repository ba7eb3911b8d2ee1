import type { InviteCard } from '#shared/invitations/people.ts';
import { normalizePhoneList } from '#shared/phones.ts';
import type { Database } from '../core/database.ts';
import type { Call } from '../core/operation.ts';
import { refuse } from '../core/refusal.ts';
import { getPatient, updatePatient } from '../patients/patients.ts';

/** The live cards, each with the day of the newest invoice or consultation. */
export function listPatientsForInvite(db: Database): InviteCard[] {
  return db.all<InviteCard>`
    WITH visits AS (
      SELECT patient_id, max(created_at) AS day FROM invoices
        WHERE fully_deleted_at IS NULL GROUP BY patient_id
      UNION ALL SELECT patient_id, max(created_at) FROM consultation_data
        WHERE deleted_at IS NULL GROUP BY patient_id)
    SELECT id, surname, maiden_name, name, phone, email, matricule, no_matricule, birth_date, last_visit
    FROM patients LEFT JOIN (SELECT patient_id, max(day) AS last_visit FROM visits GROUP BY patient_id)
      ON patient_id = patients.id
    WHERE deleted_at IS NULL`;
}

/** Fills in the numbers that searches use, on cards that an import left without. */
export function normalizePatientPhones(db: Database): { normalized: number } {
  const cards = db.all<{ id: number; phone: string }>`SELECT id, phone FROM patients
    WHERE deleted_at IS NULL AND phone <> '' AND phone_clean IS NULL`;
  const numbered = cards.flatMap(({ id, phone }) => {
    const phoneClean = normalizePhoneList(phone);
    return phoneClean ? { id, phoneClean } : [];
  });
  db.transaction(() => {
    for (const { id, phoneClean } of numbered) setPhoneClean(db, id, phoneClean);
  });
  return { normalized: numbered.length };
}

export function setPhoneClean(db: Database, id: number, phoneClean: string | null): void {
  const { changes } = db.run`UPDATE patients SET phone_clean = ${phoneClean} WHERE id = ${id}`;
  if (!changes) refuse('patient_missing');
}

const numbersIn = (field: string | null): string[] =>
  (field ?? '').split(/[,;/]/).flatMap((number) => number.trim() || []);

/** Replaces the first number of a card, or all of them if several are given. An empty text removes the first. */
export function setPatientMainPhone(call: Call, id: number, typed: string) {
  const card = getPatient(call, id) ?? refuse('patient_missing');
  const [numbers, given] = [numbersIn(card.phone), numbersIn(typed)];
  const [digits, known] = [typed, numbers[0] ?? ''].map((number) => number.replace(/\D/g, ''));
  if (!digits) numbers.shift();
  else if (given.length === 1 && digits !== known) numbers[0] = given[0]!;
  const phone = (given.length > 1 ? given : numbers).join(', ');
  updatePatient(call, id, { phone }, { userId: call.user?.userId });
  return { success: true, phone, phoneClean: normalizePhoneList(phone) ?? '' };
}

export function setPatientEmail(call: Call, id: number, typed: string) {
  const email = typed.trim();
  updatePatient(call, id, { email }, { userId: call.user?.userId });
  return { success: true, email };
}
