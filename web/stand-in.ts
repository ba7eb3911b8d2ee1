import type { Handler, StandIn, StandInRequest } from '../stand-ins/harness.ts';
import { serve } from './node/http.ts';

export type { Handler, StandInRequest, StandInResponse } from '../stand-ins/harness.ts';

let count = 0;

/** In place of stand-ins/harness.ts: the service answers in this page, where no request leaves for a network. */
export async function startStandIn(handler: Handler): Promise<StandIn> {
  const address = `http://service-${++count}.demo`;
  const requests: StandInRequest[] = [];
  serve(address, (request) => handler(request));
  return { address, requests, next() {}, close: async () => {} };
}

export const json = (value: unknown) => ({
  headers: { 'content-type': 'application/json' },
  body: JSON.stringify(value),
});
