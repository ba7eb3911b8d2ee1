import { execFile } from 'node:child_process';
import { createRequire } from 'node:module';
import program from './keyring-process.cjs?raw';

/** Stores the text if one is given, and returns what the keyring then holds. Rejects if there is no keyring. */
export type Keyring = (text?: string) => Promise<string>;

export function systemKeyring(applicationName: string, signal: AbortSignal): Keyring {
  const library = createRequire(import.meta.url).resolve('@napi-rs/keyring');
  const options = ['--eval', program, library, applicationName];
  return (text = '') =>
    new Promise((resolve, reject) => {
      const child = execFile(process.execPath, options, { signal }, (error, held) =>
        error ? reject(error) : resolve(held),
      );
      child.stdin?.on('error', () => {}); // the end above tells why
      child.stdin?.end(text);
    });
}
