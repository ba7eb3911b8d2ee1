import { setImmediate } from 'node:timers/promises';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { startStandIn } from '#stand-ins/harness.ts';
import { type Ear, type SpeechOptions, SpeechService } from '#stand-ins/speech/speech-service.ts';
import { Refusal } from '../../data/bridge.ts';
import { Dictation, type DictationChoice, type DictationServices } from './dictation.ts';
import { MicError, type MicrophoneListener } from './microphone.ts';
import { transcriptText } from './transcript.ts';

const RATE = 16_000;
/** Each tenth of a second of sound says a number of its own, so that no piece can be lost or heard twice unseen. */
const numbersEar = (): Ear => (samples) => {
  // Undoes the scaling of 16-bit samples to fractions: a piece filled with 5 arrives as 5/32768
  // and gives 5 again. Zero gives no word, which is why `say` counts from 1.
  const word = Math.round(samples[0]! * 0x8000);
  return word ? { speaker: 'S1', word: String(word) } : undefined;
};

// A new map for each test, so no conversation is carried over into the next one. Vitest runs the
// returned function after the test.
beforeEach(() => {
  const stored = new Map<string, string>();
  vi.stubGlobal('sessionStorage', {
    getItem: (key: string) => stored.get(key),
    setItem: stored.set.bind(stored),
  });
  vi.stubGlobal('addEventListener', () => {});
  return () => vi.unstubAllGlobals();
});

async function open(
  changes: Partial<DictationServices> = {},
  { delay = 1, models }: Partial<SpeechOptions> = {},
) {
  const speech = new SpeechService({ newEar: numbersEar, delay, models });
  const standIn = await startStandIn(speech.handler);
  onTestFinished(() => standIn.close());
  const logged: { end: string; transcript: string }[] = [];
  let microphone: MicrophoneListener;
  // `Dictation` keeps this very object, so a test can replace a service halfway through. `changes`
  // come last and win.
  const services: DictationServices = {
    openMicrophone: async (listener) => {
      microphone = listener;
      return { sampleRate: RATE, close() {} };
    },
    async openSession() {
      const options = { method: 'POST', headers: { authorization: 'Bearer a key' }, body: '{"ttl":60}' };
      const answer = await fetch(`${standIn.address}/v1/jwts?type=rt`, options);
      const { key_value: jwt } = await answer.json();
      return { url: `${standIn.address.replace('http', 'ws')}/v2`, jwt };
    },
    logSession: async (session) => void logged.push(session),
    tellLostWords: vi.fn(),
    explain: (error) => (error as Refusal).code,
    ...changes,
  };
  const dictation = new Dictation('dictation', services);
  let said = 0;
  return {
    ...{ speech, dictation, services, logged },
    async start(patientId: number, changes: Partial<DictationChoice> = {}) {
      dictation.start(patientId, { ...choice, ...changes });
      // Lets the awaited `openMicrophone` settle, so that the run has a session. Sound that comes
      // before that is dropped, while a session that isn't connected yet keeps it.
      await setImmediate();
    },
    /** Says the next numbers. */
    say(count: number) {
      for (let index = 0; index < count; index++) {
        said += 1;
        // 1,600 equal samples make a tenth of a second. The level of 0.1 is above `LOUD`, so this
        // counts as speech.
        microphone.onSound(new Int16Array(RATE / 10).fill(said).buffer, 0.1);
      }
    },
    heard: (patientId: number) =>
      transcriptText(dictation.conversationOf(patientId)?.segments ?? []).replace('S1: ', ''),
    status: () => dictation.state.conversations.at(-1)?.status,
  };
}

const choice = { model: 'enhanced', language: 'fr', languageEnhanced: 'fr', diarization: true } as const;
const numbers = (last: number) => Array.from({ length: last }, (_, index) => index + 1).join(' ');

test('a recording that is finished before its first words keeps them', async () => {
  const { dictation, services, start, say, heard, logged } = await open();
  await start(1);
  // The five pieces wait in the session. `finish` lets it connect all the same, send them and then
  // say that the stream ends.
  say(5);
  await dictation.finish(dictation.live!.id);
  expect(heard(1)).toBe(numbers(5));
  expect(services.tellLostWords).not.toHaveBeenCalled();
  expect(logged).toMatchObject([{ end: 'finished', transcript: `S1: ${numbers(5)}` }]);
});

test('no word is lost or heard twice when the connection is cut while the doctor talks on', async () => {
  const { dictation, start, speech, say, heard, status } = await open();
  await start(1);
  say(20);
  // Of the twenty numbers, ten are final by now. The sound of 11 to 20 is still kept and goes to
  // the next session.
  await vi.waitFor(() => expect(heard(1)).toBe(numbers(10)));
  speech.cut();
  await vi.waitFor(() => expect(status()).toBe('connecting'));
  say(150);
  // The new connection is tried only after `RETRY_DELAY`, a second, which is also how long
  // `waitFor` waits by default.
  await vi.waitFor(() => expect(status()).toBe('recording'), 5000);
  say(10);
  await dictation.finish(dictation.live!.id);
  expect(heard(1)).toBe(numbers(180));
});

test('no word is heard twice after more was said without a connection than is kept', async () => {
  const { dictation, start, speech, say, heard, status } = await open();
  await start(1);
  say(20);
  await vi.waitFor(() => expect(heard(1)).toBe(numbers(10)));
  // With 11 to 20 still kept, 650 more make 660 pieces, 60 above `MAX_KEPT`. So 11 to 70 are
  // dropped: 11 to 20 become final with their provisional words, while 21 to 70 were never
  // understood and leave a gap. That is why the test looks for duplicates and not for the whole
  // row.
  for (const count of [650, 20]) {
    speech.cut();
    await vi.waitFor(() => expect(status()).toBe('connecting'));
    say(count);
    await vi.waitFor(() => expect(status()).toBe('recording'), 5000);
    const last = Number(heard(1).split(' ').at(-1));
    await vi.waitFor(() => expect(Number(heard(1).split(' ').at(-1))).toBeGreaterThan(last), 5000);
  }
  await dictation.finish(dictation.live!.id);
  const words = heard(1).split(' ');
  expect(words).toEqual([...new Set(words)]);
  // These had been understood, if only provisionally.
  expect(words.slice(0, 20).join(' ')).toBe(numbers(20));
  expect(words.at(-1)).toBe('690');
});

test('no word is lost or heard twice if the service takes longer for final words than sound is kept', async () => {
  const { dictation, start, speech, say, heard, status } = await open({}, { delay: 80 });
  await start(1);
  // Nothing becomes final here. Waiting after every 50 makes sure that a piece has its provisional
  // words before it is dropped. At 750, the words of 1 to 150 have outlived their sound, and the
  // cut makes them final. The next 50 push out 151 to 200, whose words become final too, so 201 to
  // 800 are left for the new session.
  for (let said = 50; said <= 750; said += 50) {
    say(50);
    const provisional = () => transcriptText(dictation.conversationOf(1)!.partial);
    await vi.waitFor(() => expect(provisional()).toContain(said));
  }
  speech.cut();
  await vi.waitFor(() => expect(status()).toBe('connecting'));
  say(50);
  await vi.waitFor(() => expect(status()).toBe('recording'), 5000);
  await dictation.finish(dictation.live!.id);
  expect(heard(1)).toBe(numbers(800));
});

test('whoever finishes without a connection hears that the last words are missing', async () => {
  const { dictation, services, start, speech, say, heard, status } = await open();
  await start(1);
  say(20);
  await vi.waitFor(() => expect(heard(1)).toBe(numbers(10)));
  services.openSession = () => Promise.reject(new Refusal('speech_offline'));
  speech.cut();
  await vi.waitFor(() => expect(status()).toBe('connecting'));
  // The session that is to end has not connected. When its retry is refused, it closes, makes the
  // provisional 11 to 20 final and reports that it isn't whole.
  await dictation.finish(dictation.live!.id);
  expect(heard(1)).toBe(numbers(20));
  expect(services.tellLostWords).toHaveBeenCalledOnce();
});

test.each([
  ['auto', undefined, ['multi']],
  ['auto', ['enhanced'], ['de']],
  ['en', ['enhanced'], ['en']],
])('"oak-1" hears %s where the service has %s', async (language, models, sessions) => {
  const { dictation, speech, start, say, heard } = await open({}, { models });
  await start(1, { model: 'oak-1', language, languageEnhanced: 'de' });
  // Said before the service has answered. If it refuses the model, these pieces pass to the
  // session with "enhanced".
  say(5);
  await vi.waitFor(() => expect(speech.sessions).toHaveLength(1));
  say(5);
  await dictation.finish(dictation.live!.id);
  expect(heard(1)).toBe(numbers(10));
  expect(speech.sessions.map((session) => session.transcription_config.language)).toEqual(sessions);
  expect(dictation.conversationOf(1)!.isOakRefused).toBe(!!models);
});

test('a finished recording goes on, but not while its last words are coming or another one is live', async () => {
  const { dictation, start, say, heard, status } = await open();
  await start(1);
  say(5);
  const { id } = dictation.live!;
  const finished = dictation.finish(id);
  // `finish` notes the ending before it returns its promise, so this is refused at once.
  expect(dictation.resume(id)).toBe(false);
  await finished;
  await start(2);
  expect(dictation.resume(id)).toBe(false);
  // Nothing was said for patient 2, so his conversation is removed, and `status` reads that of
  // patient 1 again.
  await dictation.finish(dictation.live!.id);
  expect(dictation.resume(id)).toBe(true);
  expect(dictation.live!.id).toBe(id);
  await vi.waitFor(() => expect(status()).toBe('recording'));
  say(5);
  await dictation.finish(id);
  expect(heard(1)).toBe(numbers(10));
});

test('another language goes to a new session, and the microphone stays open', async () => {
  const { dictation, start, speech, say, heard, status } = await open();
  await start(1);
  say(5);
  await vi.waitFor(() => expect(status()).toBe('recording'));
  dictation.setLanguage(dictation.live!.id, 'de');
  // Goes to the new session, which connects only once the old one has ended. Otherwise its words
  // could come before the last ones in French.
  say(5);
  await vi.waitFor(() => expect(speech.sessions).toHaveLength(2));
  await dictation.finish(dictation.live!.id);
  expect(heard(1)).toBe(numbers(10));
  expect(speech.sessions.map((session) => session.transcription_config.language)).toEqual(['fr', 'de']);
});

test('a recording covers the open patients, those opened later, and nobody who was taken out', async () => {
  const { dictation } = await open();
  dictation.setOpenPatients([1, 2, 3]);
  // The run exists as soon as `start` returns, even though the microphone isn't open yet, so
  // patients can join right away.
  dictation.start(2, choice);
  expect(dictation.live!.patients).toEqual([2, 1, 3]);
  dictation.takeOut(3);
  expect(dictation.setOpenPatients([1, 2, 3, 4])).toEqual([4]);
  expect(dictation.setOpenPatients([1, 2])).toEqual([]);
  // Patient 3 was taken out and 4 already belongs to the conversation, so neither joins, though
  // both have just been opened again.
  expect(dictation.setOpenPatients([1, 2, 3, 4])).toEqual([]);
  expect(dictation.live!.patients).toEqual([2, 1, 4]);
  expect(dictation.start(3, choice)).toBe(false);
  // Whoever is left alone goes on with it as his own.
  dictation.takeOut(2);
  expect(dictation.live!.startedFor).toBe(2);
  dictation.takeOut(1);
  expect(dictation.live).toMatchObject({ patients: [4], startedFor: 4 });
  await dictation.finish(dictation.live!.id);
});

test('what was said stays when the service refuses, when the recording goes on, and after a reload', async () => {
  const { dictation, services, start, speech, say, heard, status } = await open();
  await start(1);
  say(20);
  await vi.waitFor(() => expect(heard(1)).toBe(numbers(10)));
  speech.refuse('quota_exceeded', 'no hours left');
  await vi.waitFor(() => expect(status()).toBe('error'));
  expect(dictation.live!.problem).toEqual({ kind: 'speechmatics', detail: 'quota_exceeded — no hours left' });
  expect(heard(1)).toBe(numbers(20));
  // The refusal made 11 to 20 final. Resuming begins with an empty session, so their sound isn't
  // sent a second time.
  dictation.resume(dictation.live!.id);
  await vi.waitFor(() => expect(status()).toBe('recording'));
  say(1);
  await dictation.finish(dictation.live!.id);
  expect(heard(1)).toBe(numbers(21));
  // A second instance with the same storage key stands for the reloaded window.
  expect(new Dictation('dictation', services).conversationOf(1)).toMatchObject({ status: 'finished' });
});

// Without a microphone nothing was said, so the conversation is removed. Without access it stays
// with its problem, and at once: only a run that was connected before is retried.
test.each([
  [
    { openMicrophone: () => Promise.reject(new MicError('denied')) },
    { micProblem: 'denied', conversations: [] },
  ],
  [
    { openSession: () => Promise.reject(new Refusal('no_speech_key')) },
    { conversations: [{ status: 'error', problem: { kind: 'session', detail: 'no_speech_key' } }] },
  ],
])('a start that fails tells why', async (changes, state) => {
  const { dictation } = await open(changes);
  dictation.start(1, choice);
  await vi.waitFor(() => expect(dictation.state).toMatchObject(state));
});
