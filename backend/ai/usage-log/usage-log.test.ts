/*
 * Tests the usage log from end to end: entries are written through the recording functions into a
 * test practice and read back through the page and entry readers. The readers flush the queue
 * themselves, so the first two tests need no wait between writing and reading. The last one
 * flushes by hand, because it works on the folder directly.
 */
import { readdirSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { localDay } from '#shared/dates.ts';
import { testPractice } from '../../app/testing.ts';
import { flushUsageLog, pruneAiDictationLog } from './log-files.ts';
import { logApplied, logSpeechmaticsSession, startLog } from './log-record.ts';
import { readLogEntry, readLogPage } from './read-log.ts';

const meta = { kind: 'fill', place: 'Anamnèse', provider: 'openai', modelAsked: 'latest' } as const;
/**
 * The fixed `at` matters to the exchange and its price only. The day of the entry comes from the
 * start of the record, which is today.
 */
const exchange = (status: number, response: object) => ({
  at: '2026-12-01T10:00:00.000Z',
  ms: 5,
  method: 'POST',
  path: '/responses',
  body: {},
  status,
  response: JSON.stringify(response),
  failure: null,
});
/**
 * Two exchanges with this usage make the 2,000,000 tokens and 2.5 dollars expected below.
 */
const usage = { input_tokens: 1_000_000, output_tokens: 0 };

test('adds up a run, and keeps what was applied beside it', async () => {
  const { doctor, folder } = testPractice();
  const record = startLog(doctor, meta, 'fill-1');
  record.trace(exchange(200, { model: 'gpt-5', usage }));
  // A response with neither model nor usage must change neither the sums nor the model reported.
  record.trace(exchange(200, {}));
  record.trace(exchange(200, { model: 'gpt-5-2025-08-07', usage }));
  record.finish({ status: 'ok', answer: { kind: 'text' } });
  logApplied(doctor, 'fill-1', { changed: true, text: 'Ajouté' });
  const refused = startLog(doctor, meta, 'fill-2');
  refused.trace(exchange(429, { error: { message: 'Too many requests' } }));
  // The message in the 429 response is expected to replace this "limit".
  refused.finish({ status: 'error', error: 'limit' });

  const day = localDay();
  expect(await readLogEntry(doctor, { day, id: 'fill-1' })).toMatchObject({
    usage: { input: 2_000_000 },
    ...{ price: 2.5, priceExact: false, priceAs: 'gpt-5', applied: { text: 'Ajouté' } },
    model: { asked: 'latest', used: null, reported: 'gpt-5-2025-08-07' },
  });
  expect(await readLogEntry(doctor, { day, id: 'fill-2' })).toMatchObject({ error: 'Too many requests' });
  expect(await readLogEntry(doctor, { day: '2024-1-5', id: 'fill-1' })).toBeNull();
  // The limit cuts the list to one entry, while `total` and the sums still cover both. The refused
  // run counts as a request but adds no cost.
  expect(await readLogPage(doctor, { limit: 1 })).toMatchObject({
    day,
    days: [day],
    total: 2,
    entries: [{}],
    totals: { month: { requests: 2, price: 2.5, approx: true } },
  });
  const log = join(folder, 'ai-dictation-log', doctor);
  // The mask drops the bits for the file type and leaves the permissions. The two files are the
  // entries and the index of today.
  const modes = readdirSync(log).map((name) => statSync(join(log, name)).mode & 0o777);
  if (process.platform !== 'win32') expect(modes).toEqual([0o600, 0o600]);
});

test('shows a speech session once, with its final length and price', async () => {
  const { doctor } = testPractice();
  const session = { id: 's', startedAt: new Date().toISOString(), patients: [], language: 'fr', error: null };
  const open = { ...session, model: 'enhanced', ms: 0, end: 'open', transcript: '' } as const;
  logSpeechmaticsSession(doctor, open);
  // The same id and start with a greater `ms`, so this line replaces the open one: half an hour at
  // 0.8 an hour is 0.4.
  logSpeechmaticsSession(doctor, { ...open, ms: 30 * 60_000, end: 'finished', transcript: 'Bonjour' });
  const { entries } = await readLogPage(doctor, {});
  expect(entries).toMatchObject([{ id: 's', ms: 1_800_000, price: 0.4 }]);
  expect(await readLogEntry(doctor, { day: localDay(), id: 's' })).toMatchObject({
    session: { transcript: 'Bonjour' },
  });
});

test('removes the days before the last thirty', async () => {
  const { doctor, folder } = testPractice();
  startLog(doctor, meta).finish({ status: 'ok' });
  // The queued write also creates the folder, which `writeFileSync` below needs.
  await flushUsageLog();
  const log = join(folder, 'ai-dictation-log', doctor);
  for (const day of ['2024-02-29', '2024-03-01']) writeFileSync(join(log, `${day}.index.jsonl`), '');
  // Months count from 0, so this is 31 March 2024. Thirty days earlier is 1 March, which is the
  // first day kept; only 29 February goes.
  expect(await pruneAiDictationLog(new Date(2024, 2, 31))).toBe(1);
  expect((await readLogPage(doctor, {})).days).toEqual([localDay(), '2024-03-01']);
});
