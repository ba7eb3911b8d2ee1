/*
 * Runs the back end for a page that stands in for its only window. `start` prepares the folder,
 * settings and desktop, then runs the app; after that, calls come in as JSON frames through
 * `answerFrame` or as HTTP-like requests through `answerFile`. Both pass them to `answerWindow`,
 * and turn an error thrown by the call into data with `failure`.
 */
import { Readable } from 'node:stream';
import { buffer } from 'node:stream/consumers';
import { answerWindow, run } from '#backend/app/app.ts';
import { demoDoctors } from '#backend/core/data/demo-practice.ts';
import { setUserDataFolder } from '#backend/core/data/installation.ts';
import { setDesktop } from '#backend/core/processes/desktop.ts';
import { failure } from '#desktop/bridge.ts';
import { FileAnswer, keyOf, transferOf, uploadInputOf } from '#desktop/file-answer.ts';
import { RawJson } from '#desktop/raw-json.ts';
import { directPayments } from '#stand-ins/cns/direct-payments.ts';
import { depositedDocuments } from '#stand-ins/cns/documents.ts';
import { startEconnectorStandIns } from '#stand-ins/cns/econnector.ts';
import type { FileRequest, FileResponse } from './file-call.ts';
import type { Page } from './page.ts';
import { toolkit } from './toolkit.ts';

/** The page is the back end's only window. */
const WINDOW = 'demo';

export async function start(page: Page): Promise<void> {
  setUserDataFolder('/data');
  const cns = await startEconnectorStandIns({ ...directPayments(), ...depositedDocuments() });
  Object.assign(process.env, cns.settings);
  const desktop = toolkit(page);
  setDesktop(desktop);
  await run(desktop, { folder: '/data', leave() {}, release() {} }, false);
  await answerWindow(WINDOW, 'open-doctor', { doctor: demoDoctors[0] });
}

/** Answers a frame of the page's bridge with another. A call that wants no answer has no id. */
export async function answerFrame(frame: string): Promise<string | null> {
  const { id, call, input, doctor, key } = JSON.parse(frame);
  try {
    const answer = await answerWindow(WINDOW, call, input, doctor, undefined, key);
    // These bytes are JSON already and are spliced in as text: id 7 and `[1,2]` give
    // `{"id":7,"answer":[1,2]}`.
    if (answer instanceof RawJson) return `{"id":${id},"answer":${new TextDecoder().decode(answer.json)}}`;
    // If the answer is undefined, `JSON.stringify` drops the field and the frame is just
    // `{"id":7}`.
    return id === undefined ? null : JSON.stringify({ id, answer });
  } catch (error) {
    return id === undefined ? null : JSON.stringify({ id, ...failure(error) });
  }
}

/** Answers a call that uploads a file or returns one. */
export async function answerFile({ url, method, headers, body }: FileRequest): Promise<FileResponse> {
  const { pathname, searchParams } = new URL(url);
  // A stream with the header fields of a Node.js request. `headersDistinct` holds a list for each
  // name, and without a body the stream ends at once.
  const request = Object.assign(Readable.from(body ? [Buffer.from(body)] : []), {
    headers,
    headersDistinct: Object.fromEntries(Object.entries(headers).map(([name, value]) => [name, [value]])),
  }) as never;
  // `JSON.stringify(undefined)` gives undefined, not text, hence the empty body.
  const asJson = (status: number, value: unknown) => ({
    status,
    headers: { 'content-type': 'application/json' },
    body: value instanceof RawJson ? value.json : (JSON.stringify(value) ?? ''),
  });
  try {
    // A GET carries its input as JSON in the query, `{}` if absent; other methods have theirs read
    // from the stream.
    const input =
      method === 'GET' ? JSON.parse(searchParams.get('input') ?? '{}') : await uploadInputOf(request);
    const doctor = searchParams.get('doctor') ?? undefined;
    const call = pathname.slice('/call/'.length);
    const answer = await answerWindow(WINDOW, call, input, doctor, transferOf(request), keyOf(request));
    if (!(answer instanceof FileAnswer)) return asJson(200, answer);
    const file = answer.open(headers.range);
    return {
      status: file.status,
      headers: Object.fromEntries(Object.entries(file.headers).map(([name, value]) => [name, String(value)])),
      // A copy: what is handed to the page is gone here.
      body: new Uint8Array(await buffer(file.body)),
    };
  } catch (error) {
    const answer = failure(error);
    // A failure that carries a `refusal` becomes 422, any other 500.
    return asJson('refusal' in answer ? 422 : 500, answer);
  }
}
