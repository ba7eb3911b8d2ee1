import { randomBytes, randomInt } from 'node:crypto';
import { z } from 'zod';
import { defineSetting } from '../core/data/installation.ts';
import { isSealedElsewhere, seal, unseal } from '../core/data/sealed.ts';

export type ConsentMode = 'ask' | 'full';

export interface RemoteDesktopConfig {
  enabled: boolean;
  /** "ask" puts every request to the user, "full" accepts it. */
  consentMode: ConsentMode;
}

const [getConfig, setConfig] = defineSetting<Partial<RemoteDesktopConfig>>(
  'remoteDesktop',
  z.object({ enabled: z.boolean(), consentMode: z.enum(['ask', 'full']) }).partial(),
  {},
);

export const getRemoteDesktopConfig = (): RemoteDesktopConfig => ({
  enabled: false,
  consentMode: 'ask',
  ...getConfig(),
});

export const setRemoteDesktopConfig = (change: Partial<RemoteDesktopConfig>): void =>
  void setConfig({ ...getConfig(), ...change });

/** How the relay knows this computer. The code is read out on the telephone; the token proves that it is ours. */
const [getIdentity, setIdentity] = defineSetting(
  'supportIdentity',
  z.object({ supportCode: z.string(), token: z.string() }).nullable(),
  null,
);

export const supportCode = (): string => (getIdentity() ?? drawIdentity()).supportCode;

/** Never for a page or a log. */
export function guestToken(): string {
  try {
    return unseal((getIdentity() ?? drawIdentity()).token);
  } catch (error) {
    if (!isSealedElsewhere(error)) throw error;
    // The data folder was copied from another computer, which keeps its code.
    return unseal(drawIdentity().token);
  }
}

function drawIdentity() {
  const digits = Array.from({ length: 9 }, () => randomInt(10)).join('');
  return setIdentity({ supportCode: digits, token: seal(randomBytes(32).toString('hex')) })!;
}
