import { setTimeout as wait } from 'node:timers/promises';
import { expect, it, onTestFinished, vi } from 'vitest';
import type { RemoteInput } from '#desktop/desktop.ts';
import { remoteInputEvent } from './input-event.ts';
import { InputGate } from './input-gate.ts';

/** A computer that notes what is done to it. The user moves the pointer by setting `pointer`. */
function computer() {
  const done: string[] = [];
  const desk = { pointer: { x: 0, y: 0 }, done, left: 0 };
  const act = async (what: string) => {
    await wait(1);
    done.push(what);
  };
  const input = {
    primaryScreen: async () => ({ left: desk.left, top: 0, width: 1920, height: 1080, number: null }),
    pointer: async () => desk.pointer,
    async moveMouse(x: number, y: number) {
      await act(`move ${x} ${y}`);
      desk.pointer = { x, y };
    },
    mouseButton: (button: string, down: boolean) => act(`${button} ${down ? 'down' : 'up'}`),
    scroll: (dx: number, dy: number) => act(`scroll ${dx} ${dy}`),
    key: (code: string, down: boolean) =>
      code === 'Nothing' ? Promise.reject(new Error('no such key')) : act(`${code} ${down ? 'down' : 'up'}`),
    typeText: (text: string) => act(`type ${text}`),
  } as unknown as RemoteInput;
  const gate = new InputGate(input);
  const receive = (...events: object[]) => gate.receive(events.map((event) => remoteInputEvent.parse(event)));
  return { desk, done, gate, receive };
}

const settled = (done: string[], last: string) => vi.waitFor(() => expect(done.at(-1)).toBe(last), 10_000);

it('does what the operator does, in order, and leaves out moves that others follow', async () => {
  const { desk, done, receive } = computer();
  desk.left = 100;
  receive(
    { t: 'move', x: 0.1, y: 0.1 },
    { t: 'move', x: 0.5, y: 0.5 },
    { t: 'button', down: true, x: 1, y: 0 },
    { t: 'button', down: false },
    { t: 'key', code: 'Nothing', down: true },
    { t: 'wheel', dy: -2.4 },
    { t: 'text', value: 'é!' },
  );
  await settled(done, 'type !');
  expect(done).toEqual([
    'move 1060 540',
    'move 2020 0',
    ...['left down', 'left up', 'scroll 0 -2.4', 'type é', 'type !'],
  ]);
});

it('releases every key when it closes, and does nothing more', async () => {
  const { done, gate, receive } = computer();
  receive({ t: 'key', code: 'ControlLeft', down: true }, { t: 'button', down: true });
  await settled(done, 'left down');
  receive({ t: 'text', value: 'x'.repeat(1000) }, ...Array(1000).fill({ t: 'wheel', dy: 1 }));
  await settled(done, 'type x');
  await gate.close();
  const count = done.length;
  expect(done.slice(-2).sort()).toEqual(['ControlLeft up', 'left up']);
  receive({ t: 'key', code: 'KeyA', down: true });
  await wait(50);
  expect(done).toHaveLength(count);
});

it('leaves the pointer to the user for a second once she has moved it', async () => {
  const { desk, done, receive } = computer();
  receive({ t: 'move', x: 0.5, y: 0.5 }, { t: 'key', code: 'ShiftLeft', down: true });
  await settled(done, 'ShiftLeft down');
  desk.pointer = { x: 1900, y: 20 };
  receive({ t: 'move', x: 0.1, y: 0.1 });
  await settled(done, 'ShiftLeft up');
  receive({ t: 'move', x: 0.1, y: 0.1 }, { t: 'button', down: true });
  await wait(50);
  expect(desk.pointer).toEqual({ x: 1900, y: 20 });
  expect(done.at(-1)).toBe('ShiftLeft up');
  const clock = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 1_000);
  onTestFinished(() => clock.mockRestore());
  receive({ t: 'move', x: 0.1, y: 0.1 });
  await settled(done, 'move 192 108');
});

it('drops the operator’s input while a question is open', async () => {
  const { done, gate, receive } = computer();
  receive({ t: 'key', code: 'Enter', down: true });
  await settled(done, 'Enter down');
  await gate.pause(true);
  receive({ t: 'key', code: 'Enter', down: true });
  await wait(20);
  expect(done).toEqual(['Enter down', 'Enter up']);
  await gate.pause(false);
  receive({ t: 'key', code: 'KeyA', down: true });
  await settled(done, 'KeyA down');
});
