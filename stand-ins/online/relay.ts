import { randomUUID } from 'node:crypto';
import type { WebSocket } from 'ws';
import { type Handler, json } from '../harness.ts';
import type { Backend } from './backend.ts';
import { bodyOf, type Routes, refusal } from './routes.ts';

/** What each ticket is good for. It is used up by one subscription. */
const tickets = new Map<string, { cid: string; doctorId: number }>();

/** The backend's side: sells tickets for the relay. */
export const ticketRoutes = (): Routes => ({
  'POST /ws/ticket': (request, doctor) => {
    if (!doctor) return refusal(401, 'A doctor key is required');
    const { cid } = bodyOf(request);
    if (typeof cid !== 'string') return refusal(400, 'cid missing');
    const ticket = randomUUID();
    tickets.set(ticket, { cid, doctorId: doctor.id });
    return json({ ticket });
  },
});

interface Options {
  /** Seconds. */
  lease?: number;
  /** Refuses the protocol with tickets. */
  isOlder?: boolean;
  /** Accepts connections and never says a word. */
  isSilent?: boolean;
}

/** Pushes the backend's events to the practices that subscribe. */
export class Relay {
  options: Options;
  /** By connection, the ids of the doctors that it follows. */
  readonly connections = new Map<WebSocket, Set<number>>();
  readonly #backend: Backend;

  constructor(backend: Backend, options: Options = {}) {
    this.#backend = backend;
    this.options = options;
    backend.events.on('doctor', (doctorId, event) => {
      const frame = JSON.stringify({ doctor_id: doctorId, ...event });
      for (const [socket, doctors] of this.connections) if (doctors.has(doctorId)) socket.send(frame);
    });
  }

  readonly handler: Handler = ({ url, headers }) => {
    if (this.#backend.isDown) return { status: 503 };
    if (headers.upgrade !== 'websocket') return undefined;
    if (url.pathname === '/') return { accept: (socket) => this.#join(socket, null) };
    if (url.pathname !== '/v2') return undefined;
    return this.options.isOlder ? { status: 401 } : { accept: (socket) => this.#join(socket, randomUUID()) };
  };

  /** Closes every connection with a code. */
  close(code: number, reason = ''): void {
    for (const socket of this.connections.keys()) socket.close(code, reason);
  }

  #join(socket: WebSocket, cid: string | null): void {
    const doctors = new Set<number>();
    this.connections.set(socket, doctors);
    socket.on('close', () => this.connections.delete(socket));
    if (this.options.isSilent) return;
    const send = (frame: object) => socket.send(JSON.stringify(frame));
    if (cid) send({ type: 'hello', cid });
    socket.on('message', (text) => {
      const frame = JSON.parse(String(text));
      if (frame.type !== 'subscribe_doctor') return socket.close(1008, 'unknown frame');
      const { request_id, doctor_id, ticket } = frame;
      const sold = tickets.get(ticket);
      tickets.delete(ticket);
      if (cid && (sold?.cid !== cid || sold.doctorId !== doctor_id))
        return send({ type: 'subscribe_error', request_id, code: 'bad_ticket' });
      doctors.add(doctor_id);
      if (cid) send({ type: 'subscribe_ok', request_id, doctor_id, lease_in: this.options.lease ?? 300 });
      this.#backend.events.emit('followed', doctor_id);
    });
  }
}
