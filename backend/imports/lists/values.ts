import { importTitle } from '#shared/imports/card.ts';
import { splitContactList } from '#shared/imports/doctena/emails.ts';
import { emptyPerson, type ListPerson } from '#shared/imports/lists/person.ts';
import { completeMatricule, isPlaceholder } from '#shared/patients/matricule.ts';
import type { PatientCard } from '../../patients/patients.ts';

/** The digits of a national number, all thirteen. Zeros, and other made-up numbers, say nothing. */
export function numberOf(written = ''): string {
  const digits = written.replace(/\D/g, '');
  return isPlaceholder(digits) ? '' : completeMatricule(digits);
}

/** A title that cards here have, or none. */
export function titleOf(written: string | null = ''): string {
  const title = importTitle(written, '');
  return title === 'Madame' || title === 'Monsieur' ? title : '';
}

/** The same for a column in which some programs write the sex. */
export const titleOfGenre = (genre: string): string => {
  if (/^(f|femme|féminin|frau)$/i.test(genre)) return 'Madame';
  return /^(h|homme|masculin|herr)$/i.test(genre) ? 'Monsieur' : titleOf(genre);
};

/** The texts that aren't empty. */
export const filled = (...texts: (string | null | undefined)[]): string[] =>
  texts.flatMap((text) => text || []);

/** The person of a card as a whole practice's import reads it. */
export const personOfCard = ({ matricule, phone, email, noMatricule: _, ...card }: PatientCard): ListPerson =>
  ({
    ...emptyPerson,
    ...card,
    matricule: matricule ?? '',
    title: titleOf(card.title),
    phones: splitContactList(phone),
    emails: filled(email),
  }) as ListPerson;
