import type { Desktop } from './desktop.ts';
import { ScreenServer, type ServerOptions } from './server.ts';

export interface DesktopOptions extends ServerOptions {
  /** Where the windows keep their browser profile. */
  dataFolder: string;
  /** No window, whatever the machine could show. */
  headless?: boolean;
}

/** The toolkit over the installed Chromium, Chrome or Edge. */
export async function openDesktop(options: DesktopOptions): Promise<Desktop> {
  const server = new ScreenServer(options);
  await server.listen();
  return {
    hasDisplay: !options.headless && hasDisplay(),
    address: (path = '/') => server.entrance(path),
    send: (windowKey, event, payload) => server.bridge.send(windowKey, event, payload),
    serveBytes: (prefix, handler) => server.serveBytes(prefix, handler),
    close: () => server.close(),
  } as Desktop;
}

function hasDisplay(): boolean {
  return process.platform !== 'linux' || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);
}
