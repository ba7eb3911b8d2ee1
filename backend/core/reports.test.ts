/*
 * Runs the report functions against a local HTTP server that keeps each posted body in `told`, so
 * the tests judge what really goes over the wire. Two doctors share a temporary data folder, and
 * only the first allows reports. The service address and the test mode come from environment
 * variables, which the functions read at each call, so stubbing them between calls takes effect at
 * once.
 */
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { DoctorCode } from './doctor-code.ts';
import { setDoctorName, setSendReports, setUserDataFolder } from './installation.ts';
import { type ErrorReport, sendErrorReport, sendFullReport } from './reports.ts';

const folder = mkdtempSync(join(tmpdir(), 'vuzo-reports-'));
const [open, discreet] = ['90000001', '90000002'].map(DoctorCode.from) as [DoctorCode, DoctorCode];
const told: ErrorReport[] = [];
const service = createServer(async (request, response) => {
  told.push(JSON.parse(await text(request)));
  response.end();
});
const address = () => `http://127.0.0.1:${(service.address() as AddressInfo).port}`;

beforeAll(async () => {
  setUserDataFolder(folder);
  for (const doctor of [open, discreet]) setDoctorName('Dr', doctor);
  setSendReports(true, open);
  // Port 0 lets the system pick a free port, so `address()` can be used only after 'listening'.
  await once(service.listen(0, '127.0.0.1'), 'listening');
});
beforeEach(() => {
  told.length = 0;
  vi.stubEnv('VUZO_ERROR_SERVICE', address());
});
afterAll(() => {
  vi.unstubAllEnvs();
  service.close();
  rmSync(folder, { recursive: true });
});

test('a fault is reported for doctors who allow it, without what it says about people', async () => {
  const fault = new Error(
    '1985031512345 of anne@example.com, x-user-password: s3cret, Authorization: Bearer t0ken',
  );
  expect(await sendErrorReport(fault, 'patients', discreet)).toBe(false);
  // No doctor in particular: one of the two doesn't want it.
  expect(await sendErrorReport(fault, 'start', null)).toBe(false);
  expect(await sendErrorReport(fault, 'patients', open)).toBe(true);
  expect(told).toMatchObject([{ type: 'patients', codePrestataire: open }]);
  expect(told[0]!.data).toContain('reports.test.ts');
  // The stack begins with the message, so the secrets would show up twice if only the message were
  // masked.
  expect(told[0]!.data).not.toMatch(/1985031512345|anne@|s3cret|t0ken/);
});

test('a refused request is reported by its route and outcome, never with what was sent', async () => {
  const report = {
    type: 'econnector',
    route: 'POST invoices',
    status: 500,
    code: 'E7',
    body: { name: 'Anne' },
  };
  vi.stubEnv('IS_TEST', '1');
  await sendFullReport(report, open);
  expect(told).toEqual([]);
  vi.stubEnv('E2E_REPORTS_URL', address());
  // Nothing recorded in `told` can come through this address, so the report below must have gone
  // to E2E_REPORTS_URL.
  vi.stubEnv('VUZO_ERROR_SERVICE', 'http://127.0.0.1:1');
  await sendFullReport(report, discreet);
  await sendFullReport(report, open);
  expect(told).toMatchObject([{ type: 'zuv-full-report', codePrestataire: open }]);
  // `body` is gone because only named fields are copied, and the undefined `message` disappears in
  // JSON.
  expect(JSON.parse(told[0]!.data)).toEqual({
    type: 'econnector',
    route: 'POST invoices',
    status: 500,
    code: 'E7',
  });
  vi.stubEnv('IS_TEST', undefined);
});
