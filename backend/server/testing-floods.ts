/*
 * Builds requests that are costly for a practice server, each paired with the status expected for
 * it. Every flood works in two steps: preparing it makes the body, and the function this returns
 * sends it and resolves to the status received. A caller can thus start its clock after the costly
 * building.
 */
import { once } from 'node:events';
import { WebSocket } from 'ws';

interface Target {
  port: number;
  token: string;
  password: string;
}

const ids = (count: number) => Array.from({ length: count }, (_, index) => index + 1);
/**
 * Written as text, without building the object first. Two ids would give {"k1":1,"k2":1}, since an
 * array in a template is joined with commas. At up to 13 bytes a field, 2.1 million make about 27
 * MB.
 */
const manyFields = () => `{${ids(2_100_000).map((id) => `"k${id}":1`)}}`;

/** Requests made to hold up a practice server, each with the status that must answer it. */
export const floods: [name: string, status: number, prepare: (target: Target) => () => Promise<number>][] = [
  [
    'a 27 MB object with the token alone',
    403,
    (to) => post({ ...to, password: '' }, 'patients', manyFields()),
  ],
  ['a 27 MB object', 413, (to) => post(to, 'patients', manyFields())],
  [
    'an object just under the limit',
    413,
    (to) => post(to, 'patients', `{${ids(99_000).map((id) => `"k${id}":1`)},"name":1}`),
  ],
  [
    'a field with as many fields as are allowed',
    422,
    (to) =>
      post(to, 'patients', JSON.stringify({ name: Object.fromEntries(ids(50_000).map((id) => [id, 1])) })),
  ],
  ['a 5 MB name', 422, (to) => post(to, 'patients', JSON.stringify({ surname: 'a'.repeat(5e6) }))],
  [
    'a name just under the limit',
    422,
    (to) => post(to, 'patients', JSON.stringify({ surname: 'a'.repeat(9e5) })),
  ],
  ['a million ids', 413, (to) => post(to, 'patients/rows', JSON.stringify({ ids: ids(1e6) }))],
  ['a million ids as text', 422, (to) => post(to, 'patients/rows', JSON.stringify({ ids: `[${ids(1e6)}]` }))],
  [
    'as many ids as are allowed',
    200,
    (to) => post(to, 'patients/rows', JSON.stringify({ ids: ids(50_000) })),
  ],
  [
    'a list of unusable ids',
    200,
    (to) => post(to, 'patients/by-ids', JSON.stringify({ ids: ids(50_000).fill(-1) })),
  ],
  ['a 100 kB hub frame', 101, (to) => () => sendFrame(to, 'a.'.repeat(50_000))],
];

function post({ port, token, password }: Target, path: string, json: string) {
  const headers = { authorization: token, 'x-user-password': password, 'content-type': 'application/json' };
  // Encoded here and not in the returned function, so that sending doesn't include it.
  const body = Buffer.from(json);
  return async () => {
    const answer = await fetch(`http://127.0.0.1:${port}/api/${path}`, { method: 'POST', headers, body });
    await answer.arrayBuffer();
    return answer.status;
  };
}

async function sendFrame({ port, token }: Target, frame: string): Promise<number> {
  const socket = new WebSocket(`ws://127.0.0.1:${port}/ws`, { headers: { authorization: token } });
  // Both events are awaited together because 'open' follows directly on 'upgrade' and would be
  // missed by a listener added later.
  const [[upgrade]] = await Promise.all([once(socket, 'upgrade'), once(socket, 'open')]);
  socket.send(frame);
  socket.close();
  // The close follows the frame on the same connection, so this waits until the server has got
  // past the frame or has cut the connection.
  await once(socket, 'close');
  return upgrade.statusCode;
}
