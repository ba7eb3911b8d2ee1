import { removeDiacritics } from '../text.ts';

type Text = string | null | undefined;

/** A person as a card, a document or an appointment names him. */
export interface PersonName {
  name?: Text;
  surname?: Text;
  maidenName?: Text;
}

/** Small letters, no accents, one blank between words: what searches and comparisons look at. */
export function foldName(text: Text): string {
  return removeDiacritics((text ?? '').toLowerCase())
    .replace(/[œæß]/g, (letter) => ({ œ: 'oe', æ: 'ae', ß: 'ss' })[letter] ?? letter)
    .replace(/[\s\-‐‑'’.]+/g, ' ')
    .trim();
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
export function nameKeys({ name, surname, maidenName }: PersonName): string[] {
  const first = foldName(name);
  const [family, maiden] = [foldName(surname), foldName(maidenName)];
  const both = family && maiden ? [`${family} ${maiden}`, `${maiden} ${family}`] : [];
  const families = [...new Set([family, maiden, ...both])].filter(Boolean);
  return first ? families.map((each) => `${each} ${first}`) : [];
}
