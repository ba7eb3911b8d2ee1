import { readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { z } from 'zod';
import { iniLines, iniValue, parseIni, setIniValue } from '#shared/ini.ts';
import { isCheckedRealMatricule } from '#shared/patients/matricule.ts';
import { userDataFile } from '../../core/data/installation.ts';
import { readJsonIfWhole, writeFileAtomic, writeJson } from '../../core/files/files.ts';
import { isoDay } from '../dental/iso-day.ts';

const request = z.object({
  patId: z.string(),
  lastName: z.string(),
  firstName: z.string(),
  birthDate: z.string().nullable(),
  sex: z.enum(['male', 'female']).nullable(),
  matricule: z.string().nullable(),
});
export type PatientRequest = z.output<typeof request>;

const pending = z.object({ request, receivedAt: z.number() });
const VALID_MS = 10 * 60_000;
const LARGEST_BYTES = 64 * 1024;
const NO_PATIENT = 'Vendaliss: keine Patientendaten in der Übergabedatei';

const pendingFile = () => userDataFile('imaging-link', 'pending-request.json');
export const lastTransferFile = (): string => userDataFile('imaging-link', 'dswin-last-request.ini');

export interface TransferAnswer {
  exitCode: number;
  /** The other program only asks what this one can do. No window is to be shown. */
  isInfoOnly: boolean;
}

/**
 * Answers the file in which DS-Win hands a patient over, and keeps the request for the windows. The process that DS-Win
 * has started does this, whether or not another one is running already.
 */
export function answerTransferFile(path: string): TransferAnswer {
  const refused = { exitCode: 1, isInfoOnly: true };
  let bytes: Buffer;
  try {
    const { size } = statSync(path);
    if (!size || size > LARGEST_BYTES) return refused;
    bytes = readFileSync(path);
  } catch (error) {
    console.error('[dswin-button] could not read the transfer file:', (error as Error).message);
    return refused;
  }
  const ini = parseIni(new TextDecoder('windows-1252').decode(bytes));
  if (!ini.has('patient')) return refused;
  const value = (name: string) => iniValue(ini, 'PATIENT', name) ?? '';
  const birthDate = isoDay(value('BIRTHDAY'));
  const found: PatientRequest = {
    patId: value('PATID'),
    lastName: value('LASTNAME'),
    firstName: value('FIRSTNAME'),
    birthDate,
    sex: ({ M: 'male', W: 'female', F: 'female' } as const)[value('SEX').toUpperCase()] ?? null,
    matricule: matriculeAmong(
      iniLines(ini, 'PATIENT').map((line) => line.value),
      birthDate,
    ),
  };
  const isEmpty = !found.lastName && !found.matricule;
  const isInfoOnly = value('INFO') === '1';
  const isAnswered = answer(path, bytes, isEmpty);
  try {
    writeFileAtomic(lastTransferFile(), bytes);
    if (!isEmpty && !isInfoOnly) writeJson(pendingFile(), { request: found, receivedAt: Date.now() });
  } catch (error) {
    console.error('[dswin-button] could not keep a copy of the transfer file:', (error as Error).message);
  }
  return { exitCode: isEmpty || !isAnswered ? 1 : 0, isInfoOnly };
}

/** DS-Win reads the answer once READY is set, so that comes last. One character stands for one byte. */
function answer(path: string, bytes: Buffer, isEmpty: boolean): boolean {
  const level = setIniValue(bytes.toString('latin1'), 'PATIENT', 'ERRORLEVEL', isEmpty ? '1' : '0');
  const text = setIniValue(level, 'PATIENT', 'ERRORTEXT', isEmpty ? NO_PATIENT : '');
  try {
    writeFileSync(path, text, 'latin1');
    writeFileSync(path, setIniValue(text, 'PATIENT', 'READY', '1'), 'latin1');
    return true;
  } catch (error) {
    console.error('[dswin-button] could not answer in the transfer file:', (error as Error).message);
    return false;
  }
}

/** DS-Win has no field of its own for the number. */
function matriculeAmong(values: readonly string[], birthDate: string | null): string | null {
  const born = birthDate?.replaceAll('-', '') ?? '';
  const numbers = values.map((value) => value.replace(/\s/g, ''));
  return numbers.find((number) => isCheckedRealMatricule(number) && number.startsWith(born)) ?? null;
}

/** Gives the waiting request to the first window that asks. */
export function takePatientRequest(): PatientRequest | null {
  const stored = pending.safeParse(readJsonIfWhole(pendingFile())).data;
  rmSync(pendingFile(), { force: true });
  return stored && Date.now() - stored.receivedAt <= VALID_MS ? stored.request : null;
}
