// npm run web-demo: writes the demo for the web into dist/web-demo, for any static web server.
// The back end, with a demo practice made here, runs in a worker of the page.
import { spawnSync } from 'node:child_process';
import {
  cpSync,
  existsSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { isBuiltin } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { buildAll } from './build.mjs';
import { languageBundles } from './language-bundles.mjs';
import { setUp, top } from './setup.mjs';

const web = join(top, 'web');
const common = { configFile: false, logLevel: 'warn' };
/** A codec's loader for Node.js has one, which no page comes to. */
const checks = { eval: false };

/**
 * Puts whatever each of these programs needs at its start into one file. Otherwise hundreds of small ones would have to
 * come before the first page, since the pages behind it share them in ever other ways.
 */
function inOneFile(...programs) {
  const files = new Map();
  const findModules = (context) => {
    for (const program of programs) {
      const modules = [join(top, program)];
      for (const id of modules) {
        const module = !files.has(id) && context.getModuleInfo(id);
        if (!module) continue;
        files.set(id, program.replace(/\W/g, '-'));
        modules.push(...module.importedIds);
      }
    }
  };
  const name = (id, context) => {
    if (!files.size) findModules(context);
    return files.get(id) ?? null;
  };
  return {
    preserveEntrySignatures: false,
    output: {
      codeSplitting: { includeDependenciesRecursively: false, groups: [{ name, debugName: 'programs' }] },
    },
  };
}

export async function buildWebDemo() {
  const out = join(top, 'dist', 'web-demo');
  await buildAll();
  await Promise.all([buildPages(out), buildPractice()]).then(([, practice]) =>
    writeFileSync(join(out, 'practice.zip'), practice),
  );
  return out;
}

async function buildPages(outDir) {
  // Whatever started this, a test for example.
  process.env.NODE_ENV = 'production';
  const { build } = await import('vite');
  const { default: react } = await import('@vitejs/plugin-react');
  await build({
    ...common,
    root: join(top, 'screens'),
    define: {
      'import.meta.dirname': '"/app"',
      // Vite would put an empty object in its place each time.
      'process.env': 'process.env',
      'process.env.NODE_ENV': '"production"',
      DEMO_BUILT_AT: String(Date.now()),
    },
    plugins: [react(), languageBundles(join(top, 'screens')), startPage, forBrowsers()],
    worker: {
      format: 'es',
      plugins: () => [forBrowsers()],
      rolldownOptions: { checks, ...inOneFile('web/worker.ts', 'web/back-end.ts') },
    },
    build: {
      ...{ outDir, emptyOutDir: true, target: 'chrome120', chunkSizeWarningLimit: 4000 },
      rolldownOptions: inOneFile('web/main.ts', 'screens/main.tsx'),
    },
  });
  cpSync(join(web, 'public'), outDir, { recursive: true });
  // The package looks for it beside itself.
  const codecs = 'dcmjs-native-codecs.wasm';
  cpSync(join(top, 'node_modules', 'dcmjs-codecs', 'build', codecs), join(outDir, 'assets', codecs));
}

/** Nothing in the page can reach another host. */
const policy = [
  "default-src 'self' data: blob:",
  "script-src 'self' 'wasm-unsafe-eval'",
  "style-src 'self' 'unsafe-inline'",
  "object-src 'none'",
  "base-uri 'none'",
].join('; ');

const startPage = {
  name: 'start-page',
  transformIndexHtml: {
    order: 'pre',
    handler: (html) =>
      html
        .replace('./main.tsx', '../web/main.ts')
        .replace('<head>', `<head><meta http-equiv="Content-Security-Policy" content="${policy}" />`),
  },
};

/** What a page has in place of some of our files. */
const replaced = {
  'backend/core/processes/process.ts': 'tasks-in-page.ts',
  'backend/core/processes/worker.ts': 'tasks-in-page.ts',
  'screens/data/socket.ts': 'socket.ts',
  'stand-ins/harness.ts': 'stand-in.ts',
};

/** In place of modules of Node.js that packages name without "node:". */
const packages = { path: 'path-browserify', stream: 'readable-stream' };

/** Packages that talk to networks, programs and devices, or are too large for what a visitor does. */
const absent =
  /^(@fastify\/.*|@napi-rs\/keyring|basic-ftp|fastify|hunspell-asm|imapflow|koffi|nodemailer(\/.*)?|pg|puppeteer-core|sharp|ssh2|ws)$/;

/**
 * A module of which a page has only a part, or nothing. As CommonJS it may lack what others import from it: that fails
 * when it is used.
 */
const partial = (name, file) => `
  const refusal = { name: 'Refusal', code: 'not_in_web_demo', detail: {} };
  const missing = (part) => function () {
    throw Object.assign(new Error(\`${name}: a page has no \${part}\`), refusal);
  };
  const isAsked = (part) => typeof part === 'string' && part !== '__esModule' && part !== 'then';
  const rest = new Proxy({}, { get: (_, part) => (isAsked(part) ? missing(part) : undefined) });
  module.exports = Object.assign(Object.create(rest), ${file ? `require(${JSON.stringify(file)})` : '{}'});`;

/** Gives the back end what a page has in place of Node.js: the modules in web/node/. */
const forBrowsers = () => ({
  name: 'for-browsers',
  enforce: 'pre',
  async resolveId(id, importer, options) {
    if (absent.test(id)) return `\0partial:${id}.cjs`;
    if (packages[id]) return this.resolve(packages[id], importer, { ...options, skipSelf: true });
    if (id.startsWith('node:') || (isBuiltin(id) && !existsSync(join(top, 'node_modules', id)))) {
      const file = join(web, 'node', `${id.replace('node:', '')}.ts`);
      // It waits for its WebAssembly, which CommonJS can't.
      return id === 'node:sqlite' ? file : `\0partial:${id}.cjs`;
    }
    if (!/^[#.]/.test(id) || importer?.startsWith(web)) return null;
    const found = await this.resolve(id, importer, { ...options, skipSelf: true });
    const instead = found && replaced[found.id.slice(top.length + 1).replaceAll('\\', '/')];
    return instead ? join(web, instead) : found;
  },
  load(id) {
    const name = /^\0partial:(.*)\.cjs$/.exec(id)?.[1];
    const file = name && join(web, 'node', `${name.replace('node:', '')}.ts`);
    return name && partial(name, existsSync(file) && file);
  },
});

/** Seeds the demo practice in a process of its own. Returns its files and our resources as a ZIP. */
async function buildPractice() {
  const folder = mkdtempSync(join(tmpdir(), 'vuzo-web-demo-'));
  try {
    const { build } = await import('vite');
    const program = join(top, 'dist', 'web-demo-practice');
    await build({
      ...common,
      root: top,
      build: {
        ssr: join(web, 'practice.ts'),
        outDir: program,
        target: 'node26',
        rolldownOptions: { output: { entryFileNames: '[name].mjs' } },
      },
    });
    const { status, stderr } = spawnSync(process.execPath, [join(program, 'practice.mjs'), folder]);
    if (status !== 0) throw new Error(`The demo practice could not be created:\n${stderr}`);
    const { zipSync } = await import('fflate');
    const { 'app/resources/readme.png': _, ...resources } = filesOf(join(top, 'resources'), 'app/resources');
    const description = new Uint8Array(readFileSync(join(top, 'package.json')));
    const files = { ...filesOf(folder, 'data'), ...resources, 'app/package.json': description };
    return zipSync(files, { level: 9 });
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

const filesOf = (folder, name) =>
  Object.fromEntries(
    readdirSync(folder, { recursive: true })
      .map((file) => [`${name}/${file.replaceAll('\\', '/')}`, join(folder, file)])
      .filter(([, path]) => statSync(path).isFile())
      .map(([file, path]) => [file, new Uint8Array(readFileSync(path))]),
  );

if (process.argv[1] === import.meta.filename) {
  await setUp();
  console.log(`The demo for the web is in ${await buildWebDemo()}`);
}
