import { importPostalCode } from '#shared/imports/card.ts';
import { foldName, spellingsOf } from '#shared/patients/names.ts';
import { phoneKeysOf } from '#shared/phones.ts';
import { fold } from '#shared/text.ts';
import type { PatientCard } from '../patients/patients.ts';
import type { SourcePerson } from './source.ts';

type CardText = Exclude<keyof PatientCard, 'noMatricule'>;
type Text = string | null | undefined;

/** The person's card for a patient who is here already. */
export const writtenCard = ({ card, guessed = [] }: Pick<SourcePerson, 'card' | 'guessed'>): PatientCard =>
  Object.fromEntries(Object.entries(card).filter(([key]) => !guessed.includes(key as keyof PatientCard)));

/**
 * What another program says anew about a patient who is here already. Empty values, the same words in capitals or without
 * accents, and telephones that the card has already are nothing new.
 */
export function newsAbout(known: PatientCard, said: PatientCard): Partial<Record<CardText, string>> {
  const isSameStreet = isSameAddress(known, said) && !isBetterSpelt(known.address, said.address);
  const news: ReturnType<typeof newsAbout> = {};
  for (const [field, value] of Object.entries(said)) {
    const key = field as CardText;
    const text = String(value ?? '').trim();
    if (isSameStreet && (key === 'address' || key === 'houseNumber')) continue;
    if (text && isNew(known, key, text)) news[key] = text;
  }
  // The old house number doesn't belong to the new street.
  if (news.address && known.houseNumber && !said.houseNumber && !isSameText(known.address, news.address))
    news.houseNumber = '';
  const country = news.postalCode && !said.country && countryAfterMove(known.postalCode, news.postalCode);
  if (typeof country === 'string' && country !== (known.country ?? '')) news.country = country;
  return news;
}

function isNew(known: PatientCard, key: CardText, text: string): boolean {
  if (key === 'phone' || key === 'additionalPhone') {
    const phones = phoneKeysOf(known.phone, known.additionalPhone);
    return phoneKeysOf(text).some((phone) => !phones.includes(phone));
  }
  if (key === 'email') {
    const emails = addressesIn(known.email);
    return addressesIn(text).some((email) => !emails.includes(email));
  }
  return !isSameText(known[key], text) || (spelt.has(key) && isBetterSpelt(known[key], text));
}

const addressesIn = (text: Text): string[] =>
  fold(text ?? '')
    .split(/[,;/\s]+/)
    .filter(Boolean);

const spelt = new Set<CardText>(['surname', 'maidenName', 'name', 'address', 'city']);
/** "Müller" is "MULLER" or "MUELLER" in capitals. */
const isSameText = (one: Text, other: Text): boolean =>
  foldName(one) === foldName(other) || spellingsOf(one).some((text) => spellingsOf(other).includes(text));
const isInCapitals = (text: Text): boolean => !!text && text === text.toUpperCase();
const isBetterSpelt = (known: Text, said: Text): boolean =>
  isInCapitals(known) && !!said && !isInCapitals(said);

/** The house number may stand in the street, or be missing in the other program. */
function isSameAddress(known: PatientCard, said: PatientCard): boolean {
  const isNumber = (word: string) => /^\d/.test(word);
  const wordsOf = ({ address, houseNumber }: PatientCard) =>
    spellingsOf(`${address ?? ''} ${houseNumber ?? ''}`).map((text) =>
      text
        .split(/[\s,]+/)
        .filter(Boolean)
        .sort(),
    );
  return wordsOf(said).some((there) => {
    const isCompared = (word: string) => there.some(isNumber) || !isNumber(word);
    return wordsOf(known).some((here) => here.filter(isCompared).join(' ') === there.join(' '));
  });
}

/** Postal codes have five digits in France and Germany. Whoever comes from there and has four now lives here. */
function countryAfterMove(from: Text, to: string): string | undefined {
  const [before, after] = [from, to].map((code) => /^\d+$/.exec(importPostalCode(code))?.[0].length);
  if (before === 5 && after === 4) return 'Luxembourg';
  return before === 4 && after === 5 ? '' : undefined;
}
