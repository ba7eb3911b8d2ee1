import { setTimeout as wait } from 'node:timers/promises';
import type { WebSocket } from 'ws';

export interface ReconnectingSocket {
  close(): void;
}

interface Ends {
  /** Connects to the current address. `failures` counts the failed attempts since the last connection. */
  dial(failures: number): Promise<WebSocket>;
  opened(): void;
  received(text: string): void;
  lost(): void;
}

const PING = 10_000;
const FIRST_PAUSE = 250;
const LONGEST_PAUSE = 5_000;

/**
 * A WebSocket that reconnects with back-off after each loss, and drops a connection whose peer stops answering pings.
 */
export function openReconnectingSocket({ dial, opened, received, lost }: Ends): ReconnectingSocket {
  const end = new AbortController();
  let socket: WebSocket | undefined;
  let failures = 0;

  async function connect(): Promise<void> {
    const dialled = await dial(failures);
    socket = dialled;
    if (end.signal.aborted) dialled.terminate();
    // Every error is followed by a close event, which handles it.
    dialled.on('error', () => {});
    dialled.on('message', (frame) => received(String(frame)));
    dialled.on('open', () => {
      failures = 0;
      watch(dialled);
      opened();
    });
    await new Promise((closed) => dialled.on('close', closed));
    if (failures === 0) lost();
  }

  async function keep(): Promise<void> {
    while (!end.signal.aborted) {
      await connect().catch(() => {});
      const pause = Math.min(FIRST_PAUSE * 2 ** failures++, LONGEST_PAUSE);
      // Jitter, so that a whole practice doesn't reconnect at the same moment.
      await wait(pause * (0.5 + Math.random() / 2), null, { ref: false, signal: end.signal }).catch(() => {});
    }
  }
  void keep();

  return {
    close() {
      end.abort();
      socket?.terminate();
    },
  };
}

/** A computer that was switched off never closes its sockets, so only a missed pong detects it. */
function watch(socket: WebSocket): void {
  let answers = true;
  const timer = setInterval(() => {
    if (!answers) {
      console.log('WebSocket client: the server does not answer pings, reconnecting');
      socket.terminate();
      return;
    }
    answers = false;
    socket.ping();
  }, PING).unref();
  socket.on('pong', () => {
    answers = true;
  });
  socket.on('close', () => clearInterval(timer));
}
