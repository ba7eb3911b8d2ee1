/*
 * Translates between the common form of a conversation and Anthropic's Messages API. `encode`
 * turns messages into content blocks, and `decode` reads text and calls from the blocks of an
 * answer and keeps the blocks as `native`. In the next turn `messageOf` sends `native` back as it
 * came, so blocks that the common form doesn't know survive.
 */
import { asArray, asObject } from '#shared/json.ts';
import { count, type Provider, toolCallOf } from '../provider.ts';
import { type AiMessage, type AiPart, AiProviderError } from '../turn.ts';

/**
 * Must stand above `anthropic`, which reads it while the module loads. `cutShort` can stand below,
 * as it is read only when `decode` runs.
 */
const PAGE = '/models?limit=100';

export const anthropic: Provider = {
  headers: (key) => ({ authorization: `Bearer ${key}`, 'anthropic-version': '2026-10-21' }),
  // Current models refuse a forced tool, and thinking that comes back beside other tools than it was made with.
  encode: ({ model, system, messages, tools }) => ({
    path: '/messages',
    body: {
      model,
      // Thinking counts.
      max_tokens: 16_000,
      system,
      messages: messages.map(messageOf).filter(({ content }) => content.length),
      tools: tools.map(({ name, description, schema }) => ({ name, description, input_schema: schema })),
    },
  }),
  decode({ content, stop_reason }) {
    if (!Array.isArray(content)) throw new AiProviderError('answer');
    // Checked before the blocks are read, so that a call that was cut off isn't handed on to be
    // run.
    if (cutShort.has(stop_reason)) throw new AiProviderError('answer', String(stop_reason));
    const blocks = content.map(asObject);
    return {
      text: blocks
        .filter(({ type }) => type === 'text')
        .map(({ text }) => text)
        .join('\n'),
      calls: blocks
        .filter(({ type }) => type === 'tool_use')
        .map(({ id, name, input }, index) => toolCallOf(String(id || `toolu_${index}`), name, input ?? {})),
      native: content,
    };
  },
  usage({ usage }) {
    if (!usage) return null;
    const { input_tokens, output_tokens, cache_read_input_tokens, cache_creation_input_tokens } =
      asObject(usage);
    const cacheRead = count(cache_read_input_tokens);
    const cacheWrite = count(cache_creation_input_tokens);
    // Input includes the cached tokens: 10 new, 200 read and 50 written give 260. The two cache
    // counts are parts of it and mustn't be added again.
    return {
      input: count(input_tokens) + cacheRead + cacheWrite,
      output: count(output_tokens),
      cacheRead,
      cacheWrite,
    };
  },
  model: ({ model }) => model,
  models: {
    path: PAGE,
    // The next page starts after the last id. A date that can't be parsed gives NaN, which becomes
    // null.
    read: ({ data, has_more, last_id }) => ({
      next: has_more && last_id ? `${PAGE}&after_id=${encodeURIComponent(String(last_id))}` : null,
      models: asArray(data)
        .map(asObject)
        .map(({ id, created_at }) => ({
          id: String(id ?? ''),
          images: true,
          created: Date.parse(String(created_at)) || null,
        })),
    }),
  },
  takesImages: () => true,
  imagesInToolResults: true,
};

const cutShort = new Set<unknown>([
  'refusal',
  'max_tokens',
  'model_context_window_exceeded',
  'schema_enforcement_failed',
]);

const partOf = (part: AiPart) =>
  part.type === 'text'
    ? part
    : { type: 'image', source: { type: 'base64', media_type: part.mimeType, data: part.data } };

function messageOf(message: AiMessage): { role: 'user' | 'assistant'; content: unknown[] } {
  if (message.role === 'user') return { role: 'user', content: message.parts.map(partOf) };
  // Results go back as a user message, each tied to its call by `tool_use_id`, with its images
  // beside the text.
  if (message.role === 'tools')
    return {
      role: 'user',
      content: message.outputs.map(({ callId, text, isError, images }) => ({
        type: 'tool_result',
        tool_use_id: callId,
        content: [{ type: 'text', text }, ...images.map(partOf)],
        ...(isError && { is_error: true }),
      })),
    };
  const { native, text, calls } = message;
  if (Array.isArray(native)) return { role: 'assistant', content: native };
  // Without a `native` list the blocks are built again from text and calls. With neither, the
  // content is empty and `encode` drops the message.
  return {
    role: 'assistant',
    content: [
      ...(text ? [{ type: 'text', text }] : []),
      ...calls.map(({ id, name, args }) => ({ type: 'tool_use', id, name, input: args })),
    ],
  };
}
