/*
 * Keeps a seat for each admitted token, and passes signalling messages between the connected seats
 * of a room. The handler looks up the token first, then either joins the socket to its seat or
 * serves the page with the participant's data filled in. A seat outlasts its connection, so the
 * same token can join again until it is expelled.
 */
import type { WebSocket } from 'ws';
import type { Handler, StandInResponse } from '../harness.ts';
import page from './participant.html?raw';

interface Participant {
  id: string;
  role: 'doctor' | 'patient' | 'guest';
  name: string;
}

/**
 * Without a socket, the participant is admitted but not connected.
 */
interface Seat extends Participant {
  room: number;
  socket?: WebSocket;
}

/** The signalling server of the calls, and the page on which patients and guests take part. */
export class CallServer {
  /** By token. */
  readonly #seats = new Map<string, Seat>();
  iceServers: object[] = [];
  /** It accepts connections and reads them, but says nothing more. */
  isSilent = false;
  #isAway = false;
  onJoined: (seat: Seat) => void = () => {};

  /** Lets somebody take part who shows this token. */
  admit(room: number, participant: Participant, token: string): void {
    // A token admitted again keeps its seat, and with it a connection that may be open.
    if (!this.#seats.has(token)) this.#seats.set(token, { ...participant, room });
  }

  expel(room: number, id?: string): void {
    for (const [token, seat] of this.#seats) {
      // Without an id, the whole room is expelled.
      if (seat.room !== room || (id && seat.id !== id)) continue;
      // The seat goes first, so coming back with this token gets a 401.
      this.#seats.delete(token);
      seat.socket?.close(4403);
    }
  }

  isPresent = (room: number, id: string): boolean => this.#present(room).some((seat) => seat.id === id);

  /** As when the server is restarted: every connection ends, and new ones are refused meanwhile. */
  set isAway(isAway: boolean) {
    this.#isAway = isAway;
    if (isAway) for (const seat of this.#seats.values()) seat.socket?.terminate();
  }

  closeAll(code: number): void {
    for (const seat of this.#seats.values()) seat.socket?.close(code);
  }

  readonly handler: Handler = ({ url, headers }): StandInResponse | undefined => {
    if (this.#isAway) return { status: 503 };
    const seat = this.#seats.get(url.searchParams.get('token') ?? '');
    if (!seat) return { status: 401 };
    if (headers.upgrade) return { accept: (socket) => this.#join(seat, socket) };
    // With "<" escaped, no value can end the script or open a tag in the page, and it still parses
    // to the same text. The replacement is a function because "$" has a meaning in a replacement
    // string.
    const data = JSON.stringify({ id: seat.id, iceServers: this.iceServers }).replaceAll('<', '\\u003c');
    return {
      headers: { 'content-type': 'text/html; charset=utf-8' },
      body: page.replace('{"id":"","iceServers":[]}', () => data),
    };
  };

  #present = (room: number) => [...this.#seats.values()].filter((seat) => seat.room === room && seat.socket);

  #join(seat: Seat, socket: WebSocket): void {
    const { room, id, role, name } = seat;
    // Worked out anew at each call, so it includes those who joined later.
    const others = () => this.#present(room).filter((other) => other.id !== id);
    const tell = (to: Seat, message: object) => this.isSilent || to.socket?.send(JSON.stringify(message));
    for (const same of this.#present(room).filter((other) => other.id === id)) {
      const replaced = same.socket;
      // Cleared before closing, so that the old socket's close handler finds another socket or
      // none, and doesn't report somebody offline who has just come back.
      same.socket = undefined;
      replaced?.close(4001);
    }
    seat.socket = socket;
    tell(seat, { t: 'peers', peers: others().map(({ id, role, name }) => ({ id, role, name })) });
    for (const other of others()) tell(other, { t: 'peer', id, role, name, online: true });
    this.onJoined(seat);
    socket.on('message', (text) => {
      // Without "to", a message goes to all others in the room. "from" is set last, so a sender
      // can't pass for somebody else.
      const { to, ...message } = JSON.parse(String(text));
      if (message.t === 'ping') tell(seat, { t: 'pong' });
      else for (const other of others()) if (!to || other.id === to) tell(other, { ...message, from: id });
    });
    socket.on('close', () => {
      if (seat.socket !== socket) return;
      seat.socket = undefined;
      for (const other of others()) tell(other, { t: 'peer', id, role, name, online: false });
    });
  }
}
