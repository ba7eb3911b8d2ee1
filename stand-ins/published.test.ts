import { once } from 'node:events';
import { expect, onTestFinished, test } from 'vitest';
import { WebSocket } from 'ws';
import { speechAddresses } from '#shared/ai/dictation.ts';
import { aiProvider } from './ai/models.ts';
import { type Handler, startStandIn } from './harness.ts';
import { SpeechService } from './speech/speech-service.ts';

/**
 * What the real services answer to requests that are easily got wrong. The stand-ins must answer the same: otherwise
 * all tests pass, and nobody can work. `VUZO_LIVE=openai=KEY` sends the rows of a service to the service itself.
 */
const published: Row[] = [
  {
    service: 'openai',
    says: 'a model that does not reason has no reasoning to hand out',
    source: 'API reference of Responses, "include"',
    request: {
      ...{ model: 'gpt-4o', instructions: 'Be brief.', input: [{ role: 'user', content: 'Hello' }] },
      ...{ tools: [], tool_choice: 'auto', store: false, include: ['reasoning.encrypted_content'] },
    },
    answer: { status: 400, error: { param: 'include' } },
  },
  {
    service: 'anthropic',
    says: 'a current model can not be made to call a tool',
    source: 'Guide to tool use, "Forcing tool use"',
    request: {
      ...{ model: 'claude-opus-5-5', max_tokens: 16_000, system: 'Be brief.' },
      messages: [{ role: 'user', content: [{ type: 'text', text: 'Hello' }] }],
      tools: [{ name: 'ok', description: 'Confirms.', input_schema: { type: 'object', properties: {} } }],
      tool_choice: { type: 'tool', name: 'ok' },
    },
    answer: { status: 400, error: { type: 'invalid_request_error' } },
  },
  {
    service: 'speech',
    says: 'the multilingual model is not told to find the language',
    source: 'API reference of realtime transcription, "StartRecognition"',
    request: {
      message: 'StartRecognition',
      audio_format: { type: 'raw', encoding: 'pcm_s16le', sample_rate: 16_000 },
      transcription_config: { model: 'oak-1', language: 'auto' },
    },
    answer: { message: 'Error' },
  },
];

interface Row {
  service: ServiceName;
  says: string;
  /** Where the service's documentation has it. */
  source: string;
  request: object;
  /**
   * Only the fields given here are compared, by `toMatchObject`. Whatever else the service answers
   * is ignored, such as the wording of an error.
   */
  answer: object;
}

type ServiceName = 'openai' | 'anthropic' | 'speech';

interface Service {
  standIn: Handler;
  /** Of the service itself. */
  address: string;
  ask(address: string, key: string, request: object): Promise<unknown>;
}

const KEY = 'a key';
const services: Record<ServiceName, Service> = {
  openai: {
    standIn: aiProvider('openai', { key: KEY }),
    address: 'https://api.openai.com/v1',
    ask: (address, key, request) => post(`${address}/responses`, key, request),
  },
  anthropic: {
    standIn: aiProvider('anthropic', { key: KEY }),
    address: 'https://api.anthropic.com/v1',
    ask: (address, key, request) => post(`${address}/messages`, key, request),
  },
  speech: {
    standIn: new SpeechService({ key: KEY, newEar: () => () => undefined }).handler,
    address: 'https://mp.speechmatics.com',
    // Takes two steps: the key buys a short-lived token, and the token opens the WebSocket.
    async ask(address, key, request) {
      const { key_value: token } = await post(`${address}/v1/jwts?type=rt`, key, { ttl: 60 });
      const isLive = address === services.speech.address;
      const url = isLive ? speechAddresses[0] : `${address.replace('http', 'ws')}/v2`;
      const socket = new WebSocket(`${url}?jwt=${token}`);
      onTestFinished(() => socket.close());
      await once(socket, 'open');
      socket.send(JSON.stringify(request));
      // Only the first message counts. The listener is added in the same turn as `send`, so the
      // answer can't come before it.
      const [answer] = await once(socket, 'message');
      return JSON.parse(String(answer));
    },
  },
};

/**
 * Puts the HTTP status beside the fields of the body, so that one `answer` can check both. The
 * body must be JSON, also for errors. A field `status` in the body would replace the HTTP one.
 */
async function post(url: string, key: string, request: object) {
  const response = await fetch(url, {
    method: 'POST',
    headers: {
      ...{ authorization: `Bearer ${key}`, 'content-type': 'application/json' },
      'anthropic-version': '2026-10-21',
    },
    body: JSON.stringify(request),
  });
  return { status: response.status, ...(await response.json()) };
}

const [liveService, liveKey = ''] = process.env.VUZO_LIVE?.split(/=(.*)/s) ?? [];

test.each(published)('$service: $says', async ({ service, request, answer }) => {
  const { standIn, address, ask } = services[service];
  if (service === liveService) return expect(await ask(address, liveKey, request)).toMatchObject(answer);
  const { address: local, close } = await startStandIn(standIn);
  onTestFinished(close);
  expect(await ask(local, KEY, request)).toMatchObject(answer);
});
