import { execFile } from 'node:child_process';
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { promisify } from 'node:util';
import { expect, onTestFinished, test } from 'vitest';
import { Database } from '#backend/core/database.ts';
import { writeJson } from '#backend/core/files/files.ts';
import { dicomFile } from '#backend/imaging/dicom/write.ts';
import { greyImage } from '#backend/imaging/testing.ts';
import { freePort } from '#backend/server/testing-ports.ts';
import { served, startServer } from './practice.ts';

const run = promisify(execFile);
const IMAGES = 100;
const KILLS = Number(process.env.VUZO_KILLS ?? 6);

test('each image that a device believes stored is in exactly one report, whatever is killed meanwhile', {
  timeout: 300_000 + KILLS * 20_000,
}, async () => {
  const port = await freePort();
  const serverPort = await freePort();
  const server = await startServer(serverPort, async (data) => {
    writeJson(join(data, 'dicomReceiver.json'), {
      dicomReceiver: { enabled: true, port, debounceSeconds: 5 },
    });
    const device = { title: 'ECHO', address: '127.0.0.1', isAllowed: true, lastCallAt: Date.now() };
    writeJson(join(data, 'dicomDevices.json'), { dicomDevices: [device] });
  });
  onTestFinished(() => server.stop());
  const folder = join(server.data, 'device');
  mkdirSync(folder);
  for (let at = 1; at <= IMAGES; at++) {
    const elements = {
      '00080016 UI': '1.2.840.10008.5.1.4.1.1.6.1',
      '00080018 UI': `1.2.3.${at}`,
      '0020000D UI': `1.2.3.${Math.ceil(at / 25)}000`,
      '00100010 PN': 'Muller^Elise',
      '00100030 DA': '19850315',
    };
    writeFileSync(join(folder, `${at}.dcm`), dicomFile(greyImage(64, Array(4096).fill(at * 100), elements)));
  }

  const stored = new Set<string>();
  let isKilling = true;
  /** Sends again what wasn't answered, as a device does. */
  async function send() {
    while (isKilling || stored.size < IMAGES) {
      const names = readdirSync(folder).filter((name) => !stored.has(name));
      // Once all are through, everything is sent again.
      const due = names.length ? names : readdirSync(folder);
      const paths = due.map((name) => join(folder, name));
      const said = await run('dcmsend', ['-v', '-aet', 'ECHO', '127.0.0.1', String(port), ...paths]).catch(
        (failed) => wait(200, failed as { stdout: string; stderr: string }),
      );
      // It sends them in their order.
      const answered = `${said.stdout}${said.stderr}`.match(/C-STORE Response \(Success\)/g)?.length ?? 0;
      for (const name of due.slice(0, answered)) stored.add(name);
    }
  }
  const sending = send();
  for (let kill = 0; kill < KILLS; kill++) {
    await wait(300 + Math.random() * 2500);
    const programs = childrenOf(server.pid()).filter(({ command }) =>
      /imaging-(receiver|reader)/.test(command),
    );
    const victim = programs[Math.floor(Math.random() * (programs.length + 1))];
    if (victim) process.kill(victim.pid, 'SIGKILL');
    else {
      await server.kill();
      await server.start();
    }
  }
  isKilling = false;
  await sending;

  const db = new Database(join(server.data, 'multi-corvan-tide', '90000001', 'db.db'));
  onTestFinished(() => db.close());
  const call = (route: string, body?: object) =>
    fetch(`http://127.0.0.1:${serverPort}/api/imaging/failed${route}`, {
      method: body ? 'POST' : 'GET',
      headers: { authorization: served.token, 'content-type': 'application/json' },
      body: JSON.stringify(body),
    });
  const waiting = async () => {
    // A group whose reader was killed again and again waits for somebody to have it tried once more.
    for (const { source, name } of await (await call('')).json()) await call('/retry', { source, name });
    const open = readdirSync(join(server.data, 'imaging-received')).filter((name) => name.endsWith('.tmp'));
    return [...open, ...readdirSync(join(server.data, 'imaging-inbox', '90000001', 'dicom'))].length;
  };
  await expect.poll(waiting, { timeout: 240_000 }).toBe(0);
  expect(db.value`SELECT count(DISTINCT key) FROM imaging_keys JOIN files ON files.id = file_id`).toBe(
    IMAGES,
  );
  let shown = 0;
  for (const { hex } of db.all<{ hex: string }>`SELECT lower(hex(uuid)) AS hex FROM files`) {
    const path = join(server.data, 'files', '90000001', 'documents', hex.slice(0, 2), `${hex}.pdf`);
    const { stdout } = await run('pdfimages', ['-list', path]);
    shown += stdout.split('\n').filter((line) => line.includes(' image ')).length;
  }
  expect(shown).toBe(IMAGES);
});

function childrenOf(pid: number): { pid: number; command: string }[] {
  return readFileSync(`/proc/${pid}/task/${pid}/children`, 'utf8')
    .split(' ')
    .filter(Boolean)
    .flatMap((child) => {
      try {
        return { pid: Number(child), command: readFileSync(`/proc/${child}/cmdline`, 'utf8') };
      } catch {
        return [];
      }
    });
}
