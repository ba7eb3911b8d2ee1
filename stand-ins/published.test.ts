import { expect, onTestFinished, test } from 'vitest';
import type { AiProvider } from '#shared/ai/providers.ts';
import { aiProvider } from './ai/models.ts';
import { startStandIn } from './harness.ts';

/**
 * What the real services answer to requests that are easily got wrong. The stand-ins must answer the same: otherwise
 * all tests pass, and nobody can work. `VUZO_LIVE=openai=KEY` sends the rows of a service to the service itself.
 */
const published: Row[] = [
  {
    service: 'openai',
    says: 'a model that does not reason has no reasoning to hand out',
    source: 'API reference of Responses, "include"',
    path: '/responses',
    request: {
      ...{ model: 'gpt-4o', instructions: 'Be brief.', input: [{ role: 'user', content: 'Hello' }] },
      ...{ tools: [], tool_choice: 'auto', store: false, include: ['reasoning.encrypted_content'] },
    },
    answer: { status: 400, body: { error: { param: 'include' } } },
  },
  {
    service: 'anthropic',
    says: 'a current model can not be made to call a tool',
    source: 'Guide to tool use, "Forcing tool use"',
    path: '/messages',
    request: {
      ...{ model: 'claude-opus-5-5', max_tokens: 16_000, system: 'Be brief.' },
      messages: [{ role: 'user', content: [{ type: 'text', text: 'Hello' }] }],
      tools: [{ name: 'ok', description: 'Confirms.', input_schema: { type: 'object', properties: {} } }],
      tool_choice: { type: 'tool', name: 'ok' },
    },
    answer: { status: 400, body: { error: { type: 'invalid_request_error' } } },
  },
];

interface Row {
  service: 'openai' | 'anthropic';
  says: string;
  /** Where the service's documentation has it. */
  source: string;
  path: string;
  request: object;
  answer: { status: number; body: object };
}

const [liveService, liveKey = ''] = process.env.VUZO_LIVE?.split(/=(.*)/s) ?? [];
const liveAddresses = { openai: 'https://api.openai.com/v1', anthropic: 'https://api.anthropic.com/v1' };

test.each(published)('$service: $says', async ({ service, path, request, answer }) => {
  const { address, key } = await open(service);
  const response = await fetch(address + path, {
    method: 'POST',
    headers: {
      ...{ authorization: `Bearer ${key}`, 'content-type': 'application/json' },
      ...(service === 'anthropic' && { 'anthropic-version': '2026-10-21' }),
    },
    body: JSON.stringify(request),
  });
  expect({ status: response.status, body: await response.json() }).toMatchObject(answer);
});

/** The stand-in, or the service itself if there is a key for it. */
async function open(service: AiProvider & Row['service']): Promise<{ address: string; key: string }> {
  if (service === liveService) return { address: liveAddresses[service], key: liveKey };
  const { address, close } = await startStandIn(aiProvider(service, { key: 'a key' }));
  onTestFinished(close);
  return { address, key: 'a key' };
}
