// npm run package: writes a ZIP that runs on this system without anything else installed, and the signed list of
// releases that installed copies read to update themselves. tools/package/README.md says how a release is made.
import { createPrivateKey, createPublicKey, generateKeyPairSync, hash, sign } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join, relative } from 'node:path';
import { parseArgs } from 'node:util';
import { pinnedRuntime, setUp, top } from './setup.mjs';

await setUp();
const { buildAll } = await import('./build.mjs');
const { packageFolders } = await import('./package/packages.mjs');
const { zip } = await import('fflate');

const { values: options } = parseArgs({
  options: {
    /** The folder of the releases. Those already in it stay listed. */
    out: { type: 'string', default: join(top, 'dist', 'package') },
    /** The maker's private Ed25519 key as PEM. Without it, a pair is made for trials. */
    key: { type: 'string' },
    /** For Windows, the companion program as it was signed. Without it, one is built. */
    companion: { type: 'string' },
    /** The addresses of the outside services, as lines of "VARIABLE=address". */
    services: { type: 'string' },
    /** In place of the one in package.json. */
    version: { type: 'string', default: JSON.parse(readFileSync(join(top, 'package.json'), 'utf8')).version },
  },
});
const { out, version } = options;
const platform = `${process.platform}-${process.arch}`;

// Parts of earlier builds may still be there.
for (const built of ['backend', 'screens', 'stamp'])
  rmSync(join(top, 'dist', built), { recursive: true, force: true });
await buildAll();
mkdirSync(out, { recursive: true });
const privateKey = createPrivateKey(readFileSync(options.key ?? trialKey()));
const bytes = await pack();
const file = `vuzo-${version}-${platform}.zip`;
writeFileSync(join(out, file), bytes);
listRelease({
  version,
  platform,
  file,
  size: bytes.length,
  sha512: hash('sha512', bytes),
  lastStep: lastStep(),
});
console.log(`${join(out, file)} (${Math.round(bytes.length / 1e6)} MB)`);

async function pack() {
  const isMac = process.platform === 'darwin';
  const root = isMac ? 'Vuzo.app/Contents' : 'Vuzo';
  const ours = `${root}/versions/${version}`;
  const files = {
    [`${root}/current`]: Buffer.from(`${version}\n`),
    ...startScript(root),
    ...(await companion(root)),
    [`${ours}/services.env`]: options.services ? readFileSync(options.services) : Buffer.alloc(0),
    [`${ours}/package.json`]: Buffer.from(JSON.stringify({ name: 'vuzo', version, type: 'module' })),
    [`${ours}/update-key.pem`]: Buffer.from(
      createPublicKey(privateKey).export({ type: 'spki', format: 'pem' }),
    ),
    [`${ours}/${process.platform === 'win32' ? 'node.exe' : 'node'}`]: executable(
      readFileSync(pinnedRuntime().program),
    ),
  };
  const folders = ['dist/backend', 'dist/screens', 'resources', ...packageFolders(join(top, 'dist/backend'))];
  for (const folder of folders) {
    for (const entry of readdirSync(join(top, folder), { recursive: true, withFileTypes: true })) {
      const path = join(entry.parentPath, entry.name);
      const name = relative(top, path).replaceAll('\\', '/');
      // A nested package that is needed has a folder of its own in the list.
      const isNested = /\/node_modules\//.test(name.slice(folder.length));
      if (entry.isFile() && !isNested && !isForDevelopers(name))
        files[`${ours}/${name}`] = readFileSync(path);
    }
  }
  return new Promise((resolve, reject) => {
    zip(files, {}, (error, data) => (error ? reject(error) : resolve(data)));
  });
}

function startScript(root) {
  const source = (name) => readFileSync(join(import.meta.dirname, 'package', name));
  if (process.platform === 'win32')
    return { [`${root}/Vuzo.cmd`]: Buffer.from(String(source('start.cmd')).replace(/\r?\n/g, '\r\n')) };
  const script = executable(source('start.sh'));
  return process.platform === 'darwin'
    ? { [`${root}/MacOS/vuzo`]: script, [`${root}/Info.plist`]: source('Info.plist') }
    : { [`${root}/vuzo`]: script };
}

/** Beside the versions, since it outlives each of them. */
async function companion(root) {
  if (process.platform !== 'win32') return {};
  const built = join(top, 'dist', 'zuv-winhelper.exe');
  if (!options.companion) await (await import('./companion.ts')).buildCompanion(built);
  return { [`${root}/zuv-winhelper.exe`]: readFileSync(options.companion ?? built) };
}

/** With the permission to run, as Unix systems store it in a ZIP. */
function executable(content) {
  return [content, { os: 3, attrs: 0o100755 << 16 }];
}

function isForDevelopers(name) {
  return (
    /\.(map|d\.[cm]?ts|tsbuildinfo)$/.test(name) ||
    // What Node.js has compiled for starts from this folder.
    name.startsWith('dist/backend/compiled/') ||
    name === 'resources/readme.png' ||
    /^node_modules\/.*\/(README|CHANGELOG|HISTORY)[^/]*$/i.test(name) ||
    // The back end reads PDFs with the build for Node.js.
    /^node_modules\/pdfjs-dist\/(build|web|types|image_decoders|legacy\/(web|image_decoders))\//.test(name)
  );
}

/** The installed copies trust the list by its signature alone. */
function listRelease(release) {
  const list = join(out, 'release.json');
  const { releases } = existsSync(list) ? JSON.parse(readFileSync(list, 'utf8')) : { releases: [] };
  const others = releases.filter((each) => each.version !== version || each.platform !== platform);
  const text = Buffer.from(JSON.stringify({ releases: [...others, release] }, null, 2));
  writeFileSync(list, text);
  writeFileSync(`${list}.sig`, sign(null, text, privateKey).toString('base64'));
}

function trialKey() {
  const file = join(top, '.data', 'trial-release-key.pem');
  if (!existsSync(file)) {
    mkdirSync(join(top, '.data'), { recursive: true });
    const { privateKey: made } = generateKeyPairSync('ed25519');
    writeFileSync(file, made.export({ type: 'pkcs8', format: 'pem' }), { mode: 0o600 });
  }
  console.log('Signed with a key for trials. A real release takes the maker’s: --key FILE');
  return file;
}

/** The number of the last schema step, which is in its file's name. */
function lastStep() {
  return Math.max(...readdirSync(join(top, 'backend/db/steps')).flatMap((name) => /^\d+/.exec(name) ?? []));
}
