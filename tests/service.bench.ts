/*
 * Measures the longest time without an answer during a hand-over and during a plain restart, and
 * gives both to `compare`. Both runs end with the application started as the server, so that the
 * next one begins from the same state.
 */
import { setTimeout as wait } from 'node:timers/promises';
import { compare, type Figure } from '../tools/compare.ts';
import { serviceComputer } from './service-computer.ts';

/** How long a workstation gets no answer while the practice is handed over, against a plain restart. */
export async function bench(): Promise<Figure[]> {
  const computer = await serviceComputer();
  try {
    await computer.start();
    const handOver = async () => {
      const { state } = await computer.ask('get-service-state');
      const gap = await longestGap(computer.isAnswered, async () => {
        await computer.ask('hand-over-to-service', { password: state === 'off' ? 'x' : null });
        await computer.ended();
      });
      await computer.start();
      // The way back lies outside the measured part.
      await computer.ask('return-to-server');
      await computer.ended();
      await computer.start();
      return gap;
    };
    const restart = () =>
      longestGap(computer.isAnswered, async () => {
        computer.application().kill('SIGTERM');
        await computer.ended();
        await computer.start();
      });
    return [await compare('hand-over-gap', handOver, restart, 5)];
  } finally {
    await computer.stop();
  }
}

/** Asks without a pause until the practice answers again. */
async function longestGap(isAnswered: () => Promise<boolean>, act: () => Promise<void>): Promise<number> {
  let isOver = false;
  const acting = act().finally(() => {
    isOver = true;
  });
  let [last, longest] = [performance.now(), 0];
  // Goes on after the act until an answer comes, so that a silence at its end counts too. With
  // answers at 100 ms and at 1300 ms, and none between, the gap is 1200 ms.
  for (let answered = true; !isOver || !answered; await wait(5)) {
    answered = await isAnswered();
    if (!answered) continue;
    longest = Math.max(longest, performance.now() - last);
    last = performance.now();
  }
  // Passes on a failure of the act, which the loop sees just as its end.
  await acting;
  return longest;
}
