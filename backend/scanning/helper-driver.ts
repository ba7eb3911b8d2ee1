/*
 * Turns each scanner request into a run of the helper program and reads the answer from its output
 * and exit code. A scan lists the devices first, then passes the settings as arguments and takes
 * the pages from the outcome, even if the run failed. Only a run without pages becomes a refusal,
 * whose code failureOf picks.
 */
import { join } from 'node:path';
import { type Outcome, recordsOf, runProgram } from '../core/processes/programs.ts';
import { refuse } from '../core/refusal.ts';
import { capabilitiesOf, pagesOf, type ScannerDriver, textOf } from './driver.ts';

/** Scans through a helper program, as on macOS. README.md describes its command line. */
export function helperDriver(program: string): ScannerDriver {
  const list = async () =>
    recordsOf(await runProgram(program, ['list'], 15_000))
      .map(({ deviceId, name }) => ({ deviceId: textOf(deviceId), name: textOf(name) }))
      .filter(({ deviceId }) => deviceId);
  return {
    list,
    capabilities: async (deviceId) =>
      capabilitiesOf(await runProgram(program, ['capabilities', '--device-id', deviceId], 30_000)),
    async scan({ deviceId, mode, dpi, threshold, source, feederMode }, folder) {
      // A failed listing counts as no device, so the long scan isn't started.
      if (!(await list().catch(() => [])).length) refuse('scanner_no_device');
      const args = ['scan', '--output-base', join(folder, 'page'), '--mode', mode, '--dpi', String(dpi)];
      args.push('--threshold', String(threshold), '--source', source);
      // Duplex becomes --duplex, while multi is sent as no flag at all.
      if (source === 'feeder' && feederMode !== 'multi') args.push(`--${feederMode}`);
      if (deviceId) args.push('--device-id', deviceId);
      const outcome = await runProgram(program, args, 600_000);
      if (outcome.stderr) console.warn('[scanner] helper:', outcome.stderr);
      const paths = pagesOf(outcome);
      return paths.length ? { paths, isComplete: outcome.code === 0 } : refuse(failureOf(outcome));
    },
  };
}

function failureOf({ code, stderr, isTimedOut }: Outcome) {
  if (code === 2 || stderr.includes('NO_SCANNER')) return 'scanner_no_device';
  if (code === 3 || isTimedOut || stderr.includes('TIMEOUT')) return 'scanner_timeout';
  // Exit code 0 gets here only when no page came.
  if (code === 0 || stderr.includes('NO_PAGES')) return 'scanner_feeder_empty';
  return stderr.includes('FEEDER_UNAVAILABLE') ? 'scanner_feeder_unavailable' : 'scanner_failed';
}
