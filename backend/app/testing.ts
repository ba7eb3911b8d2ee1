import { randomUUID } from 'node:crypto';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import type { z } from 'zod';
import { RawJson } from '#desktop/raw-json.ts';
import type { Permission } from '#shared/permissions.ts';
import { DoctorCode } from '../core/data/doctor-code.ts';
import {
  getDbPath,
  getMachineHash,
  heldDoctors,
  setIsMulti,
  setUserDataFolder,
} from '../core/data/installation.ts';
import type { DoctorData } from '../core/database.ts';
import { installFeatures } from '../core/feature.ts';
import { writeFileAtomic } from '../core/files/files.ts';
import { databaseOf } from '../db/doctor-databases.ts';
import { listCountingTables, raiseLastNumber } from '../db/numbers.ts';
import { removeDataFolder, testDatabase } from '../db/testing.ts';
import { features } from '../features.ts';
import { attempts } from '../users/attempts.ts';
import { createUser, hasUsers, newPasswords, setUserDeniedPermissions } from '../users/users.ts';
import { dispatch } from './dispatch.ts';
import type { operations } from './operations.ts';

type All = typeof operations;

/**
 * Calls an operation by name as a window does: through the dispatch, with its rights check and input validation. Without
 * a `base`, an edit replaces what is stored, as other programs' do.
 */
export type Ask = <Name extends keyof All>(
  name: Name,
  input?: WithoutBase<z.input<All[Name]['input']>>,
) => Promise<Awaited<ReturnType<All[Name]['run']>>>;

type WithoutBase<Input> = Input extends { base: object | null }
  ? Omit<Input, 'base'> & Partial<Pick<Input, 'base'>>
  : Input;

export interface TestDoctor extends DoctorData {
  /** Asks as the administrator, or as anybody while the doctor has no users. */
  ask: Ask;
  /** Adds a user who has every right but these, and returns a function that asks as that user. */
  userWithout(...denied: Permission[]): Promise<Ask>;
}

/**
 * An installation with all features and one doctor, removed when the test ends:
 * `const { db, ask } = testPractice()`. Use `addDoctor` for a colleague.
 */
export function testPractice(code = '10000001'): TestDoctor & { folder: string } {
  const { folder, close } = openInstallation();
  onTestFinished(close);
  return { folder, ...addDoctor(code) };
}

/** An installation without doctors. For tests that share one: call `close` in `afterAll`. */
export function openInstallation() {
  const folder = mkdtempSync(join(tmpdir(), 'vuzo-practice-'));
  setUserDataFolder(folder);
  setIsMulti(true);
  installFeatures(features);
  attempts.reset();
  newPasswords.reset();
  return { folder, close: () => removeDataFolder(folder) };
}

/**
 * Adds a doctor without patients to the current installation. The rows of the first one count from 1, and those of a
 * colleague from 1,000,001: code that takes one doctor's number to another finds nothing.
 */
export function addDoctor(code = '20000002'): TestDoctor {
  const doctor = DoctorCode.from(code);
  const template = testDatabase();
  template.run`
    UPDATE exchange_install SET install_id = lower(hex(randomblob(8))), machine_hash = ${getMachineHash()}`;
  if (heldDoctors().length)
    for (const table of listCountingTables(template)) raiseLastNumber(template, table, 1_000_000);
  writeFileAtomic(join(getDbPath(doctor), 'db.db'), template.connection.serialize());
  template.close();
  const db = databaseOf(doctor);
  db.run`INSERT INTO doctors (title, name, surname, health_id, code_prestataire)
    VALUES ('Dr', 'Médecin', ${code}, '', ${code})`;

  let adminPassword: string | null = null;
  return {
    doctor,
    db,
    ask: (name, input) => askAs(doctor, adminPassword)(name, input),
    async userWithout(...denied) {
      // The first user is always an administrator.
      if (!hasUsers(db)) {
        adminPassword = 'administrator';
        await createUser({ doctor, db }, adminPassword);
      }
      const password = randomUUID();
      const { id } = await createUser({ doctor, db }, password);
      setUserDeniedPermissions({ doctor, db }, id, denied);
      return askAs(doctor, password);
    },
  };
}

/** With an `executor`, it asks as that AI. */
export function askAs(doctor: DoctorCode | null, password: string | null, executor?: string): Ask {
  return async (name, input) => {
    const answer = await dispatch(name, input, { window: 'test', address: null, doctor, password, executor });
    return answer instanceof RawJson ? JSON.parse(new TextDecoder().decode(answer.json)) : answer;
  };
}
