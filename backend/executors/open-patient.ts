import { randomUUID } from 'node:crypto';
import { setTimeout as wait } from 'node:timers/promises';
import { filled, rowId } from '../core/calls/fields.ts';
import type { DoctorCode } from '../core/data/doctor-code.ts';
import { announce, onChange } from '../core/events.ts';
import { type Call, operation } from '../core/operation.ts';
import { isService, isServiceClient } from '../core/processes/service-mode.ts';
import { refuse } from '../core/refusal.ts';
import { getCurrentPatientOfWindow } from '../patients/patients.ts';
import { asWindow } from './executor-call.ts';

export interface OpenPatient {
  patientId: number;
  doctorCode: DoctorCode;
  /** Runs some work with the rights of the person who has him on screen. */
  asHisReader<Result>(work: (call: Call) => Result | Promise<Result>): Promise<Result>;
}

/** The patient whom the person at this computer has in front of him. A service asks its windows. */
export async function findOpenPatient(): Promise<OpenPatient | null> {
  if (isService()) return askWindows();
  const open = getCurrentPatientOfWindow();
  return open && { ...open, asHisReader: (work) => asWindow(open.window, open.doctorCode, work) };
}

const ANSWER_MS = 3_000;
const waiting = new Map<string, (patient: OpenPatient) => void>();

async function askWindows(): Promise<OpenPatient | null> {
  const id = randomUUID();
  const answer = new Promise<OpenPatient>((resolve) => waiting.set(id, resolve));
  announce('confirm-patient', null, { id });
  // A window that shows nobody stays silent.
  return Promise.race([answer, wait(ANSWER_MS, null, { ref: false })]).finally(() => waiting.delete(id));
}

/** The window's answer, made with its person's own rights, in whose name he is then read. */
const confirmOpenPatient = operation('POST practice/open-patient', {
  needs: 'patients.profile',
  input: { id: filled, patientId: rowId },
  run({ id, patientId }, call) {
    if (!call.isAtServer) refuse('permission_denied');
    waiting.get(id)?.({ patientId, doctorCode: call.doctor, asHisReader: async (work) => work(call) });
  },
});

export const openPatientOperations = { 'confirm-open-patient': confirmOpenPatient };

/** In the back end of the service's windows: tells the service whom they show. Returns an unsubscribe function. */
export const answerForWindows = (): (() => void) =>
  onChange(({ kind, scope }) => {
    const open = kind === 'confirm-patient' && isServiceClient() && getCurrentPatientOfWindow();
    if (!open) return;
    const { id } = scope as { id: string };
    asWindow(open.window, open.doctorCode, (call) =>
      call.ask(confirmOpenPatient, { id, patientId: open.patientId }),
    ).catch((error) => console.error('[service] the open patient was not confirmed:', error.message));
  });
