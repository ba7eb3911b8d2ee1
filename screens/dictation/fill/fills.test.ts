/*
 * Runs fills against a block held in a plain object, with a model that each test answers or fails
 * by hand. Between the question and the answer the tests change the block or its owner, as typing
 * or a new visit would. The last test checks the merging of measures directly, without the fills.
 */
import { expect, test, vi } from 'vitest';
import type { FillAnswer } from '#shared/ai/fill.ts';
import type { FillTarget } from '../../record/extension-points.ts';
import { fillMeasures } from '../../record/fill/fill-measures.ts';
import { fillText } from '../../record/fill/fill-text.ts';
import { Fills, keyOf } from './fills.ts';

/**
 * The block is on the screen from the start; a test that needs it off the screen calls hide.
 */
function open(text = 'Toux') {
  const block = { text, owner: 'this visit' };
  const target: FillTarget = {
    ...{ patientId: 1, key: 'field:1', place: '1', slot: { kind: 'text', name: 'Anamnèse' } },
    // Read anew at each call, so a test begins another visit by changing block.owner.
    owner: () => block.owner,
    ...fillText(
      () => block.text,
      (changed) => {
        block.text = changed;
      },
    ),
  };
  // One entry for each call of ask, in order: asked[0] belongs to the first fill.
  const asked: { answer(add: string): void; fail(error: Error): void; signal: AbortSignal }[] = [];
  const services = { reportApplied: vi.fn(), tellReady: vi.fn(), tellFailure: vi.fn() };
  const fills = new Fills({
    ...services,
    // The signal is only recorded. Aborting it doesn't settle the promise, so a test of a stop
    // must also call fail.
    ask: (_id, _target, _text, signal) =>
      new Promise<FillAnswer>((resolve, reject) => {
        const answer = (add: string) => resolve({ kind: 'text', result: '', add, replace: [] });
        asked.push({ answer, fail: reject, signal });
      }),
  });
  const cue = () => fills.state.cues[keyOf(target)];
  return { block, target, fills, asked, cue, hide: fills.show(target), ...services };
}

test('an answer is added to what was typed meanwhile, and undo takes back only the answer', async () => {
  const { block, target, fills, asked, cue, reportApplied } = open();
  const filling = fills.fill(target);
  // Typed after the fill has read "Toux", so the answer must join the text of now and not that of
  // the start.
  block.text = 'Toux\nRhume';
  asked[0]!.answer('Fièvre');
  await filling;
  expect(block.text).toBe('Toux\nRhume\nFièvre');
  expect(reportApplied.mock.lastCall).toMatchObject([expect.any(String), { changed: true }]);
  block.text = 'Toux grasse\nRhume\nFièvre';
  cue()!.undo!();
  expect(block.text).toBe('Toux grasse\nRhume');
  fills.check(target);
  expect(cue()).toBeUndefined();
});

test('an answer also reaches a block that is off the screen, but never the next visit', async () => {
  const { block, target, fills, asked, hide, tellReady, tellFailure } = open();
  hide();
  const first = fills.fill(target);
  asked[0]!.answer('Fièvre');
  await first;
  expect(block.text).toBe('Toux\nFièvre');
  expect(tellReady).toHaveBeenCalledOnce();

  const answered = fills.fill(target);
  // Another key runs beside the first fill instead of replacing it.
  const failed = fills.fill({ ...target, key: 'field:2' });
  // Both fills began under "this visit". With another owner the answer is dropped, and the failure
  // is not told either.
  Object.assign(block, { text: '', owner: 'the next visit' });
  asked[1]!.answer('Rhume');
  asked[2]!.fail(new Error('too late'));
  await Promise.all([answered, failed]);
  expect(block.text).toBe('');
  expect(tellFailure).not.toHaveBeenCalled();

  const again = fills.fill(target);
  asked[3]!.fail(new Error('offline'));
  await again;
  block.owner = 'the visit after that';
  // The third argument is the retry. The owner has changed since that fill began, so it asks
  // nothing, and the count stays at four.
  tellFailure.mock.lastCall![2]();
  expect(asked).toHaveLength(4);
});

test('an answer that can’t be written is told as a failure', async () => {
  const { target, fills, asked, tellFailure } = open();
  const broken = () => {
    throw new Error('broken');
  };
  // The other key matters: nothing is shown under it, so the fill falls back to this target and
  // its broken apply. Under "field:1" it would use the shown target, which works.
  const filling = fills.fill({ ...target, key: 'field:2', apply: broken });
  asked[0]!.answer('Fièvre');
  await filling;
  // The fill has already left the running ones when apply throws, so the failure is told for the
  // block found before that.
  expect(tellFailure).toHaveBeenCalledOnce();
});

test('a stopped fill changes nothing and says nothing', async () => {
  const { block, target, fills, asked, cue, tellFailure } = open();
  const filling = fills.fill(target);
  fills.stopPatient(1);
  expect(asked[0]!.signal.aborted).toBe(true);
  // The key is no longer running by now, so the rejection is dropped without a notice.
  asked[0]!.fail(new Error('stopped'));
  await filling;
  expect([block.text, cue(), tellFailure.mock.calls]).toEqual(['Toux', undefined, []]);
});

test('a measure that was typed while the model worked stays, also after undo', () => {
  let text = '{"poi":"70"}';
  const write = (changed: string) => {
    text = changed;
  };
  const { read, apply } = fillMeasures(() => text, write, null);
  const { snapshot } = read();
  // Only temp differs from the snapshot, so the typed 38 stays against the model's 39, while poi
  // goes from 70 to 71.
  text = '{"temp":"38","poi":"70"}';
  const values = { temp: '39', tai: '170', poi: '71' };
  const { undo } = apply({ kind: 'measurements', result: '', values }, snapshot);
  // The imc follows from the other two, with tai in centimetres: 71 / 1.70² = 24.57.
  expect(JSON.parse(text)).toEqual({ temp: '38', tai: '170', poi: '71', imc: '24.57' });
  text = text.replace('"71"', '"72"');
  // Takes out tai and imc, which the fill added, but leaves poi at 72, as it was changed after the
  // fill.
  undo!();
  expect(JSON.parse(text)).toEqual({ temp: '38', poi: '72' });
});
