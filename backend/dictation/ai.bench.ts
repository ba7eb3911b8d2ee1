import type { Desktop } from '#desktop/desktop.ts';
import type { FillRequest } from '#shared/ai/dictation.ts';
import { json, startStandIn } from '#stand-ins/harness.ts';
import { flushUsageLog } from '../ai/usage-log/log-files.ts';
import { addDoctor, openInstallation } from '../app/testing.ts';
import { figure } from '../app/testing-figures.ts';
import { setDesktop } from '../core/processes/desktop.ts';
import { callService } from '../network/services.ts';
import { addPatient } from '../patients/patients.ts';
import { jean } from '../patients/testing.ts';
import { storeKey } from './keys.ts';
import { changeAiDictationSetting } from './settings.ts';

const name = 'fill_block';
const answer = {
  choices: [
    {
      finish_reason: 'tool_calls',
      message: {
        role: 'assistant',
        content: '',
        tool_calls: [{ id: 'c', function: { name, arguments: '{"add":"Toux.","replace":[],"result":""}' } }],
      },
    },
  ],
};

/** Times a fill with the longest transcript, against sending the same bytes to the same service. */
export async function bench() {
  const { close } = openInstallation();
  const service = await startStandIn(() => json(answer));
  process.env.VUZO_MISTRAL = service.address;
  // Base64 takes the place of the desktop's encryption. It is set before storeKey runs.
  setDesktop({ secure: { encrypt: btoa, decrypt: atob } } as unknown as Desktop);
  try {
    const data = addDoctor();
    const patientId = addPatient(data, jean) as number;
    storeKey(data, 'mistral', 'key-0123456789');
    changeAiDictationSetting(data, { key: 'aiModel', provider: 'mistral', value: 'mistral-small' });
    // The line has 28 characters, so 20,000 of them make 560,000, and slice cuts that to exactly
    // 400,000.
    const request: FillRequest = {
      fillId: 'fill',
      slot: { kind: 'text', name: 'Anamnèse' },
      block: '',
      patients: [{ label: 'P1', patientId, firstName: 'Jean', age: '40 years', sex: 'male' }],
      thisPatient: 'P1',
      transcript: 'S1: Bonjour, vous toussez ?\n'.repeat(20_000).slice(0, 400_000),
      today: '2026-12-27',
      writeLanguage: 'French',
      instructions: { general: '', place: '' },
    };
    const fill = () => data.ask('ai-dictation/fill', request);
    // This run has to come first: the exchange below takes its path and body from the request it
    // leaves behind.
    await fill();
    const { url, body } = service.requests.at(-1)!;
    const sent = JSON.parse(String(body));
    // The reply is parsed here too, so that reading JSON isn't counted as a cost of the fill
    // alone. The request was parsed once, outside the timing.
    const exchange = async () => {
      const { body: received } = await callService('mistral', { path: url.pathname, json: sent });
      JSON.parse(String(received));
    };
    // Neither the requests that the service keeps nor the log that is still being written belong to the next round.
    const settle = async () => {
      service.requests.splice(0);
      await flushUsageLog();
    };
    return [await figure('fill, 400,000 characters of transcript', fill, exchange, settle)];
  } finally {
    await service.close();
    await close();
  }
}
