/*
 * Opens an HTTP server on a loopback port with a random token, and publishes both in an owner file
 * that the companion writes. Requests go through the practice app with no doctor attached, and
 * changes that concern no doctor go out through the event hub. The token is drawn anew at each
 * start, is the key of the proof that this server gives of itself, and is withdrawn from
 * `admitWindows` at the stop.
 */
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setTimeout as wait } from 'node:timers/promises';
import { proofOfServer } from '#shared/server-proof.ts';
import { filled } from '../core/calls/fields.ts';
import { onChange } from '../core/events.ts';
import type { Lifecycle } from '../core/feature.ts';
import { type Operations, operation } from '../core/operation.ts';
import { companion } from '../core/processes/companion.ts';
import { version } from '../core/processes/version.ts';
import { refuse } from '../core/refusal.ts';
import { PROOF_ROUTE } from '../network/routes.ts';
import { windowChannelFile } from '../network/window-channel.ts';
import { admitWindows } from './authentication.ts';
import { attachEventHub } from './event-hub.ts';
import type { RunOperation } from './practice-app.ts';

/**
 * On a practice server that runs as a service: serves the windows of its own computer what belongs to no doctor. It
 * listens on the loopback interface, and only the account that may use it can read its token.
 */
export function windowChannel(operations: Operations, run: RunOperation): Lifecycle {
  // Does nothing until `start` replaces it with a function that knows that run's server, hub and
  // subscription.
  let stop = async () => {};
  return {
    async start() {
      const token = randomBytes(32).toString('hex');
      const { createPracticeApp } = await import('./practice-app.ts');
      const server = createServer();
      server.keepAliveTimeout = 75_000;
      // Port 0 lets the system choose a free port, whose number is known only once the server
      // listens. The proof and the app need it, so they are made afterwards.
      await once(server.listen(0, '127.0.0.1'), 'listening');
      const { port } = server.address() as AddressInfo;
      const app = await createPracticeApp(
        { ...operations, 'prove-server': proofFor(token, port) },
        // These are operations of this computer, whose rights are checked as such.
        (called, ...call) =>
          run(called.route.includes(' computer/') ? { ...called, route: 'computer' } : called, ...call),
      );
      server.on('request', app({ port, serverToken: token, codePrestataire: null }));
      const hub = attachEventHub(server, token);
      admitWindows(token);
      const unsubscribe = onChange((change) => {
        const { kind, doctor, scope } = change;
        // The doctors' ports tell the rest.
        if (!doctor && kind !== 'session')
          hub.broadcastHubFrame(JSON.stringify({ event: kind, payload: scope }));
      });
      const stopping = new AbortController();
      // Not awaited, since the attempts may go on for as long as the channel runs and would hold
      // up the start.
      void writeOwnerFile({ port, token, pid: process.pid, version }, stopping.signal);
      stop = async () => {
        stopping.abort();
        unsubscribe();
        admitWindows(null);
        hub.close();
        server.close();
        // `close` takes no new connections but lets running requests finish, so those are cut off
        // here.
        server.closeAllConnections();
      };
    },
    // Looks `stop` up at the time of the call. Passing the variable itself would hand out the
    // empty function for good.
    stop: () => stop(),
  };
}

const proofFor = (token: string, port: number) =>
  operation(PROOF_ROUTE, {
    needs: 'nothing',
    input: { challenge: filled, address: filled },
    run: ({ challenge, address }) =>
      address === `127.0.0.1:${port}`
        ? { proof: proofOfServer(token, challenge, address) }
        : refuse('not_my_address'),
  });

/** Until it is written, no window finds the channel. */
async function writeOwnerFile(owner: object, signal: AbortSignal): Promise<void> {
  // The pause doubles from 250 ms to 500, 1000 and on to 16 000, then stays at 30 000.
  for (let pause = 250; !signal.aborted; pause = Math.min(pause * 2, 30_000)) {
    const written = await companion(['write-owner-file', windowChannelFile()], JSON.stringify(owner), 20_000);
    if (written?.code === 0) return;
    console.error(
      '[vuzo-admin] the owner file was not written:',
      written?.errors.trim() || 'zuv-winhelper.exe not found',
    );
    // An abort rejects the wait. The error is dropped because the loop's condition then ends it,
    // and `ref: false` keeps a pause from holding the process open.
    await wait(pause, null, { ref: false, signal }).catch(() => {});
  }
}
