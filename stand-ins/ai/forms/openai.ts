/*
 * Answers in the manner of OpenAI's responses API, without stored conversations: the client sends
 * all items again each time. `read` checks them and makes a `Question`; `write` makes output items
 * of what a mind said. The items are remembered one by one, and `read` looks up the returned
 * reasoning and calls in that memory, so a conversation must stay with one form object.
 */
import { asArray, asObject } from '#shared/json.ts';
import { checkOutputs, checkTool, type Form, Memory, must, newId, tokensOf } from './form.ts';

export function openaiForm(): Form {
  const memory = new Memory();
  return {
    keyOf: ({ authorization }) => authorization?.replace('Bearer ', ''),
    read(path, { model, instructions, input, tools, tool_choice, store, include }) {
      if (path !== '/responses') return null;
      must(store === false, 'The stand-in keeps no conversations');
      // Here the parameter is named as well, and `error` passes it on in `param`.
      must(
        reasons(String(model)) || !asArray(include).includes('reasoning.encrypted_content'),
        'Encrypted content is not supported with this model.',
        'include',
      );
      const items = asArray(input).map(asObject);
      // Items with a role are messages and aren't compared. What remains is the model's own, such
      // as reasoning and function calls, and must match what `write` sent, ids included.
      const own = items.filter(({ type, role }) => type && !role && type !== 'function_call_output');
      for (const item of own) memory.check(item);
      // Calls and outputs are paired by `call_id`; the item's own `id` plays no part in it.
      const ids = (type: string) =>
        items.filter((item) => item.type === type).map(({ call_id }) => String(call_id));
      checkOutputs(ids('function_call'), ids('function_call_output'));
      // For a reasoning model, some reasoning item must stand before the call, though not directly
      // before it: message, reasoning, call passes, but message, call, reasoning is refused.
      items.forEach(({ type }, index) => {
        const before = items.slice(0, index).map((item) => item.type);
        must(
          type !== 'function_call' || before.includes('reasoning') || !reasons(String(model)),
          'A function_call was provided without its required reasoning item',
        );
      });
      const { name: force, type } = asObject(tool_choice);
      must(tool_choice === 'auto' || type === 'function', 'Invalid value: tool_choice');
      // The text is the output of a tool, else the content of a message, else the arguments of a
      // call. Reasoning items are left out, as they hold nothing to read.
      return {
        model: String(model),
        system: String(instructions),
        tools: asArray(tools)
          .map(asObject)
          .map(({ name, description, parameters }) => ({
            name: String(name),
            description: String(description),
            schema: checkTool(name, parameters),
          })),
        ...(force ? { force: String(force) } : {}),
        messages: items
          .filter(({ type }) => type !== 'reasoning')
          .map(({ role, type, content, output, ...call }) => ({
            role: type === 'function_call_output' ? 'tool' : role === 'user' ? 'user' : 'model',
            text: String(output ?? textOf(content) ?? call.arguments),
          })),
      };
    },
    write({ text, calls = [], isCut, failure }, question) {
      if (failure) return { status: 'failed', error: { code: 'server_error', message: failure }, output: [] };
      // Reasoning comes first, so that items sent back in this order pass the check in `read`.
      const output = [
        ...(reasons(question.model)
          ? [{ type: 'reasoning', id: newId('rs'), summary: [], encrypted_content: newId('sealed') }]
          : []),
        ...(text
          ? [
              {
                type: 'message',
                id: newId('msg'),
                role: 'assistant',
                content: [{ type: 'output_text', text }],
              },
            ]
          : []),
        ...calls.map(({ name, args }) => ({
          type: 'function_call',
          id: newId('fc'),
          call_id: newId('call'),
          name,
          arguments: JSON.stringify(args),
        })),
      ].map((item) => memory.remember(item));
      return {
        id: newId('resp'),
        status: isCut ? 'incomplete' : 'completed',
        incomplete_details: isCut ? { reason: 'max_output_tokens' } : null,
        error: null,
        model: question.model,
        output,
        usage: {
          input_tokens: tokensOf(question),
          input_tokens_details: { cached_tokens: 0 },
          output_tokens: tokensOf(output),
        },
      };
    },
    // `whisper-1` is listed first but isn't added to `models`, so a question to it is refused by
    // default. It also shifts the dates: the first real model gets 1_700_000_001.
    list: (models) => ({
      data: ['whisper-1', ...models].map((id, index) => ({
        id,
        created: 1_700_000_000 + index,
        object: 'model',
      })),
    }),
    refuseKey: (key) => ({
      status: 401,
      body: { error: { message: `Incorrect API key provided: ${key}.`, code: 'invalid_api_key' } },
    }),
    refuseModel: (model) => ({
      status: 400,
      body: { error: { message: `The requested model '${model}' does not exist.`, code: 'model_not_found' } },
    }),
    error: (message, param) => ({
      error: { message, type: 'invalid_request_error', param: param ?? null },
    }),
  };
}

/**
 * Any name that doesn't begin with `gpt-4` counts as reasoning: `gpt-4o` and `gpt-4.1` don't
 * reason, `gpt-5-mini` does.
 */
const reasons = (model: string): boolean => !/^gpt-4/.test(model);

/**
 * Undefined, not an empty text, for an item without content, so that `read` falls through to the
 * arguments of a call.
 */
const textOf = (content: unknown): string | undefined =>
  typeof content === 'string'
    ? content
    : Array.isArray(content)
      ? content.map((part) => asObject(part).text ?? '').join('\n')
      : undefined;
