/*
 * Runs generators through `work` and watches them from outside, by `workState` and by their
 * results. The tests share the names of their work but not its outcome, and check progress,
 * cancelling, a new start and joining.
 */
import { expect, test } from 'vitest';
import { cancelWork, work, workState } from './work.ts';

/**
 * Holds the thread without a pause, so the interval below can only fire if `work` lets go between
 * pieces.
 */
const busyFor = (ms: number) => {
  const end = performance.now() + ms;
  while (performance.now() < end);
};

test('work in pieces shows its progress, lets others in between, and cleans up once it is cancelled', async () => {
  const seen: unknown[] = [];
  const ticks = setInterval(() => {
    seen.push(workState('import', null)?.part);
    if (seen.length === 3) cancelWork('import', null);
  }, 1);
  let cleanedUpAt: number | null = null;
  let piece = 0;
  const running = work('import', null, function* () {
    try {
      // The first yield names the step once; the later ones are bare numbers, yet the step is
      // still expected in the final state.
      for (yield { part: 0, step: 'patients' }; piece < 1000; piece++) {
        busyFor(12);
        yield piece / 1000;
      }
      return 'all';
    } finally {
      cleanedUpAt = piece;
    }
  });
  await expect(running).rejects.toThrow('cancelled');
  clearInterval(ticks);
  // Also fails if the clean-up never ran, because null isn't a number.
  expect(cleanedUpAt).toBeLessThan(1000);
  expect(new Set(seen).size).toBeGreaterThan(1);
  expect(workState('import', null)).toMatchObject({ state: 'cancelled', step: 'patients' });

  // A new start is new work, and short pieces don't wait for each other.
  const result = work('import', null, async function* () {
    // Even 1 ms of waiting per piece would add up to 50 seconds.
    for (let each = 0; each < 50_000; each++) yield;
    return 'all';
  });
  expect(await result).toBe('all');
  expect(workState('import', null)).toMatchObject({ state: 'done', part: 1, result: 'all' });
});

test('a second call joins the running one, but waits for one about something else', async () => {
  const scan = (folder: string, outcome: string) => work('scan', null, async () => outcome, folder);
  const [first, again, other] = [scan('pr1', 'first'), scan('pr1', 'second'), scan('pr2', 'other')];
  expect(await Promise.all([first, again, other])).toEqual(['first', 'first', 'other']);
});
