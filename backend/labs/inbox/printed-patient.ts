import { compactMatricule, isCheckedRealMatricule } from '#shared/patients/matricule.ts';
import { foldName, type PersonName, spellingsOf } from '#shared/patients/names.ts';
import { type Database, sql } from '../../core/database.ts';
import { askProcess } from '../../core/process.ts';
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
  if (!text || (xml.matricule && numbers.includes(xml.matricule)) || names(text, xml.patient)) return false;
  return numbers.some(isCheckedRealMatricule) || namesCard(db, text, xml.matricule);
}

/** All numbers as long as a matricule, however their digits are grouped. */
const numbersIn = (text: string): string[] =>
  [...text.matchAll(/(?<!\d)(?=(\d(?:[\s.\-/]?\d){12})(?!\d))/g)].map(([, digits]) =>
    compactMatricule(digits!),
  );

/** Whether both names stand in the text; of several first names, one will do. */
function names(text: string, person: PersonName | null | undefined): boolean {
  const written = ` ${foldName(text.replace(/[^\p{L}\p{N}]+/gu, ' '))} `;
  const isWritten = (name: string) => written.includes(` ${name} `);
  const firstNames = spellingsOf(person?.name).flatMap((name) => name.split(' '));
  return (
    [person?.surname, person?.maidenName].flatMap(spellingsOf).some(isWritten) && firstNames.some(isWritten)
  );
}

/** Whether the text gives the names and the birth date of another patient. */
function namesCard(db: Database, text: string, matricule: string | null): boolean {
  const days = [...text.matchAll(/(?<!\d)(\d\d)[./-](\d\d)[./-](\d{4})(?!\d)/g)].map(
    ([, day, month, year]) => `${year}-${month}-${day}`,
  );
  return db.all<PersonName>`SELECT surname, name, maiden_name AS maidenName FROM patients
    WHERE deleted_at IS NULL AND matricule IS NOT ${matricule}
      AND (substr(birth_date, 1, 10) IN ${sql.list(days)}
        OR substr(matricule, 1, 8) IN ${sql.list(days.map((day) => day.replaceAll('-', '')))})`.some((card) =>
    names(text, card),
  );
}
