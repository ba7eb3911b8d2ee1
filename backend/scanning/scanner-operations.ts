/*
 * Offers the desktop operations for choosing a scanner, scanning and handling the scanned pages.
 * The stored settings are laid over the defaults whenever they are read, and the driver is chosen
 * anew for each call. A scan hands both to scanPages, which answers with page ids. The operations
 * for showing, joining and discarding pages take these ids.
 */
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { z } from 'zod';
import { defaultScanSettings, feederModes, scanModes, scanSources } from '#shared/files/scanner.ts';
import { file } from '../core/calls/bytes.ts';
import { listOf, shortText } from '../core/calls/fields.ts';
import { defineSetting } from '../core/data/installation.ts';
import { resourcesFolder } from '../core/files/resources.ts';
import { operation } from '../core/operation.ts';
import { refuse } from '../core/refusal.ts';
import type { ScannerDriver } from './driver.ts';
import { helperDriver } from './helper-driver.ts';
import { buildScannedPagesPdf, discardPages, pagePath, scanPages } from './pages.ts';
import { windowsDriver } from './windows-driver.ts';

/**
 * All fields are optional, so that one setting can be changed alone. A dpi of 0 is valid and
 * stands for the default.
 */
const settings = z
  .object({
    source: z.enum(scanSources),
    feederMode: z.enum(feederModes),
    mode: z.enum(scanModes),
    dpi: z.int().min(0).max(2400),
    threshold: z.int().min(0).max(255),
  })
  .partial();
const config = z.object({ deviceId: shortText.optional(), settings: settings.optional() });
const [getStored, setStored] = defineSetting<z.output<typeof config>>('scanner', config, {});

function getScannerConfig() {
  const { deviceId, settings } = getStored();
  // The || also replaces a stored 0, which ?? would keep. The result has to come last in the
  // object below, or the stored 0 would overwrite it.
  const dpi = settings?.dpi || defaultScanSettings.dpi;
  return { deviceId, settings: { ...defaultScanSettings, ...settings, dpi } };
}

function findDriver(): ScannerDriver | null {
  const helper = process.env.VUZO_SCANNER_HELPER;
  // The variable takes precedence on every platform.
  if (helper) return helperDriver(helper);
  if (process.platform === 'darwin')
    return helperDriver(join(resourcesFolder, 'macos-scanner', 'scanner-helper'));
  return process.platform === 'win32' ? windowsDriver : null;
}

function logFailure(error: Error): null {
  console.error('[scanner] query failed:', error.message);
  return null;
}

const pageIds = listOf(z.uuid(), 1000);

/** A scanner belongs to the user's own computer, also on a client. */
export const scannerOperations = {
  'get-scanner-config': operation('desktop', {
    needs: 'user',
    reads: 'installation',
    // This tells whether there is a driver for this computer, not whether a scanner is connected.
    run: () => ({ ...getScannerConfig(), isSupported: findDriver() !== null }),
  }),

  /** Pass null, "" or "-" as the device for the automatic choice. */
  'set-scanner-config': operation('desktop', {
    needs: 'user',
    input: { deviceId: shortText.nullish(), settings: settings.optional() },
    // The default applies only to undefined: a call without a device keeps the stored one, while
    // null passes through and clears it. Settings are merged in the same spirit, so sending only a
    // dpi leaves the source as it was.
    run({ deviceId = getStored().deviceId, settings }) {
      setStored({
        deviceId: deviceId && deviceId !== '-' ? deviceId : undefined,
        settings: { ...getStored().settings, ...settings },
      });
      return getScannerConfig();
    },
  }),

  'get-scanners': operation('desktop', {
    needs: 'user',
    // No driver and a failed query both give an empty list; the failure is logged.
    run: async () => (await findDriver()?.list().catch(logFailure)) ?? [],
  }),

  'get-scanner-capabilities': operation('desktop', {
    needs: 'user',
    input: { deviceId: shortText.min(1) },
    run: async ({ deviceId }) => (await findDriver()?.capabilities(deviceId).catch(logFailure)) ?? null,
  }),

  /** The stamp is scanned too, which needs no right to medical data. */
  'scan-document': operation('desktop', {
    needs: 'user',
    run(_, { window }) {
      const driver = findDriver() ?? refuse('scanner_unsupported');
      const { deviceId, settings } = getScannerConfig();
      console.log('[scanner] applying parameters:', { deviceId: deviceId ?? '(auto)', ...settings });
      // An undefined deviceId leaves the choice to the driver.
      return scanPages(window, (folder) => driver.scan({ ...settings, deviceId }, folder));
    },
  }),

  'read-scanned-page': operation('desktop', {
    needs: 'user',
    input: { pageId: z.uuid() },
    run: ({ pageId }) => file({ path: pagePath(pageId) }, { type: 'image/jpeg' }),
  }),

  /** The ids are uploaded as lines of text: those of a full feeder wouldn't fit into an address. */
  'build-scanned-pdf': operation('desktop', {
    needs: 'patients.profile',
    upload: { maxBytes: 100_000 },
    async run(_, { upload }) {
      // A thousand ids of 36 characters with their line breaks take about 37,000 bytes, well
      // within the upload limit.
      const ids = pageIds.safeParse((await text(upload)).split('\n')).data ?? refuse('invalid_input');
      return file(await buildScannedPagesPdf(ids.map(pagePath)), { type: 'application/pdf' });
    },
  }),

  'discard-scanned-pages': operation('desktop', {
    needs: 'user',
    input: { pageIds },
    run: ({ pageIds }) => discardPages(pageIds),
  }),
};
