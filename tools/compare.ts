/** A bench's result: a median, and its ratio to the bare operation. */
export interface Figure {
  name: string;
  value: number;
  unit: 'ms' | 'MB';
  against: number;
  ratio: number;
}

/**
 * Both functions return their duration in milliseconds. They alternate, so that changes in machine load affect both.
 */
export async function compare(
  name: string,
  ours: () => Promise<number>,
  bare: () => Promise<number>,
  rounds: number,
): Promise<Figure> {
  const times: [number[], number[]] = [[], []];
  for (let round = 0; round < rounds; round++) {
    times[0].push(await ours());
    times[1].push(await bare());
  }
  const [value, against] = times.map((all) => all.sort((a, b) => a - b)[rounds >> 1]!) as [number, number];
  return {
    name,
    value: rounded(value),
    unit: 'ms',
    against: rounded(against),
    ratio: rounded(value / against),
  };
}

export async function timed(operation: () => Promise<unknown>): Promise<number> {
  const before = performance.now();
  await operation();
  return performance.now() - before;
}

const rounded = (value: number) => Number(value.toFixed(2));
