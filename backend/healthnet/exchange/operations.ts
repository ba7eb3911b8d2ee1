import { z } from 'zod';
import { flag, listOf, rowId, shortText } from '../../core/calls/fields.ts';
import type { Call } from '../../core/operation.ts';
import { queueOrdonnance, requireCourse } from '../courses/courses.ts';
import { readOrdonnanceScan, storeOrdonnanceScan } from '../courses/scan.ts';
import { healthNetOperation } from '../healthnet-operation.ts';
import { rejectFac, releaseMemo, settleFac } from './billing-changes.ts';
import { queueFacOfMonth } from './billing-file.ts';
import { saveHealthNetConnection } from './connection.ts';
import { testConnection } from './connection-test.ts';
import { runHealthNetExchange } from './run.ts';

/** A run waits for the one before it, and for a slow server. */
const seconds = 300;

/** Everything that travels through the CNS's file server. */
export const exchangeOperations = {
  'scan-healthnet-ordonnance': healthNetOperation('ordonnance-scan', {
    largeInput: true,
    seconds: 120,
    input: {
      id: rowId,
      /** The pages as JPEG or PNG in base64, or a PDF that holds only images. */
      images: listOf(z.string(), 100).default([]),
      pdfBase64: z.string().default(''),
    },
    run: ({ id, ...scan }, call) => storeOrdonnanceScan(call, id, scan),
  }),
  'read-healthnet-scan': healthNetOperation('ordonnance-scan-pdf', {
    input: { id: rowId },
    run: ({ id }, call) => readOrdonnanceScan(call, id),
  }),
  /** Answers the prescription as it stands after the run: still queued if the server can't be reached. */
  'send-healthnet-ordonnance': healthNetOperation('ordonnance-send', {
    seconds,
    input: { id: rowId },
    async run({ id }, call) {
      queueOrdonnance(call, id);
      await exchangeAfter(call, 'send');
      return requireCourse(call.db, id);
    },
  }),
  'send-healthnet-billing': healthNetOperation('fac-send', {
    seconds,
    async run(_, call) {
      const queued = queueFacOfMonth(call);
      await exchangeAfter(call, 'FAC');
      return queued;
    },
  }),
  'reject-healthnet-billing': healthNetOperation('fac-reject', {
    input: { id: rowId, reason: z.string().max(2000).default('') },
    run: ({ id, reason }, call) => rejectFac(call, id, reason),
  }),
  'release-healthnet-memo': healthNetOperation('memo-release', {
    input: { id: rowId },
    run: ({ id }, call) => releaseMemo(call, id),
  }),
  'settle-healthnet-billing': healthNetOperation('fac-settle', {
    input: { id: rowId, received: flag },
    run: ({ id, received }, call) => settleFac(call, id, received),
  }),

  'run-healthnet-exchange': healthNetOperation('exchange', {
    seconds,
    run: (_, call) => runHealthNetExchange(call),
  }),
  /** An empty password keeps the stored one, unless the server is another one. */
  'save-healthnet-connection': healthNetOperation('connection-save', {
    needs: 'settings.access',
    input: {
      server: z.string().max(10_000).default(''),
      username: z.string().max(10_000).default(''),
      associationCode: shortText.nullish().transform((code) => code ?? ''),
      password: shortText.default(''),
    },
    run: (typed, call) => saveHealthNetConnection(call, typed),
  }),
  /** Signs in and out. With `trustedKey`, the user has confirmed the key that the last test has shown. */
  'test-healthnet-connection': healthNetOperation('connection-test', {
    needs: 'settings.access',
    seconds,
    input: { trustedKey: shortText.optional() },
    run: ({ trustedKey }, call) => testConnection(call, trustedKey),
  }),
};

async function exchangeAfter(call: Call, what: 'send' | 'FAC'): Promise<void> {
  const { error } = await runHealthNetExchange({ doctor: call.doctor, db: call.db });
  if (error) console.error(`[healthnet] exchange after ${what} failed`, error);
}
