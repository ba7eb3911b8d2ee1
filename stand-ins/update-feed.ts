import type { Handler } from './harness.ts';

/** The maker's update feed: its files by name, which a test may exchange meanwhile. */
export function updateFeed(files: () => Record<string, Uint8Array>): Handler {
  return ({ url }) => {
    const name = /^\/kuz-updates\/corvantide\/(?:win|mac-arm)\/none\/([\w.-]+)$/.exec(url.pathname)?.[1];
    const body = name && files()[name];
    return body ? { body } : undefined;
  };
}
