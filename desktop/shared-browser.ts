import type { Browser, LaunchOptions } from 'puppeteer-core';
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

/** Driven over a pipe: no port that others could use, and the browser ends with us, however we end. */
export async function launchBrowser(options: LaunchOptions & { args: string[] }): Promise<Browser> {
  const { default: puppeteer } = await import('puppeteer-core');
  puppeteer.configuration = async () => ({ temporaryDirectory: profilesFolder() });
  return puppeteer.launch({
    // Nobody sees most of them, so a screen reader on Linux must not name them.
    env: { ...process.env, AT_SPI_BUS_ADDRESS: 'disabled:' },
    ...options,
    executablePath: findBrowser(),
    pipe: true,
    args: [...options.args, ...sandboxArguments],
    handleSIGINT: false,
    handleSIGTERM: false,
    handleSIGHUP: false,
  });
}
