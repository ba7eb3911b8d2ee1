import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { findBrowser, sandboxArguments } from './browser.ts';
import { Helper } from './native/helper.ts';
import { quietArguments } from './profile.ts';

/**
 * Shows a message while the application has no window, and resolves once it is closed. It needs nothing of the rest:
 * whatever that is, it may be what has failed. `until` closes it.
 */
export async function showMessage(title: string, text: string, until?: AbortSignal): Promise<void> {
  const helper = new Helper();
  const closed = helper.request('showMessage', { title, text });
  try {
    await (until ? Promise.race([closed, once(until, 'abort')]) : closed);
  } catch {
    // On Linux the program that shows dialogs may be missing.
    if (!until?.aborted) await showInBrowser(title, text, until);
  } finally {
    await helper.close();
  }
}

async function showInBrowser(title: string, text: string, signal?: AbortSignal): Promise<void> {
  const [heading, body] = [title, text].map((each) =>
    each.replace(/[&<]/g, (letter) => `&#${letter.charCodeAt(0)};`),
  );
  const page = `<!doctype html><meta name="color-scheme" content="light dark"><title>${heading}</title>
    <body style="font: 15px/1.5 system-ui; margin: 2em"><h1 style="font-size: 1.3em">${heading}</h1>
    <p style="white-space: pre-wrap; overflow-wrap: anywhere">${body}`;
  const profile = mkdtempSync(join(tmpdir(), 'vuzo-message-'));
  const address = `data:text/html;charset=utf-8,${encodeURIComponent(page)}`;
  const place = [`--app=${address}`, `--user-data-dir=${profile}`, '--window-size=560,360'];
  try {
    await once(
      spawn(findBrowser(), [...place, ...quietArguments, ...sandboxArguments], {
        stdio: 'ignore',
        signal,
      }),
      'exit',
    );
  } finally {
    rmSync(profile, { recursive: true, force: true, maxRetries: 5 });
  }
}
