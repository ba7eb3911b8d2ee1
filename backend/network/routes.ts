import { z } from 'zod';
import type { Operation } from '../core/operation.ts';

/**
 * Builds a call's HTTP request: route parameters come from the input, and the rest goes into the query or the JSON
 * body.
 */
export function requestOf(
  operation: Pick<Operation, 'route'>,
  input: object,
): { method: string; path: string; body?: string } {
  const [method = '', pattern = ''] = operation.route.split(' ');
  const left = new Map(Object.entries(input).filter(([, value]) => value !== undefined));
  const path = pattern.replace(/:(\w+)/g, (_, name: string) => {
    const value = left.get(name);
    left.delete(name);
    return encodeURIComponent(String(value));
  });
  if (method !== 'GET') return { method, path, body: JSON.stringify(Object.fromEntries(left)) };
  const query = new URLSearchParams();
  for (const [name, value] of left) {
    if (value === null) query.append(NULL_FIELDS, name);
    else query.set(name, typeof value === 'string' ? value : JSON.stringify(value));
  }
  return { method, path: query.size ? `${path}?${query}` : path };
}

/** A query has no null, and "null" may be somebody's name: this parameter lists the fields that are null. */
const NULL_FIELDS = '_null';

/** The input that `requestOf` put into a query. */
export function inputOfQuery({ [NULL_FIELDS]: nulls = [], ...fields }: Record<string, unknown>): object {
  return { ...fields, ...Object.fromEntries([nulls].flat().map((name) => [name, null])) };
}

const ENCODED = "utf-8''";

/** Headers are trimmed and ASCII-only, so any other password is sent percent-encoded. */
export function passwordHeader(password: string): string {
  const isPlain = /^[!-~]([ -~]*[!-~])?$/.test(password) && !password.startsWith(ENCODED);
  return isPlain ? password : ENCODED + encodeURIComponent(password);
}

export function readPasswordHeader(header: string | undefined): string | null {
  if (!header?.startsWith(ENCODED)) return header || null;
  try {
    return decodeURIComponent(header.slice(ENCODED.length));
  } catch {
    return header;
  }
}

/** Where a server proves that it knows a token. Open to anybody, as whoever asks sends none before. */
export const PROOF_ROUTE = 'GET doctor/proof';

/** Names the AI executor that makes a request. It takes rights away, and never stands for a password. */
export const EXECUTOR_HEADER = 'x-executor';

/** The database in which the calling window's account was opened, by its `firstInstallId`. */
export const ACCOUNT_HEADER = 'x-account-database';

const others = z.record(
  z.string(),
  z.object({ token: z.string().nullable(), password: z.string().nullable() }),
);
/** A workstation's credentials for the doctors of a practice server, by doctor code. */
export type OtherDoctors = z.output<typeof others>;

export const othersHeader = (doctors: OtherDoctors): string =>
  Buffer.from(JSON.stringify(doctors)).toString('base64url');

export function readOthersHeader(header: string): OtherDoctors {
  try {
    return others.parse(JSON.parse(Buffer.from(header, 'base64url').toString()));
  } catch {
    return {};
  }
}

const namedOthers = z.object({
  others: z.array(
    z.object({ code: z.string(), token: z.string(), password: z.string().nullable().default(null) }),
  ),
});

/** Other programs send the same credentials with a practice's invitations. */
export function readOthersInBody(body: unknown): OtherDoctors {
  const { data } = namedOthers.safeParse(body);
  return Object.fromEntries(data?.others.map(({ code, ...credentials }) => [code, credentials]) ?? []);
}
