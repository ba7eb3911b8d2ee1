import { removeDiacritics } from '../text.ts';

type Text = string | null | undefined;

/** A person as a card, a document or an appointment names him. */
export interface PersonName {
  name?: Text;
  surname?: Text;
  maidenName?: Text;
}

/** Folds a name for searches and comparisons: lower case, no accents, single spaces. */
export function foldName(text: Text): string {
  return removeDiacritics((text ?? '').toLowerCase())
    .replace(/[\s\-‐‑'’.]+/g, ' ')
    .trim();
}

/**
 * What was typed or pasted to find somebody: "HEINEN, Georges", as hospitals write it, without the comma, and without
 * invisible characters. That of an amount stays: "52,36" is no invoice number 5236.
 */
export const searchedName = (typed: string): string =>
  typed
    .replace(/\p{Cf}/gu, '')
    .replace(/,(?!\d)/g, ' ')
    .trim();

/** The ways in which a name may stand elsewhere, folded: "Jörg" is written "Jorg" or "Joerg". */
export function spellingsOf(text: Text): string[] {
  const written = (text ?? '').normalize('NFC').replace(/[äöü]/gi, '$&e');
  return [...new Set([foldName(text), foldName(written)])].filter(Boolean);
}

/**
 * True when two entries name one person: the same first names in full, since twins may share a part of them, and
 * a family name in common, since a married woman goes by either of hers or by both.
 */
export function isSamePerson(one: PersonName, other: PersonName): boolean {
  const keys = nameKeys(other);
  return nameKeys(one).some((key) => keys.includes(key));
}

/** "surname name" for every family name that the person may go by. None without both names. */
export function nameKeys(person: PersonName): string[] {
  const families = familyNames(person);
  return spellingsOf(person.name).flatMap((first) => families.map((family) => `${family} ${first}`));
}

function familyNames({ surname, maidenName }: PersonName): string[] {
  const both = surname?.trim() && maidenName?.trim();
  const names = both ? [`${surname} ${maidenName}`, `${maidenName} ${surname}`] : [];
  return [...new Set([surname, maidenName, ...names].flatMap(spellingsOf))];
}

/** Whether a person goes by this family name, her own or her husband's. */
export const hasFamilyName = (person: PersonName, wanted: string): boolean =>
  spellingsOf(wanted).some((name) => familyNames(person).includes(name));

/** "exact" for the same first names, "partial" when all of the shorter entry stand in the longer one. */
export function compareFirstNames(one: Text, other: Text): 'exact' | 'partial' | null {
  const [some, more] = [one, other]
    .map((name) => foldName(name).split(' ').filter(Boolean))
    .sort((a, b) => a.length - b.length) as [string[], string[]];
  if (!some.length) return null;
  if (some.join(' ') === more.join(' ')) return 'exact';
  return some.every((word) => more.includes(word)) ? 'partial' : null;
}
