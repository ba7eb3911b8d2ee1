import type { DoctorData } from './database.ts';
import { type Database, sql } from './database.ts';
import { DoctorCode } from './doctor-code.ts';

/** The doctors of the demo practice, whom nobody else can be: no profession's provider codes begin with 99. */
export const demoDoctors: readonly DoctorCode[] = ['99000001', '99000002'].map(DoctorCode.from);
export const isDemoDoctor = (doctor: DoctorCode): boolean => demoDoctors.includes(doctor);
/** The demo doctors have no colleagues but each other: their people and patients never get among real ones. */
export const areColleagues = (one: DoctorCode, other: DoctorCode): boolean =>
  isDemoDoctor(one) === isDemoDoctor(other);
/** Of all doctors here those who make up the practice: the demo's, until there is a real one. */
export function practiceOf(doctors: readonly DoctorCode[]): readonly DoctorCode[] {
  const real = doctors.filter((doctor) => !isDemoDoctor(doctor));
  return real.length ? real : doctors;
}

/** What a feature fills with its share of the demo: two new doctors, who have the shares before it already. */
export interface DemoPractice {
  doctors: readonly [DoctorData, DoctorData];
  people: Record<'doctor' | 'colleague' | 'secretary', { name: string; password: string }>;
}

/** `seedDemo` of a feature. After each stretch of work it yields how much of it is done, from 0 to 1. */
export type DemoSeed = (practice: DemoPractice) => Iterable<number> | AsyncIterable<number>;

/** A feature's share of the demo practice. Shares are seeded in the order of the feature list. */
export interface DemoShare {
  /** The code under which the progress bar names it. */
  step: string;
  /** How long it takes, relative to the other shares. */
  weight: number;
  seed: DemoSeed;
}

export type Row = Record<string, string | number | null | undefined>;

/** For what has no function that writes it into the past. Answers the row's id. */
export function insertRow(db: Database, table: string, row: Row): number {
  const columns = Object.keys(row).map(sql.named);
  const values = Object.values(row).map((value) => sql`${value}`);
  return db.run`INSERT INTO ${sql.named(table)} (${sql.join(columns, ', ')}) VALUES (${sql.join(values, ', ')})`
    .id;
}

/** Chance that falls the same way at each run. A share of the demo throws dice of its own, so that none moves another. */
export class Dice {
  #state: number;

  constructor(seed: number) {
    this.#state = seed;
  }

  /** From 0 up to, but without, 1. */
  throw(): number {
    // Mulberry32: a small generator whose numbers are even enough for names and dates.
    this.#state = (this.#state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(this.#state ^ (this.#state >>> 15), 1 | this.#state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  }

  /** A whole number, both ends included. */
  between(least: number, most: number): number {
    return least + Math.floor(this.throw() * (most - least + 1));
  }

  chance(probability: number): boolean {
    return this.throw() < probability;
  }

  oneOf<Item>(items: readonly Item[]): Item {
    return items[Math.floor(this.throw() * items.length)]!;
  }

  /** One of them, each as likely as its weight says. */
  weighted<Item>(items: readonly (readonly [weight: number, item: Item])[]): Item {
    let left = this.throw() * items.reduce((sum, [weight]) => sum + weight, 0);
    for (const [weight, item] of items) {
      left -= weight;
      if (left < 0) return item;
    }
    return items.at(-1)![1];
  }
}
