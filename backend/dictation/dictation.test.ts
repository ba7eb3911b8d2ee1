import { readdirSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import type { Desktop } from '#desktop/desktop.ts';
import type { FillRequest } from '#shared/ai/dictation.ts';
import type { FillSlot } from '#shared/ai/fill.ts';
import { localDay } from '#shared/dates.ts';
import type { Mind } from '#stand-ins/ai/mind.ts';
import { aiProvider } from '#stand-ins/ai/models.ts';
import { json } from '#stand-ins/harness.ts';
import { testStandIn } from '#stand-ins/testing.ts';
import { dispatch } from '../app/dispatch.ts';
import { testPractice } from '../app/testing.ts';
import { setDesktop } from '../core/processes/desktop.ts';
import { writeCard } from '../patients/cards/card.ts';

/**
 * Contains "planted" in lower case, while the patient has it with a capital. A case-sensitive
 * search therefore finds the key alone, and one that ignores case finds both.
 */
const KEY = 'sk-planted-0123456789';

// Base64 in place of real encryption is enough here: a key that went through it no longer contains
// the word "planted".
beforeEach(() => setDesktop({ secure: { encrypt: btoa, decrypt: atob } } as unknown as Desktop));

/** A doctor with a patient and a key for OpenAI, whose model thinks with the mind given. */
async function dictatingDoctor(mind: Mind) {
  const practice = testPractice();
  const service = await testStandIn('VUZO_OPENAI', aiProvider('openai', { key: KEY, minds: [mind] }));
  const { ask, db } = practice;
  const patientId = writeCard(db, null, {
    ...{ title: '', surname: 'Planted', name: 'Anna', matricule: '1980010212345', birthDate: '1980-01-02' },
    ...{ address: 'Planted street', sex: 'F' },
  });
  await ask('ai-dictation/set', { change: { key: 'aiProvider', value: 'openai' } });
  // The blanks around the name are part of the setup: the setting has to accept them, whereas a
  // blank inside a name is refused in a later test.
  await ask('ai-dictation/set', { change: { key: 'aiModel', provider: 'openai', value: ' gpt-5.4 ' } });
  await ask('ai-dictation/ai-key', { provider: 'openai', key: KEY });
  // Drops whatever the setup has sent, so that tests can count requests from zero.
  service.requests.length = 0;
  // The changes are spread last and win over the defaults. Unless a test changes it, every fill
  // has the id "fill-1", which the tests for stopping and for the log rely on.
  const request = (slot: FillSlot, changes: Partial<FillRequest> = {}): FillRequest => ({
    fillId: 'fill-1',
    slot,
    block: '',
    patients: [{ label: 'P1', patientId, firstName: 'Anna', age: '46 years', sex: 'female' }],
    thisPatient: 'P1',
    transcript: 'Elle tousse.',
    today: '2026-12-27',
    writeLanguage: 'French',
    instructions: { general: 'Sois bref.', place: '' },
    ...changes,
  });
  return { ...practice, service, request };
}

const text: FillSlot = { kind: 'text', name: 'Anamnèse' };
/**
 * A mind that ignores what it is asked and fills the block with the same arguments each time.
 */
const say =
  (args: Record<string, unknown>): Mind =>
  () => ({ calls: [{ name: 'fill_block', args }] });

test('fills a block with one call, and logs it word for word', async () => {
  const { ask, request, service } = await dictatingDoctor(({ messages, tools, force }) => {
    // Without access to the record, fill_block is the only tool offered, and the model is forced
    // to call it.
    expect([tools.map(({ name }) => name), force]).toEqual([['fill_block'], 'fill_block']);
    expect(messages[0]!.text).toContain('- P1 (this file): Anna, 46 years, female');
    // The replacement of a mere blank doesn't survive: the answer expected below has an empty
    // replace list.
    return {
      calls: [
        { name: 'fill_block', args: { add: 'Toux.', replace: [{ old: ' ', new: 'x' }], result: 'Fait.' } },
      ],
    };
  });
  const answer = { kind: 'text', add: 'Toux.', replace: [], result: 'Fait.' };
  expect(await ask('ai-dictation/fill', request(text))).toEqual(answer);
  // The window reports afterwards what became of the answer. The shared fill id brings this into
  // the same log entry.
  await ask('ai-dictation/fill-applied', { fillId: 'fill-1', applied: { changed: true, text: 'Ajouté' } });
  expect(await ask('ai-dictation/log-entry', { day: localDay(), id: 'fill-1' })).toMatchObject({
    ...{ status: 'ok', place: 'Anamnèse', patient: { name: 'PLANTED Anna' }, answer },
    ...{ sent: { transcript: 'Elle tousse.' }, applied: { changed: true }, rounds: [{ status: 200 }] },
  });
  // The local log may name the patient, but the service may not learn the name. "1980" covers both
  // the birth date and the matricule, and ignoring case covers the surname and the address.
  expect(service.requests.map(({ body }) => String(body)).join()).not.toMatch(/planted|1980/i);
});

test('lets the model read the record of the patients who are there, without what names them', async () => {
  const heard: string[] = [];
  const { ask, request, service } = await dictatingDoctor(({ messages, force }) => {
    const read = (patient: string, since?: string) => ({ name: 'read_record', args: { patient, since } });
    // The conversation is sent again with every round, so results that were already heard are
    // added again. Only the first four entries are therefore compared below.
    heard.push(...messages.filter(({ role }) => role === 'tool').map((message) => message.text));
    // The order matters. A forced round gets the answer, a round that brings tool results gets
    // idle text, and only the very first round makes the four calls: one valid, one for an unknown
    // patient, one with a bad date and one for a tool that doesn't exist.
    if (force) return { calls: [{ name: 'fill_block', args: { add: 'Vu.' } }] };
    if (heard.length) return { text: 'Hm.' };
    return { calls: [read('P1'), read('P9'), read('P1', 'yesterday'), { name: 'delete_all', args: {} }] };
  });
  await ask('ai-dictation/set', { change: { key: 'recordAccess', value: true } });
  expect(await ask('ai-dictation/fill', request(text))).toMatchObject({ add: 'Vu.' });
  expect(heard[0]).toContain('"consultations":[]');
  expect(heard.slice(1, 4)).toEqual([
    'Only the patients of this visit can be read, by their label (P1, P2…).',
    'since must be a date like "2024-01-31", or "all".',
    'There is no tool "delete_all" here.',
  ]);
  // The first request brings the four calls and the last, forced one the answer. Those between get
  // only "Hm.", which mustn't end the fill.
  expect(service.requests).toHaveLength(4);
  expect(service.requests.map(({ body }) => String(body)).join()).not.toMatch(
    /planted|1980010212345|1980-01-02/i,
  );
});

test('fills with current models, with and without access to the record', async () => {
  const mind: Mind = ({ messages, tools, force }) => {
    const mayRead = tools.some(({ name }) => name === 'read_record');
    // The demand for an answer can come as a forced tool or as a sentence in the last message. The
    // mind obeys both; otherwise it would ask for the record again in every round that offers it.
    const mustAnswer = force || messages.at(-1)!.text.includes('Answer by calling');
    return mayRead && !mustAnswer
      ? { calls: [{ name: 'read_record', args: { patient: 'P1' } }] }
      : { calls: [{ name: 'fill_block', args: { add: 'Toux.' } }] };
  };
  const { ask, request } = await dictatingDoctor(mind);
  await testStandIn('VUZO_ANTHROPIC', aiProvider('anthropic', { key: KEY, minds: [mind] }));
  await ask('ai-dictation/ai-key', { provider: 'anthropic', key: KEY });
  // Two models, each without and with access to the record, make four fills. The model's name is
  // passed to expect, so a failure tells which one it was.
  for (const [provider, value] of [
    ['anthropic', 'claude-opus-5-5'],
    ['openai', 'gpt-4.1'],
  ] as const)
    for (const recordAccess of [false, true]) {
      await ask('ai-dictation/set', { change: { key: 'aiProvider', value: provider } });
      await ask('ai-dictation/set', { change: { key: 'aiModel', provider, value } });
      await ask('ai-dictation/set', { change: { key: 'recordAccess', value: recordAccess } });
      expect(await ask('ai-dictation/fill', request(text)), value).toMatchObject({ add: 'Toux.' });
    }
});

test('says why a fill failed', async () => {
  // The mind reads this variable at each request, so assigning it changes the next reply without a
  // new doctor.
  let said: ReturnType<Mind> = { text: 'Je ne sais pas.' };
  const { ask, request, service } = await dictatingDoctor(() => said);
  // Flattens the refusal: its code and the fields of its detail end up side by side in one object.
  const fill = () =>
    ask('ai-dictation/fill', request(text)).catch(({ code, detail }) => ({ code, ...detail }));
  expect(await fill()).toMatchObject({ code: 'ai_failed', problem: 'answer', detail: 'Je ne sais pas.' });
  // The call itself is well formed, but the reply was cut off. Its text could end in the middle of
  // a word, as "Amoxicil" does, so the fill must fail rather than keep it.
  said = { calls: [{ name: 'fill_block', args: { add: 'Amoxicil' } }], isCut: true };
  expect(await fill()).toMatchObject({ problem: 'answer', detail: 'max_output_tokens' });
  service.next('refuse');
  expect(await fill()).toMatchObject({ problem: 'provider', detail: 'HTTP 503', provider: 'openai' });
  await ask('ai-dictation/set', { change: { key: 'aiProvider', value: 'google' } });
  expect(await fill()).toMatchObject({ code: 'ai_no_key', provider: 'google' });
  expect((await ask('ai-dictation/log')).entries.map(({ status }) => status)).toContain('error');
});

test('stops a fill that is stopped, replaced or whose window is gone', async () => {
  const { ask, doctor, request, service } = await dictatingDoctor(say({ add: 'Toux.' }));
  // Goes through dispatch instead of ask in order to pass a signal. The promise is returned while
  // the service stalls, and a rejection becomes its code, so that it can be awaited later.
  const stalled = (signal?: AbortSignal) => {
    service.next('stall');
    const caller = { window: 'test', address: null, doctor, password: null, signal };
    return dispatch('ai-dictation/fill', request(text), caller).catch(({ code }) => code);
  };
  // Waits until the request has reached the service, so that the fill is really under way when it
  // is stopped.
  const arrived = (count: number) => expect.poll(() => service.requests.length).toBe(count);
  const stopped = stalled();
  await arrived(1);
  await ask('ai-dictation/fill-stop', { fillId: 'fill-1' });
  expect(await stopped).toBe('fill_stopped');

  const replaced = stalled();
  await arrived(2);
  // Has the same fill id as the stalled one and takes its place. It is the third request, which is
  // why the next wait is for the fourth.
  expect(await ask('ai-dictation/fill', request(text))).toMatchObject({ add: 'Toux.' });
  expect(await replaced).toBe('fill_stopped');

  const window = new AbortController();
  const left = stalled(window.signal);
  await arrived(4);
  // The aborted signal plays the window that has gone.
  window.abort();
  expect(await left).toBe('fill_stopped');
});

test('keeps of an answer what fits its block', async () => {
  let args: Record<string, unknown> = {};
  const { ask, db, request } = await dictatingDoctor(() => ({ calls: [{ name: 'fill_block', args }] }));
  // The label has two lines; only the first, "Glucose", is expected where the model gives the code
  // BC001.
  db.run`INSERT INTO cns_codes_official (code, label, nomenclature_no) VALUES ('BC001', ${'Glucose\nSang'}, 60)`;
  const field = (key: string, type: string, values?: string[]) => ({ key, label: key, type, values });
  // Each case holds a block, what the model gives and what is kept. "37,9" becomes "37.9", while
  // "abc" and the unknown field go. A medicine without a name goes, and missing parts become empty
  // strings. The repeated test 0.1 is kept once as "haematology-1", and the unknown 99.9 is
  // dropped. In the form, 3.1.2024 becomes 2024-01-03, but 31.02.2024 doesn't exist and is left
  // out, as are "yes" for a boolean and "up" for a side that is left or right.
  const cases: [slot: object, args: Record<string, unknown>, kept: object][] = [
    [
      {
        kind: 'measurements',
        fields: [
          { key: 'temp', label: '°C' },
          { key: 'bpm', label: 'Pouls' },
        ],
      },
      { values: { temp: '37,9', bpm: 'abc', other: '1' } },
      { values: { temp: '37.9' } },
    ],
    [
      { kind: 'medicines' },
      { medicines: [{ name: ' Amoxicilline ', strength: '1 g' }, { name: ' ' }] },
      { medicines: [{ name: 'Amoxicilline', strength: '1 g', form: '', posology: '' }] },
    ],
    [
      { kind: 'labs' },
      { tests: ['0.1', '0.1', '99.9'], other: [' Zinc  sérique', 'BC001', ''] },
      { tests: ['haematology-1'], other: ['Zinc sérique', 'Glucose'] },
    ],
    [
      {
        kind: 'form',
        fields: [
          ...[field('from', 'date'), field('to', 'date'), field('days', 'number'), field('ill', 'boolean')],
          ...[field('side', 'enum', ['left', 'right']), field('why', 'text'), field('bad key', 'text')],
        ],
      },
      {
        fields: { from: '3.1.2024', to: '31.02.2024', days: '1,5', ill: 'yes', side: 'up', why: ' Grippe ' },
      },
      { fields: { from: '2024-01-03', days: 1.5, why: 'Grippe' } },
    ],
  ];
  // The arguments are set before the fill is asked for, because the mind reads them when the
  // request arrives.
  for (const [slot, given, kept] of cases) {
    args = given;
    const filled = await ask('ai-dictation/fill', request({ name: 'Bloc', ...slot } as FillSlot));
    expect(filled).toEqual({ kind: (slot as FillSlot).kind, result: '', ...kept });
  }
  // The patient of the file must be among the patients listed, and the request lists only P1.
  await expect(ask('ai-dictation/fill', request(text, { thisPatient: 'P2' }))).rejects.toThrow(
    'invalid_input',
  );
});

test('takes the newest model that works for "latest", and tries it once a day', async () => {
  // The newest model replies with text and never calls a tool, so it can't fill a block; every
  // other model calls the tool it is forced to.
  const { ask, request, service } = await dictatingDoctor(({ model, force = '' }) =>
    model === 'gpt-6-astra'
      ? { text: 'I have no tools.' }
      : { calls: [{ name: force, args: { add: 'Toux.' } }] },
  );
  await ask('ai-dictation/set', { change: { key: 'aiModel', provider: 'openai', value: 'latest' } });
  expect(await ask('ai-dictation/fill', request(text))).toMatchObject({ add: 'Toux.' });
  expect(await ask('ai-dictation/fill', request(text))).toMatchObject({ add: 'Toux.' });
  const asked = service.requests.map(({ body }) => (body.length ? JSON.parse(String(body)).model : 'list'));
  // The first fill fetches the list, tries gpt-6-astra twice and falls back to gpt-5.4. The second
  // goes straight to gpt-5.4, with neither a new list nor a new try.
  expect(asked).toEqual(['list', 'gpt-6-astra', 'gpt-6-astra', 'gpt-5.4', 'gpt-5.4', 'gpt-5.4']);
  expect(await ask('ai-dictation/ai-check', { provider: 'openai' })).toMatchObject({
    check: { problem: 'tools', message: 'I have no tools.' },
    model: { model: 'gpt-5.4', newest: 'gpt-6-astra' },
  });
  expect(await ask('ai-dictation/ai-check', { provider: 'google' })).toMatchObject({
    check: { problem: 'nokey' },
  });
  expect((await ask('ai-dictation/log')).entries.map(({ kind }) => kind)).toContain('latest');
});

test('keeps a key only once its service accepts it, and never shows it', async () => {
  const { ask, db } = testPractice();
  await testStandIn('VUZO_SPEECH_TOKENS', ({ url, headers: { authorization = '' } }) => {
    if (url.href.endsWith('/v1/jwts?type=rt') && authorization === `Bearer ${KEY}`)
      return json({ key_value: 'speech-token' });
    // The refusal repeats the key it was sent, as slice(7) removes only "Bearer ". The detail
    // shown to the user must have it replaced by "…".
    return { ...json({ error: 'Forbidden', detail: `Unknown key ${authorization.slice(7)}` }), status: 403 };
  });
  await expect(ask('ai-dictation/sm-key', { key: 'wrong-key-0000' })).rejects.toMatchObject({
    code: 'speech_key_refused',
    detail: { detail: 'Forbidden — Unknown key …' },
  });
  // The refused key wasn't stored, so a session finds none.
  await expect(ask('ai-dictation/sm-session')).rejects.toMatchObject({ code: 'ai_no_key' });
  expect(await ask('ai-dictation/sm-key', { key: KEY })).toMatchObject({ keys: { speech: 'sk-…6789' } });
  const log = { id: 's-1', startedAt: new Date().toISOString(), model: 'oak-1', language: 'fr' } as const;
  // The window receives a token made for the session, not the key itself.
  expect(await ask('ai-dictation/sm-session', { log })).toEqual({
    url: 'wss://eu.rt.speechmatics.com/v2',
    jwt: 'speech-token',
  });
  await ask('ai-dictation/sm-log', { ...log, ms: 90_000, end: 'finished', transcript: 'Bonjour' });
  const { entries } = await ask('ai-dictation/log');
  // The newest entry comes first: the session, the accepted key, then the refused one. The 90,000
  // ms cost 0.0115, which works out at 0.46 an hour.
  expect(entries.map(({ kind, status, price }) => [kind, status, price])).toEqual([
    ['speechmatics', 'ok', 0.0115],
    ['check', 'ok', 0],
    ['check', 'error', 0],
  ]);
  expect(JSON.stringify(db.all`SELECT * FROM settings`)).not.toContain('planted');
});

test('keeps the settings, and refuses what no service knows', async () => {
  const { ask } = testPractice();
  // The cast lets through changes that the types would already reject, so that the check at run
  // time is what is tested.
  const set = (change: object) => ask('ai-dictation/set', { change } as never);
  for (const change of [
    { key: 'smLanguageEnhanced', value: 'auto' },
    { key: 'smAddress', value: 'wss://elsewhere.example/v2' },
    { key: 'aiModel', provider: 'openai', value: 'two words' },
    { key: 'instruction', id: 'unknown', value: '' },
  ])
    await expect(set(change)).rejects.toThrow('invalid_input');
  await set({ key: 'smLanguageOak', value: 'auto' });
  // Too long a text is shortened to 4,000 characters, not refused.
  await set({ key: 'instruction', id: '4', value: 'x'.repeat(5000) });
  await set({ key: 'instruction', id: 'labs', value: 'Bilan annuel' });
  // Null removes an instruction altogether: only the one with id 4 remains below.
  const { settings } = await set({ key: 'instruction', id: 'labs', value: null });
  expect(settings.instructions).toEqual({ 4: 'x'.repeat(4000) });
});

test('leaves what was said in the usage log alone, and the key nowhere', async () => {
  // The spies are set before the doctor is created, so they also record what the setup prints.
  const output = ['log', 'warn', 'error'].map((name) => vi.spyOn(console, name as 'log'));
  const said = ['Elle tousse.', 'planted'];
  // The general instruction reaches the system prompt, so "echec" there picks the failure, whose
  // message repeats both the transcript and the key.
  const { ask, folder, request, service } = await dictatingDoctor(({ system }) =>
    system.includes('echec') ? { failure: `Elle tousse. ${KEY}` } : { text: 'Elle tousse.' },
  );
  // These fills are expected to fail. What counts is only the traces they leave, so the errors are
  // swallowed.
  const fill = (general: string) =>
    ask('ai-dictation/fill', request(text, { instructions: { general, place: '' } })).catch(() => {});
  await fill('');
  await fill('echec');
  service.next('cut');
  await fill('');
  await ask('ai-dictation/ai-key', { provider: 'openai', key: `${KEY}-refused` }).catch(() => {});
  await ask('ai-dictation/log');
  // The recursive listing includes folders, which readFileSync can't read.
  const files = readdirSync(folder, { recursive: true, encoding: 'utf8' }).filter((name) =>
    statSync(join(folder, name)).isFile(),
  );
  // Searches the raw bytes, so binary files are covered too. Case counts: the patient's "Planted"
  // isn't taken for the key.
  const holding = (words: string) => files.filter((name) => readFileSync(join(folder, name)).includes(words));
  expect(holding(said[0]!)).toEqual([expect.stringMatching(/^ai-dictation-log.*\d\.jsonl$/)]);
  expect(holding(said[1]!)).toEqual([]);
  expect(JSON.stringify(output.map(({ mock }) => mock.calls))).not.toMatch(/tousse|planted/);
});
