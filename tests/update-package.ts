import { execFileSync } from 'node:child_process';
import { generateKeyPairSync, hash, type KeyObject, sign } from 'node:crypto';
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join, relative } from 'node:path';
import { unzipSync, type Zippable, zipSync } from 'fflate';

const top = join(import.meta.dirname, '..');
const platform = `${process.platform}-${process.arch}`;

export const releaseKeys = generateKeyPairSync('ed25519');

/**
 * A package as `npm run package` writes it, made in a second: its Node.js is a script that runs this one, and it finds
 * the npm packages above its folder. `files` replace some of its own.
 */
export function packageOf(version: string, files: Zippable = {}): Uint8Array {
  const ours = `Vuzo/versions/${version}`;
  const content: Zippable = {
    'Vuzo/current': Buffer.from(`${version}\n`),
    'Vuzo/vuzo': [readFileSync(join(top, 'tools/package/start.sh')), { os: 3, attrs: 0o100755 << 16 }],
  };
  const own: Zippable = {
    'package.json': Buffer.from(JSON.stringify({ version })),
    'services.env': Buffer.alloc(0),
    'update-key.pem': Buffer.from(releaseKeys.publicKey.export({ type: 'spki', format: 'pem' })),
    node: program(`exec "${process.execPath}" "$@"`),
  };
  for (const folder of ['dist/backend', 'dist/screens', 'resources'])
    for (const entry of readdirSync(join(top, folder), { recursive: true, withFileTypes: true })) {
      const path = join(entry.parentPath, entry.name);
      if (entry.isFile() && !entry.name.endsWith('.map')) own[relative(top, path)] = readFileSync(path);
    }
  for (const [name, file] of Object.entries({ ...own, ...files })) content[`${ours}/${name}`] = file;
  return zipSync(content, { level: 0 });
}

/** A shell script, for the place of a package's Node.js. */
export const program = (script: string): Zippable[string] => [
  Buffer.from(`#!/bin/sh\n${script}\n`),
  { os: 3, attrs: 0o100755 << 16 },
];

/** Unpacks a package as a user does. Returns its folder, which the test removes. */
export function install(zip: Uint8Array): string {
  const folder = mkdtempSync(join(tmpdir(), 'vuzo-installed-'));
  for (const [name, bytes] of Object.entries(unzipSync(zip))) {
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    const isProgram = /(^Vuzo\/vuzo|\/node)$/.test(name);
    writeFileSync(join(folder, name), bytes, { mode: isProgram ? 0o755 : 0o644 });
  }
  symlinkSync(join(top, 'node_modules'), join(folder, 'node_modules'));
  return join(folder, 'Vuzo');
}

export const uninstall = (folder: string) => rmSync(dirname(folder), { recursive: true, force: true });

/** Kills every process whose command names one of these folders: the application restarts in processes of its own. */
export function killAllOf(...folders: string[]): void {
  const listed = execFileSync('ps', ['-eo', 'pid=,args='], { encoding: 'utf8' }).split('\n');
  for (const line of listed.filter((line) => folders.some((folder) => line.includes(folder)))) {
    try {
      process.kill(Number.parseInt(line, 10), 'SIGKILL');
    } catch {
      // It has just ended by itself.
    }
  }
}

export interface Published {
  version: string;
  zip: Uint8Array;
  platform?: string;
  size?: number;
  sha512?: string;
  lastStep?: number;
}

/** The files of a feed with these releases, by name. */
export function feedOf(releases: Published[], key: KeyObject = releaseKeys.privateKey) {
  const listed = releases.map(({ version, zip, ...rest }) => ({
    version,
    platform,
    file: `${version}.zip`,
    size: zip.length,
    sha512: hash('sha512', zip),
    lastStep: 1000,
    ...rest,
  }));
  const list = Buffer.from(JSON.stringify({ releases: listed }));
  return {
    'release.json': list,
    'release.json.sig': Buffer.from(sign(null, list, key).toString('base64')),
    ...Object.fromEntries(releases.map(({ version, zip }) => [`${version}.zip`, zip])),
  };
}
