/*
 * Measures how much slower a complete practice server answers than a bare one with the same bytes,
 * and how long one reader waits while floods arrive. The data folder is filled in this process and
 * its databases are closed before the built application is spawned on it, so only the child works
 * in it from then on. Both servers are separate processes, so their work doesn't take turns with
 * the timing code here. The application is started from a path relative to the working folder and
 * must have been built there.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { Agent, get } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { DoctorCode } from '../core/data/doctor-code.ts';
import { setUserDataFolder } from '../core/data/installation.ts';
import { writeJson } from '../core/files/files.ts';
import { closeAllDatabases, ensureDoctorDatabase } from '../db/doctor-databases.ts';
import { testMigrationContext } from '../db/testing.ts';
import { createUser } from '../users/users.ts';
import { floods } from './testing-floods.ts';
import { freePort } from './testing-ports.ts';

const WORKSTATIONS = 30;
/**
 * Counts for one call of askAll. Four rounds with two calls each make about 24 seconds.
 */
const SECONDS = 3;

/**
 * The 95th percentile of 30 workstations reading a patient's card at once, against a bare HTTP server that returns
 * the same bytes.
 */
export async function bench() {
  const data = mkdtempSync(join(tmpdir(), 'server-bench-'));
  const [port, barePort] = [await freePort(), await freePort()];
  const headers = await preparePractice(data, port);
  const server = await start([join('dist', 'backend', 'main.mjs'), '--headless', '--data', data]);
  const patients = `http://127.0.0.1:${port}/api/patients`;
  await untilListening(patients);
  const card = JSON.stringify({ surname: 'Muller', name: 'Élise', matricule: '1985031512345', city: 'Esch' });
  const json = { ...headers, 'content-type': 'application/json' };
  // The address read below counts on this card getting id 1 in the new database.
  await fetch(patients, { method: 'POST', headers: json, body: card });
  const address = `${patients}/1`;
  const answer = await fetch(address, { headers });
  const program = `require('http').createServer((_, response) => response.end(${JSON.stringify(await answer.text())}))
    .listen(${barePort}, () => console.log('http://'))`;
  const bare = await start(['-e', program]);

  const times = { whole: [] as number[], bare: [] as number[] };
  // In turns, so that whatever else the machine does hits both.
  for (let round = 0; round < 4; round++) {
    times.whole.push(...(await askAll(address, headers)));
    times.bare.push(...(await askAll(`http://127.0.0.1:${barePort}`, headers)));
  }
  // Comes after the timed rounds, so that the floods don't slow the figures of the percentile.
  const delay = await longestWaitUnderFloods(address, headers, port);
  for (const child of [server, bare]) {
    child.kill();
    // kill() only sends the signal. The folder may go once the server that works in it has exited.
    await once(child, 'exit');
  }
  rmSync(data, { recursive: true });
  const [value, against] = [ninetyFifth(times.whole), ninetyFifth(times.bare)];
  return [
    { name: 'practice-server-95th', value, unit: 'ms', against, ratio: value / against },
    { name: 'practice-server-flooded', value: delay, unit: 'ms', against: 500, ratio: delay / 500 },
  ];
}

/**
 * Writes what the child reads when it starts: its role, the doctor's port and token, a database
 * and a user. The returned headers have to carry the same token and password.
 */
async function preparePractice(data: string, port: number): Promise<Record<string, string>> {
  const doctor = DoctorCode.from('90000001');
  setUserDataFolder(data);
  const token = 'token';
  writeJson(join(data, 'isMulti.json'), { isMulti: true });
  writeJson(join(data, 'isServer.json'), { isServer: true });
  writeJson(join(data, 'multiPorts.json'), { [port]: { port, codePrestataire: doctor, serverToken: token } });
  const db = ensureDoctorDatabase(doctor, join(data, 'multi-corvan-tide', doctor), testMigrationContext);
  await createUser({ doctor, db }, 'password');
  closeAllDatabases();
  return { authorization: token, 'x-user-password': 'password' };
}

async function start(program: string[]): Promise<ChildProcess> {
  const child = spawn(process.execPath, program, { stdio: ['ignore', 'pipe', 'inherit'] });
  for await (const text of child.stdout) if (String(text).includes('http://')) break;
  child.stdout.resume();
  return child;
}

/** The application doesn't wait for its practice server before it says that it runs. */
async function untilListening(address: string): Promise<void> {
  for (let tries = 0; tries < 100; tries++) {
    // Any HTTP answer will do, a refusal too, because fetch rejects only when no answer comes.
    // After 100 tries it returns all the same.
    if (await fetch(address).catch(() => false)) return;
    await wait(100);
  }
}

/** Each workstation asks again as soon as it has its answer. */
async function askAll(address: string, headers: Record<string, string>): Promise<number[]> {
  const times: number[] = [];
  const end = performance.now() + SECONDS * 1000;
  const work = async () => {
    // One agent for each workstation, which asks one thing at a time, so it reuses a single
    // connection and only its first request pays for connecting.
    const agent = new Agent({ keepAlive: true });
    while (performance.now() < end) {
      const asked = performance.now();
      // Without resume() the body would stay unread, 'end' would never come and the connection
      // couldn't be used again.
      await new Promise<void>((done, fail) => {
        get(address, { agent, headers }, (response) => response.resume().on('end', done)).on('error', fail);
      });
      times.push(performance.now() - asked);
    }
    agent.destroy();
  };
  await Promise.all(Array.from({ length: WORKSTATIONS }, work));
  return times;
}

/** The longest that one workstation waits while another sends each of the floods. Half a second is allowed. */
async function longestWaitUnderFloods(address: string, headers: Record<string, string>, port: number) {
  let longest = 0;
  for (const [, , prepare] of floods) {
    let isFlooding = true;
    // Preparing builds the whole body before the flood starts, so that isn't timed. The flag also
    // falls when the flood fails, or the loop below wouldn't end.
    const flood = prepare({ port, token: 'token', password: 'password' })().finally(() => {
      isFlooding = false;
    });
    while (isFlooding) {
      const asked = performance.now();
      await (await fetch(address, { headers })).arrayBuffer();
      longest = Math.max(longest, performance.now() - asked);
    }
    await flood;
  }
  return longest;
}

/**
 * Sorts the caller's list in place, as numbers. Of 200 times it takes index 190, so 190 of them
 * come before it.
 */
const ninetyFifth = (times: number[]): number =>
  times.sort((one, other) => one - other)[Math.floor(times.length * 0.95)]!;
