import { fullName } from '#shared/documents/people.ts';
import { normalizeAddress, usableAddresses } from '#shared/mail/addresses.ts';
import type { AddressHit, MailPatient, MailPatientHit, RecipientSuggestion } from '#shared/mail/mail.ts';
import { shownIdentity } from '#shared/patients/card.ts';
import { fold } from '#shared/text.ts';
import type { Database } from '../../core/database.ts';
import { onChange } from '../../core/events.ts';
import { searchPatientCards } from '../../patients/patients.ts';

interface Card {
  id: number;
  name: string | null;
  surname: string | null;
  maiden_name: string | null;
  matricule: unknown;
  birth_date: string | null;
}

interface PatientAddressIndex {
  at: number;
  byAddress: Map<string, AddressHit[]>;
  /** Patients first, then family contacts, each with the folded text that a query is looked for in. */
  recipients: (Recipient & { searched: string })[];
}
type Recipient = Omit<RecipientSuggestion, 'patients'>;

const LIFETIME_MS = 60_000;
const MOST_SUGGESTIONS = 10;

let indexes = new WeakMap<Database, PatientAddressIndex>();
onChange(({ kind }) => {
  if (kind === 'patients') indexes = new WeakMap();
});

export function matchAddresses(db: Database, addresses: string[]): Record<string, AddressHit[]> {
  const { byAddress } = indexOf(db);
  return Object.fromEntries(addresses.map(normalizeAddress).map((one) => [one, byAddress.get(one) ?? []]));
}

export function suggestRecipients(
  db: Database,
  query: string,
  most = MOST_SUGGESTIONS,
): RecipientSuggestion[] {
  const wanted = fold(query.trim());
  if (wanted.length < 2) return [];
  const { recipients, byAddress } = indexOf(db);
  const found = new Map<string, Recipient>();
  for (const { searched, ...suggestion } of recipients) {
    if (found.size >= most) break;
    if (!searched.includes(wanted)) continue;
    const known = found.get(suggestion.email);
    if (!known) found.set(suggestion.email, suggestion);
    else if (suggestion.kind === 'patient' && !known.name.split(', ').includes(suggestion.name))
      known.name += `, ${suggestion.name}`;
  }
  return [...found.values()].map((suggestion) => ({
    ...suggestion,
    patients: byAddress
      .get(suggestion.email)!
      .flatMap(({ name, birthDate, via }) => (via === suggestion.kind ? { name, birthDate } : [])),
  }));
}

/** A search for a patient's name also finds the mail from and to his addresses. */
export const addressesOfQuery = (db: Database, query: string): string[] =>
  query.length < 3 ? [] : suggestRecipients(db, query, 20).map(({ email }) => email);

export const searchPatients = (db: Database, query: string): MailPatientHit[] =>
  searchPatientCards(db, query).map((card) => ({
    ...patientOf(card),
    surname: card.surname,
    firstName: card.name,
  }));

const patientOf = (card: Card): MailPatient => ({
  id: card.id,
  name: fullName(card),
  birthDate: shownIdentity(card).birth_date,
});

function indexOf(db: Database): PatientAddressIndex {
  const known = indexes.get(db);
  const index = known && Date.now() - known.at < LIFETIME_MS ? known : buildPatientAddressIndex(db);
  indexes.set(db, index);
  return index;
}

function buildPatientAddressIndex(db: Database): PatientAddressIndex {
  const index: PatientAddressIndex = { at: Date.now(), byAddress: new Map(), recipients: [] };
  const addHit = (address: string, { id, ...patient }: MailPatient, via: AddressHit['via']) => {
    const hits = index.byAddress.get(address) ?? [];
    if (!hits.some(({ patientId }) => patientId === id)) hits.push({ patientId: id, ...patient, via });
    index.byAddress.set(address, hits);
  };

  const cards = db.all<
    Card & { email: string }
  >`SELECT id, name, surname, maiden_name, matricule, birth_date, email
    FROM patients WHERE deleted_at IS NULL AND email <> ''`;
  for (const card of cards) {
    const patient = patientOf(card);
    for (const email of usableAddresses(card.email)) {
      addHit(email, patient, 'patient');
      const searched = fold(`${patient.name} ${card.surname}\n${email}`);
      index.recipients.push({ email, name: patient.name, of: [], kind: 'patient', searched });
    }
  }

  const family = db.all<Card & { email: string; contact: string | null }>`
    WITH family (patient_id, email, contact) AS (
      SELECT patient_id, email, name FROM patient_relations JOIN patient_contacts ON patient_contacts.id = related_contact_id
      UNION ALL SELECT patient_id, email, NULL FROM patient_relations
        JOIN patients ON patients.id = related_patient_id AND deleted_at IS NULL
      UNION ALL SELECT related_patient_id, email, NULL FROM patient_relations
        JOIN patients ON patients.id = patient_id AND deleted_at IS NULL)
    SELECT id, name, surname, maiden_name, matricule, birth_date, family.email, contact
    FROM family JOIN patients ON id = patient_id AND deleted_at IS NULL WHERE family.email <> ''`;
  const contacts = new Map<string, Recipient>();
  for (const row of family) {
    const patient = patientOf(row);
    for (const email of usableAddresses(row.email)) {
      addHit(email, patient, 'family');
      if (row.contact === null) continue;
      const contact = contacts.get(email) ?? {
        email,
        name: row.contact.trim() || email,
        of: [],
        kind: 'family',
      };
      contacts.set(email, { ...contact, of: [...new Set([...contact.of, patient.name])] });
    }
  }
  for (const contact of contacts.values())
    index.recipients.push({
      ...contact,
      searched: fold([contact.name, contact.email, ...contact.of].join(' ')),
    });
  return index;
}
