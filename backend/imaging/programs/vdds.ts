/*
 * Passes a patient to DBSWIN or VistaSoft through a temporary INI file whose path is the one
 * argument of the program's import module. The module comes from the settings or from its
 * registration in the VDDS file, where this program also enters itself. Success is reported once
 * the module has started. After that the transfer file is polled in the background for the
 * module's answer, and a refusal reaches the caller through the callback.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import {
  type ImagingLinkError,
  type ImagingLinkFailure,
  type ImagingLinkResult,
  imagingPrograms,
} from '#shared/imaging/programs.ts';
import { iniValue, parseIni } from '#shared/ini.ts';
import { isThere } from '../../core/files/disk-answers.ts';
import { getImagingLinkConfig } from './config.ts';
import { encodeWindows1252 } from './encodings.ts';
import { readIniFile, writeIniFile } from './ini-file.ts';
import type { ImagingPatient } from './patient.ts';
import { listImagePrograms, registerAsPvs, standardVddsIni } from './vdds-registry.ts';

export const failed = (errorCode: ImagingLinkError, detail?: string): ImagingLinkFailure => ({
  ok: false,
  errorCode,
  detail,
});

/** Hands a patient to DBSWIN or VistaSoft. `tellLate` hears if the program refuses him afterwards. */
export async function openThroughVdds(
  program: 'dbswin' | 'vistasoft',
  patient: ImagingPatient,
  tellLate: (failure: ImagingLinkFailure) => void,
): Promise<ImagingLinkResult> {
  const { vddsIniPath, programs } = getImagingLinkConfig();
  const [section, givenModule] = [
    programs[program].vddsBvsSection.trim(),
    programs[program].vddsImportExe.trim(),
  ];
  const { label } = imagingPrograms[program];
  const iniPath = vddsIniPath || standardVddsIni();
  const file = (await isThere(iniPath)) ? tryTo(() => readIniFile(iniPath)) : null;
  // A configured section must match exactly apart from case. Without one, the first registration
  // that mentions the program is used.
  const registration = listImagePrograms(file?.ini ?? new Map()).find((entry) =>
    section ? entry.section.toLowerCase() === section.toLowerCase() : entry.matchedPrograms.includes(program),
  );
  // A configured module needs neither the INI file nor a registration, so these errors concern the
  // other case alone.
  if (!givenModule) {
    if (!file) return failed('vdds-ini-not-found', iniPath);
    if (!registration?.patdatimport) return failed('bvs-not-found', section || label);
    const registered = registerAsPvs(file.text);
    // Without the right to change the file, most programs take the patient nevertheless.
    if (registered !== file.text) tryTo(() => writeIniFile(iniPath, registered));
  }
  // The assertion holds because, without a configured module, the block above has returned unless
  // the registration names one.
  const module = givenModule || registration!.patdatimport;
  if (!(await isThere(module))) return failed('import-exe-not-found', module);

  const transfer = join(tmpdir(), `${TRANSFER_PREFIX}${process.pid}_${Date.now()}.ini`);
  try {
    // The configured section counts here together with a configured module. Otherwise the
    // registered section is used, and last the label in capitals, such as VISTASOFT.
    const name = (givenModule && section) || registration?.section || label.toUpperCase();
    writeFileSync(transfer, encodeWindows1252(transferText(name, patient)), { mode: 0o600 });
    const started = spawn(module, [transfer], { cwd: dirname(module), windowsHide: true, stdio: 'ignore' });
    // Waits for the start alone, and rejects if the process cannot be started.
    await once(started, 'spawn');
    // Not awaited, so the click is answered while the module is still working.
    void watch(transfer, exitOf(started)).then((failure) => failure && tellLate(failure));
    return { ok: true };
  } catch (error) {
    // No module is running that could read the file, so the patient's data is removed at once.
    rmSync(transfer, { force: true });
    return failed('import-start-failed', (error as Error).message);
  }
}

const TRANSFER_PREFIX = 'vendaliss_vdds_';

/** A module that never answered leaves the patient's data in the temporary folder. */
export function removeOldTransferFiles(): void {
  // Goes by the prefix alone, not by age or process, so it has to run before a new handover
  // begins.
  for (const name of readdirSync(tmpdir()))
    if (name.startsWith(TRANSFER_PREFIX)) tryTo(() => rmSync(join(tmpdir(), name), { force: true }));
}

function transferText(bvs: string, { id, surname, name, birthDate, sex }: ImagingPatient): string {
  // BIRTHDAY and SEX are left out when unknown. The date loses its dashes, 1985-03-15 becoming
  // 19850315, and the id is cut to twelve characters.
  const lines = [
    ['PVS', 'VENDALISS'],
    ['BVS', bvs],
    ['PATID', String(id).slice(0, 12)],
    ['LASTNAME', surname],
    ['FIRSTNAME', name],
    ...(birthDate ? [['BIRTHDAY', birthDate.replaceAll('-', '')]] : []),
    ...(sex ? [['SEX', sex === 'male' ? 'M' : 'W']] : []),
    ['READY', '0'],
    ['ERRORLEVEL', '0'],
  ];
  // A line break in a name would start a new INI line, so breaks are taken out.
  const oneLine = (text = '') => text.replace(/[\r\n]+/g, '').trim();
  return ['[PATIENT]', ...lines.map(([key, value]) => `${key}=${oneLine(value)}`), ''].join('\r\n');
}

const POLL_MS = 500;
/** Some modules say that they are ready before they write their error. */
const SETTLE_MS = 1000;
const WATCH_MS = 2 * 60_000;

type Exit = () => number | undefined;

function exitOf(module: ReturnType<typeof spawn>): Exit {
  let code: number | undefined;
  module.on('exit', (exitCode) => {
    // The code is null when a signal ended the module, and that is counted as 0.
    code = exitCode ?? 0;
  });
  return () => code;
}

/** The module answers in the transfer file. Returns its failure, if it tells one. */
async function watch(transfer: string, exitCode: Exit): Promise<ImagingLinkFailure | null> {
  const end = (failure: ImagingLinkFailure | null) => {
    tryTo(() => rmSync(transfer, { force: true }));
    return failure;
  };
  for (const started = Date.now(); Date.now() - started < WATCH_MS; ) {
    await wait(POLL_MS, null, { ref: false });
    let answer = readAnswer(transfer);
    if (answer?.isReady) {
      // Level 0 may be premature, so the file is read once more after a second. If that reading
      // fails, the first answer stands.
      if (!answer.level) {
        await wait(SETTLE_MS, null, { ref: false });
        answer = readAnswer(transfer) ?? answer;
      }
      const isRefused = answer.isReady && answer.level > 0;
      return end(isRefused ? failed('import-failed', answer.text || `ERRORLEVEL=${answer.level}`) : null);
    }
    // Undefined while the module runs and 0 after a normal exit both let the polling go on. Any
    // other code ends it as a failure.
    if (exitCode()) return end(failed('import-failed', `exit code ${exitCode()}`));
  }
  // After two minutes without an answer the file stays, as the module may still be using it, and
  // is left to removeOldTransferFiles.
  return null;
}

function readAnswer(transfer: string) {
  const text = tryTo(() => readFileSync(transfer));
  // A file that cannot be read at this moment gives null, and the next round tries again.
  if (!text) return null;
  const ini = parseIni(new TextDecoder('windows-1252').decode(text));
  const value = (name: string) => iniValue(ini, 'PATIENT', name) ?? '';
  // A missing ERRORLEVEL, or one that is not a number, counts as 0.
  return {
    isReady: value('READY') === '1',
    level: Number(value('ERRORLEVEL')) || 0,
    text: value('ERRORTEXT'),
  };
}

function tryTo<Result>(work: () => Result): Result | null {
  try {
    return work();
  } catch {
    return null;
  }
}
