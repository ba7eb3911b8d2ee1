import { distance } from 'fastest-levenshtein';
import { foldName } from '../../patients/names.ts';
import { fold } from '../../text.ts';

/** The ordered, folded words of one or more names: the surname first, then the first names. */
export type NameTokens = readonly string[];

export const personNameTokens = (...texts: readonly (string | null | undefined)[]): string[] =>
  texts.flatMap((text) => foldName(text).match(/[\p{L}\d]+/gu) ?? []);

export const personNameKey = (...texts: readonly (string | null | undefined)[]): string =>
  personNameTokens(...texts).join(' ');

/** The runs of plain letters, as an e-mail address has them. */
export const letterTokens = (text: string): string[] => fold(text).match(/[a-z]+/g) ?? [];

export const longNameTokens = (...texts: readonly (string | null | undefined)[]): string[] =>
  personNameTokens(...texts).filter((token) => token.length >= 4);

interface NamedCard {
  surname: string | null;
  maiden_name: string | null;
  name: string | null;
}

/** A married woman books under either of her names, or under both. */
export function patientNameVariants({ surname, maiden_name, name }: NamedCard): string[][] {
  const families = maiden_name?.trim() ? [[surname], [maiden_name], [surname, maiden_name]] : [[surname]];
  return families.map((family) => personNameTokens(...family, name));
}

/** Equal up to a small spelling difference. Short names differ by a letter and are others: "Lena", "Lina". */
export function tokensNear(one: string, other: string): boolean {
  if (one === other) return true;
  const length = Math.min(one.length, other.length);
  return length >= 6 && distance(one, other) <= (length >= 10 ? 2 : 1);
}

/** Whether two names are the same person's: all words of the shorter one stand in the other, in any order. */
export function namesSimilar(one: NameTokens, other: NameTokens): boolean {
  const [shorter, longer] = one.length <= other.length ? [one, other] : [other, one];
  if (shorter.length < 2) return shorter.length === 1 && shorter[0] === longer.join(' ');
  const left = [...longer];
  return shorter.every((token) => {
    const at = left.findIndex((each) => tokensNear(token, each));
    return at >= 0 && left.splice(at, 1).length > 0;
  });
}

/** A weaker tie, which only counts together with other evidence. */
export const namesOverlap = (one: NameTokens, other: NameTokens): boolean =>
  one.some((token) => token.length >= 3 && other.some((each) => tokensNear(token, each)));

export const nameIncluded = (one: NameTokens, other: NameTokens): boolean =>
  one.length >= 2 && one.every((token) => other.includes(token));
