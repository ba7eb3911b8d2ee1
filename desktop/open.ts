import type { Bounds, Desktop } from './desktop.ts';
import { HiddenBrowser } from './hidden.ts';
import { openNative } from './native/native.ts';
import { ScreenServer, type ServerOptions } from './server.ts';
import { SharingBrowsers } from './sharing.ts';
import { ApplicationWindows } from './windows.ts';

export interface DesktopOptions extends ServerOptions {
  /** Where the windows keep their browser profile. */
  dataFolder: string;
  /** The folder with which the application is started, if that leads to another one. */
  startFolder?: string;
  /** Opens no window, even if there is a display. */
  headless?: boolean;
  /** The first window's bounds. With a display, its browser starts at once. */
  firstWindow?: Partial<Bounds>;
}

/** The toolkit over the installed Chromium, Chrome or Edge. */
export async function openDesktop(options: DesktopOptions): Promise<Desktop> {
  const server = new ScreenServer(options);
  await server.listen();
  const hasDisplay = !options.headless && hasScreen();
  const openAddress = (address: string) => native.shell.openAddress(address);
  const identify = (browser: number) => native.identifyWindows(browser);
  const windows = new ApplicationWindows(server, { ...options, hasDisplay, openAddress, identify });
  if (hasDisplay && options.firstWindow) windows.prepare(options.firstWindow);
  const native = await openNative({ ...options, applicationName: 'Vuzo' }).catch(async (error) => {
    await windows.close();
    throw error;
  });
  const hidden = new HiddenBrowser(server.port);
  const sharing = new SharingBrowsers(server, native.input, hasDisplay);
  return {
    ...native,
    hasDisplay,
    windows,
    sites: windows.sites,
    sharing,
    hidden,
    address: (path = '/') => server.entrance(path),
    send: (windowKey, event, payload) => server.bridge.send(windowKey, event, payload),
    close: async () => {
      await Promise.all([windows.close(), sharing.close(), hidden.close()]);
      await native.close();
      server.close();
    },
  };
}

export function hasScreen(): boolean {
  return process.platform !== 'linux' || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);
}
