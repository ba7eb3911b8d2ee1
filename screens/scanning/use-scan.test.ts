import { expect, test, vi } from 'vitest';
import { ConnectionLostError } from '../data/bridge.ts';
import { upload } from '../data/operations.ts';
import { RequestKey } from '../data/request-key.ts';
import { saveScannedPdf } from './use-scan.ts';

vi.mock('../data/operations.ts', () => ({ upload: vi.fn() }));

test('a scan whose answer was lost is sent again as the same one', async () => {
  vi.useFakeTimers({ now: new Date(2026, 2, 4, 10) });
  const sent: unknown[] = [];
  vi.mocked(upload).mockImplementation(async (name, input, _, options) => {
    if (name === 'build-scanned-pdf') return new Blob() as never;
    if (sent.push([input, options?.key]) === 1) throw new ConnectionLostError();
    return { id: 1 } as never;
  });
  const form = { patientId: 1, title: '', description: '', date: '2026-03-04', contentType: null };
  const attempts = { key: new RequestKey(), startedAt: new Date() };
  const save = () => saveScannedPdf(['a'], { ...form, content: '', markAsRead: false }, false, attempts);
  await expect(save()).rejects.toThrow(ConnectionLostError);
  vi.advanceTimersByTime(2000);
  await save();
  expect(sent[1]).toEqual(sent[0]);
  vi.useRealTimers();
});
