import { localDay } from '../dates.ts';
import {
  birthDateFromMatricule,
  isCheckedRealMatricule,
  isPlaceholder,
  normalizeMatricule,
} from './matricule.ts';

type Text = string | null | undefined;

declare const raw: unique symbol;
/** The text of a column that may be empty though the value is known: `shownIdentity` returns that one. */
export interface RawText {
  [raw]: true;
}

/** The columns that a card leaves empty where its matricule and title tell the same. */
export interface StoredIdentity {
  birth_date: RawText;
  sex: RawText;
}

interface Card {
  matricule: unknown;
  birth_date?: Text | RawText;
  no_matricule?: unknown;
  sex?: Text | RawText;
  title?: Text;
}

/** Returns a card's birth date and kind of number, derived from the matricule where the columns are empty. */
export function shownIdentity(card: Card): { birth_date: string | null; no_matricule: 0 | 1; sex: string } {
  const hasNumber =
    normalizeMatricule(card.matricule).length === 13 && birthDateFromMatricule(card.matricule);
  const { birth_date, sex } = card as Record<keyof StoredIdentity, Text>;
  return {
    birth_date: birth_date?.trim() || birthDateFromMatricule(card.matricule),
    no_matricule: card.no_matricule !== 1 && hasNumber ? 0 : 1,
    sex: sex?.trim() || sexOfTitle(card.title),
  };
}

/** Ranks a matricule: a valid national number (2), a mistyped one (1), a generated one (0). */
export function trustOfNumber({ matricule, no_matricule }: Card): 0 | 1 | 2 {
  if (no_matricule === 1 || isPlaceholder(matricule)) return 0;
  return isCheckedRealMatricule(String(matricule)) ? 2 : 1;
}

export const sexOfTitle = (title: Text): 'male' | 'female' | '' =>
  title === 'Monsieur' ? 'male' : title === 'Madame' ? 'female' : '';

/** A person's age on a day, in whole months. */
export function monthsOn(birthDate: string, day = localDay()): number {
  const [[bornYear, bornMonth, bornDay], [year, month, today]] = [birthDate, day].map((date) =>
    date.split('-').map(Number),
  ) as [[number, number, number], [number, number, number]];
  return (year - bornYear) * 12 + month - bornMonth - (today < bornDay ? 1 : 0);
}
