/*
 * Translates between the shared conversation form and Gemini's generateContent format. encode
 * turns messages into contents through contentOf and cuts tool schemas down through subsetOf.
 * decode returns the text, the tool calls and the raw parts; when those parts come back as a
 * message's native field, contentOf sends them on unchanged. A call without an id gets a made-up
 * one in decode, which ownId takes out again before the call or its result is sent.
 */
import { asArray, asObject, isObject } from '#shared/json.ts';
import { count, imagesOf, type Provider, TOOL_IMAGES, toolCallOf } from '../provider.ts';
import { type AiMessage, type AiPart, AiProviderError } from '../turn.ts';

type Json = Record<string, unknown>;

/**
 * Already holds a query, so read appends the page token with an ampersand.
 */
const PAGE = '/models?pageSize=200';

export const google: Provider = {
  headers: (key) => ({ 'x-goog-api-key': key }),
  // The model may come with or without its prefix: models/gemini-2.5-pro and gemini-2.5-pro both
  // lead to /models/gemini-2.5-pro:generateContent. A forced tool leaves the whole tool list in
  // place and narrows the choice by name.
  encode: ({ model, system, messages, tools, force }) => ({
    path: `/models/${encodeURIComponent(model.replace(/^models\//, ''))}:generateContent`,
    body: {
      systemInstruction: { parts: [{ text: system }] },
      contents: messages.map(contentOf),
      tools: [
        {
          functionDeclarations: tools.map(({ name, description, schema }) => ({
            name,
            description,
            // An object without members is refused, so a tool without arguments has no parameters.
            ...(Object.keys(asObject(schema.properties)).length && { parameters: subsetOf(schema) }),
          })),
        },
      ],
      toolConfig: {
        functionCallingConfig: force ? { mode: 'ANY', allowedFunctionNames: [force] } : { mode: 'AUTO' },
      },
    },
  }),
  decode({ candidates, promptFeedback }) {
    const { content, finishReason } = asObject(asArray(candidates)[0]);
    const native = asObject(content).parts;
    if (!Array.isArray(native)) {
      // A blocked prompt may have no candidate at all, so the block reason is asked first and the
      // finish reason second.
      const reason = asObject(promptFeedback).blockReason ?? finishReason;
      throw new AiProviderError('answer', reason ? String(reason) : null);
    }
    // Parts can be present although the answer was broken off, for example with MAX_TOKENS. Such
    // an answer is refused as a whole, so that no half-finished text or call is used.
    if (finishReason && finishReason !== 'STOP') throw new AiProviderError('answer', String(finishReason));
    const parts = native.map(asObject);
    return {
      text: parts
        .filter(({ text, thought }) => typeof text === 'string' && thought !== true)
        .map(({ text }) => text)
        .join('\n'),
      calls: parts
        .filter(({ functionCall }) => isObject(functionCall))
        .map(({ functionCall }, index) => {
          // The index counts calls, not parts: a text followed by two calls without ids gives
          // gemini_0 and gemini_1. The numbering starts again in each answer.
          const { id, name, args } = asObject(functionCall);
          return toolCallOf(typeof id === 'string' && id ? id : `${OWN_ID}${index}`, name, args ?? {});
        }),
      native,
    };
  },
  usage({ usageMetadata }) {
    if (!usageMetadata) return null;
    // Thinking tokens are counted apart from the candidates' tokens, so both are added up as
    // output. The input count includes the cached part.
    const usage = asObject(usageMetadata);
    return {
      input: count(usage.promptTokenCount),
      output: count(usage.candidatesTokenCount) + count(usage.thoughtsTokenCount),
      cacheRead: count(usage.cachedContentTokenCount),
      cacheWrite: 0,
    };
  },
  model: ({ modelVersion }) => modelVersion,
  models: {
    path: PAGE,
    // Keeps chat models only: models/gemini-2.5-flash is listed as gemini-2.5-flash, while a name
    // containing "image" or "tts" drops out.
    read: ({ models, nextPageToken }) => ({
      next: nextPageToken ? `${PAGE}&pageToken=${encodeURIComponent(String(nextPageToken))}` : null,
      models: asArray(models)
        .map(asObject)
        .filter(({ supportedGenerationMethods }) =>
          asArray(supportedGenerationMethods).includes('generateContent'),
        )
        .map(({ name }) => String(name ?? '').replace(/^models\//, ''))
        .filter((id) => id.startsWith('gemini') && !otherUses.test(id))
        .map((id) => ({ id, images: true, created: null })),
    }),
  },
  takesImages: () => true,
  imagesInToolResults: true,
};

/** Models for sound, images and robots. */
const otherUses = /tts|image|audio|live|embedding|robotics|computer-use/;

/** The provider gave no id of its own, so its answer carries none either. */
const OWN_ID = 'gemini_';

const partOf = (part: AiPart) =>
  part.type === 'text' ? { text: part.text } : { inlineData: { mimeType: part.mimeType, data: part.data } };

function contentOf(message: AiMessage): Json {
  if (message.role === 'user') return { role: 'user', parts: message.parts.map(partOf) };
  if (message.role === 'assistant') {
    // The raw parts win over the rebuilt ones because they may carry more than text and calls,
    // such as thoughts. Rebuilding serves messages whose native field is no array.
    const { native, text, calls } = message;
    const parts = [
      ...(text ? [{ text }] : []),
      ...calls.map(({ id, name, args }) => ({ functionCall: { ...ownId(id), name, args } })),
    ];
    return { role: 'model', parts: Array.isArray(native) ? native : parts };
  }
  // Images follow the function responses as parts of the same user message, introduced by a text.
  const images = imagesOf(message.outputs);
  return {
    role: 'user',
    parts: [
      ...message.outputs.map(({ callId, name, text, isError }) => ({
        functionResponse: {
          ...ownId(callId),
          name,
          response: isError ? { error: text } : { output: text },
        },
      })),
      ...(images.length ? [{ text: TOOL_IMAGES }, ...images.map(partOf)] : []),
    ],
  };
}

/**
 * Spread into a call or a response, the empty object adds no id field at all.
 */
const ownId = (id: string) => (id.startsWith(OWN_ID) ? {} : { id });

const accepted = [
  'type',
  'description',
  'enum',
  'required',
  'nullable',
  'minItems',
  'maxItems',
  'minimum',
  'maximum',
];

/** The part of JSON Schema that the provider accepts. It refuses a schema that says more. */
function subsetOf(schema: Json): Json {
  // Copies only listed keywords, so one like additionalProperties disappears. Keywords that hold
  // further schemas are handled below, because their contents need the same reduction.
  const subset: Json = Object.fromEntries(
    accepted.flatMap((key) => (key in schema ? [[key, schema[key]]] : [])),
  );
  // A constant becomes an enum with one text: const 5 turns into type STRING with enum ["5"]. This
  // must come before the next line, which puts the type in upper case.
  if ('const' in schema) Object.assign(subset, { type: 'string', enum: [String(schema.const)] });
  if (subset.type) subset.type = String(subset.type).toUpperCase();
  const kinds = asArray(schema.anyOf).map(asObject);
  const given = kinds.filter(({ type }) => type !== 'null');
  // An optional value is often written as a choice between a type and null. anyOf with string and
  // null becomes type STRING with nullable true, without any anyOf.
  if (kinds.length && given.length === 1)
    return { ...subset, ...subsetOf(given[0]!), ...(kinds.length > 1 && { nullable: true }) };
  if (given.length) subset.anyOf = given.map(subsetOf);
  if (isObject(schema.items)) subset.items = subsetOf(schema.items);
  // Only the members' schemas are reduced. Their names stay, even if one is called like a keyword
  // that would be dropped.
  if (isObject(schema.properties))
    subset.properties = Object.fromEntries(
      Object.entries(schema.properties).map(([name, member]) => [name, subsetOf(asObject(member))]),
    );
  return subset;
}
