import { distance } from 'fastest-levenshtein';
import { isEmail } from '../../email.ts';
import { fold } from '../../text.ts';
import { birthDateDigitPatterns } from './dates.ts';
import {
  knownMailDomains,
  mailDomainTypos,
  publicMailFirstLabels,
  roleMailboxWords,
} from './mail-domains.ts';
import { letterTokens, type NameTokens, tokensNear } from './names.ts';

/** What is known of a person, to tell whether an e-mail address is his. */
export interface MatchEvidence {
  names: readonly NameTokens[];
  birthDates: readonly string[];
}

/** An address whose domain was misspelt, and as it should be. */
export interface EmailFix {
  from: string;
  to: string;
}

/** Shorter domains are one letter away from too many others. */
const MIN_TYPO_TARGET_LENGTH = 7;
/** So many addresses of one list don't share a mistake. */
const TRUSTED_DOMAIN_MIN_COUNT = 5;

/** Several telephones or addresses in one field. */
export const splitContactList = (value: string | null | undefined): string[] =>
  (value ?? '')
    .split(/[,;/]/)
    .map((entry) => entry.trim())
    .filter(Boolean);

export function normalizeEmail(text: string | null | undefined): string | null {
  const address = (text ?? '').trim().toLowerCase();
  return isEmail(address) ? address : null;
}

export const emailDomain = (address: string): string => address.slice(address.lastIndexOf('@') + 1);
export const emailLocalPart = (address: string): string => address.split('@', 1)[0]!;

const firstLabel = (domain: string): string => domain.split('.', 1)[0]!;

/** Google's mail takes no notice of dots and of what follows a plus sign. */
export function canonicalEmail(text: string | null | undefined): string | null {
  const address = normalizeEmail(text);
  if (!address || !/@(gmail|googlemail)\.com$/.test(address)) return address;
  return `${emailLocalPart(address).split('+', 1)[0]!.replaceAll('.', '')}@gmail.com`;
}

/** Keeps one spelling of each address, if possible the one without a tag. */
export function dedupeEmails(list: readonly string[]): string[] {
  const kept = new Map<string, string>();
  const isTagged = (address: string) => emailLocalPart(address).includes('+');
  for (const email of list) {
    const key = canonicalEmail(email);
    if (!key) continue;
    const known = kept.get(key);
    if (known === undefined || (isTagged(known) && !isTagged(email))) kept.set(key, email);
  }
  return [...kept.values()];
}

export const isPublicMailDomain = (domain: string): boolean =>
  knownMailDomains.has(domain) || publicMailFirstLabels.has(firstLabel(domain));

/** Whose mailbox on a private domain this is: a desk's, or somebody's at his work. */
export function classifyEmailOwner(text: string): 'desk' | 'stranger' | null {
  const address = normalizeEmail(text);
  if (!address || isPublicMailDomain(emailDomain(address))) return null;
  const words = letterTokens(emailLocalPart(address));
  if (words.some((word) => roleMailboxWords.has(word))) return 'desk';
  return words.some((word) => word.length >= 4) ? 'stranger' : null;
}

const lettersOf = (text: string): string => letterTokens(text).join('');

export function emailMentionsName(addresses: readonly string[], names: readonly NameTokens[]): boolean {
  const letters = addresses.map((address) => lettersOf(emailLocalPart(address)));
  return names.flat().some((name) => name.length >= 4 && letters.some((each) => each.includes(name)));
}

export function emailMatchesPerson(text: string, { names, birthDates }: MatchEvidence): boolean {
  const address = normalizeEmail(text);
  if (!address) return false;
  const local = emailLocalPart(address);
  const letters = lettersOf(local);
  const words = letterTokens(local).filter((word) => word.length >= 4);
  const labels = emailDomain(address).split('.').slice(0, -1);
  const long = new Set(names.flat().filter((name) => name.length >= 4));
  for (const name of long) {
    if (letters.includes(name)) return true;
    if (words.some((word) => name.includes(word) || (word.length >= 5 && tokensNear(name, word))))
      return true;
    if (labels.some((label) => label.includes(name) || (label.length >= 5 && tokensNear(name, label))))
      return true;
    if (name.length >= 5 && holdsAlmost(letters, name)) return true;
  }
  const digits = local.replace(/\D/g, '');
  return (
    digits.length >= 6 &&
    birthDates.flatMap(birthDateDigitPatterns).some((pattern) => digits.includes(pattern))
  );
}

/** Whether a stretch of the letters is the name, up to one letter. */
function holdsAlmost(letters: string, name: string): boolean {
  for (const length of [name.length - 1, name.length, name.length + 1])
    for (let start = 0; start + length <= letters.length; start++)
      if (distance(letters.slice(start, start + length), name) <= 1) return true;
  return false;
}

export function correctEmailDomainTypo(domain: string, known: ReadonlySet<string>): string | null {
  if (!/^[a-z0-9.-]+\.[a-z]+$/.test(domain)) return null;
  const listed = Object.hasOwn(mailDomainTypos, firstLabel(domain))
    ? mailDomainTypos[firstLabel(domain)]!
    : null;
  if (listed) return listed === domain ? null : listed;
  const near = [...known].filter((each) => isTypoOf(domain, each));
  return near.length === 1 ? near[0]! : null;
}

const isTypoOf = (domain: string, known: string): boolean =>
  known !== domain &&
  firstLabel(known) !== firstLabel(domain) &&
  known.length >= MIN_TYPO_TARGET_LENGTH &&
  Math.abs(known.length - domain.length) <= 1 &&
  distance(known, domain) === 1;

/** Corrects the misspelt domains of one list. What many of its addresses use is trusted. */
export function makeEmailDomainCorrector(addresses: readonly string[]): (text: string) => string | null {
  const uses = new Map<string, number>();
  for (const address of addresses) {
    const domain = emailDomain(normalizeEmail(address) ?? '');
    if (domain) uses.set(domain, (uses.get(domain) ?? 0) + 1);
  }
  const trusted = new Set(knownMailDomains);
  for (const [domain, count] of uses)
    if (count >= TRUSTED_DOMAIN_MIN_COUNT && !correctEmailDomainTypo(domain, knownMailDomains))
      trusted.add(domain);
  const corrections = new Map<string, string | null>();
  return (text) => {
    const address = normalizeEmail(text);
    if (!address) return null;
    const domain = emailDomain(address);
    if (!corrections.has(domain))
      corrections.set(domain, trusted.has(domain) ? null : correctEmailDomainTypo(domain, trusted));
    const corrected = corrections.get(domain);
    return corrected ? `${emailLocalPart(address)}@${corrected}` : null;
  };
}

/**
 * A card's field with these addresses in front, in place of misspelt and other spellings of them. Null if nothing would
 * change.
 */
export function mergeEmailField(
  stored: string | null | undefined,
  addresses: readonly string[],
  fixes: readonly EmailFix[] = [],
): string | null {
  const added = new Set(addresses.flatMap((address) => normalizeEmail(address) ?? []));
  if (!added.size) return null;
  const replaced = new Set([...added, ...fixes.map(({ from }) => normalizeEmail(from))]);
  const canonical = new Set([...added].map((each) => canonicalEmail(each)));
  const isMisspelt = (address: string) =>
    !knownMailDomains.has(emailDomain(address)) &&
    [...added].some(
      (each) =>
        emailLocalPart(each) === emailLocalPart(address) &&
        knownMailDomains.has(emailDomain(each)) &&
        isTypoOf(emailDomain(address), emailDomain(each)),
    );
  const entries = splitContactList(stored);
  const kept = entries.filter((entry) => {
    const address = normalizeEmail(entry);
    if (!address) return true;
    return !replaced.has(address) && !canonical.has(canonicalEmail(address)) && !isMisspelt(address);
  });
  const next = [...added, ...kept];
  const comparable = (list: readonly string[]) =>
    list
      .map((each) => fold(each.trim()))
      .sort()
      .join();
  return comparable(entries) === comparable(next) ? null : next.join(', ');
}
