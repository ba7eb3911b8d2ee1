import { once } from 'node:events';
import http from 'node:http';
import { Readable } from 'node:stream';
import { text } from 'node:stream/consumers';
import { pipeline } from 'node:stream/promises';
import { setTimeout as wait } from 'node:timers/promises';
import { served } from './practice.ts';

const headers = { authorization: served.token, 'content-type': 'application/octet-stream' };
const megabyte = Buffer.alloc(2 ** 20, 'scan');

/** Streams a file to the practice server's first patient, as a workstation does. Returns its id. */
export async function uploadMegabytes(port: number, megabytes: number): Promise<number> {
  const url = `http://127.0.0.1:${port}/api/files/patient/1?fileName=scan.pdf`;
  const request = http.request(url, { method: 'POST', headers, agent: false });
  const [[response]] = await Promise.all([
    once(request, 'response'),
    pipeline(Readable.from(Array<Buffer>(megabytes).fill(megabyte)), request),
  ]);
  const answer = await text(response);
  if (response.statusCode !== 200) throw new Error(answer);
  return JSON.parse(answer).id;
}

/** Uploads a small file as soon as the server listens, which is a moment after the application has started. */
export async function uploadOnceServed(port: number, megabytes: number, triesLeft = 150): Promise<number> {
  try {
    return await uploadMegabytes(port, megabytes);
  } catch (error) {
    if (!triesLeft || (error as NodeJS.ErrnoException).code !== 'ECONNREFUSED') throw error;
    await wait(100);
    return uploadOnceServed(port, megabytes, triesLeft - 1);
  }
}

/** Returns the size of a stored file, by downloading it. */
export async function downloadedMegabytes(port: number, fileId: number): Promise<number> {
  const request = http.get(`http://127.0.0.1:${port}/api/files/${fileId}/open`, { headers, agent: false });
  const [response] = await once(request, 'response');
  let size = 0;
  for await (const chunk of response) size += chunk.length;
  return size / megabyte.length;
}
