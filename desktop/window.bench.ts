/*
 * Times an application window from the call of open until its page's first message reaches the
 * back end, and a plain browser window until its page has asked a minimal server. Each of the two
 * functions makes one complete run, cleans up after itself and returns milliseconds. They share a
 * temporary folder, in which the bare browser has a profile of its own, and only the second
 * comparison is returned.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { compare, type Figure } from '../tools/compare.ts';
import { findBrowser, sandboxArguments } from './browser.ts';
import { ScreenServer } from './server.ts';
import { missingTools, startScreen } from './testing.ts';
import { ApplicationWindows } from './windows.ts';

/** From nothing to a page that has called the back end, against a bare window whose page has asked its server. */
export async function bench(): Promise<Figure[]> {
  if (missingTools.length) {
    console.error(`Windows are not measured here, for want of ${missingTools.join(', ')}.`);
    return [];
  }
  const endScreen = await startScreen();
  const folder = await mkdtemp(join(tmpdir(), 'window-bench-'));
  await writeFile(join(folder, 'index.html'), '<title>Vuzo</title><script src="/page.js"></script><h1>Vuzo');
  await writeFile(
    join(folder, 'page.js'),
    `const address = 'ws://' + location.host + '/bridge?window=' + sessionStorage.getItem('vuzo-window');
    const socket = new WebSocket(address);
    socket.onopen = () => socket.send('{"call":"ready"}');`,
  );

  const ours = async () => {
    // The promise's executor runs at once, so the real function is in place before the server can
    // get a call.
    let ready = () => {};
    const called = new Promise<void>((settle) => {
      ready = settle;
    });
    const server = new ScreenServer({ screens: folder, answer: async () => ready() });
    await server.listen();
    const windows = new ApplicationWindows(server, {
      dataFolder: folder,
      hasDisplay: true,
      openAddress: async () => {},
    });
    const before = performance.now();
    // Not awaited yet: the clock stops at the page's call, which needn't coincide with the end of
    // open. It is awaited later, so that close doesn't interrupt it.
    const opened = windows.open({ path: '/', width: 1000, height: 700 });
    await called;
    const time = performance.now() - before;
    await opened;
    await windows.close();
    server.close();
    return time;
  };

  const bare = async () => {
    const server = createServer((request, response) => {
      // The server object itself carries the event for which the run waits below.
      if (request.url === '/ready') server.emit('ready');
      response.setHeader('Content-Type', 'text/html');
      response.end('<title>Vuzo</title><script>fetch("/ready")</script><h1>Vuzo');
    }).listen(0, '127.0.0.1');
    await once(server, 'listening');
    const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
    const before = performance.now();
    const profile = `--user-data-dir=${join(folder, 'bare')}`;
    const browser = spawn(
      findBrowser(),
      [`--app=${address}`, profile, '--no-first-run', ...sandboxArguments],
      {
        stdio: 'ignore',
      },
    );
    await once(server, 'ready');
    const time = performance.now() - before;
    browser.kill();
    // The next run uses the same profile, and a browser still running on it would take the new
    // start over.
    await once(browser, 'exit');
    server.close();
    // close only stops new connections; those that the browser kept open are ended here.
    server.closeAllConnections();
    return time;
  };

  // Its figure is dropped. The folder stays, so the comparison after it finds profiles that exist
  // already.
  await compare('warm-up', ours, bare, 1);
  const figure = await compare('window', ours, bare, 9);
  endScreen();
  await rm(folder, { recursive: true, force: true });
  return [figure];
}
