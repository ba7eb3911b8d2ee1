// npm run bench [NAME]: measures, and prints one JSON line per figure.
import { readdirSync } from 'node:fs';
import { basename, join } from 'node:path';
import { buildAll } from './build.mjs';
import { needBrowser, setUp, top, wantTestTools } from './setup.mjs';

await setUp();
await buildAll();
await needBrowser();
await wantTestTools();
const { createServer } = await import('vite');
const wanted = process.argv[2];
const benches = ['backend', 'desktop', 'rules', 'screens', 'shared', 'tests']
  .flatMap((folder) => readdirSync(join(top, folder), { recursive: true }).map((file) => join(folder, file)))
  .filter((file) => file.endsWith('.bench.ts') && (!wanted || basename(file) === `${wanted}.bench.ts`));
if (!benches.length) {
  console.error(`There is no bench named ${wanted}.`);
  process.exit(1);
}
const vite = await createServer({
  configFile: false,
  root: top,
  logLevel: 'error',
  server: { middlewareMode: true, ws: false },
  optimizeDeps: { noDiscovery: true },
});
// Only the figures go to the standard output.
const say = console.log;
// `say` holds the real console.log and must be taken before this line. Whatever a bench itself
// logs then goes to the standard error.
console.log = console.error;
/**
 * JSON.stringify hands over nested values too. Numbers keep three significant digits: 0.012345
 * becomes 0.0123, and 1234.5 becomes 1230.
 */
const rounded = (value) => (typeof value === 'number' ? Number(value.toPrecision(3)) : value);
for (const file of benches) {
  try {
    // Vite takes a path from the root with forward slashes, which `join` doesn't give on Windows.
    const { bench } = await vite.ssrLoadModule(`/${file.replaceAll('\\', '/')}`);
    for (const figure of await bench()) say(JSON.stringify(figure, (_, value) => rounded(value)));
  } catch (error) {
    console.error(`${file} has failed:`, error);
    // The other benches still run. The exit at the end names no code, so this 1 stays.
    process.exitCode = 1;
  }
}
await vite.close();
process.exit();
