/*
 * Checks which online agenda entries the cards have after a database goes back to a copy that was
 * made while the agenda was still offline. Two cards are copied, one is then deleted, and the
 * agenda moves online, where the remaining entry has an id of its own. The copy comes back as at a
 * start: databases closed, staged files applied, then links compared.
 */
import { expect, test } from 'vitest';
import { at, testAgendas } from '../../agenda/testing.ts';
import { getCalendarTransferStatus } from '../../agenda/transfer/progress.ts';
import { setIsServer } from '../../core/data/installation.ts';
import { closeAllDatabases, databaseOf } from '../../db/doctor-databases.ts';
import { testOnlineBackend } from '../../online/testing.ts';
import { addPatient, readCard } from '../../patients/patients.ts';
import { makeCheckedCopy, stageCheckedCopy } from '../checked-copy.ts';
import { compareReplacedDatabases } from './later-texts.ts';
import { applyStagedRestores } from './stage.ts';

test('an agenda that has moved online since the backup stays there', async () => {
  const [one, other] = await testAgendas();
  setIsServer(true);
  const addCard = async (surname: string) => {
    const id = addPatient(one!, { surname, name: 'Anna', birthDate: '1980-01-01' }) as number;
    const { tempPatientId } = await one!.ask('add-temp-patient-from-card', { localPatientId: id });
    return { id, tempPatientId };
  };
  const gone = await addCard('Weber');
  const kept = await addCard('Muster');
  const copy = await makeCheckedCopy(one!.doctor, 'import');

  // Deleted after the copy, so the restore brings back a card whose entry never went online.
  one!.db.run`DELETE FROM patients WHERE id = ${gone.id}`;
  one!.db.run`DELETE FROM calendar_temp_patients WHERE id = ${gone.tempPatientId}`;
  const { backend } = await testOnlineBackend(one!, other!);
  expect(await one!.ask('start-calendar-transfer')).toEqual({ ok: true });
  await expect.poll(() => getCalendarTransferStatus().state).toBe('done');
  // One entry was left to transfer, so the first one at the service is Muster's.
  const muster = backend.agenda.tempPatients[0]!;
  const person = (await one!.ask('agenda-persons'))[0]!.id;
  await one!.book('09:00', { personId: person, patientTempId: muster.id, doctorNote: 'since the backup' });

  await stageCheckedCopy(copy);
  closeAllDatabases();
  applyStagedRestores();
  await compareReplacedDatabases();

  expect(await one!.ask('agenda-practice-status')).toMatchObject({
    mode: 'transferred',
    doctorMode: 'transferred',
  });
  const appointments = await one!.ask('agenda-appointments', { person, from: at('00:00'), to: at('23:59') });
  expect(JSON.stringify(appointments)).toContain('since the backup');
  const entryOf = ({ id }: { id: number }) => readCard(databaseOf(one!.doctor), id)!.remote_temp_id;
  // The local id from the copy has given way to the online one.
  expect(entryOf(kept)).toBe(muster.id);
  // Online, the id from the copy could be somebody else's, so this card gets none.
  expect(entryOf(gone)).toBeNull();
});
