/*
 * Checks that `saveScannedPdf` doesn't store a document twice when the answer to the first upload
 * is lost. The fake back end keeps uploads by operation and key and records the later edits, and
 * both calls of a test share one `attempts` object, which carries the key and what was sent.
 */
import { expect, test, vi } from 'vitest';
import { ConnectionLostError, Refusal } from '../data/bridge.ts';
import { makeRequest, upload } from '../data/operations.ts';
import { firstAttempt, saveScannedPdf } from './use-scan.ts';

// Vitest hoists this above the imports, so `use-scan.ts` receives the fakes too.
vi.mock('../data/operations.ts', () => ({ upload: vi.fn(), makeRequest: vi.fn() }));

const scan = { title: 'Lettre', description: '', date: '2026-03-04', contentType: null };
/**
 * The empty content keeps `set-file-content` from being requested, so `edits` holds nothing but
 * corrections.
 */
const form = { ...scan, patientId: 1, content: '', markAsRead: false };

/** A back end that stores each key once, and whose first answer gets lost. */
function backEnd() {
  const stored = new Map<string, string>();
  const edits: unknown[] = [];
  vi.mocked(upload).mockImplementation(async (name, input, _, options) => {
    if (name === 'build-scanned-pdf') return new Blob() as never;
    const [key, text] = [`${name} ${options?.key}`, JSON.stringify(input)];
    const before = stored.get(key);
    stored.set(key, before ?? text);
    // The entry is stored before the error is thrown, which is what a lost answer means. A repeat
    // with the same input gets id 1 again, and one with other input is refused with that id.
    if (stored.size === 1 && !before) throw new ConnectionLostError();
    if (before && before !== text) throw new Refusal('already_stored', { answer: { id: 1 } });
    return { id: stored.size } as never;
  });
  vi.mocked(makeRequest).mockImplementation(async (name, input) => edits.push([name, input]) as never);
  return { stored, edits };
}

test.each([
  ['nothing', {}, []],
  ['its title', { title: '' }, [['update-file', { fileId: 1, title: null, base: null }]]],
  ['whose it is', { patientId: 2 }, [['move-file', { fileId: 1, patientId: 2 }]]],
  ['that it is nobody’s', { patientId: null }, [['move-file', { fileId: 1, patientId: null }]]],
])(
  'a scan whose answer was lost is stored once if the user has corrected %s',
  async (_, corrected, expected) => {
    const { stored, edits } = backEnd();
    const attempts = firstAttempt();
    await expect(saveScannedPdf(['a'], form, true, attempts)).rejects.toThrow(ConnectionLostError);
    expect(await saveScannedPdf(['a'], { ...form, ...corrected }, true, attempts)).toMatchObject({
      fileId: 1,
    });
    // One stored entry shows that the retry used the same key.
    expect([stored.size, edits]).toEqual([1, expected]);
  },
);

test('with another page it is another document', async () => {
  const { stored } = backEnd();
  const attempts = firstAttempt();
  await expect(saveScannedPdf(['a'], form, false, attempts)).rejects.toThrow(ConnectionLostError);
  await saveScannedPdf(['a', 'b'], form, false, attempts);
  expect(stored.size).toBe(2);
});
