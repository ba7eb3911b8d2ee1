import type { Xml } from '#shared/xml/write.ts';
import type { IfLost } from '../../core/calls/if-lost.ts';
import { readContestation, readDocumentAnswer, readPayment, readSimulation } from './answers.ts';
import { ExchangeError } from './failure.ts';
import type { Reservation } from './send-once.ts';

export interface ExchangeRow<Answer = unknown> {
  /** The document model by SOAP generation. Without any, only the eConnector offers the exchange. */
  models?: { v1: string; v2: string };
  /** At the local and the deployed eConnector. `:code` stands for the provider code. */
  paths: { econnector: string; saas: string };
  timeoutMs: number;
  /** The CNS pays or records something, so a lost answer leaves the outcome open. */
  acts: boolean;
  read(answer: unknown): Answer;
}

const pid = (path: string) => ({
  econnector: `/econnector/pid/:code/${path}`,
  saas: `/saas/v1/pid/:code/${path}`,
});
const v3 = (path: string) => ({ econnector: `/econnector/v3/:code/${path}`, saas: `/saas/v2/:code/${path}` });
const documentRow = { timeoutMs: 90_000, acts: true, read: readDocumentAnswer };

/** Without a reservation, the user asks again. */
export const ifExchangeLost = ({ acts }: ExchangeRow, reservation?: Reservation): IfLost =>
  reservation ?? (acts ? 'tell' : 'read');

/** Everything that can be asked of the CNS. */
export const exchanges = {
  simulate: {
    models: { v1: '2023-CNS-PID-SIM-V1', v2: '2025-CNS-PID-SIM-V2' },
    paths: pid('request-simulation'),
    timeoutMs: 45_000,
    acts: false,
    read: readSimulation,
  },
  contest: {
    models: { v1: '2023-CNS-PID-CON-V1', v2: '2025-CNS-PID-CON-V2' },
    paths: pid('contest-simulation'),
    timeoutMs: 45_000,
    acts: true,
    read: readContestation,
  },
  validate: {
    models: { v1: '2023-CNS-PID-VAL-V1', v2: '2025-CNS-PID-VAL-V2' },
    paths: pid('validate-simulation'),
    timeoutMs: 90_000,
    acts: true,
    read: readPayment,
  },
  deposit: {
    ...documentRow,
    models: { v1: '2025-ECEA-DEPOT-V1', v2: '2025-ECEA-DEPOT-V1' },
    paths: { econnector: '/econnector/ra/:code/send-MH', saas: '/saas/v2/ra/:code/send-MH' },
  },
  cancel: {
    ...documentRow,
    models: { v1: '2025-ECEA-ANNULATION-V1', v2: '2025-ECEA-ANNULATION-V1' },
    paths: { econnector: '/econnector/ra/:code/cancel-MH', saas: '/saas/v1/ra/:code/cancel-MH' },
  },
  certificate: { ...documentRow, paths: v3('send-document') },
  revoke: { ...documentRow, paths: v3('revoke-document') },
} satisfies Record<string, ExchangeRow>;

export type ExchangeName = keyof typeof exchanges;
export type AnswerOf<Name extends ExchangeName> = ReturnType<(typeof exchanges)[Name]['read']>;

/** The time-out, in seconds, for an operation that signs in and runs one exchange. */
export const EXCHANGE_SECONDS = 180;

/** One doctor's way to the CNS. */
export interface Transport {
  /**
   * Sends a document and returns the answer as JSON data. The reservation is stored once, after signing in and
   * just before the document leaves. A failure after it is an `ExchangeError` of stage "cns", marked `neverConnected` if the
   * document provably didn't arrive.
   */
  send(name: ExchangeName, document: Xml, reservation?: Reservation): Promise<unknown>;
}

/** Runs one exchange and reads its answer, which is the same record over every transport. */
export async function exchange<Name extends ExchangeName>(
  transport: Transport,
  name: Name,
  document: Xml,
  reservation?: Reservation,
): Promise<AnswerOf<Name>> {
  const answer = await transport.send(name, document, reservation);
  try {
    return exchanges[name].read(answer) as AnswerOf<Name>;
  } catch (error) {
    throw new ExchangeError((error as Error).message, { stage: 'cns', httpStatus: 200, unreadable: true });
  }
}
