// npm start: sets up what is missing, builds what changed, and opens the application.
import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { parseArgs } from 'node:util';
import { buildAll } from './build.mjs';
import { needBrowser, runInstead, setUp, top } from './setup.mjs';

await setUp();
const out = await buildAll();
await needBrowser();
const options = process.argv.slice(2);
const { demo, data } = parseArgs({ options: { data: { type: 'string' } }, strict: false }).values;
// A real doctor must never be paid by a stand-in, or back up to one. So the demo has a data folder of its own.
const demoData = data ?? join(top, '.demo-data');
if (demo && !data) options.push('--data', demoData);
const doctorsFolder = data && join(data, 'doctors');
const hasRealDoctor =
  doctorsFolder &&
  existsSync(doctorsFolder) &&
  readdirSync(doctorsFolder).some((code) => !code.startsWith('99'));
// The stand-ins of the outside services run in this process; the application only gets their addresses.
const standIns =
  demo && !hasRealDoctor
    ? await (await import('../dist/stand-ins/demo.mjs')).startDemoStandIns(
        join(demoData, 'online-agenda.json'),
      )
    : {};
if (Object.keys(standIns).length) console.log(`Stand-ins answer for ${Object.keys(standIns).join(', ')}.`);
// The demo can be handed over to a service on every system, and registers none with Windows.
const companion = Object.keys(standIns).length
  ? {
      VUZO_COMPANION: join(top, 'stand-ins', 'companion', 'companion.ts'),
      VUZO_COMPANION_STATE: join(demoData, 'companion'),
    }
  : {};
await runInstead(process.execPath, [join(out, 'backend', 'main.mjs'), ...options], {
  ...companion,
  ...process.env,
  ...standIns,
});
