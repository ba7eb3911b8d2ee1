/*
 * Checks how uploads and files travel through operations. Most cases run twice, once through
 * runOperation in this process and once through askPracticeServer over HTTP, and both ways must
 * give the same result. The operations in `more` are handed to the test server in beforeAll, which
 * also creates the users and the files that the cases need. askOn turns a refusal into its code,
 * so results and refusals are compared alike.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { buffer, text as readText } from 'node:stream/consumers';
import { setTimeout as wait } from 'node:timers/promises';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { FileAnswer, Transfer } from '#desktop/file-answer.ts';
import { runOperation } from '../app/dispatch.ts';
import { file, splitUpload } from '../core/calls/bytes.ts';
import { listOf, text, whole } from '../core/calls/fields.ts';
import { setDoctorClientToken, setDoctorServerIpAndPort } from '../core/data/installation.ts';
import { type Operation, operation } from '../core/operation.ts';
import { askPracticeServer } from '../network/client.ts';
import { createUser } from '../users/users.ts';
import { startTestServer } from './testing.ts';

const maxBytes = 3_000_000;
const weigh = operation('POST scans/:name', {
  needs: 'patient.delete',
  upload: { maxBytes },
  input: { name: text(), note: text('') },
  seconds: 2,
  // The size is counted from the bytes that really arrived, and the input comes back to show that
  // its letters survived the journey.
  run: async (input, { upload }) => ({ ...input, size: (await buffer(upload)).length }),
});
const more = {
  weigh,
  split: operation('POST split', {
    needs: 'user',
    largeInput: true,
    upload: { maxBytes: 10 },
    input: { note: text(), sizes: listOf(whole) },
    // Cuts the upload into files, joins them again and hands them to weigh as a new stream. With
    // sizes [2, 0, 3] weigh counts 5, and the answer is '12', '', '345' and the length of the
    // note.
    async run({ note, sizes }, call) {
      const files = await splitUpload(call.upload, sizes);
      const again = { upload: Readable.from([Buffer.concat(files)]) };
      const { size } = await call.ask(weigh, { name: 'b', note: '' }, undefined, undefined, again);
      return size === 5 ? [...files.map(String), note.length] : size;
    },
  }),
  read: operation('GET scans/:name', {
    needs: 'user',
    input: { name: text() },
    // `practice` is only read when the operation runs, so it may be declared further down.
    run: ({ name }) =>
      file({ path: join(practice.folder, name) }, { type: 'text/plain', name: 'l’été (1).txt' }),
  }),
  rename: operation('PATCH scans', { needs: 'user', status: 204, run: () => {} }),
};

let practice: Awaited<ReturnType<typeof startTestServer>>;
beforeAll(async () => {
  practice = await startTestServer(more);
  // This process plays the client too: it stores the address and token under which its own test
  // server is reached.
  const [here] = practice.doctors;
  setDoctorServerIpAndPort(`127.0.0.1:${here.port}`, here.doctor);
  setDoctorClientToken(here.token, here.doctor);
  // The tests need chef to have the right patient.delete, and aide to lack it.
  await createUser(here, 'chef');
  await createUser(here, 'aide');
  writeFileSync(join(practice.folder, 'digits'), '0123456789');
  writeFileSync(join(practice.folder, 'empty'), '');
});
afterAll(() => practice.stop());

/**
 * An error without a code is returned itself, so a failed comparison shows it.
 */
const askOn =
  (run: typeof runOperation | typeof askPracticeServer) =>
  (asked: Operation, input: object, transfer: Transfer = {}, password = 'chef') =>
    run(asked, input, {
      window: 'w',
      address: null,
      doctor: practice.doctors[0].doctor,
      password,
      transfer,
    }).catch((error) => error.code ?? error);
const places = [
  ['this computer', askOn(runOperation)],
  ['a client', askOn(askPracticeServer)],
] as const;

/**
 * Ten chunks of 100,000 bytes make a megabyte, so megabytes(3) is exactly maxBytes. A stream can
 * be read only once, so each call needs its own.
 */
const megabytes = (count: number) => ({
  upload: Readable.from(Array.from({ length: count * 10 }, () => Buffer.alloc(100_000))),
});

test.each(places)(
  'on %s several files travel with a long input, and on to another operation',
  async (_, ask) => {
    // 'é€' is two characters but five bytes in UTF-8: the note has 200,000 characters and 500,000
    // bytes.
    const input = { name: 'a', note: 'é€'.repeat(100_000), sizes: [2, 0, 3] };
    const upload = () => Readable.from([Buffer.from('12'), Buffer.from('345')]);
    expect(await ask(more.split, input, { upload: upload() })).toEqual(['12', '', '345', 200_000]);
    // With sizes [2], three of the five bytes belong to no file, which is refused.
    expect(await ask(more.split, { ...input, sizes: [2] }, { upload: upload() })).toBe('invalid_input');
  },
);

test.each(places)('on %s an upload passes the rights check and the size limit', async (_, ask) => {
  const input = { name: 'a/b', note: 'é€' };
  expect(await ask(more.weigh, input, megabytes(3))).toEqual({ ...input, size: maxBytes });
  expect(await ask(more.weigh, input, megabytes(0))).toEqual({ ...input, size: 0 });
  expect(await ask(more.weigh, input, megabytes(3), 'aide')).toBe('permission_denied');
  expect(await ask(more.weigh, input, megabytes(4))).toBe('too_large');
  expect(await ask(more.weigh, input)).toBe('invalid_input');

  async function* brokenOff() {
    yield Buffer.alloc(10);
    await wait(100);
    throw new Error('aborted');
  }
  expect(await ask(more.weigh, input, { upload: Readable.from(brokenOff()) })).toBe('cancelled');
});

test('the server enforces the limit itself, and a slow upload does not time out', async () => {
  const ask = askOn(askPracticeServer);
  // With no limit on the asking side, the refusal must come from the server, which knows weigh
  // with its 3,000,000 bytes.
  const lenient = { ...more.weigh, upload: { maxBytes: Infinity } };
  expect(await ask(lenient, { name: 'a' }, megabytes(20))).toBe('too_large');

  async function* slowly() {
    // Ten waits of 250 ms take 2.5 seconds, more than the 2 seconds that weigh is given.
    for (let chunk = 0; chunk < 10; chunk++) yield wait(250, Buffer.alloc(1));
  }
  expect(await ask(more.weigh, { name: 'a' }, { upload: Readable.from(slowly()) })).toMatchObject({
    size: 10,
  });
});

test.each(places)('on %s a file is served whole or by range', async (_, ask) => {
  const cases: [
    name: string,
    range: string | undefined,
    status: number,
    body: string,
    contentRange?: string,
  ][] = [
    ['digits', undefined, 200, '0123456789'],
    ['digits', 'bytes=2-4', 206, '234', 'bytes 2-4/10'],
    ['digits', 'bytes=8-99', 206, '89', 'bytes 8-9/10'],
    ['digits', 'bytes=-3', 206, '789', 'bytes 7-9/10'],
    ['digits', 'bytes=10-', 416, '', 'bytes */10'],
    ['digits', 'bytes=0-1,4-5', 200, '0123456789'],
    ['empty', undefined, 200, ''],
  ];
  for (const [name, range, ...expected] of cases) {
    const { status, headers, body } = ((await ask(more.read, { name }, { range })) as FileAnswer).open(range);
    // A missing content-range is filtered out below, while an empty body stays, so ['empty',
    // undefined] gives [200, ''].
    const got = [status, await readText(body), headers['content-range']];
    expect(
      got.filter((part) => part !== undefined),
      range,
    ).toEqual(expected);
    expect(headers['content-disposition']).toBe(
      "inline; filename*=UTF-8''l%E2%80%99%C3%A9t%C3%A9%20%281%29.txt",
    );
  }
  expect(await ask(more.read, { name: 'missing' })).toBe('not_found');
});

test('a route may be a PATCH and answer 204', async () => {
  expect(await askOn(askPracticeServer)(more.rename, {})).toBe(null);
});
