/*
 * Reads facts about the computer and the running process, from sources that differ by platform:
 * sysctl, lsof and ulimit on macOS, /proc on Linux, PowerShell on Windows. The two exported
 * functions combine these with what Node knows itself. If a system query fails, they log the error
 * and put nulls in its place, so the caller still gets the rest of the answer.
 */
import { execFile } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';
import { cpus, version as osVersion, release, totalmem } from 'node:os';
import { promisify } from 'node:util';
import { outputOf, runPowerShell } from '../core/processes/programs.ts';

const run = promisify(execFile);

/** Describes this computer. */
export async function getMachineInformation() {
  const hardware = await readHardware().catch((error: Error) => {
    console.error('[machine] the hardware could not be read:', error.message);
    return { computer: null, board: null, virtualization: null };
  });
  // The processor's name loses its trademark signs and repeated spaces, so "Intel(R) Core(TM) i7"
  // becomes "Intel Core i7". Memory is rounded up, because the system reports somewhat less than
  // is fitted: 15.8 gives 16.
  return {
    ...hardware,
    cpu: (cpus()[0]?.model ?? '')
      .replace(/\((R|TM)\)/g, '')
      .replace(/\s+/g, ' ')
      .trim(),
    memoryGb: Math.ceil(totalmem() / 1024 ** 3),
    os: `${osVersion()} (${release()})`,
  };
}

interface Hardware {
  computer: string | null;
  board: string | null;
  /** Whether it can run virtual machines. "switched off" stands for a setting in its BIOS. */
  virtualization: 'in use' | 'available' | 'switched off' | null;
}

async function readHardware(): Promise<Hardware> {
  const none = { computer: null, board: null, virtualization: null };
  if (process.platform === 'darwin') {
    const { stdout } = await run('sysctl', ['-n', 'hw.model'], { timeout: 5000 });
    return { ...none, computer: stdout.trim() || null };
  }
  if (process.platform !== 'win32') return none;
  // With errors silenced, a class that can't be read leaves nulls in the JSON. Output that isn't
  // JSON makes the parse throw, which getMachineInformation catches.
  const found = JSON.parse(
    await powerShell(`$ErrorActionPreference = 'SilentlyContinue'
      $system = Get-CimInstance Win32_ComputerSystem
      $board = Get-CimInstance Win32_BaseBoard
      $cpu = Get-CimInstance Win32_Processor | Select-Object -First 1
      @{ system = @($system.Manufacturer, $system.Model); board = @($board.Manufacturer, $board.Product)
         hypervisor = $system.HypervisorPresent; firmware = $cpu.VirtualizationFirmwareEnabled } | ConvertTo-Json`),
  ) as { system: string[]; board: string[]; hypervisor?: boolean; firmware?: boolean };
  // Dropping empty parts first avoids a stray space when only the maker or only the model is
  // known; with neither, the empty text becomes null.
  const computer = found.system.filter(Boolean).join(' ') || null;
  const board = found.board.filter(Boolean).join(' ') || null;
  // A running hypervisor settles the answer before the firmware flag is looked at. Only an
  // explicit false means switched off; a missing or null flag stays unknown.
  return {
    computer,
    board: board === computer ? null : board,
    virtualization: found.hypervisor
      ? 'in use'
      : found.firmware
        ? 'available'
        : found.firmware === false
          ? 'switched off'
          : null,
  };
}

/** Returns the back end's open files and connections, with the system's limit. */
export async function getHandleStatistics() {
  const system = await readHandles().catch((error: Error) => {
    console.error('get-handle-stats os error', error.message);
    return { osOpenHandles: null, softLimit: null, hardLimit: null };
  });
  const handles = activeHandles();
  return {
    pid: process.pid,
    platform: process.platform,
    osHandleKind: process.platform === 'win32' ? 'handles' : 'fds',
    ...system,
    libuvActiveHandles: handles.length,
    libuvHandlesByType: countByType(handles),
  };
}

function activeHandles(): { type?: string; is_active?: boolean }[] {
  // Node's diagnostic report lists the event loop beside its handles, so the filter takes out the
  // loop as well as inactive handles.
  const { libuv = [] } = process.report.getReport() as { libuv?: { type?: string; is_active?: boolean }[] };
  return libuv.filter(({ type, is_active }) => is_active && type !== 'loop');
}

function countByType(handles: { type?: string }[]): Record<string, number> {
  const counts: Record<string, number> = {};
  for (const { type = 'unknown' } of handles) counts[type] = (counts[type] ?? 0) + 1;
  return counts;
}

interface Handles {
  osOpenHandles: number | null;
  softLimit: number | null;
  hardLimit: number | null;
}

async function readHandles(): Promise<Handles> {
  if (process.platform === 'linux') {
    const limits = /^Max open files\s+(\S+)\s+(\S+)/m.exec(readFileSync('/proc/self/limits', 'utf8'));
    return {
      osOpenHandles: readdirSync('/proc/self/fd').length,
      softLimit: limitOf(limits?.[1]),
      hardLimit: limitOf(limits?.[2]),
    };
  }
  if (process.platform === 'darwin') {
    const [files, soft, hard] = await Promise.all([
      run('lsof', ['-p', String(process.pid)], { maxBuffer: 2 ** 26 }),
      run('sh', ['-c', 'ulimit -Sn']),
      run('sh', ['-c', 'ulimit -Hn']),
    ]);
    // The first line of lsof is its column heading, so 41 lines mean 40 entries.
    return {
      osOpenHandles: Math.max(0, files.stdout.trim().split('\n').length - 1),
      softLimit: limitOf(soft.stdout.trim()),
      hardLimit: limitOf(hard.stdout.trim()),
    };
  }
  // @() makes an array of no result or a single one, so Count works in both cases.
  const count =
    await powerShell(`@(Get-NetUDPEndpoint -OwningProcess ${process.pid} -ErrorAction SilentlyContinue).Count +
    @(Get-NetTCPConnection -OwningProcess ${process.pid} -ErrorAction SilentlyContinue).Count`);
  return { osOpenHandles: Number(count), softLimit: 8192, hardLimit: null };
}

/**
 * A limit of "unlimited" isn't all digits and becomes null, as does a limit that wasn't found.
 */
const limitOf = (text: string | undefined) => (text && /^\d+$/.test(text) ? Number(text) : null);

const powerShell = async (script: string) => outputOf(await runPowerShell(script, { timeoutMs: 20_000 }));
