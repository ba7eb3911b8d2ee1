// Brings a fresh clone to the point where it can run: packages, Node.js, a Chromium-based browser, the tools of the tests.
import { spawn, spawnSync } from 'node:child_process';
import { existsSync, readdirSync, readFileSync, renameSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';

export const top = join(import.meta.dirname, '..');

/**
 * Installs the npm packages, and goes on in the Node.js that is pinned among them: the caller's file starts again there,
 * and this call never returns. Call `needBrowser` after the build, which produces the code that finds one.
 */
export async function setUp() {
  // All programs started from here inherit it; see package/start.sh.
  process.env.MALLOC_ARENA_MAX ??= '2';
  const [major, minor] = nodeVersion();
  if (major < 20 || (major === 20 && minor < 19)) {
    stop(`Vuzo needs Node.js 20.19 or later; this is ${process.versions.node}.`);
  }
  installPackages();
  await goOnInPinnedRuntime();
}

const nodeVersion = () => process.versions.node.split('.').map(Number);

/** Returns only in the pinned Node.js, or in one as new where npm has none. */
export async function goOnInPinnedRuntime() {
  const pinned = pinnedRuntime();
  if (process.versions.node === pinned?.version) return;
  if (pinned && existsSync(pinned.program))
    await runInstead(pinned.program, [...process.execArgv, ...process.argv.slice(1)]);
  if (nodeVersion()[0] < 26) {
    stop(
      `npm has installed no Node.js for this system (${process.platform}, ${process.arch}).\nInstall Node.js 26 or later: https://nodejs.org`,
    );
  }
}

/**
 * Runs a program in place of this process: it gets the terminal and the signals, and its exit code becomes ours. It
 * ends when npm does.
 */
export function runInstead(program, options, env = process.env) {
  const child = spawn(program, options, { stdio: 'inherit', env });
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => child.kill(signal));
  // npm forwards a signal only to the shell between us, which dies without passing it on. A killed npm forwards none.
  const [parent, npm] = [process.ppid, npmProcess()];
  setInterval(() => (process.ppid !== parent || !isAlive(npm)) && child.kill(), 500).unref();
  return new Promise(() => child.on('exit', (code, signal) => process.exit(code ?? (signal ? 1 : 0))));
}

/** npm runs its scripts in a shell, which outlives it. Windows ends both at once. */
function npmProcess() {
  if (!process.env.npm_lifecycle_event || process.platform === 'win32') return process.ppid;
  const { stdout } = spawnSync('ps', ['-o', 'ppid=,comm=', '-p', process.ppid], { encoding: 'utf8' });
  const [, parent] = stdout?.match(/^\s*(\d+)\s.*sh\s*$/) ?? [];
  return Number(parent ?? process.ppid);
}

function isAlive(pid) {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}

/** The Node.js among the optional packages that fits this system, or undefined. */
export function pinnedRuntime() {
  const packages = readPackages(wanted);
  const path = Object.keys(packages[''].optionalDependencies)
    .map((name) => `node_modules/${name}`)
    .find(
      (path) => packages[path].os.includes(process.platform) && packages[path].cpu.includes(process.arch),
    );
  const program = process.platform === 'win32' ? 'node.exe' : 'node';
  return path && { path, version: packages[path].version, program: join(top, path, 'bin', program) };
}

const installed = join(top, 'node_modules', '.package-lock.json');
const wanted = join(top, 'package-lock.json');
const readPackages = (file) => JSON.parse(readFileSync(file, 'utf8')).packages;

function installPackages() {
  if (existsSync(installed) && statSync(installed).mtimeMs >= statSync(wanted).mtimeMs) return;
  if (existsSync(installed) && samePackages()) return;
  console.log('Installing packages …');
  if (process.platform === 'win32') moveRuntimeAside();
  const npm = process.platform === 'win32' ? 'npm.cmd' : 'npm';
  const done = spawnSync(npm, ['ci', '--no-audit', '--no-fund', '--loglevel=error'], {
    cwd: top,
    stdio: 'inherit',
    shell: process.platform === 'win32',
  });
  if (done.status !== 0) stop('The packages could not be installed; see above.');
}

/** A new checkout gives the lock file a new date without changing what it asks for. */
function samePackages() {
  const there = readPackages(installed);
  const runtime = pinnedRuntime()?.path;
  return Object.entries(readPackages(wanted)).every(
    ([path, { version, optional }]) =>
      path === '' || (optional && path !== runtime) || there[path]?.version === version,
  );
}

/** Windows can't delete a running program, as npm would, but it can move one. */
function moveRuntimeAside() {
  for (const file of readdirSync(top)) if (/^node-\d+\.tmp$/.test(file)) tryTo(() => rmSync(join(top, file)));
  const { program } = pinnedRuntime() ?? {};
  if (program && existsSync(program)) tryTo(() => renameSync(program, join(top, `node-${Date.now()}.tmp`)));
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

/**
 * The programs by which tests and benches see real windows, scan and check PDFs, read 2D codes, make certificates and
 * smart cards, verify signatures, serve mail and files, relay calls, build and run programs for Windows, send and check
 * DICOM images, query a database, talk to a panel, and read an encrypted package, with their packages. The check fails
 * on a program that is missing here.
 */
export const testTools = {
  Xvfb: 'xvfb',
  openbox: 'openbox',
  xdotool: 'xdotool',
  xrandr: 'x11-xserver-utils',
  xclip: 'xclip',
  dmtxread: 'dmtx-utils',
  pdftoppm: 'poppler-utils',
  pdftotext: 'poppler-utils',
  pdfimages: 'poppler-utils',
  qpdf: 'qpdf',
  openssl: 'openssl',
  xmlsec1: 'xmlsec1',
  '/usr/sbin/dovecot': 'dovecot-imapd',
  dcmsend: 'dcmtk',
  storescp: 'dcmtk',
  echoscu: 'dcmtk',
  '/usr/sbin/proftpd': 'proftpd-core',
  '/usr/lib/proftpd/mod_sftp.so': 'proftpd-mod-crypto',
  java: 'default-jre-headless',
  '/usr/share/java/preflight.jar': 'libpdfbox2-java',
  '/usr/share/java/javax.activation.jar': 'libactivation-java',
  '/usr/share/java/jaxb-api.jar': 'libjaxb-api-java',
  gdcmconv: 'libgdcm-tools',
  'softhsm2-util': 'softhsm2',
  'pkcs11-tool': 'opensc',
  opj_compress: 'libopenjp2-tools',
  turnserver: 'coturn',
  'x86_64-w64-mingw32-gcc': 'gcc-mingw-w64-x86-64-win32',
  wineserver: 'wine64',
  wine: 'wine',
  tsql: 'freetds-bin',
  // It comes with the server, whose own programs lie in a folder of their version.
  pg_ctlcluster: 'postgresql',
  'dbus-daemon': 'dbus-daemon',
  gdbus: 'libglib2.0-bin',
  '/usr/lib/python3/dist-packages/cryptography': 'python3-cryptography',
};

export async function wantTestTools() {
  const missing = () => [
    ...new Set(Object.entries(testTools).flatMap(([program, name]) => (has(program) ? [] : [name]))),
  ];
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
    env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive', LC_ALL: 'C.UTF-8' },
  };
  for (let attempt = 0; attempt < 3; attempt++) {
    await wait(5000 * attempt);
    await updatePackageLists(quiet);
    spawnSync('apt-get', ['install', '-y', '-qq', '-o', 'DPkg::Lock::Timeout=120', ...packages], quiet);
    if (isThere()) return true;
  }
  return false;
}

/** Waits up to two minutes for another apt-get. Only `install` has an option for that. */
async function updatePackageLists(quiet) {
  const started = Date.now();
  while (true) {
    const { stderr } = spawnSync('apt-get', ['update', '-qq'], {
      ...quiet,
      stdio: ['ignore', 'ignore', 'pipe'],
      encoding: 'utf8',
    });
    if (!stderr.includes('Could not get lock') || Date.now() - started > 120_000) {
      process.stderr.write(stderr);
      return;
    }
    await wait(2000);
  }
}

function tryTo(work) {
  try {
    work();
  } catch {
    // The program still runs, and goes the next time.
  }
}

const has = (program) =>
  program.startsWith('/') ? existsSync(program) : !spawnSync(program, ['--version']).error;

function stop(message) {
  console.error(message);
  process.exit(1);
}

if (process.argv[1] === import.meta.filename) await setUp();
