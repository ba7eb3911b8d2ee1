/*
 * Kills the application at random moments while it installs or first starts a new version, then
 * checks that a plain start recovers. Each round lays down an old database with a mark of its own,
 * brings the installation into one of two states, starts it, kills it and starts it again. The
 * second start must answer, name a valid version and still hold the mark. The installed folder is
 * shared by all rounds, so each one first resets what it depends on.
 */
import { spawn } from 'node:child_process';
import { mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import { Database } from '#backend/core/database.ts';
import { databaseAt } from '#backend/db/testing.ts';
import { startStandIn } from '#stand-ins/harness.ts';
import { updateFeed } from '#stand-ins/update-feed.ts';
import { addDoctor, addressIn } from './application.ts';
import { feedOf, install, killAllOf, packageOf, uninstall } from './update-package.ts';

/**
 * Even rounds kill a first start and odd ones an installation, so at least two rounds are needed
 * to meet both. The time limit grows with the number: 4 rounds get 400 seconds.
 */
const KILLS = Number(process.env.VUZO_KILLS ?? 4);

test('after kills during an install, the practice opens with one working version and all its data', {
  timeout: KILLS * 100_000,
}, async () => {
  const data = mkdtempSync(join(tmpdir(), 'vuzo-updated-'));
  const installed = install(packageOf('0.1.0'));
  const zip = packageOf('0.2.0');
  const feed = feedOf([{ version: '0.2.0', zip }]);
  const files = await startStandIn(updateFeed(() => feed));
  const killAll = () => killAllOf(installed, data);
  onTestFinished(async () => {
    killAll();
    await files.close();
    uninstall(installed);
    rmSync(data, { recursive: true, force: true, maxRetries: 5 });
  });
  const doctor = addDoctor(data);
  const database = join(data, 'multi-corvan-tide', doctor, 'db.db');
  const current = join(installed, 'current');
  const start = () => {
    const { IS_TEST: _, ...env } = process.env;
    return spawn(join(installed, 'vuzo'), ['--data', data, '--headless'], {
      env: { ...env, VUZO_FILE_HOST: files.address },
      stdio: ['ignore', 'pipe', 'ignore'],
    });
  };

  for (let kill = 0; kill < KILLS; kill++) {
    // The data are those of an old version, so that each start migrates them.
    rmSync(`${database}-wal`, { force: true });
    // These side files may remain from a killed process and belong to the former database. SQLite
    // must not meet them beside the new one.
    rmSync(`${database}-shm`, { force: true });
    const old = databaseAt(170);
    // The round number in the mark shows that the data are those of this round, not left from the
    // one before.
    old.run`INSERT INTO settings (key, value) VALUES ('kept', ${`round ${kill}`})`;
    writeFileSync(database, old.connection.serialize());
    old.close();

    if (kill % 2) {
      // While it is downloaded, unpacked or tried.
      writeFileSync(current, '0.1.0\n');
      // With the folder and the zip of an earlier round gone, the new version has to come from the
      // feed again.
      rmSync(join(installed, 'versions', '0.2.0'), { recursive: true, force: true });
      rmSync(join(installed, 'versions', '0.2.0.zip'), { force: true });
      start();
      await wait(10_000 + Math.random() * 8_000);
    } else {
      // While it starts for the first time.
      const next = install(zip);
      // A folder can't be renamed onto one that has files in it, so the version from an earlier
      // round goes first.
      rmSync(join(installed, 'versions', '0.2.0'), { recursive: true, force: true });
      renameSync(join(next, 'versions', '0.2.0'), join(installed, 'versions', '0.2.0'));
      uninstall(next);
      writeFileSync(current, '0.2.0 0.1.0\n');
      start();
      await wait(Math.random() * 4_000);
    }
    killAll();

    const address = await addressIn(start().stdout);
    expect((await fetch(address)).status).toBe(200);
    // Accepts 0.1.0 or 0.2.0 alone, or 0.2.0 followed by the 0.1.0 it can fall back to. A
    // half-written line fails.
    expect(readFileSync(current, 'utf8')).toMatch(/^0\.[12]\.0( 0\.1\.0)?\n$/);
    killAll();
    const db = new Database(database);
    expect(db.value`SELECT value FROM settings WHERE key = 'kept'`).toBe(`round ${kill}`);
    expect(db.value`PRAGMA integrity_check`).toBe('ok');
    db.close();
  }
});
