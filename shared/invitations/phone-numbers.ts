import { parsePhoneNumberFromString } from 'libphonenumber-js';

/** A number as SMS providers take it, "+352621123456", and the code of its country if that is known. */
export interface SmsNumber {
  phone: string;
  country: string;
}

/**
 * Reads one number of a card. Without a prefix it counts as one of Luxembourg, unless it begins with a single 0 as
 * the national numbers of the neighbours do: then its country is missing, and it can't receive an SMS.
 */
export function toSmsNumber(text: string): SmsNumber | null {
  const typed = text.trim();
  const digits = typed.replace(/\D/g, '');
  if (digits.length < 5) return null;
  if (/^(\+|00)/.test(typed)) {
    const number = digits.replace(/^0+/, '');
    if (/^352[1-9]\d{4,8}$/.test(number)) return inLuxembourg(number);
    return (
      withKnownPrefix(number) ?? (/^\d{8,15}$/.test(number) ? { phone: `+${number}`, country: '' } : null)
    );
  }
  if (lacksCountry(digits)) return null;
  const number = digits.replace(/^0+/, '');
  if (/^352\d{5,9}$/.test(number)) return inLuxembourg(number);
  const foreign = number.length >= 11 ? withKnownPrefix(number) : null;
  return foreign ?? (/^\d{5,12}$/.test(number) ? inLuxembourg(`352${number}`) : null);
}

export const toInternationalPhone = (text: string): string | null => toSmsNumber(text)?.phone ?? null;

/** "06 12 34 56 78" is French, and could as well be Belgian. */
export const lacksCountry = (digits: string): boolean => /^0[1-9]/.test(digits);

/** "+352 621 123 456" */
export const formatSmsNumber = (phone: string): string =>
  parsePhoneNumberFromString(phone)?.formatInternational() ?? phone;

const inLuxembourg = (number: string): SmsNumber => ({ phone: `+${number}`, country: 'LU' });

function withKnownPrefix(number: string): SmsNumber | null {
  const parsed = parsePhoneNumberFromString(`+${number}`);
  return parsed?.isPossible() ? { phone: parsed.number, country: parsed.country ?? '' } : null;
}
