// Builds the screens and the back end into dist/. Does nothing when the sources are as they were.

import { createHash } from 'node:crypto';
import { mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { languageBundles } from './language-bundles.mjs';
import { goOnInPinnedRuntime, top } from './setup.mjs';

const sources = [
  'backend',
  'desktop',
  'rules',
  'screens',
  'shared',
  'stand-ins',
  'package-lock.json',
  'tools/build.mjs',
  'tools/language-bundles.mjs',
];

/** The bundles' entry points: the back end, its workers and its child processes. */
const programs = () => ({
  browser: join(top, 'desktop', 'browser.ts'),
  ...Object.fromEntries(
    readdirSync(join(top, 'backend'), { recursive: true })
      .map((file) => file.replaceAll('\\', '/'))
      .filter((file) => file === 'main.ts' || /\.(worker|child)\.ts$/.test(file))
      .map((file) => [programName(file), join(top, 'backend', file)]),
  ),
});

/** "billing/history/history.worker.ts" becomes "billing-history.worker": the feature, then the file's name. */
const programName = (file) => file.replace(/\.ts$/, '').replace(/\/(.*\/)?/, '-');

/** Every start loads these. Bundled, they are a few files in place of hundreds, which Node.js loads much faster. */
export const startUpPackages = ['croner', 'hashids', 'puppeteer-core', 'ws', 'zod'];

/** The other packages are loaded from node_modules, most of them on first use. */
const unbundledPackages = () =>
  Object.keys(JSON.parse(readFileSync(join(top, 'package.json'), 'utf8')).dependencies).filter(
    (name) => !startUpPackages.includes(name),
  );

/**
 * Puppeteer loads 1.6 MB of proxy support at once, only to download browsers. The application drives an installed one.
 */
const withoutDownloadProxy = {
  name: 'without-download-proxy',
  enforce: 'pre',
  resolveId: (id, importer) =>
    id === 'proxy-agent' && importer.includes('@puppeteer') ? '\0no-proxy' : null,
  load: (id) => (id === '\0no-proxy' ? 'export const ProxyAgent = undefined;' : null),
};

export async function buildAll() {
  const out = join(top, 'dist');
  mkdirSync(out, { recursive: true });
  // A second build waits here, and then finds its work done. The system frees the lock of a killed process.
  const { DatabaseSync } = await import('node:sqlite');
  const lock = new DatabaseSync(join(out, 'lock'), { timeout: 600_000 });
  lock.exec('BEGIN EXCLUSIVE');
  try {
    await buildInto(out);
  } finally {
    lock.close();
  }
  return out;
}

async function buildInto(out) {
  const stamp = join(out, 'stamp');
  const wanted = fingerprint();
  if (readIfThere(stamp) === wanted) return;
  console.log('Building …');
  const began = Date.now();
  rmSync(stamp, { force: true });
  const { build } = await import('vite');
  const { default: react } = await import('@vitejs/plugin-react');
  const common = { configFile: false, logLevel: 'warn', root: top };
  await Promise.all([
    build({
      ...common,
      root: join(top, 'screens'),
      plugins: [react(), languageBundles(join(top, 'screens'))],
      build: {
        outDir: join(out, 'screens'),
        emptyOutDir: false,
        target: 'chrome120',
        chunkSizeWarningLimit: 4000,
      },
    }),
    build({
      ...common,
      plugins: [withoutDownloadProxy],
      ssr: { noExternal: true, external: unbundledPackages() },
      build: {
        ssr: true,
        outDir: join(out, 'backend'),
        emptyOutDir: false,
        target: 'node26',
        sourcemap: true,
        rolldownOptions: {
          input: programs(),
          output: { entryFileNames: '[name].mjs', chunkFileNames: '[name]-[hash].mjs' },
        },
      },
    }),
    build({
      ...common,
      build: {
        ssr: join(top, 'stand-ins', 'demo.ts'),
        outDir: join(out, 'stand-ins'),
        emptyOutDir: false,
        target: 'node26',
        rolldownOptions: { output: { entryFileNames: '[name].mjs' } },
      },
    }),
  ]);
  for (const folder of ['backend', 'screens', 'stand-ins']) removeEarlierBuilds(join(out, folder), began);
  writeFileSync(stamp, wanted);
}

/** Chunks, which have a hash in their name, stay for an hour: tests that began with an earlier build still load them. */
function removeEarlierBuilds(folder, began) {
  for (const entry of readdirSync(folder, { recursive: true, withFileTypes: true })) {
    const path = join(entry.parentPath, entry.name);
    const keptMs = /-[\w-]{8}\.\w+(\.map)?$/.test(entry.name) ? 3_600_000 : 0;
    // Not the date of modification: some systems copy that along with a file.
    const written = entry.isFile() && statSync(path, { throwIfNoEntry: false })?.ctimeMs;
    if (written && written < began - keptMs) rmSync(path, { force: true });
  }
}

function fingerprint() {
  const hash = createHash('sha256');
  for (const source of sources) {
    const path = join(top, source);
    const info = statSync(path, { throwIfNoEntry: false });
    if (!info) continue;
    const files = info.isDirectory() ? readdirSync(path, { recursive: true }).sort() : [''];
    for (const file of files) {
      if (/\.(test|bench)\.tsx?$/.test(file)) continue;
      const { size, mtimeMs } = statSync(join(path, file));
      hash.update(`${source}/${file} ${size} ${mtimeMs}\n`);
    }
  }
  return hash.digest('hex');
}

function readIfThere(file) {
  try {
    return readFileSync(file, 'utf8');
  } catch {
    return null;
  }
}

if (process.argv[1] === import.meta.filename) {
  await goOnInPinnedRuntime();
  await buildAll();
}
