/*
 * Tests remote support on a real desktop: operators call from browser pages, and the user's side
 * is worked with simulated clicks and keys in its windows. Picture and input may flow only between
 * her consent and the end of the session, however it ends. All tests share one desk and one
 * operator, so each must leave the session ended or ready for another call, and the one that kills
 * the application has to come last.
 */
import { execFileSync } from 'node:child_process';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { heldKeys, missingTools } from '#desktop/testing.ts';
import {
  allow,
  click,
  openSupportDesk,
  QUESTION,
  STRIP,
  until,
  windowAt,
  windowsNamed,
  xdotool,
} from './support-desk.ts';

const stateOf = (operator: Page) => operator.$eval('#state', (state) => (state as HTMLOutputElement).value);
const framesOf = (operator: Page) => operator.evaluate('operator.frames') as Promise<number>;
/**
 * Sends the whole batch within one evaluate call, so the events leave back to back. One call per
 * event would leave gaps, and nothing would be queued when the session ends.
 */
const sendAll = (operator: Page, events: object[]) =>
  operator.evaluate(
    (texts) => {
      const { input } = Reflect.get(window, 'operator');
      for (const text of texts) input.send(text);
    },
    events.map((event) => JSON.stringify(event)),
  );

describe.skipIf(missingTools.length)('remote support', () => {
  let desk: Awaited<ReturnType<typeof openSupportDesk>>;
  let nora: Page;
  beforeAll(async () => {
    desk = await openSupportDesk();
    nora = await desk.newOperator();
  });
  // If the set-up fails before the desk is open, there is nothing to stop.
  afterAll(() => desk?.stop());

  // Waits for a first frame and for the open input channel, as the two don't become ready
  // together. Events sent sooner could be lost.
  async function connect(operator: Page): Promise<void> {
    await desk.call(operator);
    allow();
    await until(async () => (await framesOf(operator)) > 0);
    await until(async () => (await operator.evaluate('operator.input.readyState')) === 'open');
  }

  test('shows and moves nothing before the user has agreed', async () => {
    for (const refuse of [
      () => xdotool('windowactivate', '--sync', windowAt(QUESTION)!, 'key', 'Tab', 'Return'),
      () => xdotool('windowactivate', '--sync', windowAt(QUESTION)!, 'key', 'Escape'),
      () => click(() => windowAt(QUESTION), 428, 17),
    ]) {
      await desk.call(nora);
      expect(await stateOf(nora)).toBe('calling');
      await refuse();
      await until(async () => (await stateOf(nora)) === 'refused');
      // The next round looks the question up by its window, and must not find the old one.
      await until(() => !windowAt(QUESTION));
    }
    expect(await framesOf(nora)).toBe(0);
    expect(desk.relay.received.map(({ t }) => t)).toEqual([
      'register',
      ...Array(3).fill('connection-reject'),
    ]);
  });

  function killBrowser(): void {
    // Looks among the back end's child processes for the one whose arguments contain the capture
    // flag, and takes the number at the start of that line.
    const children = execFileSync('ps', ['--ppid', String(desk.backEnd().pid), '-o', 'pid=,args='], {
      encoding: 'utf8',
    });
    const [, pid] = /^ *(\d+) .*--auto-select-desktop-capture-source/m.exec(children)!;
    process.kill(Number(pid), 'SIGKILL');
  }

  const ends: [string, () => unknown][] = [
    ['“Stop” in the strip', () => click(() => windowAt(STRIP), 205, 60)],
    ['the browser’s own bar', () => click(() => windowsNamed('is sharing your screen')[0], 386, 29)],
    ['closing the strip', () => click(() => windowAt(STRIP), 228, 17)],
    ['the end of its browser', killBrowser],
  ];
  const ending = async (_: string, end: () => unknown) => {
    await connect(nora);
    // The key is never released by the operator, so the end of the session has to let it go.
    await sendAll(nora, [{ t: 'key', code: 'ControlLeft', down: true }]);
    await until(() => heldKeys() === 1);
    // A thousand events, wheel and move in turn, so that many are still under way when the session
    // ends.
    await sendAll(
      nora,
      Array.from({ length: 1000 }, (_, i) =>
        i % 2 ? { t: 'move', x: i / 2000, y: 0.5 } : { t: 'wheel', dy: 1 },
      ),
    );
    await end();
    await until(() => heldKeys() === 0);
    // Wherever it stands: the browser moves it when the picture ends.
    await until(() => !windowsNamed('Vuzo — Assistance').length);
    // The window under the pointer may still be closing.
    const pointer = () => /^x:\d+ y:\d+/.exec(xdotool('getmouselocation'))![0];
    // Position and frame count are taken after the end and compared 1.5 seconds later: no late
    // event may still move the pointer, add a frame or press a key.
    const [place, frames] = [pointer(), await framesOf(nora)];
    await sleep(1500);
    expect([pointer(), await framesOf(nora), heldKeys()]).toEqual([place, frames, 0]);
  };
  test.each(ends)('%s ends picture and input, whatever is still to come', ending);

  test('a second operator changes nothing until she accepts him, nor does the loss of the relay', async () => {
    await connect(nora);
    const tom = await desk.newOperator();
    await desk.call(tom, 'Tom');
    // Nora can't answer for her.
    await sendAll(nora, [
      { t: 'key', code: 'Tab', down: true },
      { t: 'key', code: 'Enter', down: true },
    ]);
    await sleep(500);
    expect([heldKeys(), await stateOf(tom)]).toEqual([0, 'calling']);
    xdotool('windowactivate', '--sync', windowAt(QUESTION)!, 'key', 'Escape');
    await until(async () => (await stateOf(tom)) === 'refused');

    desk.relay.setDown(true);
    const move = async (x: number) => {
      await sendAll(nora, [{ t: 'move', x, y: 0.5 }]);
      // Positions are fractions of the picture: 0.5 has to put the pointer at x 600, and 0.25 at x
      // 300.
      await until(() => xdotool('getmouselocation').startsWith(`x:${x * 1200} y:400`));
    };
    await sleep(1500);
    await move(0.5);
    desk.relay.setDown(false);
    // Waits until the user's side has registered with the relay again, as the next operator's call
    // goes through it.
    await until(() => desk.relay.guests.size === 1);
    await move(0.25);

    await connect(tom);
    expect(await stateOf(nora)).toBe('ended');
  });

  test('the end of the application ends them too', () => ending('', () => desk.backEnd().kill('SIGKILL')));
});
