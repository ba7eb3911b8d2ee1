import type { Caller } from '../core/operation.ts';
import { SerialQueue } from '../core/processes/queue.ts';
import { refuse } from '../core/refusal.ts';
import { passwordDigest } from './passwords.ts';

const MINUTE = 60_000;
/** So many different wrong passwords within a quarter of an hour are guesses. */
const MOST_WRONG = 10;
const REMEMBERED = 15 * MINUTE;
const SHORTEST_PAUSE = MINUTE / 2;
const MOST_SIGN_INS = 1000;

/** All windows count as one address: a new window must not bring new attempts. */
export const THIS_COMPUTER = 'this computer';

/** The address against which a caller's wrong passwords count; null for the back end's own calls. */
export const sourceOf = ({ address, window }: Pick<Caller, 'address' | 'window'>): string | null =>
  address ?? (window === null ? null : THIS_COMPUTER);

/** Its times are those of `performance.now()`: a clock that is set back must not prolong a pause. */
interface Address {
  /** When each wrong password came first. A remembered one that no longer fits comes all day, and counts once. */
  wrong: Map<string, number>;
  /** When each password that fitted last made the wrong ones forgotten. */
  good: Map<string, number>;
  /** The digests of the sessions whose password has fitted, oldest first. */
  signIns: Set<string>;
  pausedUntil: number;
}

/** Makes a workstation wait from which somebody guesses passwords. */
export class PasswordAttemptLimiter {
  readonly #addresses = new Map<string, Address>();
  readonly #mostWrong: number;

  constructor(mostWrong = MOST_WRONG) {
    this.#mostWrong = mostWrong;
  }

  /** Forgets all attempts, for tests that begin with a new installation. */
  reset(): void {
    this.#addresses.clear();
  }

  refuseWhilePaused(address: string): void {
    const left = this.pauseLeftMs(address);
    if (left) refuse('too_many_attempts', { retryAfter: Math.ceil(left / 1000) });
  }

  /** Whether the password has opened some doctor's account from this address. */
  hasMatched(address: string, password: string): boolean {
    return this.#stateOf(address).good.has(passwordDigest(password));
  }

  /**
   * Whether this session has already shown this password. The password alone would not do: a guesser could then search
   * for a colleague's during the pause.
   */
  isSignedIn(address: string, password: string, session: string | undefined): boolean {
    return session !== undefined && this.#stateOf(address).signIns.has(signInDigest(password, session));
  }

  recordSignIn(address: string, password: string, session: string): void {
    const { signIns } = this.#stateOf(address);
    signIns.add(signInDigest(password, session));
    if (signIns.size > MOST_SIGN_INS) signIns.delete(signIns.values().next().value!);
  }

  allowsAttempt(address: string): boolean {
    return this.pauseLeftMs(address) === 0;
  }

  pauseLeftMs(address: string): number {
    return Math.max(0, (this.#addresses.get(address)?.pausedUntil ?? 0) - performance.now());
  }

  recordFailedAttempt(address: string, password: string): void {
    const state = this.#stateOf(address);
    const digest = passwordDigest(password);
    // Whoever is known to one doctor may be a stranger to another: that isn't guessing.
    if (state.wrong.has(digest) || state.good.has(digest)) return;
    state.wrong.set(digest, performance.now());
    const tooMany = state.wrong.size - this.#mostWrong;
    if (tooMany >= 0)
      state.pausedUntil = performance.now() + Math.min(SHORTEST_PAUSE * 2 ** tooMany, REMEMBERED);
  }

  /**
   * Forgets the address's wrong passwords, but for one password only now and then: somebody else at work there would
   * otherwise cover every guess.
   */
  recordGoodAttempt(address: string, password: string): void {
    const { wrong, good } = this.#stateOf(address);
    const digest = passwordDigest(password);
    if ((good.get(digest) ?? Number.NEGATIVE_INFINITY) > performance.now() - REMEMBERED) return;
    good.set(digest, performance.now());
    wrong.clear();
  }

  #stateOf(address: string): Address {
    const state = this.#addresses.get(address) ?? {
      wrong: new Map(),
      good: new Map(),
      signIns: new Set(),
      pausedUntil: 0,
    };
    this.#addresses.set(address, state);
    for (const [digest, since] of state.wrong) {
      if (since < performance.now() - REMEMBERED) state.wrong.delete(digest);
    }
    return state;
  }
}

const signInDigest = (password: string, session: string) =>
  passwordDigest(JSON.stringify([session, password]));

export const attempts = new PasswordAttemptLimiter();

/**
 * Looks for the owner of a password that came from this address, unless too many were wrong. Whoever is already signed
 * in there works on.
 */
export function limitAttempts<User>(
  address: string,
  password: string,
  findOwner: () => Promise<User | null>,
  session?: string,
): Promise<User | null> {
  return checks.run(address, async () => {
    if (!attempts.isSignedIn(address, password, session)) attempts.refuseWhilePaused(address);
    const user = await findOwner();
    if (user) attempts.recordGoodAttempt(address, password);
    else attempts.recordFailedAttempt(address, password);
    if (user && session) attempts.recordSignIn(address, password, session);
    return user;
  });
}

/** One check at a time per address, so that a hundred guesses sent at once are counted too. */
const checks = new SerialQueue();
