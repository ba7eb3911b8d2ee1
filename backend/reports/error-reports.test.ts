import { beforeEach, expect, test, vi } from 'vitest';
import type { StandIn } from '#stand-ins/harness.ts';
import { errorService } from '#stand-ins/maker.ts';
import { testStandIn } from '#stand-ins/testing.ts';
import { openInstallation } from '../app/testing.ts';
import { DoctorCode } from '../core/doctor-code.ts';
import { setDoctorName, setSendReports } from '../core/installation.ts';
import { type ErrorReport, sendErrorReport, sendFullReport } from './error-reports.ts';

const [open, discreet] = ['90000001', '90000002'].map(DoctorCode.from) as [DoctorCode, DoctorCode];
let service: StandIn;
const told = (): ErrorReport[] => service.requests.map(({ body }) => JSON.parse(String(body)));

beforeEach(async () => {
  const { close } = openInstallation();
  // Both must be known, or the report for no doctor in particular would not meet the one who
  // doesn't want it.
  for (const doctor of [open, discreet]) setDoctorName('Dr', doctor);
  setSendReports(true, open);
  service = await testStandIn('VUZO_ERROR_SERVICE', errorService);
  // Vitest runs a function returned from beforeEach after the test.
  return close;
});

test('a fault is reported for doctors who allow it, without what it says about people', async () => {
  const fault = new Error(
    '1985031512345 of anne@example.com, x-user-password: s3cret, Authorization: Bearer t0ken',
  );
  expect(await sendErrorReport(fault, 'patients', discreet)).toBe(false);
  // No doctor in particular: one of the two doesn't want it.
  expect(await sendErrorReport(fault, 'start', null)).toBe(false);
  expect(await sendErrorReport(fault, 'patients', open)).toBe(true);
  expect(told()).toMatchObject([{ type: 'patients', codePrestataire: open }]);
  // The stack is still there with the name of this file, so the report stays useful after people's
  // data has been taken out.
  expect(told()[0]!.data).toContain('reports.test.ts');
  expect(told()[0]!.data).not.toMatch(/1985031512345|anne@|s3cret|t0ken/);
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
  // In a test run without a report address of its own, nothing is sent even for a doctor who
  // allows it.
  expect(told()).toEqual([]);
  vi.stubEnv('E2E_REPORTS_URL', service.address);
  // Nothing is expected to answer there, so a report that arrives went to the other address.
  vi.stubEnv('VUZO_ERROR_SERVICE', 'http://127.0.0.1:1');
  await sendFullReport(report, discreet);
  await sendFullReport(report, open);
  expect(told()).toMatchObject([{ type: 'zuv-full-report', codePrestataire: open }]);
  // toEqual allows no further key, which proves that the body with the name was left out.
  expect(JSON.parse(told()[0]!.data)).toEqual({
    type: 'econnector',
    route: 'POST invoices',
    status: 500,
    code: 'E7',
  });
  vi.stubEnv('IS_TEST', undefined);
});
