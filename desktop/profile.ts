import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

/** Switches off the browsing features that have no place in an application window. */
const preferences = {
  autofill: { profile_enabled: false, credit_card_enabled: false },
  browser: { enable_spellchecking: false },
  credentials_enable_service: false,
  // An application window shows nothing of a download: without the question nobody would find the file.
  download: { prompt_for_download: true },
  profile: { password_manager_enabled: false, exit_type: 'Normal' },
  search: { suggest_enabled: false },
  translate: { enabled: false },
};

/** A page makes a few megabytes of objects as it opens. In less room, they are sorted out several times meanwhile. */
export const roomForPages = '--js-flags=--min-semi-space-size=16';

export const quietArguments = [
  roomForPages,
  '--no-first-run',
  '--no-default-browser-check',
  '--disable-background-networking',
  '--disable-breakpad',
  '--disable-component-update',
  '--disable-default-apps',
  '--disable-search-engine-choice-screen',
  '--disable-sync',
  // With "BackgroundResourceFetch", Chromium compiles every module anew and ignores its cache of compiled scripts.
  '--disable-features=Translate,MediaRouter,OptimizationHints,BackgroundResourceFetch',
  '--hide-crash-restore-bubble',
  // Suppresses the warning bar about the argument that maps the pages' host name.
  '--test-type',
  // Limits the browser's menu and keys to text editing: nothing that translates, searches or shares a patient's page.
  '--force-app-mode',
  // Nothing of ours lies in the browser's own password store, so it need not ask for the keyring.
  '--password-store=basic',
  '--use-mock-keychain',
];

/** The browser's name for the storage of the application's own windows. */
export const OWN_STORAGE = 'Default';

/** Without it the sign-ins of websites would end with their window. */
const siteSession = { session: { restore_on_startup: 1 } };

/** Writes our preferences over those that the browser keeps in a storage of its profile. The first window waits for it. */
export function preparePreferences(profile: string, storage = OWN_STORAGE): void {
  const folder = join(profile, storage);
  const file = join(folder, 'Preferences');
  mkdirSync(folder, { recursive: true });
  const wanted = storage === OWN_STORAGE ? preferences : { ...preferences, ...siteSession };
  writeFileSync(file, JSON.stringify(merge(readPreferences(file), wanted)));
}

/**
 * Removes the pages' forms and session storage, which the browser writes to the disk while a window is open. Call it
 * while no browser runs. Websites keep theirs, which hold their sign-ins.
 */
export function removeTextsOfPages(profile: string): void {
  const folder = join(profile, OWN_STORAGE);
  try {
    for (const name of existsSync(folder) ? readdirSync(folder) : [])
      if (name.startsWith('Session'))
        rmSync(join(folder, name), { recursive: true, force: true, maxRetries: 3, retryDelay: 50 });
  } catch (error) {
    console.error('[vuzo] what was typed in the windows stays in their profile for now:', error);
  }
}

function readPreferences(file: string): Tree {
  try {
    return JSON.parse(readFileSync(file, 'utf8'));
  } catch {
    return {};
  }
}

type Tree = { [name: string]: unknown };

function merge(into: Tree, from: Tree): Tree {
  for (const [name, value] of Object.entries(from)) {
    into[name] = isTree(value) ? merge(isTree(into[name]) ? into[name] : {}, value) : value;
  }
  return into;
}

function isTree(value: unknown): value is Tree {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}
