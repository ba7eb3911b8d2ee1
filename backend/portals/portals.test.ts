import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest';
import type { Desktop } from '#desktop/desktop.ts';
import { ScreenServer } from '#desktop/server.ts';
import { missingTools, startScreen } from '#desktop/testing.ts';
import { ApplicationWindows } from '#desktop/windows.ts';
import { esanteSite } from '../../stand-ins/esante-site.ts';
import { testStandIn } from '../../stand-ins/testing.ts';
import { pageSite } from '../core/calls/page-sites.ts';
import { desktop, setDesktop } from '../core/processes/desktop.ts';
import { rawMessage, withMailServers } from '../mail/testing.ts';
import { setSession } from '../sessions/sessions.ts';

const waitFor = (check: () => unknown) => vi.waitFor(check, 60_000);
const account = { auto: true, autoPortal: true, username: '1970 0101 12345', password: 'secret' };

describe.skipIf(missingTools.length)('the eHealth portals', () => {
  const mailbox = withMailServers();
  let folder: string;
  let endScreen: () => void;
  let server: ScreenServer;
  let windows: ApplicationWindows;

  beforeAll(async () => {
    endScreen = await startScreen();
    folder = await mkdtemp(join(tmpdir(), 'portals-'));
    await writeFile(join(folder, 'index.html'), '<title>Vuzo</title>');
  });
  afterAll(async () => {
    endScreen();
    // The browser may still be writing.
    await rm(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 });
  });

  async function startWindows() {
    server = new ScreenServer({ screens: folder, answer: async () => {} });
    await server.listen();
    windows = new ApplicationWindows(server, {
      dataFolder: folder,
      hasDisplay: true,
      openAddress: async () => {},
    });
    await windows.open({ path: '/' });
    // The tests' calls come from this window.
    const list = () => [{ key: 'test' }];
    setDesktop({ ...desktop(), sites: windows.sites, windows: { list } } as unknown as Desktop);
  }
  async function stopWindows() {
    await windows.close();
    server.close();
  }

  it('signs in with the code from the mailbox, finds the patient, and needs no second sign-in', async () => {
    const practice = await mailbox();
    const { ask, db } = practice;
    const { matricule } = db.get<{ matricule: number }>`SELECT matricule FROM patients WHERE id = 1`!;
    // An older code lies there already.
    const mail = (code: string) =>
      rawMessage('Code', `Votre code : ${code}`, 'From: eSanté <code@esante.lu>');
    practice.deliver(mail('111111'));
    const site = esanteSite({
      accounts: { 1970010112345: 'secret' },
      sendCode: (code) => practice.deliver(mail(code)),
    });
    await testStandIn('VUZO_ESANTE_SITE', site.handler);
    await ask('save-esante-auth-state', account);
    await startWindows();
    const open = (portal: 'dsp' | 'cve') => ask('open-esante-portal', { name: portal, portal, patientId: 1 });
    await open('dsp');
    await waitFor(() => expect(site.opened).toEqual([String(matricule)]));
    expect(site.signIns).toEqual([{ username: '1970010112345', password: 'secret' }]);
    // The mail with the code is gone, the older one stays.
    await waitFor(async () =>
      expect((await ask('mail-messages', { accountId: 1, folder: 'INBOX' })).items).toHaveLength(1),
    );
    await stopWindows();

    await startWindows();
    await open('cve');
    await waitFor(async () => expect((await pageSite('test', 'cve'))?.address()).toMatch(/\/cve\//));
    expect(site.signIns).toHaveLength(1);

    // The same page at another host gets nothing.
    const stranger = esanteSite({ accounts: {} });
    const other = await testStandIn('VUZO_ECONNECTOR_SIGN_IN', stranger.handler);
    await ask('open-econnector-sign-in', {
      name: 'sign-in',
      address: `${other.address}/ideosso/login?service=x`,
    });
    const foreign = (await pageSite('test', 'sign-in'))!;
    await expect(foreign.run('1')).rejects.toThrow('another site');
    await new Promise((resolve) => setTimeout(resolve, 1500));
    expect(stranger.signIns).toEqual([]);

    // A patient's portal doesn't outlast the account.
    const portal = (await pageSite('test', 'cve'))!;
    const isClosed = new Promise<void>((resolve) => portal.onClosed(resolve));
    setSession('test', { doctor: practice.doctor, user: null, password: null });
    setSession('test', null);
    await isClosed;
    await stopWindows();
  });
});
