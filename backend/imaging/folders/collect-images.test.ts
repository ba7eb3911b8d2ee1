/*
 * Runs `collectImages` once per minute of faked time over a folder whose files bear the times of
 * another, possibly wrong clock. `write` adds the clock's offset to each file's time, and
 * `deliver` notes minute, names and sizes, which must show one delivery per picture with its final
 * sizes.
 */
import { mkdirSync, mkdtempSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { collectImages } from './collect-images.ts';

// A test can set only the time of the last change of the content.
vi.mock(import('../../core/files/settled-files.ts'), async (original) => ({
  ...(await original()),
  touchedAt: ({ stats }) => stats.mtimeMs,
}));

const start = Date.parse('2026-12-24T10:00:00');

// With the right clock, X1 is 10 seconds old in minute 1 and goes, while X2 is 2 seconds old and
// waits. With a wrong one, files count from the round that first sees them as they are, so each
// picture comes a minute later.
test.each([
  ['shows the same time', 0, [1, 2]],
  ['is 30 minutes ahead', 30, [2, 3]],
  ['is 30 minutes behind', -30, [2, 3]],
])('each picture comes once, and whole, if the clock of the X-ray computer %s', async (_, ahead, minutes) => {
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  const folder = mkdtempSync(join(tmpdir(), 'images-'));
  const path = join(folder, 'XrayImg');
  mkdirSync(path);
  const write = (second: number, name: string, content: string) => {
    writeFileSync(join(path, name), content);
    const time = new Date(start + second * 1000 + ahead * 60_000);
    utimesSync(join(path, name), time, time);
  };
  const taken: [minute: number, names: string[], sizes: number[]][] = [];
  const round = (minute: number) => {
    vi.setSystemTime(start + minute * 60_000);
    return collectImages(
      {
        folders: [{ doctor: '1', type: 'dbswin', path, startFrom: '2026-01-01', active: true }],
        workFolder: join(folder, 'work'),
        session: 'a',
      },
      {
        knownKeys: async () => ({}),
        deliver: async (_doctor, { fileNames, fileSizes }) => void taken.push([minute, fileNames, fileSizes]),
      },
    );
  };
  // Notes a complete round over the empty folder. Without it, times 30 minutes behind would pass
  // for settled, and the half X2 would go in minute 1.
  await round(0);
  write(50, 'X1.XTF', 'whole');
  write(58, 'X2.XTF', 'half');
  await round(1);
  write(62, 'X2.XTF', 'the whole');
  write(63, 'X2.im0', 'notes');
  // Goes on past minute 30, when times that lay ahead are reached.
  for (let minute = 2; minute < 35; minute++) expect(await round(minute)).toEqual([]);
  expect(taken).toEqual([
    [minutes[0], ['X1.XTF'], [5]],
    [minutes[1], ['X2.XTF', 'X2.im0'], [9, 5]],
  ]);
});
