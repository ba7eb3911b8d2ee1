/**
 * For benches: the median time of some work, against that of its bare minimum. `prepare` runs before each of them, and
 * isn't timed.
 */
export async function figure(
  name: string,
  work: () => unknown,
  bare: () => unknown,
  prepare: () => unknown = () => {},
) {
  const rounds: [work: number, bare: number][] = [];
  const prepared = async (run: () => unknown) => {
    await prepare();
    return timed(run);
  };
  for (let round = 0; round < 51; round++) rounds.push([await prepared(work), await prepared(bare)]);
  const [value, against] = [median(rounds.map(([work]) => work)), median(rounds.map(([, bare]) => bare))];
  return { name, value, unit: 'ms', against, ratio: value / against };
}

async function timed(work: () => unknown): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}

const median = (times: number[]): number => times.sort((a, b) => a - b)[Math.floor(times.length / 2)]!;
