import { generateKeyPairSync, hash, sign } from 'node:crypto';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { zipSync } from 'fflate';
import { describe, expect, it, onTestFinished } from 'vitest';
import { json, startStandIn } from '#stand-ins/harness.ts';
import { testStandIn } from '#stand-ins/testing.ts';
import { updateFeed } from '#stand-ins/update-feed.ts';
import { addDoctor, testPractice } from '../app/testing.ts';
import { DoctorCode } from '../core/data/doctor-code.ts';
import {
  setDoctorClientToken,
  setDoctorServerIpAndPort,
  setIsClient,
  userDataFile,
} from '../core/data/installation.ts';
import { Database } from '../core/database.ts';
import { LAST_STEP } from '../db/steps/steps.ts';
import { download } from './download.ts';
import { chooseRelease, fetchReleases, type Release } from './release.ts';
import { parseReleaseNotes } from './release-notes.ts';
import { newestAllowedVersion, serversAllow } from './servers.ts';
import { updateTasks } from './tasks.child.ts';
import { tryVersion } from './trial.ts';
import { copyTrialData, removeTrialData } from './trial-data.ts';
import { unpackVersion } from './unpack.ts';

/**
 * Call it inside a running test, as `onTestFinished` needs one. `force` lets the removal pass when
 * the folder has already gone.
 */
function testFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'vuzo-updates-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
}

describe('a published release', () => {
  const { publicKey, privateKey } = generateKeyPairSync('ed25519');
  // It is hashed, measured and downloaded but not unpacked here, so any nine bytes will do.
  const zip = Buffer.from('a package');
  const release: Release = {
    version: '9.0.0',
    platform: `${process.platform}-${process.arch}`,
    file: 'vuzo.zip',
    size: zip.length,
    sha512: hash('sha512', zip),
    lastStep: LAST_STEP,
  };

  /** Goes as far as the updater does before it unpacks. Returns what the computer then has. */
  async function take(change: Partial<Release>, options: { key?: typeof privateKey; allowed?: string } = {}) {
    const folder = testFolder();
    const list = Buffer.from(JSON.stringify({ releases: [{ ...release, ...change }] }));
    // Ed25519 hashes by itself, hence the null algorithm. The list is signed after `change` went
    // in, so a changed entry still carries a valid signature and must be refused by a later check.
    const signature = sign(null, list, options.key ?? privateKey).toString('base64');
    const files = { 'release.json': list, 'release.json.sig': Buffer.from(signature), 'vuzo.zip': zip };
    const standIn = await testStandIn(
      'VUZO_FILE_HOST',
      updateFeed(() => files),
    );
    if (change.file === 'cut.zip') standIn.next('cut', 'GET /kuz-updates/corvantide/win/none/cut.zip');
    const { signal } = new AbortController();
    const outcome = async () => {
      const chosen = chooseRelease(await fetchReleases(signal, publicKey), options.allowed ?? null);
      if (!chosen) return 'nothing newer';
      await download(chosen, join(folder, 'x.zip'), () => {}, signal);
      return 'downloaded';
    };
    // An `UpdateError` tells its `reason`, other refusals only a `code`: `service_not_sent` is no
    // `UpdateFailureReason` and arrives the second way.
    const result = await outcome().catch(({ reason, code }) => reason ?? code);
    return [result, readdirSync(folder)];
  }

  // Each row holds the end of the title, what differs in the release, the options and the expected
  // outcome. For the size, the list promises 8 bytes and the host sends 9. The false checksum has
  // the 128 hex digits of a real SHA-512, so it fails by comparison and not by its form.
  it.each<[string, Partial<Release>, Parameters<typeof take>[1], string]>([
    ['that somebody else signed', {}, { key: generateKeyPairSync('ed25519').privateKey }, 'signature'],
    ['that is older', { version: '0.0.9' }, {}, 'nothing newer'],
    ['for another system', { platform: 'amiga-m68k' }, {}, 'nothing newer'],
    ['that knows less than the data hold', { lastStep: LAST_STEP - 1 }, {}, 'nothing newer'],
    ['that the practice server can’t work with', {}, { allowed: '8.9.12' }, 'nothing newer'],
    ['of another size', { size: zip.length - 1 }, {}, 'size'],
    ['with another content', { sha512: '0'.repeat(128) }, {}, 'checksum'],
    ['whose download is cut', { file: 'cut.zip' }, {}, 'service_not_sent'],
  ])('%s is refused, and leaves nothing behind', async (_, change, options, reason) => {
    expect(await take(change, options)).toEqual([reason, []]);
  });

  // The allowed version equals the offered one: the limit itself is still permitted.
  it('that is all right is downloaded', async () => {
    expect(await take({}, { allowed: '9.0.0' })).toEqual(['downloaded', ['x.zip']]);
  });
});

it('unpacks only the wanted version, and only into its folder', async () => {
  const folder = testFolder();
  const pack = (files: Record<string, string>) =>
    writeFileSync(
      join(folder, 'x.zip'),
      zipSync(
        Object.fromEntries(
          Object.entries(files).map(([name, text]) => [name, new TextEncoder().encode(text)]),
        ),
      ),
    );
  const unpack = () => unpackVersion(join(folder, 'x.zip'), '2.0', join(folder, '2.0'));
  // Each `è` takes two bytes in UTF-8, so the file has 1,999,998 bytes, and a lost or shifted byte
  // would show in the text. The other two entries must not turn up in the folder.
  pack({
    'Vuzo/current': '2.0',
    'Vuzo/versions/2.0/a/b.txt': 'è'.repeat(999_999),
    'Vuzo/versions/1.0/c': '',
  });
  await unpack();
  expect(readdirSync(join(folder, '2.0'), { recursive: true }).sort()).toEqual(['a', join('a', 'b.txt')]);
  expect(readFileSync(join(folder, '2.0/a/b.txt'), 'utf8')).toBe('è'.repeat(999_999));
  // Without this, the last expectation couldn't tell whether a refused archive had created the
  // folder again.
  rmSync(join(folder, '2.0'), { recursive: true });
  // The first name begins like the wanted version but climbs out of its folder. The second archive
  // has nothing for 2.0, which must be an error and not an empty version.
  for (const name of ['Vuzo/versions/2.0/../../../x', 'Vuzo/versions/2.1/x']) {
    pack({ [name]: 'x' });
    await expect(unpack()).rejects.toThrow();
  }
  expect(readdirSync(folder)).toEqual(['x.zip']);
});

it('a workstation takes the version of its oldest practice server', async () => {
  testPractice();
  setIsClient(true);
  const serve = async (code: string, version: string) => {
    const server = await startStandIn(({ url }) =>
      url.pathname === '/api/doctor/name' ? json({ code_prestataire: code, version }) : undefined,
    );
    onTestFinished(server.close);
    setDoctorServerIpAndPort(new URL(server.address).host, DoctorCode.from(code));
    setDoctorClientToken('token', DoctorCode.from(code));
    return server;
  };
  // As text, 9.10.0 would sort before 9.9.0, so this pair fails unless the parts are compared as
  // numbers.
  const servers = [await serve('20000002', '9.10.0'), await serve('30000003', '9.9.0')];
  expect(await newestAllowedVersion()).toBe('9.9.0');
  expect([await serversAllow('9.9.0'), await serversAllow('9.10.0')]).toEqual([true, false]);
  // A server that doesn't answer counts as a no, even for the version it allowed a moment ago.
  for (const server of servers) await server.close();
  expect(await serversAllow('9.9.0')).toBe(false);
  // Both servers are still down and their addresses still stored, yet a computer that is no client
  // needs nobody's consent.
  setIsClient(false);
  expect(await serversAllow('9.99.0')).toBe(true);
});

it('gives a new version copies of the data for its trial, and no way to other computers', async () => {
  const { doctor, db, folder } = testPractice();
  const colleague = addDoctor();
  setDoctorClientToken('token', doctor);
  writeFileSync(userDataFile('lang.json'), '{"lang":"de"}');
  writeFileSync(userDataFile('dataFolder.json'), '{"dataFolder":"/real"}');
  db.run`INSERT INTO settings (key, value) VALUES ('kept', 'yes')`;
  // The copying function is called directly here, whereas the updater runs it in its child
  // process.
  const trial = await copyTrialData(updateTasks.copyDatabase);
  const copy = new Database(join(trial, 'multi-corvan-tide', doctor, 'db.db'));
  // Emptying the table in the copy proves that the two databases share no file: the row must
  // survive in the real one.
  copy.run`DELETE FROM settings`;
  copy.close();
  expect(db.value`SELECT value FROM settings WHERE key = 'kept'`).toBe('yes');
  const files = readdirSync(trial, { recursive: true });
  expect(files).toContain('lang.json');
  expect(files).toContain(join('multi-corvan-tide', colleague.doctor, 'db.db'));
  // `lang.json` goes along, but neither the token for a server nor the file that names the `/real`
  // data folder does.
  expect(files.filter((file) => /clientToken|dataFolder/.test(String(file)))).toEqual([]);
  removeTrialData();
  expect(existsSync(join(folder, 'update-trial'))).toBe(false);
});

it.runIf(process.platform !== 'win32')('names what a new version fails at in its trial', async () => {
  const folder = testFolder();
  mkdirSync(join(folder, 'dist'));
  // The trial starts the `node` that lies in the version's folder, so a shell script in its place
  // can play any behaviour. A failure gives its message, a success undefined.
  const outcomeOf = (script: string, silenceMs?: number) => {
    writeFileSync(join(folder, 'node'), `#!/bin/sh\n${script}`, { mode: 0o755 });
    return tryVersion(folder, folder, new AbortController().signal, silenceMs).catch(
      ({ message }) => message,
    );
  };
  // `exec` puts the real Node in the shell's place, so that it keeps the message channel. The
  // interval keeps it alive: the answer has to count, not an exit. The message sits in single
  // quotes and so can't contain one.
  const answer = (message: object) =>
    `exec "${process.execPath}" -e 'process.send(${JSON.stringify(message)}); setInterval(() => {}, 1000)'`;
  expect(await outcomeOf('echo broken >&2; exit 3')).toBe('it ended (3) broken');
  // 500 ms replace the usual patience, to keep the test short.
  expect(await outcomeOf('exec sleep 60', 500)).toBe('it does not answer');
  expect(await outcomeOf(answer({ failed: 'migration 300' }))).toBe('migration 300');
  expect(await outcomeOf(answer({ passed: true }))).toBe(undefined);
});

it('passes over release notes that it can’t read', () => {
  const text = { fr: 'Un', de: 'Ein', en: 'One', lb: 'Een' };
  const note = { module: 'agenda', text };
  const good = { version: '1.2', date: '2026-12-01', items: [note] };
  const versions = [
    { ...good, items: [note, { module: 'unknown', text }, { module: 'agenda', text: 'Un' }, null] },
    { ...good, version: 'next' },
    { ...good, date: 'soon' },
    { ...good, items: [{}] },
    { ...good, version: '1.1', downloads: { exe: 'https://example.lu/1.exe', dmg: 'file:///etc/passwd' } },
    null,
  ];
  // Unreadable items are dropped singly, so the first version shrinks to its one good note. A
  // version goes entirely if its number or date is unreadable or no item is left. Of the
  // downloads, only the https address stays.
  expect(parseReleaseNotes({ versions })).toEqual([
    good,
    { ...good, version: '1.1', downloads: { exe: 'https://example.lu/1.exe' } },
  ]);
  expect(parseReleaseNotes({})).toEqual([]);
});
