import { launchBrowser } from './shared-browser.ts';

const PATIENCE_MS = 60_000;

/** Loads an address of the application in a browser that nobody sees. Throws unless a page appears. */
export async function showsFirstPage(address: string): Promise<void> {
  const browser = await launchBrowser({ args: ['--disable-gpu'] });
  try {
    const page = await browser.newPage();
    const fault = new Promise<never>((_, fail) => {
      page.on('pageerror', fail);
      page.on('error', fail);
    });
    const shown = page.goto(address).then(() => page.waitForSelector('h1, nav a', { timeout: PATIENCE_MS }));
    await Promise.race([shown, fault]);
  } finally {
    await browser.close();
  }
}
