import { WebSocket } from 'ws';
import { z } from 'zod';
import { parseJson } from '#shared/json.ts';
import { announce, type ChangeKind } from '../../core/events.ts';
import { desktop } from '../../core/processes/desktop.ts';
import { isServiceClient } from '../../core/processes/service-mode.ts';
import { version } from '../../core/processes/version.ts';
import { endProof } from '../../network/proven-server.ts';
import { openReconnectingSocket, type ReconnectingSocket } from '../../network/reconnecting-socket.ts';
import { provenWindowChannel, readWindowChannel, WINDOW_CHANNEL } from '../../network/window-channel.ts';
import { restartApplication, saveAllWindows } from '../../workstation/workstation.ts';
import { followServedDoctors } from './served-doctors.ts';

let socket: ReconnectingSocket | undefined;
let isAnswering = false;

/** Whether the service answers this computer's windows. */
export const isServing = (): boolean => isAnswering;

/** In the back end of the service's own windows: hears what the service tells, and when it no longer answers. */
export function connectToService(): void {
  followServedDoctors();
  socket = openReconnectingSocket({
    async dial() {
      const { host, port, token } = await provenWindowChannel();
      const options = { headers: { authorization: token }, handshakeTimeout: 5000, perMessageDeflate: false };
      return new WebSocket(`ws://${host}:${port}/ws`, options);
    },
    opened() {
      setAnswering(true);
      // Changes may have been missed.
      followServedDoctors();
      desktop().send('all', 'reconnected', null);
      void followVersion();
    },
    received,
    lost() {
      endProof(WINDOW_CHANNEL);
      setAnswering(false);
    },
    // Nobody else uses this port, and everything at this computer waits for it.
    pause: () => 500,
  });
}

export function disconnectFromService(): void {
  socket?.close();
  socket = undefined;
}

function setAnswering(next: boolean): void {
  isAnswering = next;
  announce('service', null);
}

/** Most changes have no payload. */
const frame = z.object({ event: z.string(), payload: z.unknown().optional() });

/** Only the service can have sent it: it has proved itself. */
function received(text: string): void {
  const { event, payload } = frame.safeParse(parseJson(text)).data ?? {};
  const kind = event as ChangeKind | undefined;
  if (kind === 'installation' || kind === 'doctors' || kind === 'server') followServedDoctors();
  if (kind) announce(kind, null, payload as never);
}

/** The service's version, in which these windows must start again. Null if it is theirs. */
export function awaitedVersion(): string | null {
  const served = isServiceClient() && readWindowChannel()?.version;
  return served && served !== version ? served : null;
}

/** After an update the windows start again in the service's version, once they have saved. Somebody may want to stay. */
export async function followVersion(): Promise<void> {
  const served = awaitedVersion();
  if (!served || !(await saveAllWindows())) return;
  console.log('[vuzo] the service is now version', served, 'and the window follows');
  restartApplication();
}
