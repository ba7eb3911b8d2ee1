import { randomUUID } from 'node:crypto';

/** A folder or file that couldn't be collected, with the system's or the back end's code. */
export interface Problem {
  path: string;
  code: string;
}

const MOST_PROBLEMS = 20;

/** Runs a collector of files by the clock, one round at a time, and remembers what the last one had to leave. */
export class Rounds {
  last: { at: string; problems: Problem[] } | null = null;
  /** Names this start of the back end. What a collector noted in another one may be older than the database. */
  session = '';
  #closed = new AbortController();
  #isRunning = false;
  #isDueAgain = false;

  constructor(
    readonly name: string,
    /** Does the work and returns what it had to leave, or null if there was nothing to do. */
    readonly work: (signal: AbortSignal) => Promise<Problem[]> | null,
    readonly ended: () => void,
  ) {}

  open(): void {
    this.session = randomUUID();
    this.#closed = new AbortController();
  }

  close(): void {
    this.#closed.abort();
  }

  start(): void {
    if (!this.session || this.#closed.signal.aborted) return;
    if (this.#isRunning) {
      console.log(`Skipping ${this.name}: previous instance still running`);
      return;
    }
    const round = this.work(this.#closed.signal);
    if (round) void this.#finish(round);
  }

  /** After a change of the settings: starts a round now, or as soon as the running one has ended. */
  startSoon(): void {
    if (this.#isRunning) this.#isDueAgain = true;
    else this.start();
  }

  async #finish(round: Promise<Problem[]>): Promise<void> {
    this.#isRunning = true;
    const problems = await round.catch((error): Problem[] => {
      console.error(`[${this.name}] failed:`, error);
      return [{ path: '', code: 'interrupted' }];
    });
    this.#isRunning = false;
    this.last = { at: new Date().toISOString(), problems: problems.slice(0, MOST_PROBLEMS) };
    this.ended();
    if (!this.#isDueAgain) return;
    this.#isDueAgain = false;
    this.start();
  }
}
