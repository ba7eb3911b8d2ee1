import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import { once } from 'node:events';
import { homedir } from 'node:os';
import { join } from 'node:path';
import {
  type FileFilter,
  type FoundProgram,
  MissingPackageError,
  type PageSize,
  type Place,
  type PrimaryScreen,
  type Printer,
  type PrintOptions,
  type RemoteControlPermissions,
} from '../desktop.ts';
import linux from './linux.mjs?raw';
import macos from './macos.js?raw';
import windows from './windows.ps1?raw';

/** The requests that each platform's script handles. */
export interface Requests {
  openFiles(input: { title?: string; filters?: FileFilter[]; many?: boolean }): string[];
  chooseFolder(input: { title?: string }): string | null;
  saveFile(input: { title?: string; name?: string; filters?: FileFilter[] }): string | null;
  /** Answers once the user has closed it. */
  showMessage(input: { title: string; text: string }): null;
  openAddress(input: { address: string }): null;
  openPath(input: { path: string }): null;
  showInFolder(input: { path: string }): null;
  removableDrives(input: object): string[];
  isDark(input: object): boolean;
  watchTheme(input: object): null;
  showTray(input: { title: string; labels: string[]; icons: TrayIcons }): null;
  watchSession(input: object): null;
  /** Lets the session end, once everything is saved. */
  endSession(input: object): null;
  /** Holds until the next one, or until the helper ends. */
  keepAwake(input: { isWanted: boolean }): null;
  /** Windows only. */
  findProgram(input: { name: string; raise: boolean }): FoundProgram;
  /** Windows only: names all windows of a process for the taskbar. Linux takes an option of the browser. */
  identifyWindows(input: { process: number; identity: string }): null;
  /** Windows only, like the next two: other systems use a file and the spooler's commands. */
  openAtLogin(input: { name: string; command: string; wanted: boolean }): boolean;
  listPrinters(input: object): Printer[];
  print(input: Omit<PrintOptions, 'page'> & { path: string; page?: PageSize }): null;

  primaryScreen(input: object): PrimaryScreen;
  pointer(input: object): Place;
  moveMouse(input: Place): null;
  /** 1 is the left button, 2 the middle one, 3 the right one. */
  mouseButton(input: { button: number; down: boolean }): null;
  scroll(input: { dx: number; dy: number }): null;
  /** `key` is the system's own name or number of the key; see keys.ts. */
  key(input: { key: string | number; down: boolean }): null;
  typeText(input: { text: string }): null;
  readClipboard(input: object): string;
  writeClipboard(input: { text: string }): null;
  /** macOS only, like the next. */
  permissions(input: object): RemoteControlPermissions;
  requestPermission(input: { kind: keyof RemoteControlPermissions }): null;
}

/** The events that follow a subscribing request. */
interface Events {
  /** Whether the system's theme is dark now. */
  watchTheme: boolean;
  /** The index of the chosen menu entry. */
  showTray: number;
  watchSession: null;
  /** Never fires: as a subscription it is renewed. */
  keepAwake: never;
}

/** Base64 icons, by the colour of the taskbar. macOS tints its own. */
export interface TrayIcons {
  dark: string;
  light: string;
  macos: string;
}

type Input<Name extends keyof Requests> = Parameters<Requests[Name]>[0];
type Answer<Name extends keyof Requests> = ReturnType<Requests[Name]>;

interface Call {
  resolve(answer: never): void;
  reject(error: Error): void;
  progress?(value: unknown): void;
}

const commands: Partial<Record<NodeJS.Platform, () => [program: string, ...options: string[]]>> = {
  linux: () => [process.execPath, '--input-type=module', '--eval', linux],
  darwin: () => ['/usr/bin/osascript', '-l', 'JavaScript', '-e', macos],
  win32: () => [
    join(process.env.SystemRoot ?? 'C:\\Windows', 'System32', 'WindowsPowerShell', 'v1.0', 'powershell.exe'),
    ...['-NoLogo', '-NoProfile', '-STA', '-InputFormat', 'None', '-Command', windows],
  ],
};

/**
 * The child process that talks to the system's desktop, in JSON lines. It starts with the first request, and restarts
 * with the next one if it has died.
 */
export class Helper {
  #process: ChildProcessWithoutNullStreams | undefined;
  #calls = new Map<number, Call>();
  #lastId = 0;
  #watches = new Map<keyof Events, { input: never; listener: (value: never) => void }>();
  #closed = false;

  /** `progress` gets what the system's side reports before its answer. */
  request<Name extends keyof Requests>(
    name: Name,
    input: Input<Name>,
    progress?: (value: unknown) => void,
  ): Promise<Answer<Name>> {
    return new Promise((resolve, reject) => {
      if (this.#closed) throw new Error('the desktop is closed');
      this.#process ??= this.#start();
      const id = ++this.#lastId;
      this.#calls.set(id, { resolve, reject, progress });
      this.#process.stdin.write(`${asciiJson({ id, name, input })}\n`);
    });
  }

  /** Subscribes to an event. The subscription is renewed if the helper restarts. */
  async watch<Name extends keyof Events>(
    name: Name,
    input: Input<Name>,
    listener: (value: Events[Name]) => void,
  ): Promise<void> {
    this.#watches.set(name, { input: input as never, listener });
    await this.request(name, input);
  }

  /** Ends a process that hangs, and rejects all requests to it. The next request starts another one. */
  abandon(reason: Error): void {
    const running = this.#process;
    this.#process = undefined;
    this.#rejectAll(reason);
    running?.kill('SIGKILL');
  }

  async close(): Promise<void> {
    this.#closed = true;
    const running = this.#process;
    if (!running) return;
    running.stdin.end();
    const patience = setTimeout(() => running.kill('SIGKILL'), 2000);
    await once(running, 'close');
    clearTimeout(patience);
  }

  #start() {
    const command = commands[process.platform]?.();
    if (!command) throw new Error(`no dialogs and system links on ${process.platform}`);
    const [program, ...options] = command;
    const started = spawn(program, options, { cwd: homedir(), windowsHide: true });
    let complaint = '';
    let answered = false;
    started.stderr.on('data', (text) => {
      complaint = (complaint + text).slice(-2000);
    });
    started.stdin.on('error', () => {}); // 'close' below tells the callers
    started.on('error', (error) => {
      complaint = error.message;
    });
    started.on('close', () => {
      if (this.#process !== started) return;
      this.#process = undefined;
      this.#rejectAll(new Error(`the desktop helper ended ${complaint.trim()}`.trim()));
      // Don't restart a helper that never answered: it would only fail again.
      if (answered) setTimeout(() => this.#watchAgain(), 1000).unref();
    });
    let received = '';
    started.stdout.setEncoding('utf8').on('data', (text) => {
      const lines = (received + text).split('\n'); // readline would also cut at line ends inside of names
      received = lines.pop()!;
      answered ||= lines.length > 0;
      for (const line of lines) this.#receive(line);
    });
    return started;
  }

  #rejectAll(error: Error) {
    for (const call of this.#calls.values()) call.reject(error);
    this.#calls.clear();
  }

  #watchAgain() {
    for (const [name, { input }] of this.#watches) this.request(name, input).catch(() => {});
  }

  #receive(line: string) {
    if (!line.startsWith('{')) return; // PowerShell may print more than it was told to
    const { id, answer, error, event, value, progress } = JSON.parse(line);
    if (event) return this.#watches.get(event)?.listener(value as never);
    const call = this.#calls.get(id);
    if (progress !== undefined) return call?.progress?.(progress);
    this.#calls.delete(id);
    if (error === undefined) call?.resolve(answer as never);
    else call?.reject(errorOf(error));
  }
}

function errorOf(message: string): Error {
  const [, program, name] = /^(\S+) is missing: install the package (\S+)$/.exec(message) ?? [];
  return program && name ? new MissingPackageError(program, name) : new Error(message);
}

/** Escapes to pure ASCII, so that no code page or split character can corrupt a name. */
function asciiJson(value: unknown): string {
  return JSON.stringify(value).replace(
    /[\u007f-\uffff]/g,
    (letter) => `\\u${letter.charCodeAt(0).toString(16).padStart(4, '0')}`,
  );
}
