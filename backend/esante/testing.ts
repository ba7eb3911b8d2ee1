import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished, vi } from 'vitest';
import { softwareCards } from '#stand-ins/esante/card.ts';
import { type RecordPatient, SharedRecord } from '#stand-ins/esante/shared-record.ts';
import { testStandIn } from '#stand-ins/testing.ts';
import { testPractice } from '../app/testing.ts';
import { forgetDspSession } from './platform/kept-session.ts';

export const PIN = '123456';

export const jos: RecordPatient = {
  matricule: '1962110754321',
  surname: 'Thill',
  firstName: 'Jos',
  birthDate: '19621107',
  sex: 'M',
};

/** A doctor with his card in the reader, and a patient who has a shared record. */
export async function esantePractice(holders = [{ firstName: 'Anna Marie', surname: 'Weber', pin: PIN }]) {
  const practice = testPractice();
  practice.db.run`UPDATE doctors SET name = 'Anna', surname = 'Weber', health_id = '9900000001'`;
  const card = { surname: 'Thill', name: 'Jos', matricule: jos.matricule, birthDate: '1962-11-07' };
  await practice.ask('create-patient', card);
  // A copy, so that a change to the record's patient doesn't reach the shared constant.
  const record = new SharedRecord([{ ...jos }]);
  const standIn = await testStandIn('VUZO_DSP', record.handler);
  const settings = softwareCards(mkdtempSync(join(tmpdir(), 'vuzo-cards-')), holders);
  for (const [name, value] of Object.entries(settings)) vi.stubEnv(name, value);
  // The environment and the kept session outlive a single test, so both are cleared for the next
  // one.
  onTestFinished(() => {
    vi.unstubAllEnvs();
    forgetDspSession(practice.doctor);
  });
  return { ...practice, record, standIn };
}
