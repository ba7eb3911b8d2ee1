import { FailedRequest, withoutPersonalData } from '../core/calls/reports.ts';
import type { DoctorCode } from '../core/data/doctor-code.ts';
import { reportsAllowedForDoctor } from '../core/data/installation.ts';
import { version } from '../core/processes/version.ts';
import { refuse } from '../core/refusal.ts';
import { callService, isServiceSetUp, type ServiceName } from '../network/services.ts';

/** One report to the maker's error service. */
export interface ErrorReport {
  data: string;
  type: string;
  codePrestataire: string | null;
  version: string;
}

export const hasErrorService = (): boolean => isServiceSetUp('errorService');
const isTest = () => process.env.IS_TEST === '1';

/** Returns false if the doctor doesn't allow reports. */
export async function sendErrorReport(
  error: unknown,
  type: string,
  doctor: DoctorCode | null,
): Promise<boolean> {
  if (!mayReport(doctor)) return false;
  const record = { ...describeError(error), timestamp: new Date().toISOString(), platform: process.platform };
  await post('/api/report', reportOf(JSON.stringify(record), type, doctor));
  return true;
}

/** Returns what a report says of an error, without personal data. */
export function describeError(error: unknown) {
  const isError = error instanceof Error;
  return {
    message: withoutPersonalData(isError ? error.message : String(error)),
    stack: isError && error.stack ? withoutPersonalData(error.stack) : 'No stack trace',
    ...(error instanceof FailedRequest && error.request),
  };
}

/** The outcome of a request to an outside service. It never includes what was sent. */
export interface FullReport {
  type: string;
  route?: string;
  status?: number;
  code?: string;
  message?: string;
}

/** Reports a step that an outside service refused. Never throws. */
export async function sendFullReport(report: FullReport, doctor: DoctorCode | null): Promise<void> {
  const testService = isTest() && isServiceSetUp('testReports') ? 'testReports' : undefined;
  if (!(testService ?? canReport()) || !reportsAllowedForDoctor(doctor)) return;
  const { type, route, status, code, message } = report;
  const data = withoutPersonalData(JSON.stringify({ type, route, status, code, message }));
  await post('/api/report', reportOf(data, 'zuv-full-report', doctor), testService).catch(() => {});
}

/** Sends a log that the user asked to send, so no consent is looked up. Returns false without an error service. */
export async function sendSupportLog(log: string, doctor: DoctorCode): Promise<boolean> {
  if (!canReport()) return false;
  await post('/api/report', reportOf(withoutPersonalData(log), 'zuv-report', doctor));
  return true;
}

export const canReport = (): boolean => hasErrorService() && !isTest();
/** Whether reports about this doctor may leave the practice; without one, about the whole installation. */
export const mayReport = (doctor: DoctorCode | null): boolean =>
  canReport() && reportsAllowedForDoctor(doctor);

export const reportOf = (data: string, type: string, doctor: DoctorCode | null): ErrorReport => ({
  data,
  type,
  codePrestataire: doctor,
  version,
});

export async function post(
  path: string,
  report: object,
  service: ServiceName = 'errorService',
): Promise<void> {
  const { ok, status } = await callService(service, { path, json: report, ifLost: 'repeat' });
  if (status >= 400 && status < 500) refuse('service_refused', { status });
  if (!ok) throw new Error(`the error service answered ${status}`);
}
