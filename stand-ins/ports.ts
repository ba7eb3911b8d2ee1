/*
 * Finds unused ports on the loopback interface and tells whether a port takes connections.
 */
import { once } from 'node:events';
import { type AddressInfo, connect, createServer } from 'node:net';

/** Loopback ports that are free, for a server that can't choose its own. */
export async function freePorts(count: number): Promise<number[]> {
  // All servers listen at the same time before the first one closes, so the ports differ from each
  // other. An address can be read only while its server listens.
  const servers = Array.from({ length: count }, () => createServer());
  await Promise.all(servers.map((server) => once(server.listen(0, '127.0.0.1'), 'listening')));
  const ports = servers.map((server) => (server.address() as AddressInfo).port);
  await Promise.all(servers.map((server) => once(server.close(), 'close')));
  return ports;
}

export async function isListening(port: number): Promise<boolean> {
  const socket = connect(port, '127.0.0.1');
  return once(socket, 'connect')
    .then(
      () => true,
      () => false,
    )
    .finally(() => socket.destroy());
}
