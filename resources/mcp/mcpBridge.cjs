// Connects an AI program that talks over its standard streams with Vuzo's server on this computer. It runs in the AI
// program's own Node.js, from version 16 on, without any package. Nothing is ever written to the standard output but
// protocol messages.
'use strict';

const { readFileSync } = require('node:fs');
const http = require('node:http');
const { join } = require('node:path');
const { answerWhenLost, answerWhileClosed, readLines } = require('./utils/mcpProtocol.cjs');

const folder = optionOf('--user-data');
const LONGEST_CALL_MS = 180_000;

// The program ends by itself once its input has ended and the last answers are out.
readLines(process.stdin, (line) => {
  answer(line).catch((error) => process.stderr.write(`vuzo bridge: ${error.code || error.message}\n`));
});

async function answer(line) {
  let message;
  try {
    message = JSON.parse(line);
  } catch {
    return say({ jsonrpc: '2.0', id: null, error: { code: -32700, message: 'Parse error' } });
  }
  // Read each time: Vuzo may have been opened meanwhile, or its address renewed.
  const descriptor = readDescriptor();
  try {
    const body = await post(line, descriptor);
    if (!body) return;
    const answer = JSON.parse(body);
    // A refusal of the server itself doesn't know which message it answers.
    if (answer.id === null && message.id !== undefined) answer.id = message.id;
    say(answer);
  } catch (error) {
    const isClosed = error.code === 'ECONNREFUSED' || error.code === 'NO_ADDRESS';
    for (const one of [message].flat()) {
      const said = isClosed ? answerWhileClosed(one, descriptor) : answerWhenLost(one);
      if (said) say(said);
    }
    if (!isClosed) throw error;
  }
}

const say = (message) => process.stdout.write(`${JSON.stringify(message)}\n`);

function readDescriptor() {
  try {
    return JSON.parse(readFileSync(join(folder, 'mcp', 'descriptor.json'), 'utf8'));
  } catch {
    return {};
  }
}

function post(body, { port, tokens = {}, mainExecutor }) {
  const token = tokens[optionOf('--executor') || mainExecutor];
  if (!port || !token) return Promise.reject(Object.assign(new Error('no address'), { code: 'NO_ADDRESS' }));
  return new Promise((resolve, reject) => {
    const request = http.request(
      {
        ...{ host: '127.0.0.1', port, path: '/mcp', method: 'POST', timeout: LONGEST_CALL_MS },
        headers: {
          authorization: `Bearer ${token}`,
          'content-type': 'application/json',
          'content-length': Buffer.byteLength(body),
        },
      },
      (response) => {
        const chunks = [];
        response.on('data', (chunk) => chunks.push(chunk));
        response.on('end', () => resolve(Buffer.concat(chunks).toString('utf8')));
        response.on('error', reject);
      },
    );
    request.on('timeout', () => request.destroy(new Error('no answer')));
    request.on('error', reject).end(body);
  });
}

function optionOf(name) {
  const place = process.argv.indexOf(name);
  return place === -1 ? undefined : process.argv[place + 1];
}
