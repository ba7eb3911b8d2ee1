import { missingTools } from '#desktop/testing.ts';
import { compare, type Figure } from '../tools/compare.ts';
import { allow, openSupportDesk, until, xdotool } from './support-desk.ts';

const MOVES = 1000;

/** The operator's pointer moves, from his console to this screen, against as many calls of the program that makes them. */
export async function bench(): Promise<Figure[]> {
  if (missingTools.length) {
    console.error(`Remote support is not measured here, for want of ${missingTools.join(', ')}.`);
    return [];
  }
  const desk = await openSupportDesk();
  const operator = await desk.newOperator();
  await desk.call(operator);
  allow();
  await until(async () => (await operator.evaluate('operator.input?.readyState')) === 'open');
  let round = 0;
  const ours = async () => {
    const y = 100 + (round++ % 2);
    const before = performance.now();
    await operator.evaluate(`for (let i = 1; i <= ${MOVES}; i++)
      operator.input.send(JSON.stringify({ t: 'move', x: i / 1200, y: ${y} / 800 }))`);
    await until(() => xdotool('getmouselocation').startsWith(`x:${MOVES} y:${y}`));
    return performance.now() - before;
  };
  const bare = async () => {
    const before = performance.now();
    for (let x = 1; x <= MOVES; x++) xdotool('mousemove', String(x), '50');
    const time = performance.now() - before;
    // The user's own hand has moved the pointer, which stops the operator for a second.
    await until(async () => {
      await operator.evaluate(`operator.input.send(JSON.stringify({ t: 'move', x: 0.5, y: 0.5 }))`);
      return xdotool('getmouselocation').startsWith('x:600 y:400');
    });
    return time;
  };
  const figure = await compare('support', ours, bare, 3);
  await desk.stop();
  return [figure];
}
