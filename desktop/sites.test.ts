/*
 * Drives site windows in a real browser on a virtual display, against two local web servers, one
 * for the site itself and one for a foreign site. Display, servers and data folder last for the
 * whole suite, while each test gets a new ScreenServer and new ApplicationWindows. The served page
 * notes in globals what it found when its script ran, and the tests read these notes through run.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import http, { type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import type { SiteOptions } from './desktop.ts';
import { ScreenServer } from './server.ts';
import { missingTools, startScreen } from './testing.ts';
import { ApplicationWindows } from './windows.ts';

/**
 * Tries again until the check stops throwing; the default limit of one second is short for a
 * browser that has to start.
 */
const waitFor = (check: () => unknown) => vi.waitFor(check, 60_000);

describe.skipIf(missingTools.length)('websites', () => {
  let endScreen: () => void;
  let folder: string;
  const websites = [http.createServer(answerPage), http.createServer(answerPage)];
  /** Two ports of one host: other origins, whose pages may share a process. */
  let own: string;
  let foreign: string;
  let server: ScreenServer;
  let windows: ApplicationWindows;
  const openAddress = vi.fn(async (_address: string) => {});

  beforeAll(async () => {
    endScreen = await startScreen();
    folder = await mkdtemp(join(tmpdir(), 'sites-'));
    await writeFile(join(folder, 'index.html'), '<title>Vuzo</title>');
    // Port 0 lets the system pick free ports, so the origins are known only now. answerPage reads
    // foreign when a request arrives, which is after this.
    [own, foreign] = (await Promise.all(
      websites.map(async (website) => {
        await new Promise<void>((settle) => website.listen(0, settle));
        return `http://localhost:${(website.address() as AddressInfo).port}`;
      }),
    )) as [string, string];
  });
  afterAll(async () => {
    endScreen();
    for (const website of websites) website.close();
    // The browser may still be writing.
    await rm(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 });
  });

  function answerPage({ url = '/', headers }: IncomingMessage, response: ServerResponse) {
    // Takes a window that was opened at its own origin over to the foreign one.
    if (url === '/away') return response.writeHead(302, { location: `${foreign}/` }).end();
    if (url === '/sign-in') response.setHeader('set-cookie', 'session=signed-in; Path=/');
    response.setHeader('content-type', 'text/html');
    // What each page finds when its first script runs. An embedded one tells it, and tries to ask us.
    response.end(`<title>Site</title><script>
      window.found = window.token ?? null;
      window.cookie = ${JSON.stringify(headers.cookie ?? '')};
      window.onmessage = ({ data }) => { window.embedded = data; };
      if (top !== window) {
        const channels = Object.keys(window).filter((name) => /^vuzo/.test(name));
        for (const name of channels) window[name](JSON.stringify({ id: 1, name: 'double', values: [1] }));
        parent.postMessage({ found, channels: channels.length }, '*');
      }
    </script>${url === '/embeds' ? `<iframe src="${foreign}/"></iframe>` : ''}`);
  }

  // Assigns the shared variables, so a test can call stop and start midway and afterEach still
  // closes what runs at the end.
  const start = async () => {
    server = new ScreenServer({ screens: folder, answer: async () => {} });
    await server.listen();
    windows = new ApplicationWindows(server, { dataFolder: folder, hasDisplay: true, openAddress });
    return windows.open({ path: '/' });
  };
  const stop = async () => {
    await windows.close();
    server.close();
  };
  beforeEach(start);
  afterEach(stop);

  const open = (path: string, options: Partial<SiteOptions> = {}) =>
    windows.sites.open({ storage: 'doctor-1', address: own + path, origins: [own], ...options });

  it('keeps a sign-in over a restart, for its own storage only', async () => {
    await (await open('/sign-in')).close();
    const again = await open('/');
    expect(await again.run('cookie')).toBe('session=signed-in');
    // The cookie has no expiry date, so a browser would normally forget it when it ends; here it
    // has to survive in the data folder.
    await stop();
    // The application's window, which hides the origin of the same name in this test; the helper
    // open still uses the origin.
    const own = await start();
    const [after, colleague] = [await open('/'), await open('/', { storage: 'doctor-2' })];
    expect([await after.run('cookie'), await colleague.run('cookie')]).toEqual(['session=signed-in', '']);
    expect(windows.list()).toEqual([own]);

    // Both commands name the same address, yet each may change only the storage of its own window.
    // The reload is needed because the global cookie holds what the last request sent.
    await after.setCookies([{ url: after.address(), name: 'session', value: null }]);
    await colleague.setCookies([{ url: after.address(), name: 'session', value: 'given' }]);
    await Promise.all([after.reload(), colleague.reload()]);
    expect([await after.run('cookie'), await colleague.run('cookie')]).toEqual(['', 'session=given']);
  });

  it('gives token and calls to its own pages, and to no site that they embed or lead to', async () => {
    const double = vi.fn((value: unknown) => Number(value) * 2);
    const options = {
      title: 'Marie Weber',
      start: {
        script:
          '(data, call) => { window.token = data.token; window.double = (value) => call("double", value); }',
        data: { token: 'secret' },
        calls: { double },
      },
    };
    const site = await open('/embeds', options);
    expect(await site.run('found')).toBe('secret');
    // The embedded page reports after it has tried to call double, so the next line checks an
    // attempt that was made. The number of channels it saw is left open, as it depends on whether
    // the two pages share a process.
    await waitFor(async () => expect(await site.run('embedded')).toMatchObject({ found: null }));
    expect(double).not.toHaveBeenCalled();
    // A full round trip: 21 goes out through the binding, and 42 comes back as the value of the
    // page's promise.
    expect(await site.run('double(21)')).toBe(42);
    await site.startWith({ token: 'renewed' });
    await site.reload();
    expect(await site.run('found')).toBe('renewed');
    expect(await site.run('document.title')).toBe('Marie Weber · Site');
    await site.style('body { color: rgb(1, 2, 3) }');
    expect(await site.run('getComputedStyle(document.body).color')).toBe('rgb(1, 2, 3)');
    await site.zoom(125);
    await site.reload();
    // The zoom is applied after the page's DOMContentLoaded, for which reload waits too, so the
    // style may come a moment later than the reload settles.
    await waitFor(async () => expect(await site.run('document.documentElement.style.zoom')).toBe('1.25'));

    double.mockClear();
    const onPage = vi.fn();
    const away = await open('/away', { ...options, onPage });
    // onPage is told of foreign pages as well, with their address; what is refused there is run,
    // as the next line shows.
    await waitFor(() => expect(onPage).toHaveBeenCalledWith(away, `${foreign}/`));
    await expect(away.run('document.title')).rejects.toThrow('another site');
    expect(double).not.toHaveBeenCalled();
  });

  it('stays on its page for a blocked address, lets no popup stand, and tells of a page that fails', async () => {
    const onFailed = vi.fn();
    const takesPopup = vi.fn((address: string) => address.endsWith('/taken'));
    const blocks = (address: string) => address.endsWith('/callback');
    const site = await open('/', { blocks, takesPopup, onFailed });
    await site.run(`(location.href = '/callback', 0)`);
    await site.run(`(location.href = 'http://vuzo.localhost/', 0)`);
    // Ending on 0 gives run a plain number to hand back instead of a window object.
    await site.run(`(window.open('${foreign}/popup'), 0)`);
    await waitFor(() => expect(openAddress).toHaveBeenCalledWith(`${foreign}/popup`));
    await site.run(`(window.open('${foreign}/taken'), 0)`);
    await waitFor(() => expect(takesPopup).toHaveReturnedWith(true));
    // The second popup went to takesPopup, which returned true, so the count stays at the one that
    // it declined.
    expect(openAddress).toHaveBeenCalledTimes(1);
    expect(await site.run('location.pathname')).toBe('/');
    await site.goTo('http://nowhere.invalid/').catch(() => {});
    // Exactly one report: the navigation to the blocked address was answered without content, and
    // that counts as aborted, not failed. Names under "invalid" are reserved and never resolve.
    await waitFor(() => expect(onFailed.mock.calls).toEqual([[expect.stringContaining('ERR_')]]));
    const closed = vi.fn();
    site.onClosed(closed);
    // The list holds the application's windows only, so this closes the last of them, and the
    // site's window has to go with it.
    await windows.list()[0]!.close();
    await waitFor(() => expect(closed).toHaveBeenCalledOnce());
  });
});
