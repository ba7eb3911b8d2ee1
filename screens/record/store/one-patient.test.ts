/*
 * Plays random steps in three windows on one patient's record, over a network that loses
 * connections, and then compares the record with what was typed. Each request goes through
 * `world.network`, and the `Typist` notes each word it makes up and answers the conflict dialogs.
 * Time is faked and moves on between the steps, so saves, refreshes and dialogs of the windows
 * overlap. At the end the connection holds, all that is pending is stored, and `linesOfRecord`
 * reads the result.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { type Ask, testPractice } from '#backend/app/testing.ts';
import { onChange } from '#backend/core/events.ts';
import type { Conflict } from '#shared/changes.ts';
import { groupBy } from '#shared/group-by.ts';
import { namedBlocks } from '#shared/prescriptions/prescription.ts';
import { parseConsultationData } from '#shared/records/consultations.ts';
import { randomFrom } from '#shared/testing-random.ts';
import { isUnanswered, Refusal, wasRefused } from '../../data/bridge.ts';
import { makeRequest } from '../../data/operations.ts';
import { textOf } from '../../prescriptions/composer/store.ts';
import { delay, TestNetwork } from './testing-network.ts';
import { RecordWindow } from './testing-window.ts';
import { Typist, wordsIn } from './testing-words.ts';

/* VUZO_RECORD_STEPS=300 VUZO_RECORD_RUNS=20 VUZO_RECORD_SEED=1 makes twenty long runs. */
const STEPS = Number(process.env.VUZO_RECORD_STEPS ?? 60);
/**
 * Each run has its own seed, counted up from SEED: 5 runs from seed 1 use 1 to 5. To repeat the
 * fourth alone, set the seed to 4 and the runs to 1, with the same number of steps.
 */
const RUNS = Number(process.env.VUZO_RECORD_RUNS ?? 5);
const SEED = Number(process.env.VUZO_RECORD_SEED ?? 1);

/**
 * Vitest moves the `vi.mock` calls above the imports, so what their factories refer to has to be
 * hoisted too. It starts empty, and each run puts its own network and typist into it.
 */
const world = vi.hoisted(() => ({}) as { network: TestNetwork; typist: Typist });

vi.mock('../../data/bridge.ts', async (original) => ({
  ...(await original<object>()),
  // Looks up the network at each call, not when the module is mocked, because every run has
  // another one.
  callBackEnd: (...call: Parameters<TestNetwork['call']>) => world.network.call(...call),
}));
vi.mock('../../ui/edit/conflict-dialog.tsx', () => ({
  // Returns the chosen text under the name of its field. A side without a text is shown to the
  // typist as an empty one.
  openConflictDialog: async ({ conflicts }: { conflicts: Conflict[] }) =>
    Object.fromEntries(
      conflicts.map(({ field, theirs, mine }) => [
        field,
        world.typist.choose(String(theirs ?? ''), String(mine ?? '')),
      ]),
    ),
}));
vi.mock('../fixed-data/save-dialogs.tsx', () => ({
  openFixedDataConflictsDialog: async (_: string, conflicts: (Conflict & { typeId: number })[]) =>
    Object.fromEntries(
      conflicts.map(({ typeId, theirs, mine }) => [
        typeId,
        world.typist.choose(String(theirs), String(mine)),
      ]),
    ),
  // This user never discards a text: he tries again until there is an answer. With `saved`,
  // `saveFixedDataOrAsk` lets him go on and drops nothing.
  openFixedDataNotSavedDialog: async ({ retry }: { retry(): Promise<unknown> }) => {
    await untilAnswered(retry);
    return 'saved';
  },
}));

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test.each(Array.from({ length: RUNS }, (_, run) => SEED + run))(
  'two browsers and a workstation write one record: nothing typed is lost or stored twice (seed %i)',
  async (seed) => {
    const { doctor, db, ask } = testPractice();
    const patientId = db.run`
      INSERT INTO patients (title, surname, name, address, matricule)
      VALUES ('', 'Muller', 'Élise', '', 1985031512345)`.id;
    // Only timeouts are faked. The date and the other timers stay real.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    vi.spyOn(console, 'error').mockImplementation(() => {});
    stubSessionStorage();
    // The steps and the typist draw from one generator, so one more draw anywhere changes the rest
    // of the run for a given seed.
    const random = randomFrom(seed);
    const network = new TestNetwork(doctor, seed);
    const typist = new Typist(random, seed);
    // Has to come before a window opens, as its first request already needs the network.
    Object.assign(world, { network, typist });

    const windows = ['A', 'B', 'C'].map((name) => new RecordWindow(name, patientId));
    // A change reaches all three windows, the one that made it included, so a refresh can arrive
    // in the middle of its typing.
    const stopListening = onChange(({ kind }) => {
      if (kind === 'record' || kind === 'fixedData') for (const each of windows) void each.refresh();
    });
    for (const each of windows) each.open();
    await network.pass(2000);

    const steps = stepsOf(patientId, random, typist);
    // The nine steps once each and eight more entries make 17, which sets how often each is drawn:
    // `type` 3 times in 17, `save` twice, `leave` and `reload` once.
    const names = [...Object.keys(steps), ...'type type save prescribe write print correct note'.split(' ')];
    const dialogs: Promise<unknown>[] = [];
    for (let step = 0; step < STEPS; ) {
      const at = windows[random(3)]!;
      const name = names[random(names.length)]!;
      if (at.isReady && !at.hasDialog) {
        // The step is counted here only. A turn that falls on a window that is busy or closed
        // takes time but none of the STEPS.
        network.log.push(`${step++} ${at.name} ${name}`);
        const dialog = steps[name]!(at);
        // A dialog isn't awaited: the other windows go on while it is open, and `hasDialog` keeps
        // further steps from this one.
        if (typeof dialog === 'function') dialogs.push(at.inDialog(dialog as () => Promise<unknown>));
      } else if (!at.isOpen && !at.hasDialog) at.open();
      // Three times in four the pause is under 150 ms, so steps fall into requests that are still
      // under way. Otherwise it can last up to two seconds, which lets some of them finish.
      await network.pass(random(4) ? random(150) : random(2000));
    }

    // Dialogs may try again without limit, so the connection must hold before they are waited for.
    network.isReliable = true;
    let areClosed = false;
    void Promise.all(dialogs).then(() => {
      areClosed = true;
    });
    // The dialogs wait on faked timeouts. Awaiting them directly would stall, so time is moved on
    // until the last has closed.
    while (!areClosed) await network.pass(1000);
    for (const each of windows) {
      each.open();
      each.store.flush().catch(() => {});
      each.composer.drafts.flushQuietly();
    }
    // Leaves time for the flushes, whose failures are ignored above because a lost text shows in
    // the comparison below.
    await network.pass(10_000);
    stopListening();

    const lines = await linesOfRecord(ask, patientId);
    const found = new Set(lines.flatMap(({ line }) => wordsIn(line)));
    // Counts places, not lines: the same line twice in `visit 4` is fine, but in `visit 4` and
    // `draft 2` it is reported. A null place counts for nothing.
    const twice = [...groupBy(lines, ({ line }) => line).values()].filter(
      (places) => new Set(places.flatMap(({ place }) => place ?? [])).size > 1,
    );
    // Shown when the comparison fails: the log of the run, then each line of the record with its
    // place.
    const story = [...network.log, ...lines.map(({ place, line }) => `${place}: ${line}`)].join('\n');
    expect({ lost: [...typist.typed].filter((word) => !found.has(word)), twice }, story).toEqual({
      lost: [],
      twice: [],
    });
  },
  60_000 + STEPS * 1000,
);

type Step = (at: RecordWindow) => unknown;

/** What people do in a record. A step that opens a dialog returns what happens in it. */
function stepsOf(patientId: number, random: (below: number) => number, typist: Typist): Record<string, Step> {
  return {
    type({ store: { visit } }) {
      const type = 1 + random(2);
      visit.setTexts({ [type]: typist.edit(visit.state.texts[type] ?? '') });
    },
    save({ store: { visit } }) {
      visit.save().catch(() => {});
    },
    correct: (at) => async () => {
      const ask = () => makeRequest('get-consultation-data-by-patient-id', { patientId }, at.name);
      const visits = await untilAnswered(ask);
      // With no visits, `random` is still asked for a number below 1, and the index finds nothing,
      // which ends the dialog.
      const visit = visits[random(visits.length || 1)];
      if (!visit) return;
      const data = parseConsultationData(visit.data);
      // The editor gets the data as it was read on opening. During the delay that follows, another
      // window may change the same visit.
      const save = at.editor('update-consultation-data', { data });
      await delay(random(2000));
      const [type = '', text = ''] = Object.entries(data)[0] ?? [];
      const changed = { ...data, [type]: typist.edit(text) };
      await untilAnswered(() => save({ id: visit.id, data: changed }));
    },
    prescribe({ composer }) {
      const blocks = composer.state.blocks.map(({ tmp: _, ...block }) => block);
      // Draws up to two places past the end, which means a new block. With three blocks, 0 to 2
      // change one and 3 or 4 add one; an empty list always gets one.
      const block = blocks[random(blocks.length + 2)];
      const changed = block && { ...block, line1: typist.edit(block.line1 ?? '').replaceAll('\n', ' ') };
      composer.set({
        blocks: changed
          ? blocks.with(blocks.indexOf(block), changed)
          : [...blocks, { line1: typist.word(), medicationId: null, tmp: true }],
      });
    },
    write({ composer }) {
      composer.setText(typist.edit(composer.text));
    },
    print({ name, composer }) {
      const text = textOf(composer.state).trim();
      const medicationBlocks = random(2) ? namedBlocks(composer.state.blocks) : [];
      if (!text && !medicationBlocks.length) return;
      // Text, blocks and issuer are taken when the dialog opens, so what is typed later isn't
      // printed. All attempts share this issuer, and pass it both the request that adds the
      // document and the one that updates it by id.
      const issuer = composer.issuer();
      const withText = !!text && !!random(2);
      const print = () => {
        if (!medicationBlocks.length)
          return issuer(['text'])(null, 'add-text', { patientId, text }, (id) =>
            makeRequest('update-text', { id, text, base: null }, name),
          );
        const body = { medicationBlocks, attached_text: withText ? text : '' };
        const store = issuer(withText ? ['medications', 'text'] : ['medications']);
        return store(null, 'add-medications-list', { patientId, ...body }, (id) =>
          makeRequest('update-medications-list', { id, ...body, base: null }, name),
        );
      };
      return async () => {
        await delay(random(1500));
        // After a failure, some give up and print later.
        await untilAnswered(print, 1 + random(4));
      };
    },
    note({ store: { fixed } }) {
      const type = 1 + random(2);
      fixed.setText(type, typist.edit(fixed.field(type).text));
      // Half of the time nothing is saved, and the text is left to its draft.
      if (random(2)) fixed.save(type).catch(() => {});
    },
    leave: (at) => () => at.leave(!!random(2)),
    reload: (at) => () => at.reload(),
  };
}

/** Tries again while the connection is lost. A refusal is an answer: the user has been told. */
async function untilAnswered<Answer>(
  attempt: () => Promise<Answer>,
  attempts = Number.POSITIVE_INFINITY,
): Promise<Answer> {
  for (let tried = 1; ; tried++) {
    try {
      return await attempt();
    } catch (error) {
      // Any other error is a fault of the program and is thrown on.
      if (!isUnanswered(error) && !(error instanceof Refusal)) throw error;
      // Ends without a result after a refusal or the last attempt, so `Answer` may be undefined
      // here in spite of its type.
      if (wasRefused(error) || tried >= attempts) return undefined as Answer;
      await delay(1000);
    }
  }
}

/** Each line of the record with the document, field or draft that holds it. */
async function linesOfRecord(ask: Ask, patientId: number) {
  const history = await ask('get-patient-aggregate-history', { patientId });
  const drafts = await ask('get-auto-savings-by-patient-id', { patientId });
  const fixedData = await ask('get-fixed-data-by-patient-id', { patientId });
  // A draft that starts with `[` is a list of blocks, of which only `line1` is read. A null place
  // lets a word count as found without counting as a second copy.
  const texts: [place: string | null, text: string | null][] = [
    ...history.consultations.flatMap(({ id, data }) =>
      Object.values(parseConsultationData(data)).map((text): [string, string] => [`visit ${id}`, text]),
    ),
    ...Object.values(history.texts).map(({ id, list }): [string, string] => [`text ${id}`, list.join('\n')]),
    ...history.medicationsList.map((line): [string, string | null] => [
      `medicines ${line.medication_list_id}`,
      line.extra_name,
    ]),
    // The draft of a fixed text is a copy of the whole field.
    ...drafts.map(({ id, text, fixed_data_type_id }): [string | null, string] => [
      fixed_data_type_id ? null : `draft ${id}`,
      text?.startsWith('[')
        ? JSON.parse(text)
            .map(({ line1 }: { line1: string }) => line1)
            .join('\n')
        : (text ?? ''),
    ]),
    ...fixedData.map(({ id, text }): [string, string | null] => [`fixed ${id}`, text]),
  ];
  // Lines are trimmed and blank ones dropped, so spaces at the ends don't hide a line that is
  // stored twice.
  return texts.flatMap(([place, text]) =>
    (text ?? '').split('\n').flatMap((line) => (line.trim() ? { place, line: line.trim() } : [])),
  );
}

/**
 * One storage serves a whole run, so it outlasts the reload of a window, and the next run starts
 * with an empty one.
 */
function stubSessionStorage(): void {
  const stored = new Map<string, string>();
  vi.stubGlobal('sessionStorage', {
    getItem: (place: string) => stored.get(place) ?? null,
    setItem: (place: string, value: string) => stored.set(place, value),
    removeItem: (place: string) => stored.delete(place),
  });
}
