/*
 * Translates between the shared conversation form and Mistral's chat completions. encode puts the
 * system prompt before the messages that messagesOf produces, and decode reads the first choice
 * back into text and calls. The model list has a second use: read notes in imagesOfModels which
 * models can see, and takesImages answers from there, so it knows nothing until a list has been
 * read.
 */
import { asArray, asObject, isObject } from '#shared/json.ts';
import { count, dataUrl, type Provider, toolCallOf } from '../provider.ts';
import { type AiMessage, type AiPart, AiProviderError } from '../turn.ts';

export const mistral: Provider = {
  headers: (key) => ({ authorization: `Bearer ${key}` }),
  encode: ({ model, system, messages, tools, force }) => ({
    path: '/chat/completions',
    body: {
      model,
      messages: [{ role: 'system', content: system }, ...messages.flatMap(messagesOf)],
      // A call can be forced, but not a certain one: the others aren't offered then.
      tools: tools
        .filter(({ name }) => !force || name === force)
        .map(({ name, description, schema }) => ({
          type: 'function',
          function: { name, description, parameters: schema },
        })),
      tool_choice: force ? 'any' : 'auto',
    },
  }),
  decode({ choices }) {
    const { message, finish_reason } = asObject(asArray(choices)[0]);
    if (!isObject(message)) throw new AiProviderError('answer');
    // An answer that ran into a limit may end in the middle of a call's arguments, so it is
    // refused. Other reasons, such as stop and tool_calls, pass.
    if (cutShort.has(finish_reason)) throw new AiProviderError('answer', String(finish_reason));
    // Content is either one string or a list of chunks. Chunks without a text of their own add
    // nothing to the joined text.
    const { content, tool_calls } = message;
    return {
      text:
        typeof content === 'string'
          ? content
          : asArray(content)
              .map((part) => asObject(part).text ?? '')
              .join(''),
      calls: asArray(tool_calls)
        .map(asObject)
        .filter((call) => isObject(call.function))
        .map(({ id, function: called }, index) => {
          const { name, arguments: given } = asObject(called);
          // A missing or empty id is replaced by the call's position, such as call_0. The call and
          // its result then carry the same id when messagesOf sends them back.
          return toolCallOf(String(id || `call_${index}`), name, given);
        }),
      native: message,
    };
  },
  usage({ usage }) {
    if (!usage) return null;
    const { prompt_tokens, completion_tokens, prompt_tokens_details } = asObject(usage);
    return {
      input: count(prompt_tokens),
      output: count(completion_tokens),
      cacheRead: count(asObject(prompt_tokens_details).cached_tokens),
      cacheWrite: 0,
    };
  },
  model: ({ model }) => model,
  models: {
    path: '/models',
    // Models drop out only if they are archived or a capability is expressly false; one that isn't
    // mentioned counts as present. Creation times come in seconds and leave in milliseconds:
    // 1700000000 becomes 1700000000000.
    read({ data }) {
      const models = asArray(data)
        .map(asObject)
        .map((each) => ({ ...each, can: asObject(each.capabilities) }) as Listed)
        .filter(
          ({ archived, can }) => !archived && can.completion_chat !== false && can.function_calling !== false,
        )
        .map(({ id, created, can }) => ({
          id: String(id ?? ''),
          images: typeof can.vision === 'boolean' ? can.vision : null,
          created: count(created) > 0 ? count(created) * 1000 : null,
        }));
      // A model whose vision isn't stated gets no entry, so takesImages keeps answering null for
      // it. Entries from earlier lists stay.
      for (const { id, images } of models) if (images !== null) imagesOfModels.set(id, images);
      return { models, next: null };
    },
  },
  takesImages: (model) => imagesOfModels.get(model) ?? null,
  imagesInToolResults: false,
};

interface Listed {
  id?: unknown;
  created?: unknown;
  archived?: unknown;
  can: Record<string, unknown>;
}

/**
 * Typed as unknown so that the unchecked finish reason can be looked up directly.
 */
const cutShort = new Set<unknown>(['length', 'model_length', 'error']);

/** What its last list said. */
const imagesOfModels = new Map<string, boolean>();

const partOf = (part: AiPart) =>
  part.type === 'text' ? part : { type: 'image_url', image_url: dataUrl(part) };

/**
 * Returns a list because each tool output becomes a message of its own: one tools message with
 * three outputs gives three. Images of outputs aren't sent here, in line with imagesInToolResults.
 */
function messagesOf(message: AiMessage): unknown[] {
  if (message.role === 'user') return [{ role: 'user', content: message.parts.map(partOf) }];
  if (message.role === 'tools')
    return message.outputs.map(({ callId, name, text }) => ({
      role: 'tool',
      tool_call_id: callId,
      name,
      content: text,
    }));
  const { text, calls } = message;
  // The arguments go back as the JSON text in rawArgs, not serialised anew. Without calls the
  // tool_calls field is left out instead of being sent empty.
  return [
    {
      role: 'assistant',
      content: text ?? '',
      ...(calls.length && {
        tool_calls: calls.map(({ id, name, rawArgs }) => ({
          id,
          type: 'function',
          function: { name, arguments: rawArgs },
        })),
      }),
    },
  ];
}
