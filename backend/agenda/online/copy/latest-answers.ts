/** The fingerprints of the latest answers by database and key. One that comes again isn't written again. */
export const latest = new Map<string, string>();
const MOST_REMEMBERED = 2_000;

export function remember(place: string, fingerprint: string): void {
  latest.delete(place);
  latest.set(place, fingerprint);
  if (latest.size > MOST_REMEMBERED) latest.delete(latest.keys().next().value!);
}

/** The keys of outside services don't enter the copy. */
export function textOf(answer: unknown): string {
  const text = JSON.stringify(answer ?? null);
  if (!/api_?key"/i.test(text)) return text;
  return JSON.stringify(answer, (name, value) =>
    typeof value === 'string' && /api_?key$/i.test(name) ? undefined : value,
  );
}
