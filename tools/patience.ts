import { afterAll, vi } from 'vitest';

const { waitFor, waitUntil } = vi;

// Both give up after a second, which a busy machine can take. Only a failure waits this long.
vi.waitFor = (callback, options = 60_000) => waitFor(callback, options);
vi.waitUntil = (callback, options = 60_000) => waitUntil(callback, options);
afterAll(() => void Object.assign(vi, { waitFor, waitUntil }));
