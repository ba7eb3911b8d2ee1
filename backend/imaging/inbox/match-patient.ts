/*
 * Decides which patient card an image belongs to, and words the outcome for the log. The cards
 * found by identity are judged one by one, and the image is linked only if exactly one of them is
 * judged the same person. Any other outcome gives a null patientId and a note on what stood in the
 * way, down to the closest cards if the search finds none.
 */
import { personOf } from '#shared/patients/same-person.ts';
import type { Database } from '../../core/database.ts';
import {
  findNearDuplicatePatients,
  findPatientsByIdentity,
  judgeCards,
  type Sought,
} from '../../patients/patients.ts';

/** Finds the one card that is certainly the person's, and says for the log why it was taken or not. */
export function matchImagePatient(db: Database, sought: Sought): { patientId: number | null; note: string } {
  const { surname, name, birthDateIso } = sought;
  const summary = `"${surname}" / "${name}" / ${birthDateIso ?? 'no birth date'}`;
  if (!surname.trim() || !name.trim() || !birthDateIso)
    return { patientId: null, note: `incomplete patient data in the image: ${summary}` };
  const person = { surname, name, birthDate: birthDateIso };
  const found = findPatientsByIdentity(db, sought);
  const certain = found.filter((card) => judgeCards(db, personOf(card), person) === 'same');
  if (certain.length === 1)
    return { patientId: certain[0]!.id, note: `linked to patient #${certain[0]!.id} (${summary})` };
  // Several certain cards link as little as none. If #4 and #9 are both judged the same, the note
  // says "2 patients match" with both numbers; if neither is, it says "may be".
  if (found.length) {
    const ids = found.map(({ id }) => `#${id}`).join(', ');
    const how = certain.length ? 'match' : 'may be';
    return { patientId: null, note: `NOT linked: ${found.length} patients ${how} ${summary} (${ids})` };
  }
  return { patientId: null, note: `NOT linked: no patient matches ${summary}${nearMissesOf(db, sought)}` };
}

function nearMissesOf(db: Database, sought: Sought): string {
  const { sameYear, nearMisses } = findNearDuplicatePatients(db, sought);
  const closest = nearMisses.map(({ row, birthDates, birth, surname, name }) => {
    // The flags tell what agrees, so a part is listed when its flag is false.
    const differs = [!surname && 'surname', !name && 'first name', !birth && 'birth date'].filter(Boolean);
    const maiden = row.maiden_name ? ` (maiden "${row.maiden_name}")` : '';
    const born = birthDates.join(' or ') || 'no birth date';
    return `#${row.id} "${row.surname}"${maiden} / "${row.name}" / ${born} — differs: ${differs.join(', ') || 'nothing'}`;
  });
  const year = sought.birthDateIso?.slice(0, 4);
  const misses = closest.length
    ? `closest: ${closest.join('; ')}`
    : 'nobody with this surname or this birth date';
  return `; born in ${year}: ${sameYear} patient(s); ${misses}`;
}
