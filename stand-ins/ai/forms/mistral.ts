/*
 * Answers in the manner of Mistral's chat completions API. `read` checks a request and makes a
 * `Question` of it; `write` makes a completion of what a mind said. Their shared memory holds the
 * tool calls but not the texts, so an earlier call must come back unchanged to the same form
 * object, while an earlier text isn't compared.
 */
import { asArray, asObject } from '#shared/json.ts';
import { checkOutputs, checkTool, type Form, Memory, must, newId, tokensOf } from './form.ts';

export function mistralForm(): Form {
  const memory = new Memory();
  return {
    keyOf: ({ authorization }) => authorization?.replace('Bearer ', ''),
    read(path, { model, messages, tools, tool_choice }) {
      if (path !== '/chat/completions') return null;
      // The system message is split off here, so `said` holds the rest of the conversation.
      const [system, ...said] = asArray(messages).map(asObject);
      must(system?.role === 'system', 'Expected a system message first');
      const calls = said.flatMap(({ tool_calls }) => asArray(tool_calls).map(asObject));
      // The pair must have the shape that `write` remembers. The arguments are a JSON string and
      // are compared as text, so even other spacing in them is refused.
      for (const { id, function: called } of calls) memory.check([id, called]);
      // Calls and outputs are matched by id over the whole conversation, so an output needn't
      // stand right after its call.
      checkOutputs(
        calls.map(({ id }) => String(id)),
        said.filter(({ role }) => role === 'tool').map(({ tool_call_id }) => String(tool_call_id)),
      );
      must(tool_choice === 'any' || tool_choice === 'auto', 'Invalid tool_choice');
      const offered = asArray(tools)
        .map((tool) => asObject(asObject(tool).function))
        .map(({ name, description, parameters }) => ({
          name: String(name),
          description: String(description),
          schema: checkTool(name, parameters),
        }));
      // The choice `any` names no tool, so the first one offered is forced. With no tools there is
      // nothing to force.
      return {
        model: String(model),
        system: String(system.content),
        tools: offered,
        ...(tool_choice === 'any' && offered[0] ? { force: offered[0].name } : {}),
        messages: said.map(({ role, content }) => ({
          role: role === 'tool' ? 'tool' : role === 'user' ? 'user' : 'model',
          text: typeof content === 'string' ? content : textOf(content),
        })),
      };
    },
    write({ text = '', calls = [], isCut, failure }, question) {
      if (failure) return { object: 'error', message: failure, type: 'service_unavailable' };
      const tool_calls = calls.map(({ name, args }) => {
        const called = { name, arguments: JSON.stringify(args) };
        const id = newId('c');
        memory.remember([id, called]);
        return { id, type: 'function', function: called };
      });
      // With no calls the spread gets 0 and adds nothing, so `tool_calls` is left out instead of
      // sent as an empty list.
      const message = { role: 'assistant', content: text, ...(calls.length && { tool_calls }) };
      return {
        id: newId('chat'),
        object: 'chat.completion',
        created: Math.floor(Date.now() / 1000),
        model: question.model,
        choices: [
          { index: 0, message, finish_reason: isCut ? 'length' : calls.length ? 'tool_calls' : 'stop' },
        ],
        usage: { prompt_tokens: tokensOf(question), completion_tokens: tokensOf(message) },
      };
    },
    // The embedding model is there to be filtered out by its capabilities. Later models get a
    // later `created`, and an id with `small` in it has no vision.
    list: (models) => ({
      data: [
        { id: 'mistral-embed', capabilities: { completion_chat: false, function_calling: false } },
        ...models.map((id, index) => ({
          id,
          created: 1_700_000_000 + index,
          capabilities: { completion_chat: true, function_calling: true, vision: !id.includes('small') },
        })),
      ],
    }),
    refuseKey: () => ({ status: 401, body: { detail: 'Unauthorized' } }),
    refuseModel: (model) => ({ status: 400, body: { object: 'error', message: `Invalid model: ${model}` } }),
    error: (message) => ({ object: 'error', message }),
  };
}

const textOf = (content: unknown): string =>
  asArray(content)
    .map((part) => asObject(part).text ?? '')
    .join('\n');
