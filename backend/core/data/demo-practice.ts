import type { DoctorData } from '../database.ts';
import { DoctorCode } from './doctor-code.ts';

/** The demo doctors' codes can't collide with real ones: no profession's provider codes begin with 99. */
export const demoDoctors: readonly DoctorCode[] = ['99000001', '99000002', '99000003'].map(DoctorCode.from);
export const isDemoDoctor = (doctor: DoctorCode): boolean => demoDoctors.includes(doctor);
/** The demo doctors are only each other's colleagues, so their users and patients never mix with real ones. */
export const areColleagues = (one: DoctorCode, other: DoctorCode): boolean =>
  isDemoDoctor(one) === isDemoDoctor(other);
/** Returns the real doctors, or the demo's if there are no real ones. */
export function practiceOf(doctors: readonly DoctorCode[]): readonly DoctorCode[] {
  const real = doctors.filter((doctor) => !isDemoDoctor(doctor));
  return real.length ? real : doctors;
}

/** What a feature seeds: new doctors, whose databases already hold the earlier features' shares. */
export interface DemoPractice {
  /** Two physicians. */
  doctors: readonly [DoctorData, DoctorData];
  /** She sees patients of the first one. */
  dietitian: DoctorData;
  people: Record<'doctor' | 'colleague' | 'secretary', { name: string; password: string }>;
}

/** A feature's `seedDemo`. It yields its progress, from 0 to 1, after each batch. */
export type DemoSeed = (practice: DemoPractice) => Iterable<number> | AsyncIterable<number>;

/** A feature's share of the demo practice. Shares are seeded in the order of the feature list. */
export interface DemoShare {
  /** The code under which the progress bar names it. */
  step: string;
  /** How long it takes, relative to the other shares. */
  weight: number;
  seed: DemoSeed;
}

/**
 * A seeded random generator. Each share of the demo has its own, so that changing one doesn't shift the others' data.
 */
export class Dice {
  #state: number;

  constructor(seed: number) {
    this.#state = seed;
  }

  /** Returns a number from 0, inclusive, to 1, exclusive. */
  throw(): number {
    // Mulberry32: a small generator whose numbers are even enough for names and dates.
    this.#state = (this.#state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(this.#state ^ (this.#state >>> 15), 1 | this.#state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  }

  /** Returns an integer, both ends included. */
  between(least: number, most: number): number {
    return least + Math.floor(this.throw() * (most - least + 1));
  }

  chance(probability: number): boolean {
    return this.throw() < probability;
  }

  oneOf<Item>(items: readonly Item[]): Item {
    return items[Math.floor(this.throw() * items.length)]!;
  }

  /** Picks an item with a probability proportional to its weight. */
  weighted<Item>(items: readonly (readonly [weight: number, item: Item])[]): Item {
    let left = this.throw() * items.reduce((sum, [weight]) => sum + weight, 0);
    for (const [weight, item] of items) {
      left -= weight;
      if (left < 0) return item;
    }
    return items.at(-1)![1];
  }
}
