/**
 * The desktop toolkit as features see it. `openDesktop` (open.ts) gives the real one;
 * tests hand a feature an object of the same shape.
 */
export interface Desktop {
  /** False on a machine without a display: windows and dialogs are then refused, everything else works. */
  readonly hasDisplay: boolean;
  readonly windows: Windows;
  readonly sites: Sites;
  readonly sharing: SharingPages;
  readonly hidden: HiddenPages;
  readonly dialogs: Dialogs;
  readonly shell: Shell;
  readonly printers: Printers;
  readonly secure: SecureStorage;
  readonly system: SystemLinks;
  readonly input: RemoteInput;
  /** The address that opens the application in any browser of this computer. It lets in whoever has it. */
  address(path?: string): string;
  /** Sends an event to one window, or to all. A window that is disconnected at that moment misses it. */
  send(windowKey: string | 'all', event: string, payload: unknown): void;
  /** Closes windows, hidden pages and helper processes. */
  close(): Promise<void>;
}

export interface Bounds {
  width: number;
  height: number;
  left?: number;
  top?: number;
}

export type WindowOptions = Partial<Bounds> & {
  /** Runs before the window loads its page, whose first calls already find what is set up here. */
  opening?(window: DesktopWindow): void;
} & (
    | {
        /** An address under the application's own origin, such as "/" or "/video". */
        path: string;
      }
    | {
        /** A document of its own, without scripts and without a way to the back end. */
        html: string;
      }
  );

export interface Windows {
  open(options: WindowOptions): Promise<DesktopWindow>;
  list(): DesktopWindow[];
  /** Fires when the last window has closed. */
  onAllClosed(listener: (hasCrashed: boolean) => void): void;
}

export interface PlacedWindow {
  bounds(): Promise<Bounds>;
  resize(bounds: Partial<Bounds>): Promise<void>;
  state(): Promise<'normal' | 'minimized' | 'maximized' | 'fullscreen'>;
  setState(state: 'normal' | 'minimized' | 'maximized' | 'fullscreen'): Promise<void>;
  /** Raises and focuses the window. */
  show(): Promise<void>;
  close(): Promise<void>;
  onClosed(listener: () => void): void;
}

export interface DesktopWindow extends PlacedWindow {
  /** Known to the bridge as the caller's identity. Half of the window's secret: never to be shown or logged. */
  readonly key: string;
  onResize(listener: (bounds: Bounds) => void): void;
  /** Shows the print dialog of the browser for this window's page, until it is printed or cancelled. */
  print(): Promise<void>;
  /**
   * Delays the user's close until `save` has settled. A crash or a navigation of the page ends the wait. `save`
   * returns false to keep the window open.
   */
  holdClose(save: () => Promise<boolean>): void;
}

export interface SiteOptions extends Partial<Bounds> {
  /** Names the browser storage, of letters, digits and "-". Sites with one name share their sign-ins. */
  storage: string;
  address: string;
  /** Where our scripts run and the page's calls are heard: never in another site, nor in a page that it embeds. */
  origins: readonly string[];
  cookies?: readonly SiteCookie[];
  start?: SiteStart;
  /** Stands before the title of every page. */
  title?: string;
  /** In per cent, for the pages of the site's own origins. */
  zoom?: number;
  /** Runs each time that a page is ready, on whatever site. */
  onPage?(site: Site, address: string): unknown;
  /** Runs when a page can't be loaded, with the browser's reason. */
  onFailed?(reason: string): unknown;
  /** The page stays where it is when it tries to go to such an address. */
  blocks?(address: string): boolean;
  /** Without it, the address of a popup opens in the system's browser. */
  allowsPopups?: boolean;
  /** Takes over the address of a popup, which then closes, by returning true. */
  takesPopup?(address: string): boolean;
}

export interface SiteStart {
  /**
   * An expression whose value is a function. It runs before the page's own scripts and gets two arguments: `data`, and
   * `call(name, ...args)`, which promises the answer of one of the `calls`.
   */
  script: string;
  data?: unknown;
  calls?: Readonly<Record<string, (...args: unknown[]) => unknown>>;
}

export interface SiteCookie {
  /** The address that it belongs to. */
  url: string;
  name: string;
  /** Null removes the cookie. */
  value: string | null;
}

/** Somebody else's website in a window of its own, which knows nothing of the application's windows and their data. */
export interface Site extends PlacedWindow {
  /** The address of the page that it shows. */
  address(): string;
  /** Evaluates an expression in the page, and awaits it. It throws if the page isn't of the site's own origins. */
  run<Answer = unknown>(expression: string): Promise<Answer>;
  /** Changes the `data` with which the next pages start. */
  startWith(data: unknown): Promise<void>;
  setCookies(cookies: readonly SiteCookie[]): Promise<void>;
  cookie(url: string, name: string): Promise<string | null>;
  /** In per cent, for the pages of the site's own origins. */
  zoom(percent: number): Promise<void>;
  /** Adds rules to the page that it shows. */
  style(css: string): Promise<void>;
  goTo(address: string): Promise<void>;
  reload(): Promise<void>;
}

export interface Sites {
  open(options: SiteOptions): Promise<Site>;
}

export interface SharingOptions {
  /** An address under the application's own origin. */
  path: string;
  /** Runs before the page loads. */
  opening?(page: SharingPage): void;
}

/**
 * A page of ours that may share the screen without a question, and show a small window above all others: see
 * `vuzoActivate` and `vuzoPlaceOnTop`.
 */
export interface SharingPage {
  readonly key: string;
  /** Ends at once, with all that it shares. */
  close(): Promise<void>;
  onClosed(listener: () => void): void;
}

export interface SharingPages {
  open(options: SharingOptions): Promise<SharingPage>;
}

export interface PageSize {
  /** Millimetres. */
  width: number;
  height: number;
}

export interface PdfOptions {
  page?: PageSize | 'A4' | 'A5';
  landscape?: boolean;
  /** Millimetres, 0 when not given. */
  margin?: number;
  header?: string;
  footer?: string;
}

/** In CSS pixels. */
export interface ImageOptions {
  selector?: string;
  /** How wide the document is laid out, 810 when not given. */
  width?: number;
  /** Cuts the whole document into pictures of this height; the last one is filled up with its background. */
  pageHeight?: number;
  /** The maximum number of pictures. */
  most?: number;
  scale?: number;
}

export interface HiddenPages {
  /** Starts the hidden browser ahead of the first document. */
  prepare(): void;
  /** Light colours, backgrounds printed, fonts loaded. A page that fails to load or to render throws. */
  pdf(html: string, options?: PdfOptions): Promise<Uint8Array>;
  /** PNG pictures of the elements that `selector` finds, or of the whole document. */
  images(html: string, options?: ImageOptions): Promise<Uint8Array[]>;
  /** Evaluates an expression in the loaded page and returns its JSON value. */
  evaluate<Answer>(html: string, expression: string): Promise<Answer>;
}

export interface FileFilter {
  name: string;
  extensions: string[];
}

export interface Dialogs {
  /** Real paths; an empty list when the user cancelled. */
  open(options: { title?: string; filters?: FileFilter[]; many?: boolean }): Promise<string[]>;
  folder(options: { title?: string }): Promise<string | null>;
  save(options: { title?: string; name?: string; filters?: FileFilter[] }): Promise<string | null>;
}

/** The sound devices, or which programs may listen, see the screen, or control the computer. */
export type SettingsPage = 'sound' | 'microphone' | 'screen' | 'accessibility';

export interface Shell {
  /** Only http, https, mailto and tel addresses; anything else is refused. */
  openAddress(address: string): Promise<void>;
  /** Opens a page of the system's settings. Linux has none that every desktop knows, so nothing happens there. */
  openSettings(page: SettingsPage): Promise<void>;
  openPath(path: string): Promise<void>;
  showInFolder(path: string): Promise<void>;
}

export interface Printer {
  name: string;
  displayName: string;
  isDefault: boolean;
}

export interface PrintOptions {
  /** The system's default printer when not given. */
  printer?: string;
  copies?: number;
  duplex?: 'simplex' | 'longEdge' | 'shortEdge';
  page?: PageSize | 'A4' | 'A5';
  resolution?: { horizontal?: number; vertical?: number };
}

export interface Printers {
  list(): Promise<Printer[]>;
  /**
   * Hands a PDF to the system's spooler. Throws with the spooler's own reason when it refuses, and `SilentPrinterError`
   * after a minute without progress.
   */
  print(pdf: Uint8Array, options?: PrintOptions): Promise<void>;
}

export interface SecureStorage {
  /** Where the key is stored: in the system's keyring, or in a file that only this account can read. */
  readonly kind: 'keyring' | 'file';
  encrypt(text: string): string;
  /**
   * Throws `OtherComputerError` when the text was encrypted on another computer or account, and `SilentKeyringError`
   * while the system's keyring, which holds the key, doesn't answer.
   */
  decrypt(sealed: string): string;
}

export class OtherComputerError extends Error {
  constructor() {
    super('encrypted on another computer or for another account');
    this.name = 'OtherComputerError';
  }
}

/** Linux shows its dialogs and prints with programs that not every installation has. */
export class MissingPackageError extends Error {
  constructor(
    program: string,
    readonly packageName: string,
  ) {
    super(`${program} is missing: install the package ${packageName}`);
    this.name = 'MissingPackageError';
  }
}

/** The sheet may come out or not. */
export class SilentPrinterError extends Error {
  constructor() {
    super('the printer does not answer');
    this.name = 'SilentPrinterError';
  }
}

export class SilentKeyringError extends Error {
  constructor() {
    super("the system's keyring, which holds the key, does not answer");
    this.name = 'SilentKeyringError';
  }
}

export interface TrayEntry {
  label: string;
  run(): void;
}

export interface FoundProgram {
  running: boolean;
  /** It has a window. */
  found: boolean;
  focused: boolean;
  exePath: string | null;
}

export interface SystemLinks {
  isDark(): Promise<boolean>;
  onThemeChange(listener: (dark: boolean) => void): () => void;
  /** Returns the mount points of the removable drives. */
  removableDrives(): Promise<string[]>;
  /** Windows only: finds a running program by its file's name, and raises its window if asked. */
  findProgram(wanted: { name: string; raise: boolean }): Promise<FoundProgram>;
  /** Returns true if the system applied the setting. */
  openAtLogin(wanted: boolean): Promise<boolean>;
  /**
   * An icon in the system's bar with this menu; on Windows and Linux a click on it runs the first entry.
   * Some Linux desktops have no such bar. Another call replaces the menu.
   */
  showTray(menu: TrayEntry[]): Promise<void>;
  /**
   * Fires when the session is about to end (shutdown, and log-out except on Linux). `save` has a few seconds while
   * the windows are still open; the usual termination signals follow.
   */
  onSessionEnd(save: () => Promise<void>): void;
  /** Keeps the computer from falling asleep while nobody types at it, until it is no longer wanted. */
  keepAwake(isWanted: boolean): Promise<void>;
}

/** In pixels of the desktop, which may have several screens. */
export interface Place {
  x: number;
  y: number;
}

export interface PrimaryScreen extends Required<Bounds> {
  /** Its number among several screens, as browsers count them. Null if it is the only one. */
  number: number | null;
}

export type MouseButton = 'left' | 'middle' | 'right';

/** Moves the pointer and presses the keys of whoever sits at this computer. What is held down is released at the end. */
export interface InputInjector {
  moveMouse(x: number, y: number): Promise<unknown>;
  mouseButton(button: MouseButton, down: boolean): Promise<unknown>;
  /** In steps of the wheel: positive ones scroll down and to the right. */
  scroll(dx: number, dy: number): Promise<unknown>;
  /** Takes the `code` of a browser's keyboard event. */
  key(code: string, down: boolean): Promise<unknown>;
  typeText(text: string): Promise<unknown>;
}

export interface RemoteControlPermissions {
  screen: 'ok' | 'missing' | 'pending';
  accessibility: 'ok' | 'missing';
  microphone: 'ok' | 'missing' | 'pending';
}

export interface RemoteInput extends InputInjector {
  primaryScreen(): Promise<PrimaryScreen>;
  pointer(): Promise<Place>;
  readClipboard(): Promise<string>;
  writeClipboard(text: string): Promise<unknown>;
  /** What macOS lets this application do. Null on other systems, which don't ask. */
  permissions(): Promise<RemoteControlPermissions | null>;
  requestPermission(kind: keyof RemoteControlPermissions): Promise<unknown>;
}
