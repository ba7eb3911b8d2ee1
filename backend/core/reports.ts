import type { DoctorCode } from './doctor-code.ts';
import { reportsAllowedForDoctor } from './installation.ts';
import { version } from './version.ts';

/** One report to the maker's error service. */
export interface ErrorReport {
  data: string;
  type: string;
  codePrestataire: string | null;
  version: string;
}

/** The maker's error service. Without an address nothing is sent. */
const service = () => process.env.VUZO_ERROR_SERVICE ?? '';
export const hasErrorService = (): boolean => service() !== '';
const isTest = () => process.env.IS_TEST === '1';

/**
 * Sends an error report if the doctor allows it. It holds the message and the stack, never typed text, headers,
 * tokens or records.
 */
export function reportError(error: unknown, type: string, doctor: DoctorCode | null = null): void {
  void sendErrorReport(error, type, doctor).catch((cause) =>
    console.error('Failed to send error to server:', (cause as Error).message),
  );
}

/** Like `reportError`, but awaitable. Returns false if the doctor doesn't allow reports. */
export async function sendErrorReport(
  error: unknown,
  type: string,
  doctor: DoctorCode | null,
): Promise<boolean> {
  if (!mayReport(doctor)) return false;
  const isError = error instanceof Error;
  const record = {
    message: withoutPersonalData(isError ? error.message : String(error)),
    stack: isError && error.stack ? withoutPersonalData(error.stack) : 'No stack trace',
    timestamp: new Date().toISOString(),
    platform: process.platform,
  };
  await post('/api/report', reportOf(JSON.stringify(record), type, doctor));
  return true;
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
  const testService = isTest() ? process.env.E2E_REPORTS_URL : undefined;
  if (!(testService ?? canReport()) || !reportsAllowedForDoctor(doctor)) return;
  const { type, route, status, code, message } = report;
  const data = withoutPersonalData(JSON.stringify({ type, route, status, code, message }));
  await post('/api/report', reportOf(data, 'zuv-full-report', doctor), testService).catch(() => {});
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

export async function post(path: string, report: object, base = service()): Promise<void> {
  const response = await fetch(new URL(path, base), {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify(report),
    signal: AbortSignal.timeout(15_000),
  });
  if (!response.ok) throw new Error(`the error service answered ${response.status}`);
}

/** Masks matricules, secrets and e-mail addresses. */
export function withoutPersonalData(text: string): string {
  return text
    .replace(/\b\d{13}\b/g, '[matricule]')
    .replace(/(?<![\w.+-])[\w.+-]+@[\w-]+\.[\w.-]+\b/g, '[e-mail]')
    .replace(
      /(authorization|x-user-password|token|password)(["']?\s*[:=]\s*["']?)(?:(?:Bearer|Basic) )?[^\s"',}]+/gi,
      '$1$2[secret]',
    );
}
