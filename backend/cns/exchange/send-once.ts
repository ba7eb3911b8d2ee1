import { randomUUID } from 'node:crypto';
import type { CnsFailure } from '#shared/cns/failure.ts';
import { utcMoment } from '#shared/dates.ts';
import { FollowUp } from '../../core/calls/if-lost.ts';
import type { DoctorData } from '../../core/database.ts';
import { refuse } from '../../core/refusal.ts';
import { classifyCnsFailure, ExchangeError } from './failure.ts';

/**
 * A send whose answer may get lost. It is stored before the document leaves, and never repeated by itself:
 *
 *     (none) ──► sending ──► accepted ──► complete
 *        ▲        │   │         ▲
 *        ├refused─┘   ▼         │ the user found it at the CNS
 *        └──────── unknown ─────┘
 */
export interface Send<Payload, Answer> {
  state: 'sending' | 'unknown' | 'accepted' | 'complete';
  /** The caller's idempotency key. */
  requestId: string;
  /** Fresh for each attempt. */
  documentId: string;
  /** All that `complete` needs, even after a restart. */
  payload: Payload;
  /** Null until accepted, and when the user settled the send. */
  answer: Answer | null;
  /** In UTC: when it was reserved, then when it was accepted. */
  sentAt: string;
}

/** Where the send of one thing is stored. */
export interface SendStore<Payload, Answer> {
  /** Names the thing among all that a doctor sends. */
  key: string;
  read(): Send<Payload, Answer> | null;
  /** Null releases the reservation. */
  write(send: Send<Payload, Answer> | null): void;
}

/** The thing that is sent. All but `beforeComplete` run inside a transaction. */
export interface Sendable<Payload, Answer> extends SendStore<Payload, Answer> {
  /** Refuses if it can't be sent any more. */
  check?(payload: Payload): void;
  /** For slow work, such as archiving originals. It may run more than once. */
  beforeComplete?(send: Send<Payload, Answer>): Promise<void>;
  /** Records the accepted send. */
  complete(send: Send<Payload, Answer>): void;
}

/** Belongs to one send, and is stored just before the document leaves. */
export class Reservation extends FollowUp {
  constructor(readonly store: () => void) {
    super();
  }
}

export interface Attempt<Payload, Answer> {
  requestId: string;
  payload: Payload;
  /** Runs the exchange with the reservation. */
  send(documentId: string, reservation: Reservation): Promise<Answer>;
  /** "refused" only if the answer proves that the CNS did nothing. */
  judge(answer: Answer): 'accepted' | 'refused' | 'unknown';
}

export type SendOutcome<Payload, Answer> =
  | { outcome: 'complete'; send: Send<Payload, Answer> }
  /** The CNS accepted it, but recording it failed. `settleSend` finishes it. */
  | { outcome: 'accepted'; error: unknown }
  /** The CNS answered no. It can be sent again. */
  | { outcome: 'refused'; answer: Answer }
  /** The CNS did not act. It can be sent again. */
  | { outcome: 'failed'; failure: CnsFailure }
  /** The CNS may have acted. Both members are null if an earlier attempt left it so. */
  | { outcome: 'unknown'; failure: CnsFailure | null; answer: Answer | null };

const running = new Map<string, { requestId: string; outcome: Promise<unknown> }>();
const lockOf = ({ doctor }: DoctorData, key: string) => `${doctor} ${key}`;

/** False for a "sending" state that a crash left behind, which counts as "unknown". */
export const isSendRunning = (owner: DoctorData, key: string): boolean => running.has(lockOf(owner, key));

/** Sends something at most once. A repeated request joins the running attempt, or gets its stored outcome. */
export async function sendOnce<Payload, Answer>(
  owner: DoctorData,
  thing: Sendable<Payload, Answer>,
  attempt: Attempt<Payload, Answer>,
): Promise<SendOutcome<Payload, Answer>> {
  const lock = lockOf(owner, thing.key);
  const other = running.get(lock);
  if (other && other.requestId !== attempt.requestId) refuse('cns_send_running');
  if (other) return other.outcome as Promise<SendOutcome<Payload, Answer>>;
  const outcome = run(owner, thing, attempt).finally(() => running.delete(lock));
  running.set(lock, { requestId: attempt.requestId, outcome });
  return outcome;
}

/** Settles an open send by what the user found at the CNS. An accepted one is only completed. */
export async function settleSend<Payload, Answer>(
  owner: DoctorData,
  thing: Sendable<Payload, Answer>,
  received: boolean,
): Promise<{ status: 'sent' | 'released' }> {
  if (isSendRunning(owner, thing.key)) refuse('cns_send_running');
  owner.db.transaction(() => {
    const send = thing.read();
    if (!send || send.state === 'complete') refuse('cns_send_settled');
    if (send.state === 'accepted' && !received) refuse('cns_send_accepted');
    thing.write(received ? { ...send, state: 'accepted' } : null);
  });
  if (!received) return { status: 'released' };
  await complete(owner, thing);
  return { status: 'sent' };
}

async function run<Payload, Answer>(
  owner: DoctorData,
  thing: Sendable<Payload, Answer>,
  { requestId, payload, send, judge }: Attempt<Payload, Answer>,
): Promise<SendOutcome<Payload, Answer>> {
  const { db } = owner;
  const finish = () =>
    complete(owner, thing).then(
      (done) => ({ outcome: 'complete', send: done }) as const,
      (error: unknown) => ({ outcome: 'accepted', error }) as const,
    );
  const earlier = thing.read();
  if (earlier?.state === 'sending' || earlier?.state === 'unknown') {
    return { outcome: 'unknown', failure: null, answer: null };
  }
  if (earlier) {
    const finished = await finish();
    return earlier.requestId === requestId ? finished : refuse('cns_sent_already');
  }

  const documentId = randomUUID();
  let isReserved = false;
  const reserve = () => {
    db.transaction(() => {
      if (thing.read()) refuse('cns_send_running');
      thing.check?.(payload);
      thing.write({ state: 'sending', requestId, documentId, payload, answer: null, sentAt: utcMoment() });
    });
    isReserved = true;
  };
  const move = (change: Partial<Send<Payload, Answer>> | null) =>
    db.transaction(() => {
      const now = thing.read();
      if (now?.state === 'sending' && now.documentId === documentId)
        thing.write(change && { ...now, ...change });
    });

  let answer: Answer;
  try {
    answer = await send(documentId, new Reservation(reserve));
  } catch (error) {
    const isOfExchange = error instanceof ExchangeError;
    if (!isReserved && !isOfExchange) throw error;
    const failure = await classifyCnsFailure(error);
    // A fault of our own after the reservation proves nothing about the CNS.
    const outcomeUnknown = isReserved && (failure.outcomeUnknown || !isOfExchange);
    move(outcomeUnknown ? { state: 'unknown' } : null);
    if (outcomeUnknown) return { outcome: 'unknown', failure: { ...failure, outcomeUnknown }, answer: null };
    return { outcome: 'failed', failure: { ...failure, outcomeUnknown } };
  }
  const verdict = judge(answer);
  if (verdict === 'accepted') {
    move({ state: 'accepted', answer, sentAt: utcMoment() });
    return finish();
  }
  move(verdict === 'refused' ? null : { state: 'unknown' });
  return verdict === 'refused'
    ? { outcome: 'refused', answer }
    : { outcome: 'unknown', failure: null, answer };
}

async function complete<Payload, Answer>({ db }: DoctorData, thing: Sendable<Payload, Answer>) {
  const before = thing.read();
  if (before?.state === 'accepted') await thing.beforeComplete?.(before);
  return db.transaction((): Send<Payload, Answer> => {
    const send = thing.read();
    if (send?.state === 'complete') return send;
    if (send?.state !== 'accepted') return refuse('cns_send_settled');
    thing.complete(send);
    const done = { ...send, state: 'complete' } as const;
    thing.write(done);
    return done;
  });
}
