import type { Server } from 'node:http';
import type { Socket } from 'node:net';
import { WebSocket, WebSocketServer } from 'ws';
import { sameSecret } from '../core/calls/same-secret.ts';
import { noteEventSocket } from './other-computers.ts';

export interface EventHub {
  /** Sends a frame to every connected workstation. */
  broadcastHubFrame(frame: string): void;
  close(): void;
}

/** Publishes a doctor's changes at "/ws" of his port, to the workstations that know the token. */
export function attachEventHub(server: Server, serverToken: string): EventHub {
  const sockets = new WebSocketServer({ noServer: true, maxPayload: 2 ** 20, perMessageDeflate: false });
  const broadcast = (frame: string, except?: WebSocket) => {
    for (const socket of sockets.clients) {
      if (socket !== except && socket.readyState === WebSocket.OPEN) socket.send(frame);
    }
  };
  server.on('upgrade', (request, stream, head) => {
    const isOurs = request.url === '/ws' && sameSecret(request.headers.authorization, serverToken);
    if (isOurs) sockets.handleUpgrade(request, stream, head, (socket) => join(socket, request.socket));
    else stream.on('error', () => {}).end('HTTP/1.1 401 Unauthorized\r\nConnection: close\r\n\r\n');
  });
  /** A workstation's frames are relayed to the others unchanged. */
  function join(socket: WebSocket, connection: Socket): void {
    noteEventSocket(connection);
    socket.on('error', (error) => console.error('[WS] error:', error));
    socket.on('message', (frame) => broadcast(String(frame), socket));
  }
  return {
    broadcastHubFrame: broadcast,
    close() {
      for (const socket of sockets.clients) socket.terminate();
    },
  };
}
