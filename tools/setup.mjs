// Brings a fresh clone to the point where it can run: packages, a Chromium-based browser, the tools of the tests.
import { spawnSync } from 'node:child_process';
import { existsSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';

export const top = join(import.meta.dirname, '..');

/** Installs the npm packages. Call `needBrowser` after the build, which produces the code that finds one. */
export function setUp() {
  const [major, minor] = process.versions.node.split('.').map(Number);
  if (major < 20 || (major === 20 && minor < 19)) {
    stop(`Vuzo needs Node.js 20.19 or later; this is ${process.versions.node}.`);
  }
  installPackages();
}

function installPackages() {
  const installed = join(top, 'node_modules', '.package-lock.json');
  const wanted = join(top, 'package-lock.json');
  if (existsSync(installed) && statSync(installed).mtimeMs >= statSync(wanted).mtimeMs) return;
  if (existsSync(installed) && samePackages(installed, wanted)) return;
  console.log('Installing packages …');
  const npm = process.platform === 'win32' ? 'npm.cmd' : 'npm';
  const done = spawnSync(npm, ['ci', '--no-audit', '--no-fund', '--loglevel=error'], {
    cwd: top,
    stdio: 'inherit',
    shell: process.platform === 'win32',
  });
  if (done.status !== 0) stop('The packages could not be installed; see above.');
}

/** A new checkout gives the lock file a new date without changing what it asks for. */
function samePackages(installed, wanted) {
  const read = (file) => JSON.parse(readFileSync(file, 'utf8')).packages;
  const [there, asked] = [read(installed), read(wanted)];
  return Object.entries(asked).every(
    ([path, { version, optional }]) => path === '' || optional || there[path]?.version === version,
  );
}

export async function needBrowser() {
  const { findBrowser } = await import('../dist/backend/browser.mjs');
  const found = () => {
    try {
      return findBrowser();
    } catch (error) {
      if (process.env.VUZO_BROWSER) stop(error.message);
      return null;
    }
  };
  if (found()) return;
  if (await installOnDebian(['chromium', 'fonts-liberation'], found)) return;
  const how = {
    win32: 'Install Google Chrome or Microsoft Edge.',
    darwin: 'Install Google Chrome: https://www.google.com/chrome',
  };
  stop(
    `Vuzo shows its windows with Chromium, Chrome or Edge, and found none.\n${
      how[process.platform] ??
      'Install it with your package manager, on Debian: sudo apt-get install chromium'
    }\nA browser in another place is named by the environment variable VUZO_BROWSER.`,
  );
}

/** The programs by which tests and benches see real windows, scan and check PDFs, read 2D codes, make certificates, verify signatures and serve mail, with their packages. */
const testTools = {
  Xvfb: 'xvfb',
  openbox: 'openbox',
  xdotool: 'xdotool',
  dmtxread: 'dmtx-utils',
  pdftoppm: 'poppler-utils',
  qpdf: 'qpdf',
  openssl: 'openssl',
  xmlsec1: 'xmlsec1',
  '/usr/sbin/dovecot': 'dovecot-imapd',
};

export async function wantTestTools() {
  const missing = () => Object.entries(testTools).flatMap(([program, name]) => (has(program) ? [] : [name]));
  const complete = () => !missing().length;
  if (complete() || (await installOnDebian(missing(), complete))) return;
  console.warn(
    `Some tests can't run on this machine. On Debian: sudo apt-get install ${missing().join(' ')}`,
  );
}

/** Installs Debian packages where that is permitted. Returns the result of `isThere` afterwards. */
async function installOnDebian(packages, isThere) {
  if (process.platform !== 'linux' || process.getuid() !== 0 || !has('apt-get')) return false;
  console.log(`Installing ${packages.join(', ')} …`);
  const quiet = {
    stdio: ['ignore', 'ignore', 'inherit'],
    env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
  };
  for (let attempt = 0; attempt < 3; attempt++) {
    await wait(5000 * attempt);
    spawnSync('apt-get', ['update', '-qq'], quiet);
    spawnSync('apt-get', ['install', '-y', '-qq', ...packages], quiet);
    if (isThere()) return true;
  }
  return false;
}

const has = (program) => !spawnSync(program, ['--version']).error;

function stop(message) {
  console.error(message);
  process.exit(1);
}
