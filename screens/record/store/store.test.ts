/*
 * Runs a `Visit` and a `FixedTexts` against a small server in memory, on faked time. Typed texts
 * go to `server.drafts`, a saved visit to `server.consultations` and the fixed field 3 to
 * `server.allergies`. A request takes 50 ms, so the tests choose their waits to land before,
 * within or after one. They cover outages, reloads, other writers on the same texts, and typing
 * that goes on during a save.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { mergeDraft } from '#shared/records/merge-draft.ts';
import type { Texts } from './drafts.ts';
import { type Conflict, FixedTexts } from './fixed-texts.ts';
import { createQueue } from './queue.ts';
import { Visit } from './visit.ts';

// Fakes the date as well, which `vi.setSystemTime` sets in the tests about days.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/** A back end whose every request takes 50 ms, and fails while it is down. With a `place`, texts survive a reload. */
function backEnd(place?: string) {
  const server = newServer();
  // A reload opens a second record on the same server. The first one still exists, and its timers
  // run on unless the test clears them.
  return { server, ...openRecord(server, place), reload: () => openRecord(server, place) };
}

/**
 * Tests act as another workstation by writing to `drafts` or `allergies` directly. `asked`
 * collects the conflicts put to the user, and `answer`, which keeps his own text unless a test
 * replaces it, settles them.
 */
const newServer = () => ({
  isDown: false,
  drafts: {} as Record<number, string>,
  consultations: [] as Texts[],
  allergies: 'A',
  asked: [] as Conflict[],
  answer: (conflict: Conflict) => conflict.mine,
});

function openRecord(server: ReturnType<typeof newServer>, place?: string) {
  // Whether the server is down is checked at the end of the 50 ms, so an outage also fails a
  // request that is already under way, and that request changes nothing.
  const request = async <Result>(run: () => Result) => {
    await new Promise((resolve) => setTimeout(resolve, 50));
    if (server.isDown) throw new Error('down');
    return run();
  };
  // Visit and fixed texts share one queue, as they do in `RecordStore`. A reloaded record has its
  // own.
  const common = {
    queue: createQueue(),
    isRetryable: () => true,
    // Merges the text with the draft on the server and returns the result, from which the window
    // learns what others have written. Without a base, the stored draft is left out of the merge.
    writeDraft: (typeId: number, text: string, base?: string) =>
      request(() => {
        server.drafts[typeId] = mergeDraft(
          base ?? '',
          base === undefined ? '' : (server.drafts[typeId] ?? ''),
          text,
        );
        return server.drafts[typeId];
      }),
  };
  const visit = new Visit({
    ...common,
    place: place && `visit ${place}`,
    // Storing the visit and dropping the drafts is one step, so no reader finds a text in both.
    addConsultation: (texts) =>
      request(() => {
        server.consultations.push(texts);
        server.drafts = {};
      }),
  });
  const fixed = new FixedTexts({
    ...common,
    place: place && `fixed ${place}`,
    // Saves only if the field still has the text that the edit started from. Otherwise nothing is
    // written, and the answer carries the present text. The tests use one field, so one item is
    // enough.
    save: ([item]) =>
      request(() => {
        if (item!.base_text !== server.allergies) {
          return { conflicts: [{ fixed_data_type_id: 3, text: server.allergies, changed_at: null }] };
        }
        server.allergies = item!.text!;
        return { conflicts: [] };
      }),
    resolve: async ([conflict]) => {
      server.asked.push(conflict!);
      return { 3: server.answer(conflict!) };
    },
  });
  return { visit, fixed };
}
/**
 * The async variant also lets promises settle between timers. Without that, a chain of requests
 * would stop after the first.
 */
const wait = (milliseconds: number) => vi.advanceTimersByTimeAsync(milliseconds);

test('typing without a pause is stored as it goes, and after an outage too', async () => {
  const { server, visit } = backEnd();
  for (let length = 1; length <= 20; length++) {
    visit.setTexts({ 1: 'x'.repeat(length) });
    await wait(100);
    // With a key every 100 ms, the draft may lag by nine letters at most. If each key only put the
    // writing off, nothing would be stored at the tenth, and this would fail.
    expect(length - (server.drafts[1]?.length ?? 0)).toBeLessThan(10);
  }
  server.isDown = true;
  visit.setTexts({ 1: 'toux' });
  await wait(1000);
  expect(visit.drafts.state.error).toBeTruthy();
  server.isDown = false;
  // No key is pressed after the outage: the text has to be sent again by itself.
  await wait(4000);
  expect([server.drafts[1], visit.drafts.state.error]).toEqual(['toux', null]);
});

test('what was typed during an outage survives a reload, and is stored once the server is back', async () => {
  const storage = new Map<string, string>();
  // Lives in this test, so both the first record and the reloaded one find the same texts.
  vi.stubGlobal('sessionStorage', {
    getItem: (place: string) => storage.get(place) ?? null,
    setItem: (place: string, value: string) => storage.set(place, value),
    removeItem: (place: string) => storage.delete(place),
  });
  const { server, visit, fixed, reload } = backEnd('patient 1');
  visit.receive({ 1: 'toux' });
  fixed.receive({ 3: 'A' }, {});
  server.drafts = { 1: 'toux' };
  server.isDown = true;
  visit.setTexts({ 1: 'toux sèche' });
  fixed.setText(3, 'A, Latex');
  // What the page does as it goes.
  visit.drafts.flushQuietly();
  fixed.drafts.flushQuietly();
  // Stands for the end of the page: the requests just sent never finish, so the texts can only
  // come back from the storage.
  vi.clearAllTimers();

  const after = reload();
  await wait(1000);
  expect(after.visit.state.texts).toEqual({ 1: 'toux sèche' });
  server.isDown = false;
  // A colleague has added a line meanwhile. From the base `toux`, his `fièvre` and the recovered
  // `toux sèche` merge into both lines.
  server.drafts = { 1: 'toux\nfièvre' };
  after.visit.receive(server.drafts);
  after.fixed.receive({ 3: 'A' }, {});
  await wait(5000);
  expect(after.visit.state.texts[1]).toBe('toux sèche\nfièvre');
  // A fixed text isn't put back into its field. It is offered as `recovered`, while its draft
  // still goes to the server.
  expect(after.fixed.field(3)).toMatchObject({ text: 'A', recovered: 'A, Latex' });
  expect(server.drafts).toEqual({ 1: 'toux sèche\nfièvre', 3: 'A, Latex' });
  // Each text leaves the storage once the server has it.
  expect(storage.size).toBe(0);
});

test('a refresh keeps what is not stored yet, and follows the other fields', () => {
  const { visit } = backEnd();
  visit.receive({ 1: 'toux', 2: 'rien' });
  visit.setTexts({ 1: 'toux sèche' });
  visit.receive({ 1: 'toux', 3: 'angine' });
  // Field 1 has an edit that isn't stored and keeps it. Field 2 is missing from the answer and is
  // emptied, and field 3 is new.
  expect(visit.state.texts).toEqual({ 1: 'toux sèche', 2: '', 3: 'angine' });
});

test('a visit is saved once, and what is typed meanwhile stays as a draft', async () => {
  const { server, visit } = backEnd();
  visit.setTexts({ 1: 'toux' });
  const { key } = visit;
  void visit.save();
  // Nothing was typed since the first call, so this one must not store a second visit.
  void visit.save();
  await wait(10);
  // What was dictated for this visit comes too late for it.
  expect(visit.key).not.toBe(key);
  visit.setTexts({ 2: 'suite' });
  await wait(1000);
  expect(server.consultations).toEqual([{ 1: 'toux' }]);
  expect([visit.state.texts, server.drafts]).toEqual([{ 2: 'suite' }, { 2: 'suite' }]);
});

// Each row has the saved text, the text typed on, and what is left for the next visit. A finished
// word stays saved: `toux grasse` leaves `grasse`, and a mere full stop leaves nothing. Where the
// typing changes the meaning of what was saved, as in `Hb` to `HbA1c 6` or `38` to `38,5`, the
// whole line is left. Other lines aren't repeated, and of measures only the new ones remain.
test.each([
  ['toux', 'toux', ''],
  ['toux', 'toux.', ''],
  ['toux', 'toux grasse', 'grasse'],
  ['toux ', 'toux grasse', 'grasse'],
  ['toux', 'toux, fièvre', 'fièvre'],
  ['toux', 'toux\nfièvre', 'fièvre'],
  ['toux', 'toux\n- fièvre', '- fièvre'],
  ['toux.', 'toux.fièvre', 'fièvre'],
  ['toux', 'touxFièvre', 'Fièvre'],
  ['Hb', 'HbA1c 6', 'HbA1c 6'],
  ['TA', 'TA : 120/80', 'TA : 120/80'],
  ['TA', 'TA: 120/80', 'TA: 120/80'],
  ['grossesse', 'grossesse ?', 'grossesse ?'],
  ['tou', 'toux grasse', 'toux grasse'],
  ['fièvre 38', 'fièvre 38,5', 'fièvre 38,5'],
  ['toux\nfièvre', 'toux grasse\nfièvre', 'toux grasse'],
  ['{"sys":"120"}', '{"sys":"120","dia":"80"}', '{"dia":"80"}'],
])('of “%s”, typed on to “%s” while it is saved, the next visit gets “%s”', async (saved, typed, rest) => {
  // While the draft of the last key is still being stored, or when the visit is on its way.
  for (const moment of [10, 70]) {
    const { server, visit } = backEnd();
    visit.setTexts({ 1: saved });
    // Sends the draft at once, which takes the first 50 ms. The visit follows it in the queue, so
    // 10 ms falls into the one and 70 ms into the other.
    visit.drafts.flushQuietly();
    void visit.save();
    await wait(moment);
    visit.setTexts({ 1: typed });
    await wait(1000);
    expect(server.consultations).toEqual([{ 1: saved }]);
    expect([visit.state.texts[1] ?? '', server.drafts[1] ?? '']).toEqual([rest, rest]);
  }
});

test('what is typed while a visit is saved is saved after it, if the user asks again', async () => {
  const { server, visit } = backEnd();
  visit.setTexts({ 1: 'toux' });
  void visit.save();
  visit.setTexts({ 1: 'toux grasse' });
  // Waits behind the first save and takes only what that one left, so `toux` isn't stored again.
  void visit.save();
  await wait(1000);
  expect([server.consultations, server.drafts]).toEqual([[{ 1: 'toux' }, { 1: 'grasse' }], {}]);
});

test('a visit that is being saved takes along what a colleague has typed, but nothing that is typed on', async () => {
  const { server, visit } = backEnd();
  visit.receive({ 1: 'toux' });
  // The window hasn't read this line. It gets into the visit because the draft is merged on the
  // server before the visit is added.
  server.drafts = { 1: 'toux\nfièvre' };
  visit.setTexts({ 1: 'toux grasse' });
  void visit.save();
  // Typed after the call to save, so it belongs to the next visit although no request has finished
  // yet.
  visit.setTexts({ 1: 'toux grasse', 2: 'repos' });
  await wait(1000);
  expect(server.consultations).toEqual([{ 1: 'toux grasse\nfièvre' }]);
  expect([visit.state.texts, server.drafts]).toEqual([{ 2: 'repos' }, { 2: 'repos' }]);
});

test('a visit whose answer was lost leaves its fields, also if it was saved with the last key', async () => {
  const { server, visit } = backEnd();
  visit.setTexts({ 1: 'toux' });
  const { key } = visit;
  const saved = visit.save();
  // At 60 ms the draft is stored and the visit is on its way, so the outage hits the visit alone.
  await wait(60);
  server.isDown = true;
  // Attached before time moves on, as the rejection would otherwise come while nobody handles it.
  const failed = expect(saved).rejects.toThrow();
  await wait(100);
  await failed;
  // After a failure it is still the same visit, so what was dictated for it can still arrive.
  expect(visit.key).toBe(key);
  // It was stored all the same, and took its draft along.
  server.isDown = false;
  server.drafts = {};
  // The draft was stored from here and is now gone, which means that the visit was saved. The
  // field is emptied, and the text isn't sent as a draft again.
  visit.receive({});
  await wait(1000);
  expect([visit.state.texts[1], server.drafts]).toEqual(['', {}]);
});

test('a visit knows on which day it was begun, and is of today once it is typed on', () => {
  vi.setSystemTime(new Date('2026-03-14T09:00:00'));
  const { visit } = backEnd();
  const facts = () => [visit.isToBeFinished, visit.begunEarlier, visit.usualMoment];
  const [monday, tuesday] = ['2026-03-09 18:30:00', '2026-03-10 08:00:00'];
  visit.receive({ 1: 'toux', 2: 'fièvre', 3: 'vaccin' }, { 1: tuesday, 2: monday, 3: null });
  // Of several days the earliest counts. A text without a known time doesn't change that.
  expect(facts()).toEqual([true, monday, monday]);
  // Takes away the only text of Monday, so Tuesday is the earliest left. As the visit has now been
  // typed on today, it has no other usual moment.
  visit.setTexts({ 2: '' });
  expect(facts()).toEqual([true, tuesday, undefined]);
  visit.setTexts({ 1: '' });
  // A field that was emptied and filled again begins anew, and Tuesday no longer counts.
  visit.setTexts({ 1: 'rhume' });
  expect(facts()).toEqual([true, null, undefined]);

  // Nobody knows the day of this one, or somebody is just writing it.
  for (const begun of [null, '2026-03-14 08:55:00']) {
    const { visit: other } = backEnd();
    other.receive({ 1: 'toux' }, { 1: begun });
    expect([other.isToBeFinished, other.begunEarlier]).toEqual([false, null]);
  }
});

// Each row has the moments of typing, the moment at which the visit is looked at, and the expected
// one. That is missing where the last typing was on the same day: typed at 00:05 and left until
// 00:10, the visit is of today, but typed at 23:40 and left until 00:15, it is of the evening
// before.
test.each([
  ['in the evening', ['2026-03-09 18:30:00'], '2026-03-10 08:00:00', '2026-03-09 18:30:00'],
  [
    'in the evening and the next morning',
    ['2026-03-09 18:30:00', '2026-03-10 08:00:00'],
    '2026-03-10 08:05:00',
  ],
  ['before midnight', ['2026-03-09 23:40:00'], '2026-03-10 00:15:00', '2026-03-09 23:40:00'],
  ['over midnight', ['2026-03-09 23:50:00', '2026-03-10 00:05:00'], '2026-03-10 00:10:00'],
])(
  'a visit that was typed %s and left open is of its last typing’s day',
  (_, typed, left, expected?: string) => {
    const { visit } = backEnd();
    for (const [index, moment] of typed.entries()) {
      vi.setSystemTime(new Date(moment));
      // Adds a letter each time, `tou` and then `toux`, so that every moment is a real change.
      visit.setTexts({ 1: 'toux'.slice(0, index + 3) });
    }
    vi.setSystemTime(new Date(left));
    expect([visit.isEdited, visit.usualMoment]).toEqual([true, expected]);
  },
);

test('a visit that was begun on Monday, typed on Wednesday evening and left open is of Wednesday', () => {
  const { visit } = backEnd();
  visit.receive({ 1: 'toux' }, { 1: '2026-03-09 10:00:00' });
  vi.setSystemTime(new Date('2026-03-11 18:30:00'));
  visit.setTexts({ 1: 'toux sèche' });
  expect(visit.usualMoment).toBe(undefined);
  vi.setSystemTime(new Date('2026-03-12 08:00:00'));
  // The day on which it was begun and the day to save it under are kept apart: typing on moves the
  // second and leaves the first.
  expect([visit.begunEarlier, visit.usualMoment]).toEqual(['2026-03-09 10:00:00', '2026-03-11 18:30:00']);
});

test('a weight is of the day on which somebody last changed it, here or elsewhere', () => {
  vi.setSystemTime(new Date('2026-03-14T09:00:00'));
  const { visit } = backEnd();
  expect(visit.measuredAt(4)).toBeNull();
  visit.receive({ 1: 'toux', 4: '{"poi":"84"}' }, { 1: '2025-03-09 10:00:00', 4: '2025-03-09 10:00:00' });
  // Adds another measure and leaves `poi` at 84, so the weight keeps its old day. Only the change
  // to 57 gives it a new one.
  visit.setTexts({ 1: 'toux sèche', 4: '{"sys":"128","poi":"84"}' });
  expect(visit.measuredAt(4)).toBe('2025-03-09 10:00:00');
  visit.setTexts({ 4: '{"poi":"57"}' });
  expect(visit.measuredAt(4)).toBe('2026-03-14 09:00:00');
  visit.receive({ 4: '{"poi":"57"}' }, { 4: '2026-03-14 09:10:00' });
  expect(visit.measuredAt(4)).toBe('2026-03-14 09:10:00');
});

test('overlapping saves of a field do not conflict with each other', async () => {
  const { server, fixed } = backEnd();
  fixed.receive({ 3: 'A' }, {});
  fixed.setText(3, 'B');
  void fixed.save(3);
  await wait(60);
  fixed.setText(3, 'BC');
  void fixed.save();
  await wait(1000);
  // The second save has to start from `B`, which the first has stored. If it still named `A`, the
  // user would be asked about his own text. The draft ends up empty, as the field is saved.
  expect([server.allergies, server.asked, server.drafts[3]]).toEqual(['BC', [], '']);
});

test('an edit keeps its base over a refresh, and each further writer is asked about', async () => {
  const { server, fixed } = backEnd();
  fixed.receive({ 3: 'A' }, {});
  fixed.setText(3, 'B');
  server.allergies = 'C';
  // The refresh brings `C` while `B` is unsaved. The edit must go on naming `A` as its base, or
  // the save would replace the other text without asking.
  fixed.receive({ 3: 'C' }, {});
  // Another writer saves `D` while the user decides, so `C+B` meets a second conflict and becomes
  // `D+C+B`. The server has `D` already by then, and the third attempt goes through.
  server.answer = ({ theirs, mine }) => {
    server.allergies = 'D';
    return `${theirs}+${mine}`;
  };
  void fixed.save();
  await wait(1000);
  expect(server.asked.map(({ theirs }) => theirs)).toEqual(['C', 'D']);
  expect([server.allergies, fixed.field(3).text]).toEqual(['D+C+B', 'D+C+B']);
});

test('a draft left by a crash is offered, and nothing is written until it is taken', async () => {
  const { server, fixed } = backEnd();
  fixed.receive({ 3: 'A' }, { 3: 'B' });
  // Nothing was typed here, so there is nothing to save: the draft is only an offer.
  void fixed.save();
  await wait(1000);
  expect([server.allergies, server.drafts, fixed.field(3).recovered]).toEqual(['A', {}, 'B']);
  fixed.takeRecovered(3);
  expect(fixed.field(3).text).toBe('A\nB');
});

test('a draft on offer goes once the workstation that typed it has saved', async () => {
  const { fixed } = backEnd();
  fixed.receive({ 3: 'A' }, { 3: 'A, Lat' });
  // The field now has the saved text and the draft is gone, so there is nothing left to offer.
  fixed.receive({ 3: 'A, Latex' }, {});
  expect(fixed.field(3)).toMatchObject({ text: 'A, Latex', recovered: undefined });

  const other = backEnd();
  other.fixed.receive({ 3: 'A' }, { 3: 'A, Latex' });
  other.fixed.setText(3, 'B');
  // Here the saved text is learnt from the conflict, not from a refresh. The answer contains it,
  // so offering it again would double it.
  other.server.allergies = 'A, Latex';
  other.server.answer = ({ theirs, mine }) => `${theirs}\n${mine}`;
  void other.fixed.save();
  await wait(1000);
  expect(other.fixed.field(3)).toMatchObject({ text: 'A, Latex\nB', recovered: undefined });
});

test.each<[string, Texts, string]>([
  ['written on', { 1: 'toux sèche' }, 'toux sèche'],
  ['replaced', { 1: 'vaccin' }, 'vaccin'],
  ['saved', {}, ''],
])('a typed text whose draft was %s at another workstation', async (_, drafts, expected) => {
  const { server, visit } = backEnd();
  visit.setTexts({ 1: 'toux' });
  // After this second the text is stored and nothing is pending, so whatever the server has next
  // replaces it, even with an empty field.
  await wait(1000);
  server.drafts = { ...drafts };
  visit.receive(drafts);
  await wait(1000);
  expect([visit.state.texts[1], server.drafts[1] ?? '']).toEqual([expected, expected]);
  expect(visit.isEdited).toBe(false);
});

test('two windows that write one visit keep both texts, also what is typed while a draft is being stored', async () => {
  const { server, visit } = backEnd();
  visit.receive({ 1: 'toux' });
  server.drafts = { 1: 'toux\nfièvre' };
  visit.setTexts({ 1: 'toux grasse' });
  // The draft must be under way at 420 ms and answered by 460 ms. What is typed in between isn't
  // part of it, so the answer has to be merged into the newer text instead of replacing it.
  await wait(420);
  visit.setTexts({ 1: 'toux grasse, rhume' });
  await wait(40);
  expect(visit.state.texts[1]).toBe('toux grasse, rhume\nfièvre');
  await wait(1000);
  expect(server.drafts[1]).toBe('toux grasse, rhume\nfièvre');
});
