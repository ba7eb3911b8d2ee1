/** The number that a table holds in digits. One that JavaScript can't keep stays a text, like whatever is no number. */
export function exactNumber(text: string): number | string {
  const number = /^[+-]?(\d+\.?\d*|\.\d+)(e[+-]?\d+)?$/i.test(text) ? Number(text) : Number.NaN;
  return Math.abs(number) <= Number.MAX_SAFE_INTEGER ? number : text;
}

/** "YYYY-MM-DD HH:MM:SS", or undefined for what no calendar has. */
export function moment(ms: number): string | undefined {
  if (!(ms >= FIRST_MOMENT && ms < LAST_MOMENT)) return undefined;
  return new Date(Math.round(ms / 1000) * 1000).toISOString().slice(0, 19).replace('T', ' ');
}
const [FIRST_MOMENT, LAST_MOMENT] = [Date.parse('0001-01-01'), Date.parse('9999-12-31')];
