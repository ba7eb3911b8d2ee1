import type { FillAnswer } from '#shared/ai/fill.ts';
import { Observable } from '../../data/observable.ts';
import type { FillOutcome, FillTarget } from '../../record/extension-points.ts';

interface Running {
  fillId: string;
  owner: unknown;
  stop: AbortController;
}

export interface Cue extends FillOutcome {
  id: string;
}

interface State {
  running: Readonly<Record<string, Running>>;
  cues: Readonly<Record<string, Cue>>;
}

export interface FillServices {
  /** Asks the model. Rejects with a refusal, or once the signal stops it. */
  ask(fillId: string, target: FillTarget, text: string, signal: AbortSignal): Promise<FillAnswer>;
  reportApplied(fillId: string, applied: { changed: boolean; text: string; detail: unknown }): void;
  /** For a block that was filled while it was off the screen. */
  tellReady(target: FillTarget): void;
  tellFailure(target: FillTarget, error: unknown, retry: () => void): void;
}

export const keyOf = ({ patientId, key }: Pick<FillTarget, 'patientId' | 'key'>): string =>
  `${patientId}|${key}`;

/** The blocks that are being filled, and the notes on what happened. */
export class Fills extends Observable<State> {
  readonly #services: FillServices;
  /** The blocks on the screen. */
  readonly #shown = new Map<string, FillTarget>();

  constructor(services: FillServices) {
    super({ running: {}, cues: {} });
    this.#services = services;
  }

  /** Notes a block that is on the screen. Returns the function that takes it off. */
  show(target: FillTarget): () => void {
    const key = keyOf(target);
    this.#shown.set(key, target);
    return () => {
      if (this.#shown.get(key) === target) this.#shown.delete(key);
    };
  }

  async fill(target: FillTarget): Promise<void> {
    const key = keyOf(target);
    const running = { fillId: crypto.randomUUID(), owner: target.owner(), stop: new AbortController() };
    const { text, snapshot } = target.read();
    this.clearCue(key);
    this.#put('running', key, running);
    /** Returns the block as it is now, or null if its visit or prescription has been saved. */
    const find = (): FillTarget | null => {
      const latest = this.#shown.get(key) ?? target;
      return latest.owner() === running.owner ? latest : null;
    };
    /** The same, and null if the fill was stopped. */
    const end = (): FillTarget | null => {
      if (this.state.running[key] !== running) return null;
      this.#put('running', key, undefined);
      return find();
    };
    const retry = () => {
      const latest = find();
      if (latest) void this.fill(latest);
    };
    let latest: FillTarget | null = null;
    try {
      const answer = await this.#services.ask(running.fillId, target, text, running.stop.signal);
      latest = end();
      if (!latest) return;
      const outcome = latest.apply(answer, snapshot);
      this.#put('cues', key, { ...outcome, id: running.fillId });
      if (!this.#shown.has(key)) this.#services.tellReady(latest);
      this.#services.reportApplied(running.fillId, {
        ...{ changed: outcome.kind === 'ok', text: outcome.text, detail: outcome.applied ?? null },
      });
    } catch (error) {
      latest ??= end();
      if (latest) this.#services.tellFailure(latest, error, retry);
    }
  }

  stop(key: string): void {
    const running = this.state.running[key];
    this.#put('running', key, undefined);
    running?.stop.abort();
  }

  isFilling(patientId: number): boolean {
    return this.#runningOf(patientId).length > 0;
  }

  /** For a patient whose record has closed. */
  stopPatient(patientId: number): void {
    for (const key of this.#runningOf(patientId)) this.stop(key);
  }

  #runningOf(patientId: number): string[] {
    return Object.keys(this.state.running).filter((key) => key.startsWith(`${patientId}|`));
  }

  /** Stops a fill whose visit or prescription has been saved, and clears a note that no longer holds. */
  check(target: FillTarget): void {
    const key = keyOf(target);
    const { running, cues } = this.state;
    if (running[key] && running[key].owner !== target.owner()) this.stop(key);
    if (cues[key]?.holds?.() === false) this.clearCue(key);
  }

  clearCue(key: string, id = this.state.cues[key]?.id): void {
    if (id && this.state.cues[key]?.id === id) this.#put('cues', key, undefined);
  }

  #put<Kind extends keyof State>(kind: Kind, key: string, value: State[Kind][string] | undefined): void {
    const { [key]: _, ...others } = this.state[kind];
    this.update({ [kind]: value ? { ...others, [key]: value } : others } as Partial<State>);
  }
}
