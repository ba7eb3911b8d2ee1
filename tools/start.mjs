// npm start: sets up what is missing, builds what changed, and opens the application.
import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { buildAll } from './build.mjs';
import { needBrowser, setUp } from './setup.mjs';

setUp();
const out = await buildAll();
await needBrowser();
// The stand-ins of the outside services run in this process; the application only gets their addresses.
const standIns = process.argv.includes('--demo')
  ? await (await import('../dist/stand-ins/demo.mjs')).startDemoStandIns()
  : {};
if (Object.keys(standIns).length) console.log(`Stand-ins answer for ${Object.keys(standIns).join(', ')}.`);
const application = spawn(process.execPath, [join(out, 'backend', 'main.mjs'), ...process.argv.slice(2)], {
  stdio: 'inherit',
  env: { ...process.env, ...standIns },
});
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => application.kill(signal));
// npm forwards a signal only to the shell between us, which dies without passing it on.
const parent = process.ppid;
setInterval(() => process.ppid !== parent && application.kill(), 500).unref();
application.on('exit', (code, signal) => process.exit(code ?? (signal ? 1 : 0)));
