/*
 * Connects one application, the workstation, to another that serves the practice, and then changes
 * what answers at the server's address. The first test joins the two with the port and password
 * that the server shows. The second depends on that connection: it moves the real server to
 * another port and puts a proxy from `otherComputer` on the old one, which can pose as a different
 * machine or as one with another password.
 */
import { once } from 'node:events';
import { createServer, request } from 'node:http';
import { connect } from 'node:net';
import { join } from 'node:path';
import type { Duplex } from 'node:stream';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { writeJson } from '#backend/core/files/files.ts';
import { freePort } from '#backend/server/testing-ports.ts';
import { proofOfComputer, proofOfServer } from '#shared/server-proof.ts';
import { type Application, startApplication } from './application.ts';
import { addPractice } from './practice.ts';

const doctor = '90000001';
const serverToken = 'a-token-of-twenty';
let server: Application;
let workstation: Application;
let port: number;

beforeAll(async () => {
  port = await freePort();
  server = await startApplication((data) => {
    addPractice(data);
    const entry = { port, codePrestataire: doctor, serverToken };
    writeJson(join(data, 'multiPorts.json'), { [port]: entry });
    // Serving starts switched off, so the first test has to turn it on, as a user would.
    writeJson(join(data, 'isServer.json'), { isServer: false });
  });
  // The workstation gets a language and no practice, so whatever it shows of the doctor later
  // comes from the server.
  workstation = await startApplication((data) => writeJson(join(data, 'lang.json'), { lang: 'fr' }));
});
afterAll(async () => {
  await workstation?.stop();
  await server?.stop();
});

test('a second computer joins the practice with what the first one shows', async () => {
  const first = await server.open();
  await first.locator('button ::-p-text(Connecter un autre poste)').click();
  await first.locator('::-p-aria(Les autres postes du cabinet peuvent se connecter ici)').click();
  await first.waitForSelector(`::-p-text(Port ${port})`);
  // The password stays hidden until somebody asks for it, so it must be absent here and present
  // after the click.
  expect(await first.$(`::-p-text(${serverToken})`)).toBe(null);
  await first.locator('::-p-aria(Afficher)').click();
  await first.waitForSelector(`::-p-text(${serverToken})`);

  const second = await workstation.open();
  await second.locator('button ::-p-text(Sur un autre ordinateur)').click();
  await second.locator('button ::-p-text(Saisir l’adresse)').click();
  await second.locator('::-p-aria(Nom du médecin)').fill('Dr Weber');
  await second.locator('::-p-aria(Adresse du serveur)').fill('127.0.0.1');
  await second.locator('::-p-aria(Port)').fill(String(port));
  await second.locator('::-p-aria(Mot de passe du serveur)').fill('faux');
  await second.keyboard.press('Enter');
  await second.waitForSelector('::-p-text(n’accepte pas ce mot de passe)');
  await second.locator('::-p-aria(Mot de passe du serveur)').fill(serverToken);
  await second.keyboard.press('Enter');
  await second.waitForSelector('nav ::-p-text(Weber)');
});

/** Answers at a port as another computer would that holds a copy of the practice's data. */
async function otherComputer(at: number, served: number) {
  // Read anew for each proof, so `becomes` changes the identity while the proxy keeps running.
  const serving = { computer: 'copy', lastEntry: '2026-03-03 10:15:00' };
  let token = serverToken;
  const target = { host: '127.0.0.1', port: served };
  const proxy = createServer((incoming, response) => {
    const { url, method, headers } = incoming;
    const { pathname, searchParams } = new URL(url!, 'http://x');
    if (pathname === '/api/doctor/proof') {
      // Both proofs cover the password, the challenge and the address that were asked about. The
      // second also covers `serving`, the computer's name and last entry, which are sent along in
      // plain form below.
      const asked = [token, searchParams.get('challenge')!, searchParams.get('address')!] as const;
      const proof = { proof: proofOfServer(...asked), computerProof: proofOfComputer(...asked, serving) };
      return response.end(JSON.stringify({ ...proof, ...serving }));
    }
    // Apart from the proof, requests go unchanged to the real server, so the workstation works
    // with real data behind the other identity.
    const passed = request({ ...target, path: url, method, headers }, (answer) => {
      response.writeHead(answer.statusCode!, answer.headers);
      answer.pipe(response);
    });
    incoming.pipe(passed);
  });
  const upgraded: Duplex[] = [];
  // Node hands upgraded connections over as bare sockets, so the request has to be written out
  // again by hand. `rawHeaders` alternates names and values: `Host` at index 0 gets a colon after
  // it, its value at index 1 a line break. The empty line at the end closes the head, and from
  // there bytes pass both ways.
  proxy.on('upgrade', ({ url, rawHeaders }, socket) => {
    upgraded.push(socket);
    const headers = rawHeaders.map((text, index) => text + (index % 2 ? '\r\n' : ': ')).join('');
    const through = connect(served, '127.0.0.1', () =>
      through.write(`GET ${url} HTTP/1.1\r\n${headers}\r\n`),
    );
    socket.pipe(through).pipe(socket);
  });
  await once(proxy.listen(at, '127.0.0.1'), 'listening');
  onTestFinished(() => {
    proxy.close();
    proxy.closeAllConnections();
  });
  return {
    /** The proof holds for a connection, so the open ones end. */
    becomes(computer: string) {
      serving.computer = computer;
      proxy.closeAllConnections();
      // `closeAllConnections` leaves upgraded sockets alone, so they are ended one by one.
      for (const socket of upgraded) socket.destroy();
    },
    knows(password: string) {
      token = password;
    },
  };
}

test('a workstation goes on at another computer only once somebody says so', async () => {
  const page = await workstation.openPage('/misc', 'Weber');
  await server.kill();
  // The server comes back on a new port, which frees the old one, the address that the workstation
  // knows, for the copy.
  const entry = { port: await freePort(), codePrestataire: doctor, serverToken };
  writeJson(join(server.data, 'multiPorts.json'), { [entry.port]: entry });
  await server.start();
  const copy = await otherComputer(port, entry.port);
  await page.locator('nav ::-p-text(Patients)').click();
  await page.waitForSelector('::-p-text(La dernière entrée y date du 03/03/2026)');
  /** A restored server has a password of its own. */
  const goOn = async (on: Page) => {
    // With another password at the server, the stored one fails and the workstation has to ask.
    // The old password is then put back, so that typing `serverToken` succeeds.
    copy.knows('a new password');
    await on.locator('button ::-p-text(Continuer avec ce serveur)').click();
    await on.waitForSelector('::-p-aria(Mot de passe du serveur)');
    copy.knows(serverToken);
  };
  await goOn(page);
  // Leaving the question open must not count as consent: the same choice has to be offered again.
  await page.keyboard.press('Escape');
  await goOn(page);
  await page.locator('::-p-aria(Mot de passe du serveur)').fill(serverToken);
  await page.keyboard.press('Enter');
  await page.waitForSelector('[role=dialog]', { hidden: true });

  copy.becomes('a third one');
  // The consent given above was for the computer "copy". A third one has to be confirmed anew,
  // here already when the doctor is chosen on a new page.
  const second = await workstation.open();
  await second.locator('main button ::-p-text(Weber)').click();
  await second.waitForSelector('[role=dialog] ::-p-text(un autre ordinateur)');
  await goOn(second);
  await second.locator('::-p-aria(Mot de passe du serveur)').fill(serverToken);
  await second.keyboard.press('Enter');
  await second.waitForSelector('nav a[href="/misc"]');

  // For a while, a machine with another password has the server's address.
  copy.knows('a new password');
  copy.becomes('a third one');
  await second.waitForSelector('::-p-aria(Mot de passe du serveur)');
  copy.knows(serverToken);
  // Nothing is typed this time: the question closes by itself once the known password is accepted
  // again at that address.
  await second.waitForSelector('[role=dialog]', { hidden: true });
});
