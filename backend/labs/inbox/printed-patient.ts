import { isOneHolder } from '#shared/labs/person.ts';
import { compactMatricule, isCheckedRealMatricule } from '#shared/patients/matricule.ts';
import { foldName, type PersonName, spellingsOf } from '#shared/patients/names.ts';
import { personOf } from '#shared/patients/same-person.ts';
import { type Database, sql } from '../../core/database.ts';
import { askProcess } from '../../core/processes/process.ts';
import type { Metadata } from './delivery.ts';
import type { tasks } from './pdf-text.child.ts';

const reader = askProcess<typeof tasks>('labs-pdf-text', {
  timeoutMs: 20_000,
  heapMb: 512,
  spareMs: 60_000,
  isReused: true,
});

/**
 * Whether a PDF is printed for somebody else than the patient of the XML beside it. Says no where nobody can tell: the
 * PDF is a picture, or names no one.
 */
export async function isPrintedForAnother(db: Database, path: string, xml: Metadata): Promise<boolean> {
  if (!xml.matricule && !xml.patient?.surname) return false;
  const text = await reader.firstPages(path).catch((error) => {
    console.error('[labs] a PDF could not be read:', error);
    return '';
  });
  const numbers = numbersIn(text);
  const isNamed = naming(text);
  if (!text || isNamed(xml.patient, 'every')) return false;
  // The patient's number may be his mother's, and one of his first names his twin's.
  if (namesCard(db, text, numbers, xml)) return true;
  if (xml.matricule && numbers.includes(xml.matricule)) return false;
  return numbers.some(isCheckedRealMatricule) && (!!xml.matricule || !isNamed(xml.patient, 'some'));
}

/** All numbers as long as a matricule, however their digits are grouped. */
const numbersIn = (text: string): string[] =>
  [...text.matchAll(/(?<!\d)(?=(\d(?:[\s.\-/]?\d){12})(?!\d))/g)].map(([, digits]) =>
    compactMatricule(digits!),
  );

/** Finds persons in a text, by every one of their first names or by some. */
function naming(text: string) {
  const words = foldName(text.replace(/[^\p{L}\p{N}]+/gu, ' ')).split(' ');
  return (person: PersonName | null | undefined, firstNames: 'every' | 'some'): boolean =>
    [person?.surname, person?.maidenName].flatMap(spellingsOf).some((surname) =>
      spellingsOf(person?.name).some((name) => {
        const [family, first] = [surname.split(' '), name.split(' ')];
        // A word such as "Prénom" may stand between them, but not another person's name.
        const reach = first.length + 1;
        return words.some((_, at) => {
          if (!family.every((word, index) => words[at + index] === word)) return false;
          const end = at + family.length;
          const around = [words.slice(Math.max(0, at - reach), at), words.slice(end, end + reach)];
          return around.some((near) => first[firstNames]((word) => near.includes(word)));
        });
      }),
    );
}

/** Whether the text gives the names of another patient, and his number or birth date. */
function namesCard(db: Database, text: string, numbers: readonly string[], xml: Metadata): boolean {
  const days = [...text.matchAll(/(?<!\d)(\d\d)[./-](\d\d)[./-](\d{4})(?!\d)/g)].map(
    ([, day, month, year]) => `${year}-${month}-${day}`,
  );
  const isNamed = naming(text);
  return db.all<Parameters<typeof personOf>[0]>`SELECT * FROM patients
    WHERE deleted_at IS NULL
      AND (matricule IN ${sql.list(numbers)} OR substr(birth_date, 1, 10) IN ${sql.list(days)}
        OR substr(matricule, 1, 8) IN ${sql.list(days.map((day) => day.replaceAll('-', '')))})`.some(
    (card) =>
      isNamed(personOf(card), 'every') &&
      (String(card.matricule) !== xml.matricule ||
        (xml.patient && !isOneHolder(personOf(card), xml.patient))),
  );
}
