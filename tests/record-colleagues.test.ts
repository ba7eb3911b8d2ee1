/*
 * Runs practice servers as applications of their own and turns the test process into a workstation
 * that asks them for patients, histories and notes. The servers come first: their ports and tokens
 * are made up here, written into their settings, and then handed to the workstation, so that order
 * can't be turned round. Requests go out through askAs in the name of one doctor, and the
 * expectations follow what comes back while servers stop, lose a doctor or change a password.
 */
import { randomUUID } from 'node:crypto';
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { askAs, openInstallation } from '#backend/app/testing.ts';
import { DoctorCode } from '#backend/core/data/doctor-code.ts';
import {
  getIsRemovedAtServer,
  isDoctorArchived,
  setDoctorClientToken,
  setDoctorServerIpAndPort,
  setIsClient,
} from '#backend/core/data/installation.ts';
import { writeJson } from '#backend/core/files/files.ts';
import { setDesktop } from '#backend/core/processes/desktop.ts';
import { closeAllDatabases, openDoctorDatabase } from '#backend/db/doctor-databases.ts';
import { watchDoctorRecords } from '#backend/doctors/doctor-list.ts';
import { practiceClient } from '#backend/network/practice-client.ts';
import { freePort } from '#backend/server/testing-ports.ts';
import type { Desktop } from '#desktop/desktop.ts';
import { inDatabase } from './agenda-practice.ts';
import { addDoctor, startApplication } from './application.ts';

/**
 * Both sides have to hold the same values: startServer writes them to the server's
 * multiPorts.json, and becomeWorkstation stores them for the same doctor.
 */
interface Served {
  doctor: DoctorCode;
  port: number;
  token: string;
}

/** A practice server whose doctors know the patient under the given id. */
async function startServer(codes: string[], patientId: number) {
  // Filled before the application starts, because the callback that prepares the data runs
  // synchronously and can't wait for a free port.
  const doctors: Served[] = [];
  for (const code of codes)
    doctors.push({ doctor: DoctorCode.from(code), port: await freePort(), token: randomUUID() });
  const server = await startApplication((data) => {
    for (const { doctor } of doctors) {
      addDoctor(data, doctor);
      const db = openDoctorDatabase(doctor, join(data, 'multi-corvan-tide', doctor));
      // The matricule is the same in each database while the id is the caller's choice, so one
      // person can be 1 on one server and 40 on another.
      db.run`INSERT INTO patients (id, matricule, title, name, surname, address)
        VALUES (${patientId}, 1893120105732, '', 'Jean', 'Muller', '')`;
      db.run`INSERT INTO doctors (title, name, surname, health_id, code_prestataire)
        VALUES ('Dr', '', ${doctor}, '', ${doctor})`;
    }
    closeAllDatabases();
    writeJson(join(data, 'isServer.json'), { isServer: true });
    // The settings are keyed by port: port 5001 of doctor 90000001 becomes the entry "5001" with
    // that port, his code and his token.
    const ports = doctors.map(({ doctor: codePrestataire, port, token: serverToken }) => [
      port,
      { port, codePrestataire, serverToken },
    ]);
    writeJson(join(data, 'multiPorts.json'), Object.fromEntries(ports));
  });
  // Registered before the wait below, so a server that never answers is stopped too.
  onTestFinished(() => server.stop());
  // A fetch rejects when nothing listens and resolves for whatever HTTP status, so this waits for
  // open ports and not for successful answers. One silent port rejects the whole round, and
  // waitFor tries again.
  const isServed = () => Promise.all(doctors.map(({ port }) => fetch(`http://127.0.0.1:${port}/`)));
  await vi.waitFor(isServed, 60_000);
  // The first doctor's fields are spread in, so the result can itself be passed on as a Served.
  // This needs at least one code.
  return { server, doctors, ...doctors[0]! };
}

/** Makes this process a workstation that knows these doctors. */
function becomeWorkstation(...doctors: Served[]): void {
  const { folder, close } = openInstallation();
  onTestFinished(close);
  setIsClient(true);
  for (const { doctor, port, token } of doctors) {
    writeJson(join(folder, 'doctors', doctor, 'name'), { name: `Dr ${doctor}` });
    setDoctorServerIpAndPort(`127.0.0.1:${port}`, doctor);
    setDoctorClientToken(token, doctor);
  }
}

test('a workstation reads and changes a colleague’s record on another server, and names him when it is down', async () => {
  const [own, colleague] = [await startServer(['90000001'], 1), await startServer(['90000002'], 40)];
  becomeWorkstation(own, colleague);
  const [ask, askColleague] = [askAs(own.doctor, null), askAs(colleague.doctor, null)];
  const origin = { doctorCode: colleague.doctor, doctorName: 'Dr 90000002' };

  const { id: memoId } = await askColleague('add-memo', { patientId: 40, text: 'Theirs' });
  await askColleague('insert-consultation-data', { patientId: 40, data: { 1: 'Toux' } });
  const history = await ask('get-colleagues-history', { patientId: 1 });
  // Arrays must agree in length here, so this also shows that the asking doctor isn't listed among
  // his own colleagues.
  expect(history).toMatchObject({
    colleagues: [{ ...origin, memos: [{ text: 'Theirs' }], consultations: [{ data: '{"1":"Toux"}' }] }],
    failed: [],
  });
  expect(JSON.stringify(history)).not.toMatch(/a-token|127\.0\.0\.1/);

  // The request is made by the own doctor, and origin says whose record is meant. The fixed data
  // below go by matricule, since the patient's id is 1 here and 40 there.
  await ask('delete-memo-for-doctor', { ...origin, memoId });
  const data = [{ fixed_data_type_id: 3, text: 'Latex' }];
  await ask('save-colleague-fixed-data', { ...origin, matricule: history.matricule, data });
  expect(await askColleague('get-memos-by-patient-id', { patientId: 40 })).toEqual([]);
  expect((await ask('get-colleagues-fixed-data', { patientId: 1 })).colleagues).toMatchObject([
    { fixedData: data },
  ]);

  await colleague.server.stop();
  const { colleagues, failed } = await ask('get-colleagues-history', { patientId: 1 });
  expect(colleagues).toEqual([]);
  expect(failed).toMatchObject([{ doctorCode: colleague.doctor, code: 'server_unreachable' }]);
});

test('whoever was removed from the practice is no error at a workstation, and anybody else who is silent is named', async () => {
  setDesktop({ send: () => {} } as unknown as Desktop);
  const former = await startServer(['90000001', '90000002', '90000003'], 1);
  const [own, removed, colleague] = former.doctors.map(({ doctor }) => doctor) as [
    DoctorCode,
    DoctorCode,
    DoctorCode,
  ];
  becomeWorkstation(...former.doctors);
  watchDoctorRecords();
  const client = practiceClient();
  await client.start?.({} as never);
  onTestFinished(() => client.stop?.() as Promise<void>);
  const missing = async (account: DoctorCode | null) => {
    const { failed } = await askAs(account, null)('search-practice-patients', { q: 'muller' });
    return failed.map(({ doctor }) => doctor);
  };
  await askAs(removed, null)('delete-doctor');
  // His server may still answer the first search.
  await vi.waitUntil(async () => {
    // Unlike waitFor, waitUntil gives up as soon as its callback throws. So one search that names
    // the removed doctor fails the test, even before he is archived.
    expect(await missing(own)).toEqual([]);
    return isDoctorArchived(removed);
  });
  expect(isDoctorArchived(colleague)).toBe(false);

  // The practice changes its server doctor by doctor.
  await former.server.kill();
  // Only this doctor moves to a new port and token. The workstation still knows the other two at
  // the address of the killed server.
  const present = await startServer([own], 1);
  const { port, token } = present;
  await askAs(own, null)('connect-doctor', { doctor: own, token, addresses: [`127.0.0.1:${port}`] });
  for (const account of [own, null, own]) expect(await missing(account)).toEqual([colleague]);
  expect(isDoctorArchived(colleague)).toBe(false);

  // The former server comes back, and serves him again whom it had removed.
  rmSync(join(former.server.data, 'multi-corvan-tide', removed, 'removed'));
  // The removal is undone in two places, the marker file above and this column, while the server
  // is down.
  inDatabase(former.server.data, removed, (db) => db.run`UPDATE doctors SET deleted_at = NULL`);
  await former.server.start();
  // No request is sent in between: the workstation has to notice the return by itself.
  await expect.poll(() => isDoctorArchived(removed)).toBe(false);
  expect(getIsRemovedAtServer(removed)).toBe(false);
  await expect.poll(() => missing(own)).toEqual([]);
});

test('a workstation names who has passwords of his own on another server, and finds his patients once they agree', async () => {
  setDesktop({ send: () => {} } as unknown as Desktop);
  const [here, there] = [await startServer(['90000001', '90000002'], 1), await startServer(['90000003'], 1)];
  // The patients of the other server keep the surname Muller, so a hit for 'thill' can only come
  // from this one.
  inDatabase(there.server.data, there.doctor, (db) => db.run`UPDATE patients SET surname = 'Thill'`);
  becomeWorkstation(...here.doctors, there);
  const client = practiceClient();
  await client.start?.({} as never);
  onTestFinished(() => client.stop?.() as Promise<void>);
  const named = async (account: DoctorCode, password: string | null) => {
    const ask = askAs(account, password);
    const { elsewhere } = await ask('get-practice-users');
    return ask('get-doctors-with-passwords', { doctors: elsewhere });
  };
  expect(await named(here.doctor, null)).toEqual([]);
  await askAs(there.doctor, null)('create-practice-user', { name: 'Ana', password: 'old' });
  expect(await named(here.doctor, null)).toEqual([there.doctor]);
  expect(await named(there.doctor, 'old')).toEqual([]);

  await askAs(here.doctor, null)('create-practice-user', { name: 'Ana', password: 'new' });
  const finds = async () =>
    (await askAs(here.doctor, 'new')('search-practice-patients', { q: 'thill' })).persons.length;
  // Ana's password is 'new' here and still 'old' there, so the other server contributes no patient
  // yet.
  expect(await finds()).toBe(0);
  const { people } = await askAs(there.doctor, 'old')('get-practice-users');
  await askAs(there.doctor, 'old')('save-practice-user', { uuid: people[0]!.uuid, password: 'new' });
  await expect.poll(finds).toBe(1);

  const removed = here.doctors[1]!.doctor;
  // Ana was created through the first doctor, yet both doctors of that server are named.
  expect(await named(there.doctor, 'new')).toEqual([here.doctor, removed]);
  await askAs(removed, 'new')('delete-doctor');
  await expect.poll(() => named(here.doctor, 'new')).toEqual([there.doctor]);
});
