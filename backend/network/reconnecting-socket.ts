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
  /** The milliseconds before the next attempt. By default they double from a quarter of a second to five seconds. */
  pause?(failures: number): number;
  /** A text to send as a ping, for a server that doesn't hear those of the protocol. Any message answers it. */
  pingText?: string;
  /** How many pings in a row may stay without an answer, 1 when not given. */
  mostUnanswered?: number;
}

const PING = 10_000;
const FIRST_PAUSE = 250;
const LONGEST_PAUSE = 5_000;

/** With jitter, so that a whole practice doesn't reconnect at the same moment. */
const growingPause = (failures: number) =>
  Math.min(FIRST_PAUSE * 2 ** failures, LONGEST_PAUSE) * (0.5 + Math.random() / 2);

/**
 * A WebSocket that reconnects with back-off after each loss, and drops a connection whose peer stops answering pings.
 */
export function openReconnectingSocket(ends: Ends): ReconnectingSocket {
  const { dial, opened, received, lost, pause = growingPause } = ends;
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
      watch(dialled, ends);
      opened();
    });
    await new Promise((closed) => dialled.on('close', closed));
    if (failures === 0) lost();
  }

  async function keep(): Promise<void> {
    while (!end.signal.aborted) {
      await connect().catch(() => {});
      await wait(pause(failures++), null, { ref: false, signal: end.signal }).catch(() => {});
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

/** A computer that was switched off never closes its sockets, so only unanswered pings detect it. */
function watch(socket: WebSocket, { pingText, mostUnanswered = 1 }: Ends): void {
  let unanswered = 0;
  const timer = setInterval(() => {
    if (unanswered++ >= mostUnanswered) {
      console.log('WebSocket client: the server does not answer pings, reconnecting');
      socket.terminate();
    } else if (pingText) socket.send(pingText);
    else socket.ping();
  }, PING).unref();
  const answered = () => {
    unanswered = 0;
  };
  socket.on('pong', answered);
  socket.on('message', answered);
  socket.on('close', () => clearInterval(timer));
}
