import { expect, test } from 'vitest';
import { type AiProvider, aiProviders } from '#shared/ai/providers.ts';
import type { Mind } from '#stand-ins/ai/mind.ts';
import { aiProvider, sampleModels } from '#stand-ins/ai/models.ts';
import { testStandIn } from '#stand-ins/testing.ts';
import { checkModel } from './check.ts';
import { type Conversation, converse } from './converse.ts';
import { classifyProviderFailure } from './exchange.ts';
import { listModels, modelOfAnswer, modelTakesImages, usageOfAnswer } from './models.ts';
import { toolCallOf } from './provider.ts';
import type { AiProviderError, AiTrace, AiTurnResult } from './turn.ts';

const KEY = 'sk-planted-0123456789';
const address: Record<AiProvider, string> = {
  openai: 'VUZO_OPENAI',
  anthropic: 'VUZO_ANTHROPIC',
  google: 'VUZO_GOOGLE_AI',
  mistral: 'VUZO_MISTRAL',
};
const start = (provider: AiProvider, ...minds: Mind[]) =>
  testStandIn(address[provider], aiProvider(provider, { key: KEY, minds }));

const word = { type: 'object', properties: { word: { type: 'string' } }, required: ['word'] };

/**
 * `changes` come last and so replace the defaults, such as `force`, `run` or the key. The answer
 * is returned as a promise beside the traces, so that a test can read these after a failure as
 * well.
 */
function talk(provider: AiProvider, changes: Partial<Conversation> = {}) {
  const traces: AiTrace[] = [];
  const answer = converse({
    provider,
    key: KEY,
    model: sampleModels[provider].at(-1)!,
    system: 'Be brief.',
    messages: [{ role: 'user', parts: [{ type: 'text', text: 'Which word?' }] }],
    tools: [
      { name: 'look', description: 'Looks a word up.', schema: word },
      { name: 'today', description: 'Tells the day.', schema: { type: 'object', properties: {} } },
      { name: 'say', description: 'Says the word.', schema: word },
    ],
    // Turns count from 0, so the third one must call `say`.
    force: (turn) => (turn === 2 ? 'say' : undefined),
    nudge: 'Answer by calling say.',
    // The output of `today` is an error and each output has an image, which puts both through the
    // encoding of each provider.
    run: async ({ id, name, args }) => ({
      callId: id,
      name,
      text: `found ${args.word}`,
      isError: name === 'today',
      images: [{ type: 'image', mimeType: 'image/png', data: 'AAAA' }],
    }),
    trace: (exchange) => traces.push(exchange),
    ...changes,
  });
  return { traces, answer };
}

test.each(aiProviders)('%s: talks over several turns, with tools', async (provider) => {
  const heard: string[][] = [];
  await start(provider, ({ messages, force }) => {
    // Adds one entry for each request, so its length is the number of the current request, counted
    // from 1.
    heard.push(messages.filter(({ role }) => role !== 'model').map(({ text }) => text));
    // One provider's models can only be asked.
    if (force || (provider === 'anthropic' && heard.length === 3))
      return { calls: [{ name: 'say', args: { word: 'done' } }] };
    // An answer without a call: the nudge follows as a user message, and the conversation goes on.
    if (heard.length === 2) return { text: 'I think it is done.' };
    const call = (word: string) => ({ name: 'look', args: { word } });
    return { text: 'Let me see.', calls: [call('a'), call('b'), { name: 'today', args: {} }] };
  });
  let isSaid = false;
  const { traces, answer } = talk(provider, {
    onTurn: ({ calls }) => {
      isSaid = calls.some(({ name }) => name === 'say');
    },
    // `onTurn` runs before `isOver`, so the flag is set in time and the call of `say` ends the
    // conversation without being run.
    isOver: () => isSaid,
  });
  expect(await answer).toMatchObject({
    text: null,
    calls: [{ name: 'say', args: { word: 'done' }, badArgs: false }],
  });
  // The third request still holds the question, the results of both `look` calls and the nudge, in
  // this order. The `s` flag lets the dots cross line breaks.
  expect(heard[2]!.join()).toMatch(/Which word\?.*found a.*found b.*Answer by calling say\./s);
  expect(traces.map(({ status }) => status)).toEqual([200, 200, 200]);
  // Usage and model name are read from the traced text, which is the raw answer.
  const { response } = traces[0]!;
  expect(usageOfAnswer(provider, response)!.input).toBeGreaterThan(10);
  expect(modelOfAnswer(provider, response)).toBe(sampleModels[provider].at(-1));
});

test('a model that can only be asked for a tool is asked once more, also when it calls another one', async () => {
  const heard: string[] = [];
  await start('anthropic', ({ messages }) => {
    heard.push(messages.at(-1)!.text);
    const isAsked = heard.at(-1)!.includes('Answer by calling say.');
    // The reminder comes with the third request, but `say` needs more than three. The first
    // conversation thus gets `look` three times, and the second, whose reminder is request 6, gets
    // `say`.
    return { calls: [{ name: isAsked && heard.length > 3 ? 'say' : 'look', args: { word: 'it' } }] };
  });
  const answerOf = async () => {
    const isOver = ({ calls }: AiTurnResult) => calls.some(({ name }) => name === 'say');
    const { calls } = await talk('anthropic', { force: (turn) => (turn ? 'say' : undefined), isOver }).answer;
    return calls[0]!.name;
  };
  expect(await answerOf()).toBe('look');
  // One free turn, one in which `say` is forced, and one after the reminder; then `converse` gives
  // up and returns the last answer.
  expect(heard).toHaveLength(3);
  expect(await answerOf()).toBe('say');
});

test('a model that hands out no reasoning is asked without, and from then on at once', async () => {
  const { requests } = await start('openai');
  const model = 'gpt-4.1';
  expect(await checkModel('openai', KEY, model)).toEqual({ ok: true });
  expect(await checkModel('openai', KEY, model)).toEqual({ ok: true });
  // The first check takes two requests, a refused one and the one sent again after `learn`. The
  // second check takes one.
  expect(requests).toHaveLength(3);
});

test.each(aiProviders)('%s: says what is wrong, and never repeats the key', async (provider) => {
  // The system prompt tells the mind which failure to play; with other prompts it answers blank
  // text.
  const standIn = await start(provider, ({ system }) => {
    if (system === 'cut') return { calls: [{ name: 'say', args: { word: 'half' } }], isCut: true };
    if (system === 'fail') return { failure: `overloaded, key ${KEY}` };
    return { text: '  ' };
  });
  const problem = (changes: Partial<Conversation>) =>
    talk(provider, changes).answer.catch((error: AiProviderError) => error.problem);
  expect(await problem({ system: 'cut' })).toBe('answer');
  expect(await problem({ system: 'fail' })).toBe(provider === 'mistral' ? 'answer' : 'provider');
  expect(await problem({ key: 'another-key' })).toBe('key');
  expect(await problem({ model: 'no-such-model' })).toBe('model');
  standIn.next('refuse');
  const { answer, traces } = talk(provider);
  // `HTTP 503` is the detail that `exchange` writes for a failed answer without text.
  expect(await answer.catch((error) => error)).toMatchObject({ problem: 'provider', detail: 'HTTP 503' });
  standIn.next('cut');
  const lost = talk(provider);
  expect(await lost.answer.catch((error) => error)).toMatchObject({ problem: 'network' });
  const wrongKey = talk(provider, { key: 'wrong-key-123' });
  const error = await wrongKey.answer.catch((reason) => reason);
  // Covers both keys: `planted` is part of `KEY`, with which the refused and the lost call were
  // made.
  expect(JSON.stringify([error, wrongKey.traces, traces, lost.traces])).not.toMatch(/wrong-key|planted/);

  standIn.next('stall');
  const stop = new AbortController();
  const stopped = talk(provider, { signal: stop.signal });
  setTimeout(() => stop.abort(), 50);
  // `exchange` throws the signal's own reason, so this isn't an `AiProviderError`, and the attempt
  // is still traced.
  expect(await stopped.answer.catch((reason) => reason.name)).toBe('AbortError');
  expect(stopped.traces.map(({ failure }) => failure)).toEqual(['aborted']);
});

test.each(aiProviders)('%s: lists its models and checks one', async (provider) => {
  await start(provider);
  const models = await listModels(provider, KEY);
  // `listModels` sorts with `localeCompare`, so the samples must be sorted in the same way.
  expect(models.map(({ id }) => id)).toEqual(sampleModels[provider].toSorted((a, b) => a.localeCompare(b)));
  expect(await checkModel(provider, KEY, models[0]!.id)).toEqual({ ok: true });
  expect(await checkModel(provider, 'wrong-key-123', models[0]!.id)).toMatchObject({
    ok: false,
    problem: 'key',
  });
  expect(await modelTakesImages(provider, KEY, models.at(-1)!.id)).toBe(provider !== 'mistral');
});

test('tells failures apart', () => {
  const cases = [
    [400, 'Your API key is invalid', 'key'],
    [400, 'The model gpt-x does not exist', 'model'],
    [429, 'model not found', 'model'],
    [429, 'slow down', 'limit'],
    [400, 'tools are not supported for this model', 'tools'],
    [500, 'HTTP 500', 'provider'],
  ] as const;
  // The detail is also the message of the assertion, which names the case that fails.
  for (const [status, detail, problem] of cases)
    expect(classifyProviderFailure(status, detail), detail).toBe(problem);
});

test('reads the arguments of a call', () => {
  // `[1]` is valid JSON but not an object, so the arguments are empty and marked bad, with the raw
  // text kept.
  expect(toolCallOf('1', 'a', '[1]')).toEqual({
    id: '1',
    name: 'a',
    args: {},
    rawArgs: '[1]',
    badArgs: true,
  });
  // Blank text counts as a call without arguments, not as a bad one.
  expect(toolCallOf('1', 'a', ' ')).toMatchObject({ args: {}, badArgs: false });
  expect(toolCallOf('1', 'a', { b: 1 })).toMatchObject({
    args: { b: 1 },
    rawArgs: '{"b":1}',
    badArgs: false,
  });
});
