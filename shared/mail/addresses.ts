import { isEmail } from '../email.ts';

export const normalizeAddress = (address: string): string => address.trim().toLowerCase();

/** Splits what was typed into addresses, valid or not. Of `"Muller, Élise" <e@example.org>` the address remains. */
export function splitAddresses(text: string): string[] {
  return text
    .slice(0, 20_000)
    .replace(/"[^"]*"/g, '')
    .split(/[,;\r\n]+/)
    .flatMap((entry) => {
      const bracketed = [...entry.matchAll(/<([^<>]*)>/g)].map(([, address]) => address!.trim());
      return bracketed.length ? bracketed : entry.split(/\s+/);
    })
    .filter(Boolean);
}

/** Returns the valid addresses of a card's e-mail field, in lower case. */
export const usableAddresses = (text: string | null | undefined): string[] =>
  splitAddresses(text ?? '')
    .map(normalizeAddress)
    .filter(isEmail);
