import { onTestFinished, vi } from 'vitest';
import type { Desktop } from '#desktop/desktop.ts';
import { directPayments } from '#stand-ins/cns/direct-payments.ts';
import { depositedDocuments } from '#stand-ins/cns/documents.ts';
import { startEconnectorStandIns } from '#stand-ins/cns/econnector.ts';
import type { Ask } from '../../app/testing.ts';
import { billingPractice } from '../../billing/testing.ts';
import { setDesktop } from '../../core/processes/desktop.ts';
import { flushExchangeLog } from '../exchange/exchange-log.ts';
import { stopRuntimes } from './deployment.ts';

/** The billing practice with the eConnector's stand-ins. `pdf` stands for the hidden browser. */
export async function econnectorPractice(options?: { activated: boolean }) {
  const practice = billingPractice();
  const pdf = vi.fn(async (_html: string) => Buffer.from('%PDF-1.4'));
  // `btoa` only encodes and throws on characters beyond Latin-1, so secrets in these tests must
  // stay within that range.
  setDesktop({ secure: { encrypt: btoa, decrypt: atob }, hidden: { pdf } } as unknown as Desktop);
  const cns = { ...directPayments(), ...depositedDocuments() };
  const econnector = await startEconnectorStandIns(cns, options);
  for (const [name, value] of Object.entries(econnector.settings)) vi.stubEnv(name, value);
  onTestFinished(async () => {
    vi.unstubAllEnvs();
    await Promise.all([stopRuntimes(), econnector.close(), flushExchangeLog()]);
  });
  return { ...practice, cns, econnector, pdf };
}

/** Starts the native runtime, and signs in as a browser would. */
export async function deploy(ask: Ask): Promise<void> {
  await ask('econnector-saas-native-set', { enabled: true });
  await ask('econnector-saas-docker-ensure');
  // The visit must come between the two calls: `fetch` follows redirects, as a browser would.
  await fetch((await ask('begin-econnector-sign-in')).authUrl);
  await ask('finish-econnector-sign-in');
}
