/*
 * Plays a back end whose answers can get lost against RequestKey, and checks what ends up stored.
 * Storage and rows are plain maps, so a test can look at both the rows and the key left behind.
 * The first test keeps its key in memory, the second one under a place in the session storage.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ConnectionLostError, Refusal } from './bridge.ts';
import { RequestKey } from './request-key.ts';

const kept = new Map<string, string>();
beforeEach(() =>
  vi.stubGlobal('sessionStorage', {
    getItem: (place: string) => kept.get(place) ?? null,
    setItem: (place: string, key: string) => kept.set(place, key),
    removeItem: (place: string) => kept.delete(place),
  }),
);
afterEach(() => {
  vi.unstubAllGlobals();
  kept.clear();
});

/** A back end that stores under a key, and whose answers can get lost. */
function backEnd() {
  const rows = new Map<string, string>();
  const server = { rows, isCut: false };
  // The row is stored before the cut is looked at: a lost answer leaves a row behind that the
  // caller knows nothing of.
  const send = (text: string) => async (key: string) => {
    const stored = rows.get(key);
    if (stored === undefined) rows.set(key, text);
    if (server.isCut) throw new ConnectionLostError();
    if (stored !== undefined && stored !== text) throw new Refusal('already_stored', { answer: key });
    return key;
  };
  const edit = (text: string) => async (key: string) => rows.set(key, text);
  return { server, send, edit, texts: () => [...rows.values()] };
}

test('a second click after a lost answer stores nothing, and the next thing is another one', async () => {
  const { server, send, texts } = backEnd();
  const key = new RequestKey();
  server.isCut = true;
  await expect(key.create('toux', send('toux'))).rejects.toThrow(ConnectionLostError);
  server.isCut = false;
  await key.create('toux', send('toux'));
  expect(texts()).toEqual(['toux']);
  // The success before has dropped the key, so the same text now becomes a second row.
  await key.create('toux', send('toux'));
  await expect(key.create('a', () => Promise.reject(new Refusal('disk_full')))).rejects.toThrow();
  await key.create('b', send('b'));
  expect(texts()).toEqual(['toux', 'toux', 'b']);
});

test('what was typed on after a lost answer is saved as an edit, after a reload too', async () => {
  const { server, send, edit, texts } = backEnd();
  server.isCut = true;
  await new RequestKey('visit').create('toux', send('toux'), edit('toux')).catch(() => {});
  server.isCut = false;
  // A new object stands for the reloaded page: it finds the key under 'visit'. The failed edit
  // must leave that key in place, or the next call would store a second row.
  const later = new RequestKey('visit');
  const broken = () => Promise.reject(new ConnectionLostError());
  await expect(later.create('toux, fièvre', send('toux, fièvre'), broken)).rejects.toThrow();
  await later.create('toux, fièvre', send('toux, fièvre'), edit('toux, fièvre'));
  expect([texts(), kept.size]).toEqual([['toux, fièvre'], 0]);
});
