import type { Operation } from '../core/operation.ts';

/** The HTTP request of a call: route words from the input, the rest as query or JSON body. */
export function requestOf(
  operation: Pick<Operation, 'road'>,
  input: object,
): { method: string; path: string; body?: string } {
  const [method = '', route = ''] = operation.road.split(' ');
  const left = new Map(Object.entries(input).filter(([, value]) => value !== undefined));
  const path = route.replace(/:(\w+)/g, (_, name: string) => {
    const value = left.get(name);
    left.delete(name);
    return encodeURIComponent(String(value));
  });
  if (method !== 'GET') return { method, path, body: JSON.stringify(Object.fromEntries(left)) };
  const query = new URLSearchParams();
  for (const [name, value] of left)
    query.set(name, typeof value === 'string' ? value : JSON.stringify(value));
  return { method, path: query.size ? `${path}?${query}` : path };
}
