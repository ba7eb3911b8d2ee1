/*
 * Runs the eConnector deployment from end to end in a simulated practice, mostly through the calls
 * that the application answers. The quick check's step serves as the measure: it moves from
 * certificates to runtime, activation, signIn and ready. The container and Windows tests replace
 * docker, wsl.exe and winget.exe by small scripts and put the environment back when they finish.
 * The last test sends payments over both forms and counts what reached the CNS.
 */
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { fakePrograms } from '#desktop/native/fake-programs.ts';
import { testPkcs12 } from '../../doctors/testing.ts';
import { commandOf } from '../testing.ts';
import { runWindowsStep, type WindowsStep } from './container.ts';
import { watchRuntimes } from './deployment.ts';
import { native } from './native.ts';
import { download, findRelease } from './releases.ts';
import { deploy, econnectorPractice } from './testing.ts';

test('the native runtime is checked, installed, activated, signed in and restarted', async () => {
  const { ask, db, doctor, folder, econnector } = await econnectorPractice({ activated: false });
  const step = async () => (await ask('econnector-saas-quick-check')).step;
  expect(await step()).toBe('certificates');
  // The native runtime starts without saved certificates, so the step goes past them.
  await ask('econnector-saas-native-set', { enabled: true });
  expect(await step()).toBe('runtime');

  econnector.published.isTampered = true;
  await expect(ask('econnector-saas-docker-ensure')).rejects.toThrow('econnector_download_damaged');
  expect(await ask('econnector-saas-service-available')).toMatchObject({
    available: false,
    error: expect.stringContaining('damaged'),
  });
  expect(await ask('econnector-saas-quick-service-check')).toEqual({ available: false, port: null });
  // The damaged download leaves the version's folder there but empty, so no broken program stays
  // behind.
  expect(readdirSync(join(folder, 'econnector', 'native', '1.0.0'))).toEqual([]);
  econnector.published.isTampered = false;
  expect(await ask('econnector-saas-service-available')).toMatchObject({ available: true });
  expect(await step()).toBe('activation');
  expect(await ask('econnector-saas-native-status')).toMatchObject({
    enabled: true,
    activationPending: true,
  });
  expect(await ask('econnector-saas-native-activation-form')).toMatchObject({ codePrestataire: doctor });
  await expect(ask('econnector-saas-native-activation-verify', { code: '1' })).rejects.toThrow('refused');
  await ask('econnector-saas-native-activation-verify', { code: '123456' });
  expect(await step()).toBe('signIn');

  const { authUrl } = await ask('begin-econnector-sign-in');
  // A redirect with a foreign state must be turned away without ending the sign-in, which the
  // genuine one completes below.
  const forged = await fetch(`${new URL(authUrl).searchParams.get('redirect_uri')}?code=x&state=other`);
  expect(forged.status).toBe(404);
  await fetch(authUrl);
  await ask('finish-econnector-sign-in');
  expect(await step()).toBe('ready');
  expect(JSON.stringify(db.all`SELECT * FROM settings`)).not.toContain('refreshToken');

  // Stops the program directly and not through stopRuntime, which would take the doctor off the
  // watch. To watchRuntimes it looks like a program that ended by itself.
  await native.stop(doctor);
  await watchRuntimes();
  expect(await step()).toBe('ready');
  // Two starts with an exit between them: the log survives the restart. The s flag lets the dots
  // span lines.
  expect((await ask('econnector-saas-docker-logs')).logs).toMatch(/listening.*exited.*listening/s);

  const choose = (version: string) => ask('econnector-saas-image-version-set', { version });
  expect(await choose('../1')).toMatchObject({ errorCode: 'invalid' });
  expect(await choose('9.0')).toMatchObject({ errorCode: 'not-found' });
  // Choosing a version installs nothing. 1.0.0 still runs while 1.1.0 is chosen, so isReady is
  // false and the step falls back to runtime.
  expect(await choose('1.1.0')).toMatchObject({
    info: { installedVersion: '1.0.0', effectiveVersion: '1.1.0' },
  });
  expect(await step()).toBe('runtime');
});

test('a cancelled download leaves no file behind', async () => {
  const { folder } = await econnectorPractice({ activated: false });
  const release = await findRelease(native.channel, '1.0.0');
  const cancel = async (name: string) => {
    const user = new AbortController();
    // The first report of progress cancels, so the download is cut while it is under way.
    const work = { progress: () => user.abort(), signal: user.signal };
    await expect(download(release, join(folder, 'new', name), work)).rejects.toThrow('cancelled');
  };
  await Promise.all([...'abcdefghij'].map(cancel));
  // A file that is still being opened appears late.
  await new Promise((resolve) => setTimeout(resolve, 200));
  expect(readdirSync(join(folder, 'new'))).toEqual([]);
});

test('a container gets its certificates without showing their pass phrases, and is stale once they change', async () => {
  const { ask, econnector } = await econnectorPractice();
  // Two files with the same pass phrase but different contents, so only the fingerprint tells them
  // apart.
  const [first, renewed] = [1, 2].map(() =>
    testPkcs12({ password: 'pass-phrase' }).file.toString('base64'),
  ) as [string, string];
  const { PATH } = process.env;
  const programs = fakePrograms();
  onTestFinished(() => {
    process.env.PATH = PATH;
    programs.remove();
  });
  const saveCertificates = (file: string) => {
    const [p12AuthPassword, p12SignPassword] = ['pass-phrase', 'pass-phrase'];
    return ask('econnector-saas-p12-settings-set', {
      p12AuthBase64: file,
      p12SignBase64: file,
      p12AuthPassword,
      p12SignPassword,
    });
  };
  await saveCertificates(first);
  // No docker script has been put in place yet, so `docker info` doesn't succeed.
  await expect(ask('econnector-saas-docker-ensure')).rejects.toThrow('docker_not_running');

  // Its container is the published relay, which ends by itself.
  const relay = econnector.published.program
    .replace(/^#!.*/, '')
    .replace(/process\.stdin.*/, 'setTimeout(process.exit, 20000)');
  // `image` fails, so the image counts as missing and is loaded. `run` keeps the labels and `ps`
  // prints them back, as find expects. labels[0] is the port, because start writes port, version
  // and certificates in this order. Commands without a branch, such as info, load and rm, end with
  // 0.
  programs.put(
    'docker',
    `const state = __dirname + '/labels';
    const labels = args.filter((_, at) => args[at - 1] === '--label').map((label) => label.split('=')[1]);
    if (args[0] === 'image') process.exit(1);
    if (args[0] === 'ps' && fs.existsSync(state)) console.log(fs.readFileSync(state, 'utf8'));
    if (args[0] === 'run') {
      fs.writeFileSync(state, labels.join(' '));
      fs.writeFileSync(__dirname + '/secret', process.env.P12_AUTH_PASSWORD);
      const options = ['-e', ${JSON.stringify(relay)}, '--', '--port', labels[0]];
      require('node:child_process').spawn(process.execPath, options, { stdio: 'ignore' }).unref();
    }`,
  );
  const { port } = await ask('econnector-saas-docker-ensure');
  const calls = programs.calls('docker');
  // The image is loaded before the old container is removed, and the new one starts last.
  expect(calls.map(([command]) => command).join(' ')).toMatch(/load rm run/);
  expect(calls.flat()).toContain(`127.0.0.1:${port}:8080`);
  // The pass phrase must be missing from the arguments, yet reach the command through its
  // environment, which the script copied into `secret`.
  expect(calls.flat().join()).not.toContain('pass-phrase');
  expect(programs.read('secret')).toBe('pass-phrase');
  expect(await ask('econnector-saas-quick-check')).toEqual({ step: 'signIn' });

  // The running container keeps the first fingerprint in its labels, so it turns stale without
  // being touched.
  await saveCertificates(renewed);
  expect(await ask('econnector-saas-quick-check')).toEqual({ step: 'runtime' });
});

test('a step of Windows says what to do when it fails', async () => {
  const { PATH } = process.env;
  const platform = Object.getOwnPropertyDescriptor(process, 'platform')!;
  const programs = fakePrograms();
  vi.spyOn(console, 'error').mockImplementation(() => {});
  onTestFinished(() => {
    process.env.PATH = PATH;
    Object.defineProperty(process, 'platform', platform);
    programs.remove();
  });
  Object.defineProperty(process, 'platform', { value: 'win32' });
  const outcomeOf = (step: WindowsStep, behaviour: string) => {
    for (const program of ['wsl.exe', 'winget.exe']) programs.put(program, behaviour);
    return runWindowsStep(step).catch(({ code }) => code);
  };
  // Writes UTF-16 as WSL does; the codes are found only because run drops the NUL bytes.
  const says = (text: string) =>
    `process.stdout.write(Buffer.from('${text}', 'utf16le')); process.exitCode = 1`;
  expect(await outcomeOf('install', '')).toEqual({ success: true });
  expect(await outcomeOf('enableWsl', says('Error code: Wsl/0x80370102'))).toBe('virtualization_disabled');
  expect(await outcomeOf('enableWsl', says('Error code: Wsl/0x800704c7'))).toBe('uac_declined');
  // With no known code in the text, the refusal depends on the command, by the failures map.
  expect(await outcomeOf('enableWsl', says('No network'))).toBe('wsl_failed');
  expect(await outcomeOf('installDocker', says('No network'))).toBe('docker_failed');
});

test.each(['econnector', 'saas'] as const)(
  '%s: a payment is made once, and a cut answer stays open',
  async (variant) => {
    const { ask, cns, econnector } = await econnectorPractice();
    if (variant === 'saas') await deploy(ask);
    const command = await commandOf(ask, variant);
    // The deployed form refreshes its token, and sends again only because the first request was turned away.
    econnector.expireTokens();
    await ask('write-direct-payment', command);
    expect(cns.payments).toHaveLength(1);
    expect(await ask('get-open-direct-payments')).toEqual([]);

    const second = await commandOf(ask, variant, undefined, 2);
    // Cuts the next answer of the form under test: the payment reaches the CNS, but its outcome
    // stays open here.
    (variant === 'saas' ? econnector.deployed : econnector.local).next('cut');
    await ask('write-direct-payment', second);
    // The same command again must not pay again: the two payments counted below are one for each
    // command.
    await ask('write-direct-payment', second);
    expect(cns.payments).toHaveLength(2);
    expect(await ask('get-open-direct-payments')).toHaveLength(1);
  },
);
