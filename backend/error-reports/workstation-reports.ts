import type { DoctorCode } from '../core/data/doctor-code.ts';
import { knownDoctors } from '../core/data/installation.ts';
import { Refusal } from '../core/refusal.ts';
import { askPracticeServer } from '../network/client.ts';
import { reportOperations } from './operations.ts';
import { describeError } from './send-report.ts';

const MAX_WAITING = 50;

/** The reports that wait for their server, in memory. They are keyed by content, so a repeated one counts once. */
const waiting = new Map<string, { doctor: DoctorCode; report: object }>();

/** Hands a client workstation's error to the practice server, which holds the doctor's consent. */
export async function forwardErrorReport(
  error: unknown,
  type: string,
  about: DoctorCode | null,
): Promise<void> {
  const doctor = about ?? knownDoctors()[0];
  if (!doctor || waiting.size >= MAX_WAITING) return;
  const report = { ...describeError(error), type, isGeneral: !about };
  const key = JSON.stringify([doctor, { ...report, stack: null }]);
  if (waiting.has(key)) return;
  waiting.set(key, { doctor, report });
  if (waiting.size === 1) await sendWaitingReports();
}

/** Also runs every minute: the report of a lost server can only leave once the server is back. */
export async function sendWaitingReports(): Promise<void> {
  const unreachable = new Set<DoctorCode>();
  for (const [key, entry] of waiting) {
    const { doctor, report } = entry;
    if (unreachable.has(doctor)) continue;
    waiting.delete(key);
    try {
      await askPracticeServer(reportOperations['report-error-of-workstation'], report, {
        doctor,
        password: null,
      });
    } catch (error) {
      if (error instanceof Refusal && error.code === 'server_unreachable') {
        unreachable.add(doctor);
        waiting.set(key, entry);
      } else console.error('Failed to send error to server:', (error as Error).message);
    }
  }
}
