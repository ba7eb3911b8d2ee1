/*
 * Connects guest and operator sockets and passes JSON messages between them. A guest registers
 * under a support code, and what it sends afterwards reaches an operator if it quotes a session
 * opened for that code. An operator's call opens such a session under a fresh id, and the
 * operator's later messages find their guest by the same id. Two maps carry this: the guests'
 * sockets by code, and the sessions by id.
 */
import { randomUUID } from 'node:crypto';
import type { WebSocket } from 'ws';
import type { Handler } from '../harness.ts';
import operatorPage from './operator.html?raw';

interface Message {
  t: string;
  sessionId?: string;
  [field: string]: unknown;
}

interface Session {
  guest: string;
  operator: WebSocket;
}

/**
 * Brings the maker's support and the computers of the practices together: these connect to "/guest", and the operators'
 * console is the page at "/".
 */
export class SupportRelay {
  /** The token with which each support code was first registered. */
  readonly tokens = new Map<string, string>();
  /**
   * By support code. A later registration under the same code replaces the earlier socket here.
   */
  readonly guests = new Map<string, WebSocket>();
  /** What the practices have sent, oldest first. */
  readonly received: Message[] = [];
  isDown = false;
  readonly #sessions = new Map<string, Session>();
  readonly #iceServers: unknown[];

  constructor(iceServers: unknown[]) {
    this.#iceServers = iceServers;
  }

  readonly handler: Handler = ({ url, headers }) => {
    if (this.isDown) return { status: 503 };
    const isSocket = headers.upgrade === 'websocket';
    if (isSocket && url.pathname === '/guest') return { accept: (socket) => this.#welcomeGuest(socket) };
    if (isSocket && url.pathname === '/operator')
      return { accept: (socket) => this.#welcomeOperator(socket) };
    if (url.pathname !== '/') return undefined;
    return { headers: { 'content-type': 'text/html; charset=utf-8' }, body: operatorPage };
  };

  /** Cuts all lines, and refuses new ones until it is called again. */
  setDown(isDown: boolean): void {
    this.isDown = isDown;
    // terminate() skips the closing handshake, so a guest sees a broken line (1006) and no close
    // code from the server.
    if (isDown) for (const socket of this.guests.values()) socket.terminate();
  }

  #welcomeGuest(socket: WebSocket): void {
    // Empty until a registration succeeds, and again after one fails. Meanwhile messages are
    // recorded in received but go to no operator.
    let code = '';
    socket.on('message', (text) => {
      const message = JSON.parse(String(text)) as Message;
      this.received.push(message);
      if (message.t === 'register') code = this.#register(socket, message);
      else if (code) this.#tellOperator(code, message);
    });
    socket.on('close', () => {
      // The same code may have been registered on a newer socket before this one closed, and that
      // entry has to stay.
      if (this.guests.get(code) === socket) this.guests.delete(code);
    });
  }

  #register(socket: WebSocket, { role, supportCode, token, meta }: Message): string {
    const code = String(supportCode);
    // The first token binds a code: an unknown code is compared with the offered token itself and
    // passes, a known one needs the same token again.
    const isOwn = (this.tokens.get(code) ?? token) === token;
    if (role !== 'guest' || !/^[\da-f]{64}$/.test(String(token)) || typeof meta !== 'object' || !isOwn) {
      socket.close(4003, 'not registered');
      return '';
    }
    this.tokens.set(code, String(token));
    this.guests.set(code, socket);
    return code;
  }

  #tellOperator(code: string, message: Message): void {
    const session = this.#sessions.get(message.sessionId ?? '');
    // Stops an unknown session id as well as one that belongs to another guest's code.
    if (session?.guest !== code) return;
    if (message.t === 'connection-accept') {
      const servers = { t: 'ice-servers', sessionId: message.sessionId, iceServers: this.#iceServers };
      // Both ends get the servers before the operator hears of the acceptance below, so they are
      // there when the connection is set up.
      for (const each of [session.operator, this.guests.get(code)]) each?.send(JSON.stringify(servers));
    }
    session.operator.send(JSON.stringify(message));
  }

  #welcomeOperator(socket: WebSocket): void {
    // The sessions this operator has opened, with their codes. Messages are routed by it, so an id
    // from another operator's session finds no code here.
    const own = new Map<string, string>();
    socket.on('message', (text) => {
      const { t, supportCode, operatorLabel, ...rest } = JSON.parse(String(text)) as Message;
      if (t === 'call') {
        const sessionId = randomUUID();
        own.set(sessionId, String(supportCode));
        this.#sessions.set(sessionId, { guest: String(supportCode), operator: socket });
        socket.send(JSON.stringify({ t: 'calling', sessionId }));
        this.#tellGuest(String(supportCode), { t: 'connection-request', sessionId, operatorLabel });
      } else this.#tellGuest(own.get(rest.sessionId ?? '') ?? '', { t, ...rest });
    });
    socket.on('close', () => {
      // One operator may have called several guests, and each is told under its own session id.
      for (const [sessionId, code] of own) this.#tellGuest(code, { t: 'peer-left', sessionId });
    });
  }

  #tellGuest(code: string, message: Message): void {
    this.guests.get(code)?.send(JSON.stringify(message));
  }
}
