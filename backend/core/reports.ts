import { createHash } from 'node:crypto';
import { hostname } from 'node:os';
import type { DoctorCode } from './doctor-code.ts';
import { isSendReports } from './installation.ts';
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
const isTest = () => process.env.IS_TEST === '1';

/**
 * Tells the error service of a fault, for doctors who allowed it. The report names the fault and its place in
 * the program; what people typed, headers, tokens and records stay here.
 */
export function reportError(error: unknown, type: string, doctor: DoctorCode | null = null): void {
  void sendErrorReport(error, type, doctor).catch((cause) =>
    console.error('Failed to send error to server:', (cause as Error).message),
  );
}

/** The same for whoever waits for the outcome. False when the doctor doesn't allow it. */
export async function sendErrorReport(
  error: unknown,
  type: string,
  doctor: DoctorCode | null,
): Promise<boolean> {
  if (isTest() || !doctor || !isSendReports(doctor)) return false;
  const fault = error instanceof Error ? error : new Error(String(error));
  const record = {
    message: withoutPersonalData(fault.message),
    stack: fault.stack ? withoutPersonalData(fault.stack) : 'No stack trace',
    timestamp: new Date().toISOString(),
    platform: process.platform,
  };
  await post({ data: JSON.stringify(record), type, codePrestataire: doctor, version });
  return true;
}

async function post(report: ErrorReport): Promise<void> {
  if (!service()) return;
  const response = await fetch(new URL('/api/report', service()), {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify(report),
    signal: AbortSignal.timeout(15_000),
  });
  if (!response.ok) throw new Error(`the error service answered ${response.status}`);
}

/** Matricules, long secrets and addresses of people have no place in a report. */
export function withoutPersonalData(text: string): string {
  return text
    .replace(/\b\d{13}\b/g, '[matricule]')
    .replace(/\b[\w.+-]+@[\w-]+\.[\w.-]+\b/g, '[e-mail]')
    .replace(
      /(authorization|x-user-password|token|password)(["']?\s*[:=]\s*["']?)[^\s"',}]+/gi,
      '$1$2[secret]',
    );
}

/** Tells one machine from another without naming it. */
export function getMachineHash(): string {
  return createHash('sha256')
    .update(`${hostname()} ${process.platform} ${process.arch}`)
    .digest('hex')
    .slice(0, 32);
}
