import puppeteer, { type Browser, type LaunchOptions } from 'puppeteer-core';
import { findBrowser, sandboxArguments } from './browser.ts';
import { profilesFolder } from './browser-profiles.ts';

/** A browser that starts on first use, and again if it is needed after it has exited. */
export class SharedBrowser {
  #running: Promise<Browser> | null = null;

  get isRunning(): boolean {
    return this.#running !== null;
  }

  get(start: () => Promise<Browser>): Promise<Browser> {
    if (this.#running) return this.#running;
    const starting = start();
    this.#running = starting;
    const forget = () => {
      if (this.#running === starting) this.#running = null;
    };
    starting.then((browser) => browser.once('disconnected', forget), forget);
    return starting;
  }

  async close(): Promise<void> {
    const running = this.#running;
    this.#running = null;
    const browser = await running?.catch(() => null);
    await browser?.close();
  }
}

puppeteer.configuration = async () => ({ temporaryDirectory: profilesFolder() });

/** Driven over a pipe: no port that others could use, and the browser ends with us, however we end. */
export function launchBrowser(options: LaunchOptions & { args: string[] }): Promise<Browser> {
  return puppeteer.launch({
    ...options,
    executablePath: findBrowser(),
    pipe: true,
    args: [...options.args, ...sandboxArguments],
    handleSIGINT: false,
    handleSIGTERM: false,
    handleSIGHUP: false,
  });
}
