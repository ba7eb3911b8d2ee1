import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { delimiter, join } from 'node:path';

/** The code of the error for a computer without one. */
export const NO_BROWSER = 'NO_BROWSER';

/** The code of the error for one that shows its page and takes no orders, as a policy can demand. */
export const UNDRIVEN_BROWSER = 'UNDRIVEN_BROWSER';

/** Finds the installed Chromium, Chrome or Edge. VUZO_BROWSER overrides it. */
export function findBrowser(): string {
  const chosen = process.env.VUZO_BROWSER;
  if (chosen) {
    if (!existsSync(chosen)) throw new Error(`VUZO_BROWSER names no file: ${chosen}`);
    return chosen;
  }
  const found = [...onPath(), ...atUsualPlaces()].find((file) => existsSync(file));
  if (!found) {
    const message = 'No Chromium, Chrome or Edge found. Install one, or name it in VUZO_BROWSER.';
    throw Object.assign(new Error(message), { code: NO_BROWSER });
  }
  return found;
}

/** Chromium's sandbox doesn't run as root, which only servers and containers use. */
export const sandboxArguments = process.getuid?.() === 0 ? ['--no-sandbox'] : [];

function onPath(): string[] {
  const names =
    process.platform === 'win32'
      ? ['chrome.exe', 'msedge.exe']
      : ['chromium', 'chromium-browser', 'google-chrome-stable', 'google-chrome', 'microsoft-edge'];
  const folders = (process.env.PATH ?? '').split(delimiter).filter(Boolean);
  return names.flatMap((name) => folders.map((folder) => join(folder, name)));
}

function atUsualPlaces(): string[] {
  if (process.platform === 'win32') {
    const { ProgramFiles, 'ProgramFiles(x86)': ProgramFilesX86, LOCALAPPDATA } = process.env;
    const roots = [ProgramFiles, ProgramFilesX86, LOCALAPPDATA].filter((root) => root !== undefined);
    const programs = ['Google/Chrome/Application/chrome.exe', 'Chromium/Application/chrome.exe'];
    // Every Windows has Edge; whoever installed another browser prefers it.
    return [...programs, 'Microsoft/Edge/Application/msedge.exe'].flatMap((program) =>
      roots.map((root) => join(root, program)),
    );
  }
  if (process.platform === 'darwin') {
    return ['Google Chrome', 'Chromium', 'Microsoft Edge'].flatMap((name) =>
      ['/Applications', join(homedir(), 'Applications')].map((root) =>
        join(root, `${name}.app/Contents/MacOS/${name}`),
      ),
    );
  }
  return ['/snap/bin/chromium', '/opt/google/chrome/chrome', '/opt/microsoft/msedge/msedge'];
}
