import type { InviteCard } from '#shared/invitations/people.ts';
import { normalizePhoneList } from '#shared/phones.ts';
import type { Database } from '../core/database.ts';
import type { Call } from '../core/operation.ts';
import { refuse } from '../core/refusal.ts';
import {
  colleaguesCardsOf,
  getPatient,
  listAnsweredCards,
  type PatientRow,
  readCard,
  updatePatient,
} from '../patients/patients.ts';

/** The live cards, each with the day of the newest invoice or consultation, and what was answered about it. */
export function listPatientsForInvite(db: Database): InviteCard[] {
  const answered = listAnsweredCards(db);
  const cards = db.all<InviteCard>`
    WITH visits AS (
      SELECT patient_id, max(created_at) AS day FROM invoices
        WHERE fully_deleted_at IS NULL GROUP BY patient_id
      UNION ALL SELECT patient_id, max(created_at) FROM consultation_data
        WHERE deleted_at IS NULL GROUP BY patient_id)
    SELECT id, surname, maiden_name, name, phone, email, matricule, no_matricule, birth_date, last_visit
    FROM patients LEFT JOIN (SELECT patient_id, max(day) AS last_visit FROM visits GROUP BY patient_id)
      ON patient_id = patients.id
    WHERE deleted_at IS NULL`;
  return cards.map((card) => (answered.has(card.id) ? { ...card, ...answered.get(card.id) } : card));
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

type Contacts = Pick<PatientRow, 'phone' | 'email'>;

/**
 * Corrects the number that the page showed, on the card and on those of the colleagues who have it too; their other
 * numbers stay. An empty text removes it. Without `shown`, the card's first number is meant. `loaded` is what the page
 * had read of this card.
 */
export function setPatientMainPhone(
  call: Call,
  id: number,
  typed: string,
  shown?: string,
  loaded?: string | null,
) {
  const card = getPatient(call, id) ?? refuse('patient_missing');
  const wrong = shown ?? card.phone;
  const correct = (phone: string | null) => correctNumbers(phone, wrong, typed);
  const isMeant = isMeantBy(correct, card.phone, loaded);
  const phone = correct(card.phone);
  correctContact(call, id, (each) => ({ phone: correct(each.phone) }));
  return { success: true, phone, phoneClean: normalizePhoneList(phone) ?? '', isMeant };
}

export function setPatientEmail(
  call: Call,
  id: number,
  typed: string,
  shown?: string,
  loaded?: string | null,
) {
  const card = getPatient(call, id) ?? refuse('patient_missing');
  const wrong = (shown ?? card.email ?? '').trim();
  const correct = (email: string | null) => ((email ?? '').trim() === wrong ? typed.trim() : (email ?? ''));
  const isMeant = isMeantBy(correct, card.email, loaded);
  correctContact(call, id, (each) => ({ email: correct(each.email) }));
  return { success: true, email: correct(card.email), isMeant };
}

/** Whether the card had the wrong contact when the page read it. Refuses if it says something else by now. */
function isMeantBy(
  correct: (contact: string | null) => string,
  present: string | null,
  loaded: string | null | undefined,
): boolean {
  if (loaded === undefined) return true;
  const [before, after, now] = [loaded, correct(loaded), present].map((text) => numbersIn(text).join());
  // The same correction at a colleague reaches this card too, and so does an earlier attempt.
  if (now !== before && now !== after) refuse('changed_meanwhile', { present: { contact: present ?? '' } });
  return before !== after;
}

/** Each card is written for itself: copying the whole identity would take the colleagues' other contacts along. */
function correctContact(
  call: Call,
  id: number,
  correct: (card: Contacts) => { phone: string } | { email: string },
): void {
  for (const { patientId, ...at } of [
    { db: call.db, doctor: call.doctor, patientId: id },
    ...colleaguesCardsOf(call, id),
  ]) {
    const card = readCard(at.db, patientId)!;
    const changes = correct(card);
    const isChanged = Object.entries(changes).some(
      ([key, text]) => text !== (card[key as 'phone' | 'email'] ?? ''),
    );
    if (isChanged) updatePatient(at, patientId, changes, { userId: call.user?.userId, isOnlyHere: true });
  }
}

const numbersIn = (field: string | null): string[] =>
  (field ?? '').split(/[,;/]/).flatMap((number) => number.trim() || []);
const digitsOf = (number = ''): string => number.replace(/\D/g, '');

/** Replaces on a card what differs between the numbers that were shown and those that came back. */
function correctNumbers(onCard: string | null, shown: string | null, typed: string): string {
  const [numbers, before, given] = [onCard, shown, typed].map(numbersIn) as [string[], string[], string[]];
  const usable = given.filter(digitsOf);
  // One number that comes back corrects the first: the others were not meant.
  const meant = usable.length > 1 ? before : before.slice(0, 1);
  const isIn = (list: readonly string[], number: string) =>
    list.some((each) => digitsOf(each) === digitsOf(number));
  const wrong = meant.filter((number) => !isIn(usable, number));
  const right = usable.filter((number) => !isIn(before, number));
  const place = numbers.findIndex((number) => isIn(wrong, number));
  const kept = numbers.filter((number) => !isIn(wrong, number));
  if (place >= 0) kept.splice(place, 0, ...right);
  else if (!wrong.length && isSameList(numbers, before)) kept.push(...right);
  return kept.join(', ');
}

const isSameList = (one: readonly string[], other: readonly string[]): boolean =>
  one.map(digitsOf).join() === other.map(digitsOf).join();
