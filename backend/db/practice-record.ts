import { isDeepStrictEqual } from 'node:util';
import { z } from 'zod';
import { groupBy } from '#shared/group-by.ts';
import { parseJson } from '#shared/json.ts';
import { reportError } from '../core/calls/reports.ts';
import { isDemoDoctor } from '../core/data/demo-practice.ts';
import { defineSetting } from '../core/data/installation.ts';
import type { Database, DoctorData } from '../core/database.ts';
import { refuse } from '../core/refusal.ts';
import { heldColleagues, otherDoctors } from './doctor-databases.ts';
import { readSetting, writeSetting } from './settings.ts';

interface Marked {
  /** The practice that the record belongs to. */
  mark: string;
  /** How often it was changed. */
  version: number;
}

/** A doctor's database, with the copy that it held before. */
export interface Holder<Value> extends DoctorData {
  copy: Value | null;
}

interface Definition<Value> {
  /** The key of the copies in the settings tables. */
  key: string;
  schema: z.ZodType<Value>;
  /** Makes the record of a practice that has none yet. */
  create(practice: readonly DoctorData[]): Value;
  /** Adds what these databases bring along, which didn't have this practice's record yet. */
  merge(value: Value, newcomers: readonly DoctorData[]): Value;
  /** Brings a database in line with its new copy, in the transaction that stores it. */
  apply(value: Value, holder: Holder<Value>): void;
}

/**
 * Defines a record that all doctors of a practice share. No database belongs to the whole practice, so each doctor's
 * holds a copy. They are compared whenever a database was opened, restored or added, and the newest one counts.
 */
export function practiceRecord<Value extends Marked>({
  key,
  schema,
  create,
  merge,
  apply,
}: Definition<Value>) {
  /** What each open database holds since it was compared with the others. */
  const compared = new WeakMap<Database, { text: string; value: Value }>();

  const holdersOf = (own: DoctorData) =>
    [own, ...otherDoctors(own.doctor)].map(({ doctor, db }) => {
      const text = readSetting(db, key);
      return { doctor, db, text, copy: schema.safeParse(parseJson(text)).data ?? null };
    });

  /** Returns nothing if no copy can be read but there may be one, which a new record would replace. */
  function compare(own: DoctorData, isJoining = false): Value | undefined {
    const held = holdersOf(own);
    const found = chooseCopy(
      held.flatMap(({ copy }) => copy ?? []),
      rememberedMark(own),
    );
    const isNew = held.every(({ text }) => text === null) && held.length > heldColleagues(own.doctor).length;
    if (!found && !isNew) return undefined;
    const holders = held.map((holder) =>
      isJoining && holder.db === own.db ? { ...holder, text: null, copy: null } : holder,
    );
    const value = found ? withNewcomers(found, holders) : create(holders);
    store(value, holders, own);
    rememberMark(own, value.mark);
    return value;
  }

  function withNewcomers(found: Value, holders: readonly Holder<Value>[]): Value {
    const newcomers = holders.filter(({ copy }) => copy?.mark !== found.mark);
    const merged = newcomers.length ? merge(found, newcomers) : found;
    return isDeepStrictEqual(merged, found) ? found : { ...merged, version: found.version + 1 };
  }

  function store(
    value: Value,
    holders: readonly (Holder<Value> & { text: string | null })[],
    own: DoctorData,
  ) {
    // As it will be read: a copy that only names its fields in another order would be written again.
    const text = JSON.stringify(schema.parse(value));
    for (const holder of holders) {
      const { db, doctor } = holder;
      try {
        if (holder.text !== text)
          db.transaction(() => {
            writeSetting(db, doctor, key, text);
            apply(value, holder);
          });
        compared.set(db, { text, value });
      } catch (error) {
        if (db === own.db) throw error;
        // The colleague's database is compared again at its next use.
        compared.delete(db);
        reportError(error, 'practice-record', doctor);
      }
    }
  }

  function find(own: DoctorData): Value | undefined {
    const known = compared.get(own.db);
    return known && known.text === readSetting(own.db, key) ? known.value : compare(own);
  }

  return {
    /** Returns nothing while no copy can be read. */
    find,
    read: (own: DoctorData): Value => find(own) ?? refuse('unavailable'),
    /** Stores the next version at all doctors. If `change` throws, nothing is written. */
    write(own: DoctorData, change: (value: Value) => Value): Value {
      const value = compare(own) ?? refuse('unavailable');
      const next = { ...change(value), mark: value.mark, version: value.version + 1 };
      // A database that couldn't take the present version gets the next one with what it missed.
      const holders = holdersOf(own).filter(({ copy }) => copy?.mark === value.mark);
      store(next, holders, own);
      return next;
    },
    /** Takes in what came into a database from outside, such as an import, as if it had just joined the practice. */
    rejoin: (own: DoctorData): Value => compare(own, true) ?? refuse('unavailable'),
  };
}

/** The practice whose records this computer holds. A database that comes from another one takes them over. */
const [getMark, setMark] = defineSetting('tasksPracticeMark', z.string().nullable(), null);
// The demo practice can exist beside the real one.
const rememberedMark = ({ doctor }: DoctorData) => (isDemoDoctor(doctor) ? null : getMark());
const rememberMark = ({ doctor }: DoctorData, mark: string) => {
  if (!isDemoDoctor(doctor) && getMark() !== mark) setMark(mark);
};

/** Takes the remembered practice, else the one with the most copies; of these, the newest copy. */
export function chooseCopy<Value extends Marked>(
  copies: readonly Value[],
  remembered: string | null,
): Value | undefined {
  const practices = [...groupBy(copies, ({ mark }) => mark).entries()].map(([mark, own]) => ({
    mark,
    count: own.length,
    newest: own.reduce((best, each) => (each.version > best.version ? each : best)),
  }));
  const [chosen] = practices.sort(
    (one, other) =>
      Number(other.mark === remembered) - Number(one.mark === remembered) ||
      other.count - one.count ||
      other.newest.version - one.newest.version ||
      (one.mark < other.mark ? -1 : 1),
  );
  return chosen?.newest;
}
