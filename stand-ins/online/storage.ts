import type { Handler } from '../harness.ts';

/** The patients' sealed files, by their path at the storage. */
export const storedFiles = new Map<string, string>();

export const onlineStorage: Handler = ({ method, url }) => {
  const body = method === 'GET' && storedFiles.get(url.pathname);
  return body ? { body, headers: { 'content-type': 'application/octet-stream' } } : undefined;
};
