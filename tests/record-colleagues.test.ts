import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { askAs, openInstallation } from '#backend/app/testing.ts';
import { DoctorCode } from '#backend/core/data/doctor-code.ts';
import {
  getServerComputer,
  isDoctorArchived,
  setDoctorClientToken,
  setDoctorServerIpAndPort,
  setIsClient,
  setServerComputer,
} from '#backend/core/data/installation.ts';
import { writeJson } from '#backend/core/files/files.ts';
import { closeAllDatabases, openDoctorDatabase } from '#backend/db/doctor-databases.ts';
import { freePort } from '#backend/server/testing-ports.ts';
import { addDoctor, startApplication } from './application.ts';

/** A practice server with one doctor, who knows the patient under the given id. */
async function startServer(code: string, patientId: number) {
  const [port, token] = [await freePort(), `a-token-for-${code}`];
  const server = await startApplication((data) => {
    const doctor = addDoctor(data, code);
    const db = openDoctorDatabase(doctor, join(data, 'multi-corvan-tide', doctor));
    db.run`INSERT INTO patients (id, matricule, title, name, surname, address)
      VALUES (${patientId}, 1893120105732, '', 'Jean', 'Muller', '')`;
    db.run`INSERT INTO doctors (title, name, surname, health_id, code_prestataire) VALUES ('Dr', '', '', '', ${code})`;
    closeAllDatabases();
    writeJson(join(data, 'isServer.json'), { isServer: true });
    writeJson(join(data, 'multiPorts.json'), { [port]: { port, codePrestataire: code, serverToken: token } });
  });
  onTestFinished(() => server.stop());
  await vi.waitFor(() => fetch(`http://127.0.0.1:${port}/`), 60_000);
  return { server, doctor: DoctorCode.from(code), port, token };
}

test('a workstation reads and changes a colleague’s record on another server, and names him when it is down, but nobody who was removed', async () => {
  const [own, colleague] = [await startServer('90000001', 1), await startServer('90000002', 40)];
  const { folder, close } = openInstallation();
  onTestFinished(close);
  setIsClient(true);
  const know = (doctor: DoctorCode, address: string, token: string) => {
    writeJson(join(folder, 'doctors', doctor, 'name'), { name: `Dr ${doctor}` });
    setDoctorServerIpAndPort(address, doctor);
    setDoctorClientToken(token, doctor);
  };
  know(own.doctor, `127.0.0.1:${own.port}`, own.token);
  know(colleague.doctor, `localhost:${colleague.port}`, colleague.token);
  const [ask, askColleague] = [askAs(own.doctor, null), askAs(colleague.doctor, null)];
  const origin = { doctorCode: colleague.doctor, doctorName: 'Dr 90000002' };

  const { id: memoId } = await askColleague('add-memo', { patientId: 40, text: 'Theirs' });
  await askColleague('insert-consultation-data', { patientId: 40, data: { 1: 'Toux' } });
  const history = await ask('get-colleagues-history', { patientId: 1 });
  expect(history).toMatchObject({
    colleagues: [{ ...origin, memos: [{ text: 'Theirs' }], consultations: [{ data: '{"1":"Toux"}' }] }],
    failed: [],
  });
  expect(JSON.stringify(history)).not.toMatch(/a-token|127\.0\.0\.1/);

  await ask('delete-memo-for-doctor', { ...origin, memoId });
  const data = [{ fixed_data_type_id: 3, text: 'Latex' }];
  await ask('save-colleague-fixed-data', { ...origin, matricule: history.matricule, data });
  expect(await askColleague('get-memos-by-patient-id', { patientId: 40 })).toEqual([]);
  expect((await ask('get-colleagues-fixed-data', { patientId: 1 })).colleagues).toMatchObject([
    { fixedData: data },
  ]);

  await colleague.server.stop();
  setServerComputer('his-own', colleague.doctor);
  // Three more were served by the own server. Two of them were removed there, one before its address changed.
  const [silent, removed, removedEarlier] = ['90000003', '90000004', '90000005'].map((code) =>
    DoctorCode.from(code),
  ) as [DoctorCode, DoctorCode, DoctorCode];
  writeJson(join(own.server.data, 'doctors', silent, 'name'), { name: `Dr ${silent}` });
  for (const doctor of [silent, removed]) know(doctor, `127.0.0.1:${await freePort()}`, 'a-token');
  know(removedEarlier, `127.0.0.2:${await freePort()}`, 'a-token');
  setServerComputer(getServerComputer(own.doctor), removedEarlier);
  const { colleagues, failed } = await ask('get-colleagues-history', { patientId: 1 });
  expect(colleagues).toEqual([]);
  expect(failed.map(({ doctorCode, code }) => [doctorCode, code]).sort()).toEqual([
    [colleague.doctor, 'server_unreachable'],
    [silent, 'server_unreachable'],
  ]);
  expect([silent, removed, removedEarlier].map(isDoctorArchived)).toEqual([false, true, true]);
  // The same while no account is open.
  const search = await askAs(null, null)('search-practice-patients', { q: 'muller' });
  expect(search.failed.map(({ doctor }) => doctor).sort()).toEqual([colleague.doctor, silent]);
});
