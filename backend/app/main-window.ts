import type { Bounds, DesktopWindow } from '#desktop/desktop.ts';
import { desktop } from '../core/processes/desktop.ts';
import { countOtherComputers } from '../server/other-computers.ts';
import { saveBeforeClose } from '../workstation/save-before-close.ts';
import { getWindowSize, setWindowSize } from '../workstation/settings.ts';

let isOffered = false;
let opening: Promise<void> | undefined;
/** A video consultation has a window too, which stays open without this one. */
let mainWindow: DesktopWindow | undefined;

/** Raises the main window, or opens it at a page. */
export async function showMainWindow(path = '/'): Promise<void> {
  isOffered = true;
  if (!mainWindow && !opening) {
    opening = openMainWindow(path).finally(() => {
      opening = undefined;
    });
    return opening;
  }
  // The user may start the application again while its window opens, and may have minimised that window.
  await opening;
  await mainWindow?.show();
}

/** Handles a second start of the application. Returns the message that the second process prints. */
export function showAgain(): string {
  if (!isOffered) return 'it is still starting, or has no window and told the address for a browser';
  void showMainWindow();
  return 'its window is shown';
}

const CRASHES_IN_A_MINUTE = 3;
let crashes: number[] = [];

/** Opens the window again. Returns false if it can't. */
export async function showAfterCrash(): Promise<boolean> {
  const now = Date.now();
  crashes = [...crashes.filter((at) => at > now - 60_000), now];
  console.error('[vuzo] the browser of the windows has crashed');
  if (crashes.length >= CRASHES_IN_A_MINUTE) return false;
  try {
    await showMainWindow();
    return true;
  } catch (error) {
    console.error('[vuzo] the window could not be opened again:', error);
    return false;
  }
}

export const mainWindowBounds = (): Bounds => ({
  ...getWindowSize(),
  left: numberOf(process.env.WINDOW_X),
  top: numberOf(process.env.WINDOW_Y),
});

async function openMainWindow(path: string): Promise<void> {
  const window = await desktop().windows.open({ path, ...mainWindowBounds() });
  mainWindow = window;
  window.onClosed(() => {
    mainWindow = undefined;
  });
  // On macOS the application goes on without a window.
  saveBeforeClose(window, process.platform === 'darwin' ? () => 0 : countOtherComputers);
  if (getWindowSize().isMaximized) await window.setState('maximized');
  let resting: NodeJS.Timeout | undefined;
  window.onResize((bounds) => {
    clearTimeout(resting);
    // If the window has closed meanwhile, the stored size stays as it is.
    resting = setTimeout(() => keepSize(window, bounds).catch(() => {}), 1000).unref();
  });
}

async function keepSize(window: DesktopWindow, { width, height }: Bounds): Promise<void> {
  if ((await window.state()) === 'maximized') setWindowSize({ ...getWindowSize(), isMaximized: true });
  else if (width > 640 && height > 480) setWindowSize({ width, height });
}

const numberOf = (text: string | undefined) =>
  text && Number.isFinite(Number(text)) ? Number(text) : undefined;
