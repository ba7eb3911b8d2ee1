/**
 * Money is whole cents: `cents()` parses it, `euros()` formats it, and `times()` and `dividedBy()` calculate exactly.
 */
export type Cents = number;

/**
 * An amount in euros as whole cents: "1 234,50", "1234.5", 12.5. A text keeps its first two decimals, a number
 * is rounded to the cent; what can't be read counts as 0.
 */
export function cents(amount: string | number | null | undefined): Cents {
  if (typeof amount === 'number') return Number.isFinite(amount) ? times(100, amount) : 0;
  const plain = (amount ?? '').replace(/[\s€]|\.(?=.*,)/g, '');
  const [, sign, whole = '', decimals = ''] = /^([+-]?)(\d*)(?:[.,](\d*))?$/.exec(plain) ?? [];
  const value = Number(whole + decimals.slice(0, 2).padEnd(2, '0'));
  return sign === '-' && value ? -value : value;
}

/** 123450 as "1234,50": the form of printed amounts and of act lines. Documents for the CNS take a point. */
export function euros(amount: Cents, mark: ',' | '.' = ','): string {
  const digits = String(Math.abs(amount)).padStart(3, '0');
  return `${amount < 0 ? '-' : ''}${digits.slice(0, -2)}${mark}${digits.slice(-2)}`;
}

/** The amount times all factors, rounded once, half a cent away from zero. */
export function times(amount: Cents, ...factors: number[]): Cents {
  return quotient(BigInt(amount) * billionths(factors), BILLION ** BigInt(factors.length));
}

/** The amount divided by all divisors, rounded once, half a cent away from zero. */
export function dividedBy(amount: Cents, ...divisors: number[]): Cents {
  return quotient(BigInt(amount) * BILLION ** BigInt(divisors.length), billionths(divisors));
}

// Binary fractions can't hold 1.15; counted in billionths, every factor of a tariff is a whole number.
const BILLION = 1_000_000_000n;
const billionths = (values: number[]) =>
  values.reduce((product, value) => product * BigInt(Math.round(value * 1e9)), 1n);

function quotient(over: bigint, under: bigint): number {
  const half = over < 0n === under < 0n ? under : -under;
  return Number((2n * over + half) / (2n * under));
}
