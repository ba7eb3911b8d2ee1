// What the bridge answers by itself while Vuzo is closed. It runs in the AI program's own Node.js, from version 16 on,
// without any package.
'use strict';

const CLOSED = 'Vuzo is not open on this computer. Ask the user to open Vuzo, then try again.';

const LOST = 'Vuzo has stopped before it answered. Look whether this was done before you try it again.';

/** The AI program would wait for an answer that no longer comes. */
function answerWhenLost({ id }) {
  return id === undefined || id === null ? null : { jsonrpc: '2.0', id, error: { code: -32000, message: LOST } };
}

/** Answers a message from the descriptor that Vuzo has left behind. A notification gets nothing. */
function answerWhileClosed(message, descriptor) {
  const { id, method, params = {} } = message;
  if (id === undefined || id === null || typeof method !== 'string') return null;
  const result = resultOf(method, params, descriptor);
  return result
    ? { jsonrpc: '2.0', id, result }
    : { jsonrpc: '2.0', id, error: { code: -32601, message: `Method not found: ${method}` } };
}

function resultOf(method, params, { serverInfo, instructions, tools = [], prompts = [] }) {
  switch (method) {
    case 'initialize':
      return {
        protocolVersion: params.protocolVersion || '2025-06-18',
        capabilities: { tools: {}, prompts: {} },
        serverInfo: serverInfo || { name: 'vuzo', version: '0' },
        ...(instructions && { instructions }),
      };
    case 'ping':
      return {};
    case 'tools/list':
      return { tools };
    case 'prompts/list':
      return { prompts: prompts.map(({ text, ...prompt }) => prompt) };
    case 'prompts/get': {
      const prompt = prompts.find(({ name }) => name === params.name);
      return (
        prompt && {
          description: prompt.description,
          messages: [{ role: 'user', content: { type: 'text', text: prompt.text } }],
        }
      );
    }
    case 'tools/call':
      return { content: [{ type: 'text', text: CLOSED }], isError: true };
    default:
      return undefined;
  }
}

/** Calls `handle` with each line of a stream. */
function readLines(stream, handle) {
  let rest = '';
  stream.setEncoding('utf8');
  stream.on('data', (chunk) => {
    const lines = (rest + chunk).split('\n');
    rest = lines.pop();
    for (const line of lines) if (line.trim()) handle(line);
  });
}

module.exports = { answerWhenLost, answerWhileClosed, readLines };
