import { randomBytes } from 'node:crypto';
import { z } from 'zod';
import { MAIN_EXECUTOR } from '#shared/tasks/main-executor.ts';
import { sameSecret } from '../../core/calls/same-secret.ts';
import { defineSetting } from '../../core/data/installation.ts';
import { announce } from '../../core/events.ts';

/** Whether outside AI programs may connect to this computer, and how each of them is known. */

export const [getMcpEnabled, storeMcpEnabled] = defineSetting('mcpEnabled', z.boolean(), false);

const DEFAULT_PORT = 47_311;
export const [getMcpPort, setMcpPort] = defineSetting(
  'mcpPort',
  z.number().int().min(1).max(65_535),
  DEFAULT_PORT,
);

const access = z.object({
  token: z
    .string()
    .regex(/^vz_[\w-]{43}$/)
    .optional()
    .catch(undefined),
  lastSeenAt: z.iso.datetime().nullable().optional().catch(undefined),
});
type Access = z.output<typeof access>;
const [getMcpExecutors, storeMcpExecutors] = defineSetting('mcpExecutors', z.record(z.string(), access), {});

const isExecutorId = (id: string) => /^[\w-]{1,64}$/.test(id);
const newMcpToken = () => `vz_${randomBytes(32).toString('base64url')}`;

export const accessOf = (executor: string): Access => getMcpExecutors()[executor] ?? {};

export function setMcpExecutor(executor: string, changes: Partial<Access> | null): void {
  const { [executor]: known, ...others } = getMcpExecutors();
  storeMcpExecutors(changes ? { ...others, [executor]: { ...known, ...changes } } : others);
}

/** An executor gets its token when it is first asked for. */
export function tokenOf(executor: string): string | null {
  if (!isExecutorId(executor)) return null;
  const known = accessOf(executor).token;
  return known ?? renewToken(executor);
}

export function renewToken(executor: string): string {
  const token = newMcpToken();
  setMcpExecutor(executor, { token });
  announceMcp();
  return token;
}

export function executorOfToken(token: string): string | null {
  const found = Object.entries(getMcpExecutors()).find(
    ([, access]) => access.token && sameSecret(token, access.token),
  );
  return found?.[0] ?? null;
}

/** The tokens that the bridge program reads, the main executor's among them. */
export function allTokens(): Record<string, string> {
  tokenOf(MAIN_EXECUTOR);
  return Object.fromEntries(
    Object.entries(getMcpExecutors()).flatMap(([executor, { token }]) => (token ? [[executor, token]] : [])),
  );
}

/** Nobody else's business: other workstations have connections of their own. */
export const announceMcp = (): void => announce('mcp', null);
