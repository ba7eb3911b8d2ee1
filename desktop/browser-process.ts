import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import type { Readable, Writable } from 'node:stream';
import { setTimeout as wait } from 'node:timers/promises';
import type { Browser, ConnectionTransport } from 'puppeteer-core';
import { findBrowser, sandboxArguments, UNDRIVEN_BROWSER } from './browser.ts';

/** The longest that a browser may take to exit after its windows have closed. */
const EXIT_PATIENCE = 5000;

/** The longest that it may take to ask for its first page, on a slow computer. */
const START_PATIENCE = 60_000;

/**
 * A browser that shows its first page by itself, and is driven only afterwards: Puppeteer would hold that page back
 * several times. It ends with us, however we end, since that closes its pipe.
 */
export class BrowserProcess {
  readonly #process: ChildProcess;
  readonly #ended: Promise<unknown>;
  #lastWords = '';
  #isKilled = false;

  constructor(args: string[]) {
    this.#process = spawn(findBrowser(), [...args, '--remote-debugging-pipe', ...sandboxArguments], {
      // Otherwise Ctrl+C in a terminal would end it before its windows are saved.
      detached: process.platform !== 'win32',
      stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
    });
    this.#ended = once(this.#process, 'exit').catch((error) => this.#hear(error.message));
    this.#process.stderr!.on('data', (words) => this.#hear(words));
  }

  get pid(): number | undefined {
    return this.#process.pid;
  }

  /** Whether it has ended without a failure, such as after it left its page to one that runs on the same profile. */
  get hasLeft(): boolean {
    return this.#process.exitCode === 0;
  }

  /** Whether it has ended by itself, and not as it should. */
  get hasCrashed(): boolean {
    const { exitCode, signalCode } = this.#process;
    return !this.#isKilled && (signalCode !== null || (exitCode !== null && exitCode !== 0));
  }

  /** Connects once its first page is `loading`. */
  async connect(loading: Promise<void>): Promise<Browser> {
    const failed = this.#ended.then(() => {
      throw new Error(`The browser has ended. ${this.#lastWords}`);
    });
    const late = wait(START_PATIENCE, undefined, { ref: false }).then(() => {
      throw new Error(`The browser has not asked for its page. ${this.#lastWords}`);
    });
    // Loaded only now, it would hold up the answer to the page's first request.
    const driver = import('puppeteer-core');
    const connected = Promise.race([loading, late]).then(async () => {
      const { default: puppeteer } = await driver;
      const [, , , input, output] = this.#process.stdio;
      const transport = new Pipe(input as Writable, output as Readable);
      // Otherwise it hears every request of every page, and each message that a page exchanges with us a second time.
      const quietly = { networkEnabled: false, issuesEnabled: false };
      return puppeteer.connect({ transport, defaultViewport: null, ...quietly }).catch((error) => {
        if (!/timed out/.test(error.message)) throw error;
        const message = 'The browser takes no orders. Its policy RemoteDebuggingAllowed may be off.';
        throw Object.assign(new Error(message, { cause: error }), { code: UNDRIVEN_BROWSER });
      });
    });
    return Promise.race([connected, failed]);
  }

  /** Waits until it has exited, and kills it if it doesn't. */
  async end(): Promise<void> {
    await Promise.race([this.#ended, wait(EXIT_PATIENCE, undefined, { ref: false })]);
    const { exitCode, signalCode } = this.#process;
    this.#isKilled ||= exitCode === null && signalCode === null;
    this.#process.kill('SIGKILL');
  }

  #hear(words: unknown): void {
    this.#lastWords = (this.#lastWords + words).slice(-2000);
  }
}

/** Carries messages that end with a zero. */
class Pipe implements ConnectionTransport {
  readonly #input: Writable;
  onmessage?: (message: string) => void;
  onclose?: () => void;

  constructor(input: Writable, output: Readable) {
    this.#input = input;
    // The end of its output tells that the browser has gone away.
    input.on('error', () => {});
    output.on('error', () => {});
    output.on('close', () => this.onclose?.());
    let message = '';
    output.setEncoding('utf8').on('data', (text: string) => {
      const [end, ...further] = text.split('\0');
      message += end;
      for (const start of further) {
        const whole = message;
        // What waits for one message goes on before the next is heard.
        setImmediate(() => this.onmessage?.(whole));
        message = start;
      }
    });
  }

  send(message: string): void {
    this.#input.write(`${message}\0`);
  }

  close(): void {
    this.#input.end();
  }
}
