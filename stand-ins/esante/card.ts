/*
 * Creates PKCS#11 tokens in a folder by running openssl, softhsm2-util and pkcs11-tool, and
 * returns the variables that make a program use them. The first call for a folder creates a token
 * for each holder; later calls find the configuration file and return at once, so changed holders
 * or PINs have no effect on a folder already in use.
 */
import { spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

const LIBRARY = '/usr/lib/softhsm/libsofthsm2.so';
const OFFICER_PIN = '00000000';

/** Whether this computer can play a card reader: it needs Debian's softhsm2 and opensc. */
export const hasSoftwareCards = (): boolean =>
  existsSync(LIBRARY) && !spawnSync('pkcs11-tool', ['--help']).error;

interface Holder {
  firstName: string;
  surname: string;
  pin: string;
}

/** Smart cards made of files in a folder, each in a reader of its own. `settings` are the variables that lead there. */
export function softwareCards(folder: string, holders: readonly Holder[]): Record<string, string> {
  const SOFTHSM2_CONF = join(folder, 'softhsm2.conf');
  const settings = { VUZO_CARD_LIBRARY: LIBRARY, SOFTHSM2_CONF };
  if (existsSync(SOFTHSM2_CONF)) return settings;
  mkdirSync(join(folder, 'tokens'), { recursive: true });
  writeFileSync(SOFTHSM2_CONF, `directories.tokendir = ${join(folder, 'tokens')}\nlog.level = ERROR\n`);
  const run = (program: string, ...options: string[]) => {
    // The variable points the tools at this folder's tokens instead of the computer's own
    // configuration.
    const env = { ...process.env, SOFTHSM2_CONF };
    const { status, stderr } = spawnSync(program, options, { env, encoding: 'utf8' });
    // The status is null when a program couldn't be started or was killed by a signal, so that
    // throws too.
    if (status !== 0) throw new Error(`${program}: ${stderr}`);
  };
  for (const [index, { firstName, surname, pin }] of holders.entries()) {
    const token = `card ${index}`;
    const [key, certificate, der] = ['key.pem', 'cert.pem', 'cert.der'].map((name) => join(folder, name)) as [
      string,
      string,
      string,
    ];
    const subject = `/CN=${firstName} ${surname}/GN=${firstName}/SN=${surname}`;
    const extension = ['-addext', 'basicConstraints=critical,CA:FALSE'];
    const request = ['req', '-x509', '-newkey', 'rsa:2048', '-nodes', '-days', '3650', '-utf8', ...extension];
    run('openssl', ...request, '-subj', subject, '-keyout', key, '-out', certificate);
    // The certificate is converted from PEM to DER because it is written to the token as a raw
    // object further down.
    run('openssl', 'x509', '-in', certificate, '-outform', 'DER', '-out', der);
    run('softhsm2-util', '--init-token', '--free', '--label', token, '--pin', pin, '--so-pin', OFFICER_PIN);
    // Key and certificate get the same id, "01", which is how PKCS#11 programs find the key that
    // belongs to a certificate.
    run('softhsm2-util', '--import', key, '--token', token, '--label', 'key', '--id', '01', '--pin', pin);
    const login = ['--module', LIBRARY, '--token-label', token, '--login', '--pin', pin];
    run('pkcs11-tool', ...login, '--write-object', der, '--type', 'cert', '--id', '01', '--label', 'card');
  }
  return settings;
}
