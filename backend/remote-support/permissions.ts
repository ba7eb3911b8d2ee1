/*
 * Finds out what remote support is allowed to do on this computer and turns that into a checklist
 * of states. readPermissions asks the desktop and the login setting, and its result goes into
 * checklistOf, which only computes. resetPermissions stands apart and acts on macOS alone, where
 * it logs a failed command and goes on.
 */
import { applicationIdentity } from '#desktop/program.ts';
import { desktop } from '../core/processes/desktop.ts';
import { outputOf, runProgram } from '../core/processes/programs.ts';
import { getOpenAtLogin } from '../workstation/workstation.ts';

/** "na" doesn't apply on this system. */
type PermissionState = 'ok' | 'missing' | 'pending' | 'na';

type Permissions = Awaited<ReturnType<typeof readPermissions>>;

export async function readPermissions() {
  const os = process.platform;
  const macos = await desktop().input.permissions();
  // Stands in where the desktop gives no value: screen and accessibility become "na" on Windows
  // and "ok" on Linux, while the microphone becomes "na" everywhere.
  const other: PermissionState = os === 'win32' ? 'na' : 'ok';
  return {
    os,
    screenRecording: (macos?.screen ?? other) as PermissionState,
    accessibility: (macos?.accessibility ?? other) as PermissionState,
    microphone: (macos?.microphone ?? 'na') as PermissionState,
    autostart: getOpenAtLogin(),
  };
}

export function checklistOf(permissions: Permissions, isConnected: boolean) {
  const { os, screenRecording, accessibility, microphone, autostart } = permissions;
  const isMac = os === 'darwin';
  const item = (key: string, state: PermissionState, actionable = false) => ({ key, state, actionable });
  return [
    { ...item('screenRecording', screenRecording, isMac), needsRestartAfterGrant: isMac },
    item('accessibility', accessibility, isMac),
    item('microphone', microphone, isMac && microphone !== 'na'),
    item('connected', isConnected ? 'ok' : 'pending'),
    item('autostart', autostart ? 'ok' : 'missing'),
    item('firewall', 'na'),
  ];
}

/** Has macOS ask for everything again. Other systems don't ask. */
export async function resetPermissions(): Promise<void> {
  // Elsewhere the promise resolves without running anything.
  if (process.platform !== 'darwin') return;
  // One after the other, and since run catches errors, a failed reset keeps neither the next one
  // nor killall from running.
  for (const service of ['ScreenCapture', 'Accessibility', 'Microphone'])
    await run('tccutil', ['reset', service, applicationIdentity], `tccutil reset ${service} failed`);
  // It keeps the old answers in memory.
  await run('killall', ['tccd'], 'killall tccd failed');
}

async function run(program: string, options: string[], failure: string): Promise<void> {
  console.log('[remote-desktop] exec:', program, ...options);
  try {
    outputOf(await runProgram(program, options, 10_000));
  } catch (error) {
    console.error(`[remote-desktop] ${failure}`, (error as Error).message);
  }
}
