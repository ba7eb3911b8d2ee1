import { execFileSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { sha256Hex } from '../data/sha256.ts';

/** Where each system keeps the id that it drew at its installation. */
const sources: Partial<Record<NodeJS.Platform, () => string | undefined>> = {
  linux: () => /^[\da-f]{32}$/m.exec(readFileSync('/etc/machine-id', 'utf8'))?.[0],
  win32: () => {
    const reg = join(process.env.SystemRoot ?? 'C:\\Windows', 'System32', 'reg.exe');
    const key = 'HKLM\\SOFTWARE\\Microsoft\\Cryptography';
    return /REG_SZ\s+(\S+)/.exec(run(reg, 'query', key, '/v', 'MachineGuid', '/reg:64'))?.[1];
  },
  darwin: () =>
    /"IOPlatformUUID" = "([^"]+)"/.exec(run('/usr/sbin/ioreg', '-rd1', '-c', 'IOPlatformExpertDevice'))?.[1],
};

const run = (program: string, ...args: string[]): string =>
  execFileSync(program, args, {
    encoding: 'utf8',
    timeout: 5000,
    windowsHide: true,
    stdio: ['ignore', 'pipe', 'pipe'],
  });

let digest: string | null | undefined;

/** Tells this computer from others, or null if the system doesn't say. The id itself stays in this process. */
export function machineDigest(): string | null {
  if (digest === undefined) digest = readDigest();
  return digest;
}

function readDigest(): string | null {
  try {
    const id = sources[process.platform]?.();
    return id ? sha256Hex(`vuzo machine ${id}`) : null;
  } catch (error) {
    console.warn(`[vuzo] the id of this computer can't be read: ${(error as Error).message}`);
    return null;
  }
}
