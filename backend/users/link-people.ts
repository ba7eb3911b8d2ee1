import { removeDiacritics } from '#shared/text.ts';
import type { DoctorCode } from '../core/data/doctor-code.ts';
import { runHooks } from '../core/data/hooks.ts';
import type { DoctorData } from '../core/database.ts';
import { announce } from '../core/events.ts';
import { databaseOf } from '../db/doctor-databases.ts';
import { readSetting, writeSetting } from '../db/settings.ts';

const LINKED = 'practice-users-linked';

/**
 * Each doctor once had users of his own. Those with one name and one password are one person, and become so once for
 * each database; later changes are up to the practice. Waits until all databases can be opened.
 */
export function linkPeople(doctors: readonly DoctorCode[]): void {
  let practice: DoctorData[];
  try {
    practice = doctors.map((doctor) => ({ doctor, db: databaseOf(doctor) }));
  } catch {
    return;
  }
  const isLinked = ({ db }: DoctorData) => readSetting(db, LINKED) === '1';
  const waiting = practice.filter((each) => !isLinked(each));
  if (!waiting.length) return;
  const people = new Map<string, string>();
  for (const each of practice.filter(isLinked)) {
    for (const [key, uuid] of peopleAt(each)) if (!people.has(key)) people.set(key, uuid);
  }
  for (const each of waiting) {
    try {
      linkAt(each, people);
    } catch (error) {
      console.error(`[users] people of ${each.doctor} not linked`, error);
    }
  }
}

function linkAt({ doctor, db }: DoctorData, people: Map<string, string>): void {
  db.transaction(() => {
    for (const [key, from] of peopleAt({ doctor, db })) {
      const to = people.get(key) ?? from;
      people.set(key, to);
      if (db.value`SELECT 1 FROM users WHERE practice_user_uuid = ${to}`) continue;
      db.run`UPDATE users SET practice_user_uuid = ${to} WHERE practice_user_uuid = ${from}`;
      runHooks('user-uuid-changed', db, { doctor, from, to });
      announce('users', doctor);
    }
    writeSetting(db, doctor, LINKED, '1');
  });
}

/** The uuid behind each name and password; of two rows alike, the first one's. */
function peopleAt({ db }: DoctorData): Map<string, string> {
  const rows = db.all<{ name: string | null; password: string; uuid: string }>`
    SELECT name, password, practice_user_uuid AS uuid FROM users
    WHERE password <> '' AND practice_user_uuid IS NOT NULL ORDER BY id DESC`;
  const keyOf = (name: string | null) =>
    removeDiacritics(name ?? '')
      .trim()
      .toLowerCase();
  return new Map(rows.map(({ name, password, uuid }) => [`${keyOf(name)}\0${password}`, uuid]));
}
