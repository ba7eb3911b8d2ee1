/*
 * Translates between the shared conversation form and OpenAI's Responses API, where a conversation
 * is a flat list of items. encode flattens messages through itemsOf, and decode sorts the returned
 * items into text and calls while keeping the full list as native for the next turn. The set
 * withoutReasoning links learn and encode: once learn has noted a model, later requests for it no
 * longer ask for encrypted reasoning.
 */
import { asArray, asObject } from '#shared/json.ts';
import { count, dataUrl, imagesOf, type Provider, TOOL_IMAGES, toolCallOf } from '../provider.ts';
import { type AiMessage, type AiPart, AiProviderError } from '../turn.ts';

export const openai: Provider = {
  headers: (key) => ({ authorization: `Bearer ${key}` }),
  encode: ({ model, system, messages, tools, force }) => ({
    path: '/responses',
    body: {
      model,
      instructions: system,
      input: messages.flatMap(itemsOf),
      tools: tools.map(({ name, description, schema }) => ({
        type: 'function',
        name,
        description,
        parameters: schema,
        strict: false,
      })),
      tool_choice: force ? { type: 'function', name: force } : 'auto',
      // Nothing stays with the provider, so its reasoning travels along, encrypted.
      store: false,
      ...(!withoutReasoning.has(model) && { include: ['reasoning.encrypted_content'] }),
    },
  }),
  // Reacts to a refused request by the name of the refused field. True means that the next encode
  // for this model leaves that field out; false means that nothing changed. The note lasts until
  // the process ends.
  learn(model, { param }) {
    if (param !== 'include') return false;
    withoutReasoning.add(model);
    return true;
  },
  decode({ output, status, incomplete_details }) {
    if (!Array.isArray(output)) throw new AiProviderError('answer');
    // A broken-off answer still has an output list, so the status must be checked as well. The
    // detail is the reason given, such as max_output_tokens, or else the word incomplete.
    if (status === 'incomplete')
      throw new AiProviderError('answer', String(asObject(incomplete_details).reason ?? status));
    const items = output.map(asObject);
    // Reasoning items go into neither text nor calls, but they remain in native. A refusal counts
    // as text, so the reader sees why there is no other answer.
    return {
      text: items
        .filter(({ type }) => type === 'message')
        .flatMap(({ content }) => asArray(content).map(asObject))
        .map(({ type, text, refusal }) => (type === 'output_text' ? text : type === 'refusal' ? refusal : ''))
        .join(''),
      calls: items
        .filter(({ type }) => type === 'function_call')
        .map((item, index) => toolCallOf(String(item.call_id || `call_${index}`), item.name, item.arguments)),
      native: output,
    };
  },
  usage({ usage }) {
    if (!usage) return null;
    // Reasoning is already part of output_tokens, so nothing is added to it here.
    const { input_tokens, output_tokens, input_tokens_details } = asObject(usage);
    return {
      input: count(input_tokens),
      output: count(output_tokens),
      cacheRead: count(asObject(input_tokens_details).cached_tokens),
      cacheWrite: 0,
    };
  },
  model: ({ model }) => model,
  models: {
    path: '/models',
    read: ({ data }) => ({
      next: null,
      models: asArray(data)
        .map(asObject)
        .filter(({ id }) => !otherUses.test(String(id)))
        .map(({ id, created }) => ({
          id: String(id ?? ''),
          images: takesImages(String(id)),
          created: count(created) > 0 ? count(created) * 1000 : null,
        })),
    }),
  },
  takesImages,
  imagesInToolResults: true,
};

/** Models that have refused to hand out their reasoning, because they don't reason. */
const withoutReasoning = new Set<string>();

/** Models for sound, images, search and other work than conversations with tools. */
const otherUses =
  /audio|realtime|transcribe|tts|whisper|image|dall-e|sora|embedding|moderation|search|instruct|davinci|babbage|codex|computer-use|deep-research/;

/**
 * Lists the models that can't see, so an unknown newer one is taken to accept images. gpt-4 and
 * gpt-4-0613 match and give false; gpt-4o, gpt-4.1 and gpt-4-turbo don't match and give true.
 */
function takesImages(model: string): boolean {
  return !/^(gpt-3|gpt-4($|-\d)|o1-mini|o1-preview|o3-mini)/.test(model);
}

const partOf = (part: AiPart) =>
  part.type === 'text'
    ? { type: 'input_text', text: part.text }
    : { type: 'input_image', image_url: dataUrl(part) };

function itemsOf(message: AiMessage): unknown[] {
  if (message.role === 'user') return [{ role: 'user', content: message.parts.map(partOf) }];
  if (message.role === 'assistant') {
    // The items go back complete and in their order, because a reasoning item belongs to the call
    // that follows it.
    if (Array.isArray(message.native)) return message.native;
    // Text and calls are separate items here: an answer with a text and two calls becomes three.
    // The call_id ties each call to its later output.
    return [
      ...(message.text ? [{ role: 'assistant', content: message.text }] : []),
      ...message.calls.map(({ id, name, rawArgs }) => ({
        type: 'function_call',
        call_id: id,
        name,
        arguments: rawArgs,
      })),
    ];
  }
  // The outputs carry only text. Their images follow together in one user message after the last
  // output, introduced by a text.
  const images = imagesOf(message.outputs);
  return [
    ...message.outputs.map(({ callId, text }) => ({
      type: 'function_call_output',
      call_id: callId,
      output: text,
    })),
    ...(images.length
      ? [{ role: 'user', content: [{ type: 'text', text: TOOL_IMAGES } as const, ...images].map(partOf) }]
      : []),
  ];
}
