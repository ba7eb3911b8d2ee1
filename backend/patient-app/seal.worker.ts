import { readFileSync } from 'node:fs';
import { encodeJson, serveTasks } from '../core/processes/worker.ts';
import { seal } from '../online/online.ts';

/** What is sealed: a stored file, or a text. */
export type Plaintext = { path: string } | { text: string };

/** Runs in a worker, because sealing a long scan would hold up the back end. */
export const tasks = serveTasks({
  /** Returns a request's JSON body, with these fields sealed for the public key. */
  sealedBody(rest: object, fields: Record<string, Plaintext>, publicKey: string): Uint8Array {
    const sealed = Object.entries(fields).map(([name, content]) => {
      const bytes = 'path' in content ? readFileSync(content.path) : Buffer.from(content.text);
      return [name, seal(bytes, publicKey)];
    });
    return encodeJson({ ...rest, ...Object.fromEntries(sealed) });
  },
});
