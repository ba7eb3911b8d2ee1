/** For benches: the median time of some work, against that of its bare minimum. */
export async function figure(name: string, work: () => unknown, bare: () => unknown) {
  const rounds: [work: number, bare: number][] = [];
  for (let round = 0; round < 51; round++) rounds.push([await timed(work), await timed(bare)]);
  const [value, against] = [median(rounds.map(([work]) => work)), median(rounds.map(([, bare]) => bare))];
  return { name, value, unit: 'ms', against, ratio: value / against };
}

async function timed(work: () => unknown): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}

const median = (times: number[]): number => times.sort((a, b) => a - b)[Math.floor(times.length / 2)]!;
