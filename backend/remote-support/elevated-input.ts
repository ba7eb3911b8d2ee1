import type { ChildProcess } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { connect, type Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { InputInjector, MouseButton } from '#desktop/desktop.ts';
import { type Language, languages } from '#shared/languages.ts';
import { DECLINED, startCompanion } from '../core/processes/companion.ts';
import { runProgram } from '../core/processes/programs.ts';
import { elevationTexts } from './elevation-texts.ts';
import type { ConsentMode } from './settings.ts';

export type ElevationState = 'idle' | 'requested' | 'granted' | 'timedOut' | 'declined' | 'unavailable';

/** What the operator's console gets to show. */
export interface ElevationStatus {
  t: 'elevation-state';
  state: ElevationState;
  label: string;
  /** The label of the button that asks for administrator rights. Empty without one. */
  action: string;
}

/** The user has to find and answer the system's question. */
const UAC_TIMEOUT = 120_000;
const PEER_TIMEOUT = 30_000;
const PIPE_RETRY = 30;
const buttonNumbers: Record<MouseButton, number> = { left: 1, middle: 2, right: 3 };

/**
 * Injects the operator's input with administrator rights, for the windows of Windows that take no other. It belongs to
 * one session, and asks for the rights at most once.
 */
export class ElevatedInputChannel implements InputInjector {
  readonly #mode: ConsentMode;
  readonly #publish: (status: ElevationStatus) => void;
  #state: ElevationState = 'idle';
  #launcher: ChildProcess | null = null;
  #socket: Socket | null = null;
  #uacTimeout: NodeJS.Timeout | undefined;
  #peerTimeout: NodeJS.Timeout | undefined;
  #retry: NodeJS.Timeout | undefined;
  #isInputReady = false;
  #isClosed = false;
  #language: Language = 'en';

  constructor(mode: ConsentMode, publish: (status: ElevationStatus) => void) {
    this.#mode = mode;
    this.#publish = publish;
  }

  get granted(): boolean {
    return this.#state === 'granted';
  }

  status(): ElevationStatus {
    const texts = elevationTexts[this.#language];
    const action = this.#mode === 'full' && this.#state === 'idle' ? texts.request : '';
    return { t: 'elevation-state', state: this.#state, label: texts[this.#state], action };
  }

  async request(): Promise<void> {
    if (this.#isClosed || this.#state !== 'idle') return;
    this.#state = 'requested';
    this.#publish(this.status());
    this.#uacTimeout = setTimeout(() => this.#finish('timedOut'), UAC_TIMEOUT);
    const sid = await readAccountSid();
    if (!this.#isWaiting) return;
    const id = randomUUID();
    const launcher = sid ? startCompanion(['remote-input', id, sid]) : null;
    if (!launcher) {
      this.#finish('unavailable');
      return;
    }
    this.#launcher = launcher;
    launcher.stdin?.end();
    launcher.stderr?.resume();
    launcher.stdout?.once('data', () => this.#connect(id));
    launcher.once('error', () => this.#finish('unavailable'));
    launcher.once('exit', (code) => this.#finish(code === DECLINED ? 'declined' : 'unavailable'));
  }

  /** The operator's input can reach us from now on. */
  onInputReady(): void {
    this.#isInputReady = true;
    clearTimeout(this.#peerTimeout);
    this.#publish(this.status());
  }

  setLanguage(locale: string): void {
    const language = locale.toLowerCase().split('-')[0] as Language;
    this.#language = languages.includes(language) ? language : 'en';
    this.#publish(this.status());
  }

  close(): void {
    this.#isClosed = true;
    this.#release();
  }

  moveMouse = (x: number, y: number) => this.#send({ t: 'move', x: Math.round(x), y: Math.round(y) });
  mouseButton = (button: MouseButton, down: boolean) =>
    this.#send({ t: 'button', button: buttonNumbers[button] ?? 1, down });
  scroll = (dx: number, dy: number) => this.#send({ t: 'wheel', dx: Math.round(dx), dy: Math.round(dy) });
  key = (code: string, down: boolean) => this.#send({ t: 'key', code, down });
  typeText = (value: string) => this.#send({ t: 'text', value });

  get #isWaiting(): boolean {
    return !this.#isClosed && this.#state === 'requested';
  }

  #connect(id: string): void {
    if (!this.#isWaiting) return;
    const socket = connect(pipePath(id));
    this.#socket = socket;
    let greeting = '';
    socket.setEncoding('utf8').on('data', (text) => {
      if (!this.#isWaiting) return;
      greeting += text;
      if (greeting.includes('\n')) this.#greet(greeting);
    });
    socket.on('error', (error: NodeJS.ErrnoException) => {
      if (error.code === 'ENOENT' && this.#isWaiting) {
        this.#socket = null;
        this.#retry = setTimeout(() => this.#connect(id), PIPE_RETRY);
      } else if (this.#socket === socket) this.#finish('unavailable');
    });
    socket.on('close', () => {
      if (this.#socket === socket) this.#finish('unavailable');
    });
  }

  #greet(greeting: string): void {
    if (greeting !== 'ready\n') {
      this.#finish('unavailable');
      return;
    }
    clearTimeout(this.#uacTimeout);
    this.#state = 'granted';
    if (!this.#isInputReady) this.#peerTimeout = setTimeout(() => this.#finish('unavailable'), PEER_TIMEOUT);
    this.#publish(this.status());
  }

  #finish(state: ElevationState): void {
    if (this.#isClosed || !['requested', 'granted'].includes(this.#state)) return;
    this.#state = state;
    this.#release();
    this.#publish(this.status());
  }

  #release(): void {
    for (const timer of [this.#uacTimeout, this.#peerTimeout, this.#retry]) clearTimeout(timer);
    const [socket, launcher] = [this.#socket, this.#launcher];
    this.#socket = null;
    this.#launcher = null;
    socket?.destroy();
    launcher?.kill();
  }

  #send(message: object): Promise<void> {
    const socket = this.#socket;
    if (!socket || !this.granted) return Promise.resolve();
    return new Promise((resolve, reject) => {
      socket.write(`${JSON.stringify(message)}\n`, (error) => (error ? reject(error) : resolve()));
    });
  }
}

/** Other systems have sockets in place of Windows' pipes; only the stand-in of the companion uses one. */
function pipePath(id: string): string {
  const name = `vendaliss-input-${id}`;
  return process.platform === 'win32' ? `\\\\.\\pipe\\${name}` : join(tmpdir(), name);
}

/** The companion lets only this account send input. */
async function readAccountSid(): Promise<string | null> {
  const program = join(process.env.SystemRoot || 'C:\\Windows', 'System32', 'whoami.exe');
  const { stdout } = await runProgram(program, ['/user', '/fo', 'csv', '/nh'], 10_000);
  return /"(S-1-[\d-]+)"/.exec(stdout)?.[1] ?? null;
}
