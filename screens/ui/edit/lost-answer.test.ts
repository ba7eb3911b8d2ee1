/*
 * Checks what ends up stored when a form saves, loses the connection before learning the outcome,
 * and saves again. Calls go to a test back end, and the shared `world` says whether the request or
 * the answer gets lost. Each test saves through a hook with the loss switched on, switches it off,
 * and saves through the same hook, which must remember the first attempt. The stored result and
 * the number of conflict questions are then compared.
 */
import { createElement } from 'react';
import { renderToStaticMarkup } from 'react-dom/server';
import { beforeEach, expect, test, vi } from 'vitest';
import { type Ask, testPractice } from '#backend/app/testing.ts';
import { Refusal as BackEndRefusal } from '#backend/core/refusal.ts';
import { blockOf } from '#shared/prescriptions/prescription.ts';
import type { PatientMemo } from '#shared/records/aggregate.ts';
import { chronicLineTexts } from '#shared/records/chronic-lists.ts';
import { ConnectionLostError, Refusal } from '../../data/bridge.ts';
import { useEdit } from './use-edit.ts';
import { presentRecordOf, useRecordEdit } from './use-record-edit.ts';

/**
 * Hoisted because the mock factories move above the imports. They read its members at call time,
 * so `beforeEach` can replace them for each test.
 */
const world = vi.hoisted(
  () => ({}) as { ask: Ask; lost: 'request' | 'answer' | null; choose(): string | null },
);

vi.mock('../../data/bridge.ts', async (original) => ({
  ...(await original<object>()),
  async callBackEnd(call: never, input: unknown) {
    if (world.lost === 'request') throw new ConnectionLostError();
    const answer = await world
      .ask(call, JSON.parse(JSON.stringify(input)) as never)
      .catch((error: unknown) => {
        // `presentRecordOf` tests with `instanceof` for the bridge's class, so a refusal from the
        // back end has to be rethrown as that one.
        throw error instanceof BackEndRefusal ? new Refusal(error.code, error.detail) : error;
      });
    // By now the change is stored, whereas a lost request never got there. The caller gets the
    // same error for both.
    if (world.lost === 'answer') throw new ConnectionLostError();
    return answer;
  },
}));
vi.mock('./conflict-dialog.tsx', () => ({ openConflictDialog: async () => world.choose() }));

/** A form's hook, as on its first render. */
function inForm<Hook>(use: () => Hook): Hook {
  let hook!: Hook;
  const Form = () => {
    hook = use();
    return null;
  };
  // Rendering is synchronous, so `hook` is set on return. The refs and state of this one render
  // live on in the returned function, so repeated saves share them.
  renderToStaticMarkup(createElement(Form));
  return hook;
}

let patientId: number;
beforeEach(() => {
  const { ask, db } = testPractice();
  // Null stands for going back to the form without choosing.
  const choose = vi.fn(() => null);
  Object.assign(world, { ask, choose, lost: null });
  patientId = db.run`
    INSERT INTO patients (title, surname, name, address, matricule) VALUES ('', 'Muller', 'Élise', '', 1)`.id;
});

const [ramipril, metformin] = ['Ramipril 5 mg', 'Metformine 850 mg'];
test.each<[string, first: string[], then: string[], colleague?: string[]]>([
  ['saved again unchanged', [ramipril, metformin, 'Warfarine 5 mg'], [ramipril, metformin, 'Warfarine 5 mg']],
  ['corrected', [ramipril, metformin, 'Warfarine 5 mg'], [ramipril, metformin, 'Warfarine 10 mg']],
  ['taken out again', [ramipril, metformin, 'Warfarine 5 mg'], [ramipril, metformin]],
  ['set back', ['Ramipril 10 mg', metformin], [ramipril, metformin]],
  ['moved', [metformin, ramipril], [ramipril, metformin]],
  [
    'joined by a second dose',
    [ramipril, metformin, 'Warfarine 5 mg'],
    [ramipril, metformin, 'Warfarine 5 mg', 'Warfarine 10 mg'],
  ],
  [
    'corrected beside a colleague’s new one',
    [ramipril, metformin, 'Warfarine 5 mg'],
    [ramipril, metformin, 'Warfarine 10 mg'],
    ['Aspirine'],
  ],
])(
  'a medicine that is %s after a lost answer stands in the list as it was saved last',
  async (_, first, then, added = []) => {
    for (const lost of ['request', 'answer'] as const)
      for (const isTyped of [false, true]) {
        const blocks = [ramipril, metformin].map((line1) => ({ line1 }));
        const id = Number(await world.ask('create-chronic-treatment-list', { patientId, blocks }));
        const stored = async () =>
          (await world.ask('get-chronic-treatment-lists', { patientId })).find((list) => list.id === id)!
            .lines;
        const opened = (await stored()).map((line) => blockOf(line));
        const save = inForm(() =>
          useEdit('update-chronic-treatment-list', {
            loaded: { blocks: opened },
            describe: () => ({ name: '' }),
          }),
        );
        const saveAll = (lines: string[]) => {
          // A line that was opened keeps its stored block. `tmp` can mark just the last line, and
          // has no effect if that one was opened, as in 'set back'.
          const typed = (line1: string, index: number) => ({
            line1,
            ...(isTyped && index === lines.length - 1 && { tmp: true }),
          });
          return save({
            id,
            blocks: lines.map(
              (line, index) => opened.find(({ line1 }) => line1 === line) ?? typed(line, index),
            ),
          });
        };
        world.lost = lost;
        await expect(saveAll(first)).rejects.toThrow();
        world.lost = null;
        if (added.length) {
          // The colleague starts from what is stored: with Warfarine 5 mg if the answer was lost,
          // without it if the request was.
          const present = (await stored()).map((line) => blockOf(line));
          await world.ask('update-chronic-treatment-list', {
            id,
            blocks: [...present, ...added.map((line1) => ({ line1 }))],
          });
        }
        await saveAll(then);
        // Sorted, so the order isn't checked: 'moved' shows that neither medicine is lost or
        // doubled.
        expect(chronicLineTexts(await stored()).sort()).toEqual([...then, ...added].sort());
      }
    expect(world.choose).not.toHaveBeenCalled();
  },
);

// In the last row both sides changed the first line, hence one question. The dialog answers null,
// so the text merged earlier stays stored.
test.each<[then: string, expected: string, questions: number]>([
  ['Diabète\nTension', 'Diabète, ALLERGIE\nTension', 0],
  ['Diabète\nTension 13/8', 'Diabète, ALLERGIE\nTension 13/8', 0],
  ['Diabète\nTension\nRégime', 'Diabète, ALLERGIE\nTension\nRégime', 0],
  ['Diabète', 'Diabète, ALLERGIE', 0],
  ['Diabète type 2\nTension', 'Diabète, ALLERGIE\nTension', 1],
])('a colleague’s word in a note survives “%s” after a lost answer', async (then, expected, questions) => {
  const { id: memoId } = await world.ask('add-memo', { patientId, text: 'Diabète' });
  const stored = async () => (await world.ask('get-memos-by-patient-id', { patientId }))[0]!;
  const record = await stored();
  const save = inForm(() =>
    useRecordEdit('update-memo', {
      record,
      read: ({ text }: PatientMemo) => ({ text }),
      write: ({ text }) => ({ memoId, text }),
      describe: () => ({ name: '' }),
    }),
  );
  await world.ask('update-memo', { memoId, text: 'Diabète, ALLERGIE' });
  // The outdated record is refused first, and a refusal is thrown before the loss applies. The
  // hook then merges to 'Diabète, ALLERGIE' with 'Tension' below and sends again; that is stored,
  // and its answer is lost.
  world.lost = 'answer';
  await expect(save({ text: 'Diabète\nTension' })).rejects.toThrow();
  world.lost = null;
  const error = await save({ text: then }).catch((error: unknown) => error);
  expect((await stored()).text).toBe(expected);
  // Whoever goes back to the form is told from a failure by this.
  expect(presentRecordOf(error) !== undefined).toBe(questions > 0);
  expect(world.choose).toHaveBeenCalledTimes(questions);
});
