import { dispatch } from '#backend/app/dispatch.ts';
import type { DoctorCode } from '#backend/core/data/doctor-code.ts';
import { Refusal as BackEndRefusal } from '#backend/core/refusal.ts';
import { RawJson } from '#desktop/raw-json.ts';
import { randomFrom } from '#shared/testing-random.ts';
import { ConnectionLostError, Refusal } from '../../data/bridge.ts';

type BackEndCall = (call: string, input: unknown, window: string, key?: string) => Promise<unknown>;

/**
 * Connects several windows with the back end of this process. Each call takes its time, and some get lost on the way
 * there or back. It runs on fake timers: `pass` lets time go by.
 */
export class TestNetwork {
  isReliable = false;
  readonly log: string[] = [];
  readonly #doctor: DoctorCode;
  readonly #seed: number;
  readonly #chances = new Map<string, (below: number) => number>();
  #running = 0;

  constructor(doctor: DoctorCode, seed: number) {
    this.#doctor = doctor;
    this.#seed = seed;
  }

  /** Takes the place of the bridge's `callBackEnd`. The "doctor" of a call names its window. */
  readonly call: BackEndCall = async (call, input, window, key) => {
    const chance = this.#chances.get(window) ?? randomFrom(this.#seed * 7 + window.charCodeAt(0));
    this.#chances.set(window, chance);
    const mishap = this.isReliable ? undefined : (['request', 'answer'] as const)[chance(14)];
    const sent = JSON.parse(JSON.stringify(input));
    await delay(1 + chance(60));
    if (mishap === 'request') throw lostAt(window);
    const answer = await this.#run(call, sent, window, key);
    await delay(1 + chance(60));
    if (!call.startsWith('get-'))
      this.log.push(
        `  ${window} ${call} ${JSON.stringify(sent)} → ${mishap ? 'lost' : JSON.stringify(answer)}`,
      );
    if (mishap) throw lostAt(window);
    return answer;
  };

  async pass(milliseconds: number): Promise<void> {
    const { vi } = await import('vitest');
    for (let passed = 0; passed < milliseconds; passed += 10) {
      await vi.advanceTimersByTimeAsync(10);
      // The back end reads and writes real files, which no fake timer moves on.
      do await new Promise((resolve) => setImmediate(resolve));
      while (this.#running);
    }
  }

  async #run(call: string, input: unknown, window: string, key: string | undefined): Promise<unknown> {
    this.#running++;
    try {
      const caller = { window, address: null, doctor: this.#doctor, password: null, key };
      const answer = await dispatch(call, input, caller);
      if (answer instanceof RawJson) return JSON.parse(new TextDecoder().decode(answer.json));
      return answer === undefined ? undefined : JSON.parse(JSON.stringify(answer));
    } catch (error) {
      throw error instanceof BackEndRefusal ? new Refusal(error.code, error.detail) : error;
    } finally {
      this.#running--;
    }
  }
}

/** A client workstation, here the window "C", has a back end of its own, which tells that it can't reach the server. */
const lostAt = (window: string) =>
  window === 'C' ? new Refusal('server_unreachable') : new ConnectionLostError();

export const delay = (milliseconds: number): Promise<void> =>
  new Promise((resolve) => setTimeout(resolve, milliseconds));
