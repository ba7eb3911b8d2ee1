/*
 * Has the helper open web addresses, settings pages and files. Each method checks or looks up its
 * input first, so the helper gets only an address with a listed scheme, an entry of the table
 * below, or the absolute path of something that exists.
 */
import { access } from 'node:fs/promises';
import { resolve } from 'node:path';
import type { SettingsPage, Shell } from '../desktop.ts';
import type { Helper } from './helper.ts';

/**
 * A page without an entry for the platform is skipped silently: `screen` does nothing on Windows,
 * and no page opens on Linux.
 */
const settingsPages: Record<SettingsPage, Partial<Record<NodeJS.Platform, string>>> = {
  sound: { win32: 'ms-settings:sound', darwin: 'x-apple.systempreferences:com.apple.preference.sound' },
  microphone: {
    win32: 'ms-settings:privacy-microphone',
    darwin: 'x-apple.systempreferences:com.apple.preference.security?Privacy_Microphone',
  },
  screen: { darwin: 'x-apple.systempreferences:com.apple.preference.security?Privacy_ScreenCapture' },
  accessibility: { darwin: 'x-apple.systempreferences:com.apple.preference.security?Privacy_Accessibility' },
};

const openSchemes = ['http:', 'https:', 'mailto:', 'tel:'];

export function systemShell(helper: Helper): Shell {
  return {
    async openAddress(address) {
      const url = URL.canParse(address) ? new URL(address) : null;
      if (!url || !openSchemes.includes(url.protocol)) throw new Error(`not an address to open: ${address}`);
      // A mail program gets the address on its command line, where a quote would end it.
      await helper.request('openAddress', { address: url.href.replaceAll('"', '%22') });
    },
    async openSettings(page) {
      const address = settingsPages[page][process.platform];
      if (address) await helper.request('openAddress', { address });
    },
    async openPath(path) {
      await helper.request('openPath', { path: await existing(path) });
    },
    async showInFolder(path) {
      await helper.request('showInFolder', { path: await existing(path) });
    },
  };
}

/** Absolute, so that no name is taken for an option or an address. */
async function existing(path: string): Promise<string> {
  const absolute = resolve(path);
  // Rejects for a missing path, before the helper is asked.
  await access(absolute);
  return absolute;
}
