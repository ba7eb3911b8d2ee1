import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import { addDays, localDay } from '#shared/dates.ts';
import type { HealthNetConfig } from '#shared/healthnet/config.ts';
import { HealthNetCns } from '#stand-ins/healthnet/cns.ts';
import { startSftp } from '#stand-ins/healthnet/sftp.ts';
import type { TestDoctor } from '../app/testing.ts';
import { authorisedCourse, dietitianPractice } from './testing.ts';

/**
 * A dietitian who is connected to the stand-in. The CNS answers when `cns.answerAll` is called. Sessions can be billed
 * on the day itself, also early in a month, when the file would still be the one of the month before.
 */
export async function exchangePractice(
  options?: ConstructorParameters<typeof HealthNetCns>[1],
  rules: Partial<HealthNetConfig> = {},
) {
  const practice = dietitianPractice();
  writeRules(practice.folder, { facClosingDay: 0, ...rules });
  const folder = mkdtempSync(join(tmpdir(), 'vuzo-healthnet-'));
  const server = await startSftp({
    folderOf: (username, password) => (username === 'die' && password === 'secret' ? folder : null),
  });
  onTestFinished(async () => {
    await server.close();
    rmSync(folder, { recursive: true });
  });
  const { ask } = practice;
  await ask('save-healthnet-connection', { server: server.address, username: 'die', password: 'secret' });
  await ask('test-healthnet-connection', { trustedKey: server.key });

  /** Writes a memo for the CNS with sessions on these days, counted back from today. */
  const billed = async (patientId: number, daysAgo = [8, 5], { ask }: Pick<TestDoctor, 'ask'> = practice) => {
    const { id: ordonnanceId } = await authorisedCourse({ ask }, patientId, addDays(localDay(), -30));
    for (const days of daysAgo) {
      await ask('add-healthnet-session', { ordonnanceId, date: addDays(localDay(), -days) });
    }
    const { ordonnances } = await ask('get-healthnet-patient', { patientId });
    const sessionIds = ordonnances.find(({ id }) => id === ordonnanceId)!.sessions.map(({ id }) => id);
    return ask('create-healthnet-memo', { ordonnanceId, sessionIds, mode: 'TP' });
  };
  return { ...practice, server, cns: new HealthNetCns(folder, options), inbox: folder, billed };
}

function writeRules(folder: string, changed: Partial<HealthNetConfig>): void {
  const shipped = JSON.parse(readFileSync('resources/healthnet/DIE.json', 'utf8'));
  mkdirSync(join(folder, 'healthnet'));
  writeFileSync(join(folder, 'healthnet', 'DIE.json'), JSON.stringify({ ...shipped, ...changed }));
}
