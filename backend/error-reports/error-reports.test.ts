import { join } from 'node:path';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { StandIn } from '#stand-ins/harness.ts';
import { errorService } from '#stand-ins/maker.ts';
import { testStandIn } from '#stand-ins/testing.ts';
import { askAs, openInstallation } from '../app/testing.ts';
import { DoctorCode } from '../core/data/doctor-code.ts';
import {
  getDbPath,
  setDoctorClientToken,
  setDoctorName,
  setDoctorServerIpAndPort,
  setIsClient,
  setSendReports,
} from '../core/data/installation.ts';
import { writeFileAtomic } from '../core/files/files.ts';
import { startPracticeServer } from '../server/practice-server.ts';
import { startTestServer } from '../server/testing.ts';
import { errorReports } from './feature.ts';
import { type ErrorReport, sendErrorReport, sendFullReport } from './send-report.ts';
import { sendWaitingReports } from './workstation-reports.ts';

const [open, discreet] = ['90000001', '90000002'].map(DoctorCode.from) as [DoctorCode, DoctorCode];
let service: StandIn;
/**
 * Decodes only the envelope. The data field is itself a JSON string, so tests that look inside it
 * parse a second time.
 */
const told = (): ErrorReport[] => service.requests.map(({ body }) => JSON.parse(String(body)));

// Only the first doctor gives consent, which also makes reports about the whole installation fail
// the check. The returned close runs as the cleanup of each test.
beforeEach(async () => {
  const { close } = openInstallation();
  for (const doctor of [open, discreet]) setDoctorName('Dr', doctor);
  setSendReports(true, open);
  service = await testStandIn('VUZO_ERROR_SERVICE', errorService);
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
  // The stack has to survive the removal of personal data, or the report would be of no use.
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
  // With the test flag set and no address for test reports, nothing is sent even for a doctor who
  // consents.
  vi.stubEnv('IS_TEST', '1');
  await sendFullReport(report, open);
  expect(told()).toEqual([]);
  vi.stubEnv('E2E_REPORTS_URL', service.address);
  // Nothing should answer at this address, so a report that arrives must have taken the test
  // route. sendFullReport swallows failures, so a wrong route would show up as a missing report.
  vi.stubEnv('VUZO_ERROR_SERVICE', 'http://127.0.0.1:1');
  await sendFullReport(report, discreet);
  await sendFullReport(report, open);
  expect(told()).toMatchObject([{ type: 'zuv-full-report', codePrestataire: open }]);
  // Exact equality proves that body was dropped. The message was undefined, so JSON.stringify left
  // it out.
  expect(JSON.parse(told()[0]!.data)).toEqual({
    type: 'econnector',
    route: 'POST invoices',
    status: 500,
    code: 'E7',
  });
  // While the flag is 1 canReport is false, and the tests below need it to be true.
  vi.stubEnv('IS_TEST', undefined);
});

test('a report that the service refuses is no fault of the server', async () => {
  await testStandIn('VUZO_ERROR_SERVICE', () => ({ status: 400 }));
  const practice = await startTestServer();
  onTestFinished(practice.stop);
  const [{ doctor, token, port }] = practice.doctors;
  setSendReports(true, doctor);
  const { status } = await fetch(`http://127.0.0.1:${port}/api/report-error`, {
    method: 'POST',
    headers: { authorization: token, 'content-type': 'application/json' },
    body: JSON.stringify({ type: 'ErrorBoundary', message: 'a fault' }),
  });
  // The service's refusal comes back as the declared 400 and not as a server error.
  expect(status).toBe(400);
});

test('a database that can’t be set up is reported once, however many calls fail', async () => {
  // Installs the reporter that carries the failed setup to the service.
  await errorReports.prepare?.();
  writeFileAtomic(join(getDbPath(open), 'db.db'), 'not a database'.repeat(100));
  const ask = () => expect(askAs(open, null)('get-doctor')).rejects.toThrow('database_damaged');
  await ask();
  await ask();
  // This one is awaited, whereas the setup report is sent in the background, so the check below
  // polls until both are there. A second setup-db would make the lists differ.
  await sendErrorReport('the end', 'last', open);
  const types = () => told().map(({ type }) => type);
  await expect.poll(() => types().sort()).toEqual(['last', 'setup-db']);
});

test('a workstation reports its faults and failed requests through the server, once that is back', async () => {
  await errorReports.prepare?.();
  const practice = await startTestServer();
  onTestFinished(practice.stop);
  const [{ doctor, token, port }] = practice.doctors;
  setSendReports(true, doctor);
  setIsClient(true);
  setDoctorClientToken(token, doctor);
  // An address where no server is expected, so that both searches fail and their reports have to
  // wait.
  setDoctorServerIpAndPort('127.0.0.1:1', doctor);
  const ask = askAs(doctor, null);
  for (const q of ['Muller', 'Thill'])
    await expect(ask('search-patients', { q })).rejects.toThrow('server_unreachable');
  await ask('report-error', { type: 'ErrorBoundary', message: 'no 1985031512345', stack: '' });
  // The workstation must not contact the error service itself, even though it could reach it from
  // here.
  expect(told()).toEqual([]);

  // One process plays both parts, and a client doesn't serve.
  setIsClient(false);
  await startPracticeServer();
  setDoctorServerIpAndPort(`127.0.0.1:${port}`, doctor);
  // Retries because a round can still find the server unreachable, which puts the report back in
  // the queue. The set compares types only, so repeated client reports don't matter.
  await vi.waitFor(async () => {
    await sendWaitingReports();
    expect(new Set(told().map(({ type }) => type))).toEqual(new Set(['client', 'ErrorBoundary']));
  }, 60_000);
  expect(JSON.parse(told().find(({ type }) => type === 'client')!.data)).toMatchObject({
    errorCode: 'server_unreachable',
    url: expect.stringMatching(/^GET patients/),
  });
  // The searched names were part of the failed requests, so this covers the recorded URL as well
  // as the message.
  expect(JSON.stringify(told())).not.toMatch(/Muller|Thill|1985031512345|token-/);
});
