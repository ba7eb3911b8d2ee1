import { localDay } from '../dates.ts';
import { birthDateFromMatricule, normalizeMatricule } from './matricule.ts';

type Text = string | null | undefined;

/** What a card tells of a person, worked out where the stored columns leave it open. */
export function shownIdentity(card: {
  matricule: unknown;
  birth_date?: Text;
  no_matricule?: unknown;
  sex?: Text;
  title?: Text;
}): { birth_date: string | null; no_matricule: 0 | 1; sex: string } {
  const hasNumber =
    normalizeMatricule(card.matricule).length === 13 && birthDateFromMatricule(card.matricule);
  return {
    birth_date: card.birth_date?.trim() || birthDateFromMatricule(card.matricule),
    no_matricule: card.no_matricule !== 1 && hasNumber ? 0 : 1,
    sex: card.sex?.trim() || sexOfTitle(card.title),
  };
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
