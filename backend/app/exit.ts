import { setTimeout as wait } from 'node:timers/promises';

/** Node.js ends only once each call to a disk has, so one that hangs would keep the process for ever. */
export async function exit(code: typeof process.exitCode): Promise<void> {
  const isWaiting = () => process.getActiveResourcesInfo().some((name) => name.startsWith('FSReq'));
  for (let tries = 0; tries < 20 && isWaiting(); tries++) await wait(50);
  if (isWaiting())
    // The last listener: an earlier one may start the application again.
    process.on('exit', () => {
      process.removeAllListeners('SIGTERM');
      process.kill(process.pid, 'SIGTERM');
    });
  process.exit(code);
}
