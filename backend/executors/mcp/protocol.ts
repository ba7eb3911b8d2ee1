/*
 * Turns one decoded JSON-RPC message into its answer, or into null when none is owed.
 * answerMessage checks the message's shape, looks its method up in a table and wraps what the
 * handler returns; a handler's null becomes the error for invalid parameters. The handlers share
 * the tool and prompt lists, which are built once at load and also go into the descriptor. Between
 * messages this module keeps just the program name that initialize stores for an executor and
 * tools/call reads back.
 */
import { asObject, isObject } from '#shared/json.ts';
import type { AiTool } from '../../ai/ai.ts';
import { schemaOf } from '../../ai/ai.ts';
import { version } from '../../core/processes/version.ts';
import { asExecutor } from '../executor-call.ts';
import { goPrompt, mcpInstructions } from '../prompts.ts';
import type { ToolContext } from '../tools/context.ts';
import { executeTool, toolsFor } from '../tools/tools.ts';

/** The Model Context Protocol: JSON-RPC messages, each answered by itself. No session is kept. */

const versions = ['2025-11-25', '2025-06-18', '2025-03-26', '2024-11-05'];
const tools = toolsFor('mcp');

export const serverInfo = { name: 'vuzo', title: 'Vuzo', version };

const hints = {
  read: { readOnlyHint: true, destructiveHint: false, idempotentHint: true, openWorldHint: false },
  write: { readOnlyHint: false, destructiveHint: false, idempotentHint: false, openWorldHint: false },
  repeatable: { readOnlyHint: false, destructiveHint: false, idempotentHint: true, openWorldHint: false },
};

export const listedTools = tools.map((tool: AiTool<ToolContext>) => ({
  name: tool.name,
  title: tool.title,
  description: tool.description,
  inputSchema: { ...schemaOf(tool.input), additionalProperties: false },
  annotations: { title: tool.title, ...hints[tool.hints] },
}));

/**
 * Takes the text off, so that prompts/list sends only the describing fields; the text goes out
 * with prompts/get and in the descriptor.
 */
const { text: promptText, ...listedPrompt } = goPrompt;
export const listedPrompts = [listedPrompt];

/** What the bridge program answers while the application is closed. */
export const descriptorOfProtocol = {
  serverInfo,
  instructions: mcpInstructions,
  tools: listedTools,
  prompts: [{ ...listedPrompt, text: promptText }],
};

interface Answer {
  jsonrpc: '2.0';
  id: string | number | null;
  result?: object;
  error?: { code: number; message: string };
}

export const errorAnswer = (id: Answer['id'], code: number, message: string): Answer => ({
  jsonrpc: '2.0',
  id,
  error: { code, message },
});

/** Which program each executor is, as it introduced itself. */
const programs = new Map<string, string>();

/** Answers one message; a notification gets nothing. */
export async function answerMessage(executor: string, message: unknown): Promise<Answer | null> {
  const { id, method, params: given } = asObject(message);
  // An id of null or of another type doesn't make a request: with a method, such a message counts
  // as a notification.
  const isRequest = typeof id === 'string' || typeof id === 'number';
  // A message without a method passes if it has a result or an error: it is a reply from the other
  // side, which the next check drops. A bare { id: 7 } is refused with id 7.
  if (!isObject(message) || (typeof method !== 'string' && !('result' in message) && !('error' in message)))
    return errorAnswer(isRequest ? id : null, -32_600, 'Invalid Request');
  if (!isRequest || typeof method !== 'string') return null;
  // Own properties only: a method called "toString" would otherwise find the function inherited
  // from Object.prototype.
  const answer = Object.hasOwn(methods, method) ? methods[method] : undefined;
  if (!answer) return errorAnswer(id, -32_601, `Method not found: ${method}`);
  // A throwing handler isn't caught here; the rejection goes to the caller.
  const result = await answer(asObject(given), executor);
  return result ? { jsonrpc: '2.0', id, result } : errorAnswer(id, -32_602, 'Invalid params');
}

type Method = (params: Record<string, unknown>, executor: string) => object | null | Promise<object>;

const methods: Record<string, Method> = {
  initialize({ protocolVersion, clientInfo }, executor) {
    const { title, name, version = '' } = asObject(clientInfo);
    // The latest introduction counts. Without title and name it reads "MCP", and trim takes away
    // the space that a missing version leaves.
    programs.set(executor, `${title ?? name ?? 'MCP'} ${version}`.trim().slice(0, 200));
    // The order of the versions matters: "2024-11-05" comes back as asked, while an unknown one is
    // answered with the first of the list.
    return {
      protocolVersion: versions.find((known) => known === protocolVersion) ?? versions[0],
      capabilities: { tools: {}, prompts: {} },
      serverInfo,
      instructions: mcpInstructions,
    };
  },
  ping: () => ({}),
  'tools/list': () => ({ tools: listedTools }),
  'prompts/list': () => ({ prompts: listedPrompts }),
  'prompts/get': ({ name }) =>
    name === goPrompt.name
      ? {
          description: goPrompt.description,
          messages: [{ role: 'user', content: { type: 'text', text: promptText } }],
        }
      : null,
  'tools/call'({ name, arguments: args }, executor) {
    if (!tools.some((tool) => tool.name === name)) return null;
    const given = asObject(args);
    // The arguments arrive parsed, so rawArgs is made from them again and badArgs can't apply.
    const call = { id: '', name: String(name), args: given, rawArgs: JSON.stringify(given), badArgs: false };
    return asExecutor(executor, null, async (as) => {
      const client = programs.get(executor) ?? 'MCP';
      const { text, images, isError } = await executeTool(tools, call, { executor, client, call: as });
      // A tool's own failure is still a JSON-RPC result, marked by isError, which is left out
      // otherwise.
      return {
        content: [
          { type: 'text', text },
          ...images.map(({ data, mimeType }) => ({ type: 'image', data, mimeType })),
        ],
        ...(isError && { isError }),
      };
    });
  },
};

export const forgetProgram = (executor: string): void => void programs.delete(executor);
