import { WebSocket } from 'ws';
import { asObject, parseJson } from '#shared/json.ts';
import type { SignalMessage } from '#shared/video/call.ts';
import { openReconnectingSocket, type ReconnectingSocket } from '../network/reconnecting-socket.ts';

const SECOND = 1000;
/** The server closes with this code when the same participant has connected from elsewhere. */
const REPLACED = 4001;

interface Handlers {
  onMessage(message: SignalMessage): void;
  onReconnecting(): void;
  onReplaced(): void;
}

/** The connection to the signalling server of one call, over which the participants negotiate theirs. */
export class SignalingClient {
  readonly #line: ReconnectingSocket;
  #socket: WebSocket | undefined;
  #isClosed = false;

  constructor(urls: readonly string[], token: string, { onMessage, onReconnecting, onReplaced }: Handlers) {
    this.#line = openReconnectingSocket({
      dial: async (failures) => {
        const url = new URL(urls[failures % urls.length]!);
        url.searchParams.set('token', token);
        const socket = new WebSocket(url, { handshakeTimeout: 5 * SECOND, perMessageDeflate: false });
        socket.on('close', (code) => {
          if (code !== REPLACED) return;
          this.close();
          onReplaced();
        });
        this.#socket = socket;
        return socket;
      },
      opened: () => {},
      received(text) {
        const message = asObject(parseJson(text));
        if (typeof message.t === 'string' && message.t !== 'pong') onMessage(message as SignalMessage);
      },
      lost: () => this.#isClosed || onReconnecting(),
      pause: (failures) => Math.min(2 ** Math.floor(failures / urls.length), 10) * SECOND,
      pingText: JSON.stringify({ t: 'ping' }),
      mostUnanswered: 2,
    });
  }

  /** Drops the message while there is no connection: the negotiation starts anew with the next one. */
  send(message: SignalMessage): void {
    if (this.#socket?.readyState === WebSocket.OPEN) this.#socket.send(JSON.stringify(message));
  }

  close(): void {
    this.#isClosed = true;
    this.#line.close();
  }
}
