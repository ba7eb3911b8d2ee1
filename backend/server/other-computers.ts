import type { Socket } from 'node:net';
import { desktop } from '../core/processes/desktop.ts';
import { isService } from '../core/processes/service-mode.ts';

/** A workstation that restarts finds this computer awake. */
const LINGER = 5 * 60_000;

/** The event sockets of other computers, with their addresses. A workstation has one socket for each doctor. */
const sockets = new Map<Socket, string>();
let falling: NodeJS.Timeout | undefined;

/** Returns how many other computers work with this one. */
export const countOtherComputers = (): number => new Set(sockets.values()).size;

/** Keeps this computer awake while another one is connected. */
export function noteEventSocket(socket: Socket): void {
  const { remoteAddress, localAddress } = socket;
  // Windows of this computer call from the address that they call.
  if (!remoteAddress || remoteAddress === localAddress) return;
  // A computer that was switched off never closes its sockets.
  socket.setKeepAlive(true, 60_000);
  if (!sockets.size && !isService()) keepAwake(true);
  sockets.set(socket, remoteAddress);
  socket.once('close', () => {
    sockets.delete(socket);
    if (!sockets.size && !isService()) falling = setTimeout(keepAwake, LINGER, false).unref();
  });
}

export function keepAwake(isWanted: boolean): void {
  clearTimeout(falling);
  desktop()
    .system.keepAwake(isWanted)
    .catch((error) => console.warn('[server] this computer may fall asleep:', error));
}
