/*
 * Decides from the Authentication-Results headers whether the receiving server confirmed the
 * domain of the From address. `resultsAboveReceipt` picks the headers added after the message came
 * in from outside, and `isSenderVerified` judges the first header it is given. That header is
 * split into clauses, then parsed into methods with their properties. A header that can't be
 * parsed, or that names another server, makes the answer false.
 */
import { BlockList, isIP } from 'node:net';
import { getDomain } from 'tldts';
import type { EmailAccount } from '#shared/mail/mail.ts';
import { isGmail } from '../accounts/store.ts';

type Account = Pick<EmailAccount, 'provider' | 'email' | 'imap_host'>;

/** Whether the receiving server vouches for the From address. Only the topmost header is its own. */
export function isSenderVerified(account: Account, from: string, [topmost]: string[]): boolean {
  // Without an `@`, `domainOf` would return the whole text as if it were a domain.
  const domain = from.includes('@') ? domainOf(from) : '';
  const parsed = topmost ? parseAuthenticationResults(topmost) : null;
  if (!domain || !parsed || !isOwnServer(account, parsed.authservId)) return false;
  const of = (name: string) => parsed.results.filter(({ method }) => method === name);
  if (account.provider === 'outlook' && of('compauth').some(({ result }) => result === 'pass')) return true;
  // Once there is a DMARC result, DMARC alone decides, and DKIM is not asked. The length check
  // matters, as `every` is true for an empty list.
  if (of('dmarc').length)
    return of('dmarc').every(
      ({ result, properties }) =>
        ['pass', 'bestguesspass'].includes(result) && properties.get('header.from') === domain,
    );
  return of('dkim').some(
    ({ result, properties }) =>
      result === 'pass' &&
      isSameOwner(properties.get('header.d') ?? domainOf(properties.get('header.i') ?? ''), domain),
  );
}

const domainOf = (address: string) => address.slice(address.lastIndexOf('@') + 1).toLowerCase();

function isSameOwner(one: string, other: string): boolean {
  // With private domains allowed, two sites below a shared suffix such as `github.io` count as
  // different owners. A host without a registrable domain, such as an IP address, is compared as
  // it stands.
  const ownerOf = (host: string) => getDomain(host, { allowPrivateDomains: true }) ?? host;
  // The check for an empty text keeps a missing server name from matching a missing `imap_host`.
  return one !== '' && ownerOf(one) === ownerOf(other);
}

function isOwnServer(account: Account, authservId: string | null): boolean {
  // Microsoft's servers don't name themselves.
  if (account.provider === 'outlook') return !authservId || isSameOwner(authservId, 'microsoft.com');
  if (isGmail(account)) return authservId === 'mx.google.com';
  return [account.imap_host ?? '', domainOf(account.email)].some((own) => isSameOwner(authservId ?? '', own));
}

/**
 * The second alternative consumes a quoted text without capturing a name, so that something like
 * `header.from=` inside the quotes is not taken for a property.
 */
const PROPERTY = /(?<![a-z\d-])([a-z\d-]+\.[a-z\d-]+) ?= ?("(?:[^"\\]|\\.)*"|[^\s;]+)|"(?:[^"\\]|\\.)*"/g;

/** Returns null for a malformed value. */
function parseAuthenticationResults(value: string) {
  const segments = value.length <= 8192 ? splitSegments(value.toLowerCase()) : null;
  if (!segments) return null;
  // If the first clause has a `=`, it is already a result and the server gave no name. Otherwise
  // the name ends at the first space, before a version number.
  const authservId = segments[0]!.includes('=') ? null : segments.shift()!.split(' ')[0]!;
  const results = [];
  for (const segment of segments) {
    const [start, method = '', result = ''] = /^([a-z\d-]+) ?= ?([a-z\d-]+)/.exec(segment) ?? [];
    if (!start) continue;
    const properties = new Map<string, string>();
    for (const [, name, text = ''] of segment.slice(start.length).matchAll(PROPERTY)) {
      if (!name) continue;
      if (properties.has(name)) return null;
      properties.set(name, text.replace(/^"(.*)"$/, '$1').replace(/\\(.)/g, '$1'));
    }
    results.push({ method, result, properties });
  }
  return { authservId, results };
}

/** Splits at the semicolons outside quotes, and drops the comments. Returns null if either is unbalanced. */
function splitSegments(value: string): string[] | null {
  const segments: string[] = [];
  let segment = '';
  let depth = 0;
  let isQuoted = false;
  for (let index = 0; index < value.length; index++) {
    const char = value[index]!;
    // Skipping the escaped character keeps `\"` from closing a quote and `\)` from closing a
    // comment.
    if (char === '\\' && (isQuoted || depth)) {
      index++;
      if (isQuoted) segment += char + (value[index] ?? '');
    } else if (!depth && (isQuoted || char === '"')) {
      if (char === '"') isQuoted = !isQuoted;
      segment += char;
    } else if (char === '(') {
      // The space keeps the words on both sides of a comment apart.
      depth++;
      segment += ' ';
    } else if (char === ')') {
      if (--depth < 0) return null;
    } else if (!depth && char === ';') {
      segments.push(segment);
      segment = '';
    } else if (!depth) segment += char;
  }
  return depth || isQuoted ? null : [...segments, segment].map((one) => one.replace(/\s+/g, ' ').trim());
}

/** Returns the Authentication-Results above the hop that received the message from outside. The sender wrote the rest. */
export function resultsAboveReceipt(headers: (readonly [name: string, value: string])[]): string[] {
  // Names are compared in lower case, and the headers must be in message order, newest first. If
  // no hop came from outside, all headers are searched.
  const receipt = headers.findIndex(([name, value]) => name === 'received' && !isInternalReceivedHop(value));
  return headers
    .slice(0, receipt < 0 ? undefined : receipt)
    .flatMap(([name, value]) => (name === 'authentication-results' ? value : []));
}

const internal = new BlockList();
for (const range of ['127.0.0.0/8', '10.0.0.0/8', '172.16.0.0/12', '192.168.0.0/16', '::1/128', 'fc00::/7']) {
  const [start = '', bits] = range.split('/');
  internal.addSubnet(start, Number(bits), isIP(start) === 6 ? 'ipv6' : 'ipv4');
}

function isInternalReceivedHop(value: string): boolean {
  if (value.length > 4096 || /[^\t -~]/.test(value)) return false;
  const protocol = [...value.matchAll(/[ \t]with[ \t]+(\w+)/gi)].at(-1)?.[1]?.toLowerCase() ?? '';
  if (/^lmtps?a?$/.test(protocol)) return true;
  // Protocols such as ESMTPSA end in `a` when the sender logged in: there a message was submitted,
  // so the hop is not internal.
  if (protocol === 'local' || protocol.endsWith('a')) return false;
  const origin = /^from\s(.*?)\sby\s/i.exec(value)?.[1] ?? '';
  const addresses = [
    ...origin.matchAll(/(?<![\d.])(\d{1,3}(?:\.\d{1,3}){3})(?![\d.])/g),
    ...origin.matchAll(/[[(](?:ipv6:)?([\da-f]*:[\da-f:.]+)[\])]/gi),
  ].map(([, address]) => address!);
  return (
    addresses.length > 0 &&
    addresses.every(
      (address) => isIP(address) && internal.check(address, isIP(address) === 6 ? 'ipv6' : 'ipv4'),
    )
  );
}
