import type { ServerOptions } from 'node:https';
import { onTestFinished, vi } from 'vitest';
import { type Handler, type StandIn, startStandIn } from './harness.ts';

/** Starts a stand-in for one test, and sets the service's address variable to it. */
export async function testStandIn(setting: string, handler: Handler, tls?: ServerOptions): Promise<StandIn> {
  const standIn = await startStandIn(handler, tls);
  vi.stubEnv(setting, standIn.address);
  onTestFinished(() => {
    vi.stubEnv(setting, undefined);
    return standIn.close();
  });
  return standIn;
}
