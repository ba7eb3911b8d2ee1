import { type Handler, json } from './harness.ts';

/** The service of official distances. Its kilometres are made up from the length of the names. */
export const officialDistances: Handler = ({ method, url }) => {
  const [, from, to] = /^\/webservice\/([^:]+):([^:]+)$/.exec(url.pathname) ?? [];
  if (method !== 'GET' || !from || !to) return json({ error: 'two places are needed' });
  return json({ calculated: decodeURIComponent(from + to).length / 2 + 0.3 });
};
