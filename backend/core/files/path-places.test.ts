/*
 * Checks how path texts nested in a value are found and rewritten, how a logon's drive letters are
 * translated, and which path counts as lying on a missing disk. The companion's answer and two
 * file system calls are replaced, so the results don't depend on this computer's drives. The first
 * tests share one value, which rewriting must not mutate.
 */
import { opendir, stat } from 'node:fs/promises';
import { afterEach, expect, it, vi } from 'vitest';
import * as program from '../processes/companion.ts';
import { firstUnavailableDisk } from './available-disks.ts';
import { pathTranslatorFor, readLogonDrives } from './logon-drives.ts';
import { pathStringsAt, rewriteAtPlaces } from './path-places.ts';

vi.mock('node:fs/promises', async (original) => ({
  ...(await original<object>()),
  opendir: vi.fn(),
  stat: vi.fn(),
}));
afterEach(() => vi.restoreAllMocks());

const value = {
  folder: 'Z:\\scans',
  rows: [{ path: 'Z:\\a' }, { path: 7 }, 'Z:\\not a row'],
  stored: '{"path": "Z:\\\\b",  "on": true}',
  damaged: '{"path"',
};

it.each([
  [['folder'], ['Z:\\scans'], { folder: 'Y:\\scans' }],
  [['rows', '*', 'path'], ['Z:\\a'], { rows: [{ path: 'Y:\\a' }, { path: 7 }, 'Z:\\not a row'] }],
  [['rows', 2], ['Z:\\not a row'], { rows: [{ path: 'Z:\\a' }, { path: 7 }, 'Y:\\not a row'] }],
  [['stored', 'json', 'path'], ['Z:\\b'], { stored: '{"path":"Y:\\\\b","on":true}' }],
])('finds and rewrites the paths at %j', (place, found, changed) => {
  expect(pathStringsAt(value, [place])).toEqual(found);
  expect(rewriteAtPlaces(value, [place], (path) => path.replace('Z', 'Y'))).toEqual({ ...value, ...changed });
  // Must be the very same object. For `stored` this also proves that the JSON text isn't written
  // anew, which would lose its double space.
  expect(rewriteAtPlaces(value, [place], (path) => path)).toBe(value);
});

it('passes over what has another shape', () => {
  // Each place fails differently: "*" on a text, a name on an array, an index equal to the length
  // 3, unparsable JSON, and an inherited property.
  const places = [['folder', '*'], ['rows', 'path'], ['rows', 3], ['damaged', 'json', 'path'], ['toString']];
  expect(pathStringsAt(value, places)).toEqual([]);
  expect(rewriteAtPlaces(value, places, () => 'X')).toBe(value);
});

function answer(output: string) {
  const ended = { code: 0, isTimedOut: false, output: Buffer.from(output), errors: '' };
  vi.spyOn(program, 'companion').mockResolvedValue(ended);
}

it('translates the drive letters that only the signed-in person has', async () => {
  // Escaped twice: eight backslashes here are four in the JSON and two in the target. "z", "AB"
  // and the empty target of "Q" are filtered out.
  answer('{"drives": {"Z": "\\\\\\\\nas\\\\practice", "S": "D:\\\\", "z": "x", "AB": "x", "Q": ""}}');
  expect(await readLogonDrives()).toEqual({ Z: '\\\\nas\\practice', S: 'D:\\' });
  const translator = (await pathTranslatorFor(['Z:\\scans']))!;
  const paths = ['Z:\\scans', 'z:', 'S:\\x', 'C:\\x', '\\\\pc\\x', '/home/x'];
  expect(paths.map(translator.through)).toEqual([
    '\\\\nas\\practice\\scans',
    '\\\\nas\\practice',
    'D:\\x',
    ...paths.slice(3),
  ]);
});

it('translates nothing on a guess when the letters can’t be read', async () => {
  vi.spyOn(console, 'error').mockReturnValue();
  answer('{"drives": []}');
  expect(await pathTranslatorFor(['Z:\\scans'])).toBeNull();
  // Without a drive letter among the paths the companion isn't asked, so its unusable answer
  // doesn't matter.
  expect((await pathTranslatorFor(['\\\\nas\\practice']))?.through('\\\\nas\\practice')).toBe(
    '\\\\nas\\practice',
  );
});

it('tells a missing disk from a missing folder', async () => {
  const codes: Record<string, string> = { 'G:\\': 'ENOENT', 'L:\\locked': 'EACCES', 'N:\\x': 'ENETUNREACH' };
  const look = async (path: unknown) => {
    const folder = String(path);
    const code = folder === 'C:\\' ? null : (codes[folder] ?? 'ENOENT');
    if (code) throw Object.assign(new Error(code), { code });
    return {} as never;
  };
  vi.mocked(stat).mockImplementation(look);
  vi.mocked(opendir).mockImplementation(look);
  const first = (...paths: string[]) => firstUnavailableDisk(paths, [['*']]);
  // C:\new\folder doesn't exist but C:\ answers, and EACCES on L:\locked isn't taken for a missing
  // disk.
  expect(await first('C:\\new\\folder', 'L:\\locked', '/tmp', 'name')).toBeNull();
  expect(await first('C:\\x', 'G:\\backup\\a')).toBe('G:\\backup\\a');
  expect(await first('G:')).toBe('G:');
  expect(await first('N:\\x')).toBe('N:\\x');
  expect(await first('\\\\nas\\practice\\scans')).toBe('\\\\nas\\practice\\scans');
  expect(stat).not.toHaveBeenCalledWith('/tmp');
});
