import { isEmail } from '#shared/email.ts';
import type { RelationType } from '#shared/patients/relations.ts';
import { fold } from '#shared/text.ts';
import type { Database, DoctorData } from '../../core/database.ts';
import { announce } from '../../core/events.ts';

/** A relative without a card of his own: a parent abroad, a guest of a video consultation. */
export interface PatientContact {
  id: number;
  name: string;
  email: string;
}

export function searchPatientContacts(db: Database, text: string, limit = 25): PatientContact[] {
  const wanted = fold(text.trim());
  if (!wanted) return [];
  return db.all<PatientContact>`SELECT id, name, email FROM patient_contacts
    WHERE instr(lower(remove_diacritics(name)), ${wanted}) OR instr(lower(email), ${wanted})
    ORDER BY name LIMIT ${limit}`;
}

/** The contact of that name and address, made when it isn't there. Nothing without a name or a valid address. */
export function createPatientContact(
  db: Database,
  contact: Omit<PatientContact, 'id'>,
): PatientContact | null {
  const [name, email] = [contact.name.trim(), contact.email.trim()];
  if (!name || !isEmail(email)) return null;
  return db.transaction(() => {
    const known = db.value<number>`SELECT id FROM patient_contacts WHERE email = ${email} AND name = ${name}`;
    const id =
      known ??
      db.run`INSERT INTO patient_contacts (name, email, created_at, updated_at)
        VALUES (${name}, ${email}, datetime('now'), datetime('now'))`.id;
    return { id, name, email };
  });
}

/** Relates a card to a contact; a relation that is there stays as it is. */
export function addPatientContactRelation(
  { db, doctor }: DoctorData,
  patientId: number,
  contactId: number,
  relationType: RelationType,
): { created: boolean } {
  const { changes } = db.run`INSERT OR IGNORE INTO patient_relations
      (patient_id, related_contact_id, relation_type, created_at, updated_at)
    SELECT patients.id, patient_contacts.id, ${relationType}, datetime('now'), datetime('now')
    FROM patients, patient_contacts WHERE patients.id = ${patientId} AND patient_contacts.id = ${contactId}`;
  if (changes) announce('patients', doctor);
  return { created: changes > 0 };
}
