import { connect, type Socket } from 'node:net';

/** The first byte of the packet with user and password. */
const LOGIN = 0x10;

/**
 * Connects to an SQL Server. A server without encryption says so in its greeting, and the client library then goes on in
 * clear: the connection breaks before the password is sent.
 */
export function connectGuarded({ host, port }: { host: string; port: number }): Promise<Socket> {
  const socket = connect({ host, port });
  const write = socket.write.bind(socket);
  socket.write = ((chunk: Uint8Array, ...others: []) => {
    if (chunk[0] !== LOGIN) return write(chunk, ...others);
    socket.destroy(new Error('The server offers no encryption'));
    return false;
  }) as typeof socket.write;
  return new Promise((resolve, reject) => {
    socket.once('error', reject);
    socket.once('connect', () => {
      socket.off('error', reject);
      resolve(socket);
    });
  });
}
