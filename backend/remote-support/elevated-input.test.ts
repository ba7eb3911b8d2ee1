import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { ElevatedInputChannel, type ElevationState } from './elevated-input.ts';

/** A companion that greets with the given pieces, and notes what it receives. */
function companionThat(greets: string[], exitCode?: number) {
  const folder = mkdtempSync(join(tmpdir(), 'elevated-'));
  onTestFinished(() => {
    vi.unstubAllEnvs();
    rmSync(folder, { recursive: true, force: true });
  });
  mkdirSync(join(folder, 'System32'));
  writeFileSync(
    join(folder, 'System32', 'whoami.exe'),
    '#!/bin/sh\necho \'"poste\\anna","S-1-5-21-7-1001"\'',
    {
      mode: 0o755,
    },
  );
  const program = join(folder, 'companion.mjs');
  writeFileSync(
    program,
    `import { renameSync } from 'node:fs';
    import { createServer } from 'node:net';
    const [, , command, id, sid] = process.argv;
    if (command !== 'remote-input' || sid !== 'S-1-5-21-7-1001') process.exit(9);
    console.log('started');
    if (${exitCode ?? null} !== null) process.exit(${exitCode ?? 0});
    const path = ${JSON.stringify(tmpdir())} + '/vendaliss-input-' + id;
    // The prompt takes its time. A socket has its name before it listens, and would refuse a connection then.
    setTimeout(() => createServer(async (socket) => {
      for (const piece of ${JSON.stringify(greets)}) {
        socket.write(piece);
        await new Promise((resume) => setTimeout(resume, 50));
      }
      socket.on('data', (text) => socket.write(text)).on('close', () => process.exit());
    }).listen(path + '.new', () => renameSync(path + '.new', path)), 200);`,
  );
  vi.stubEnv('SystemRoot', folder);
  vi.stubEnv('VUZO_COMPANION', program);
}

function openChannel(mode: 'ask' | 'full' = 'ask') {
  const states: ElevationState[] = [];
  const channel = new ElevatedInputChannel(mode, ({ state }) => states.push(state));
  onTestFinished(() => channel.close());
  return { channel, states };
}

it.each([
  ['takes a greeting in two pieces', ['rea', 'dy\n'], undefined, 'granted'],
  ['refuses another greeting', ['ready\nmore'], undefined, 'unavailable'],
  ['tells that the user has declined', [], 1223, 'declined'],
] as const)('%s', async (_, greets, exitCode, outcome) => {
  companionThat([...greets], exitCode);
  const { channel, states } = openChannel();
  await channel.key('KeyA', true); // nobody to send it to yet
  await channel.request();
  await vi.waitFor(() => expect(states).toEqual(['requested', outcome]), 30_000);
  expect(channel.granted).toBe(outcome === 'granted');
  await channel.request();
  expect(states).toHaveLength(2);
});

it('speaks the operator’s language, and offers the request only where nobody is asked', () => {
  const { channel } = openChannel('full');
  channel.setLanguage('de-LU');
  expect(channel.status()).toMatchObject({ state: 'idle', action: 'Administratorrechte anfragen' });
  channel.setLanguage('pt');
  expect(channel.status().action).toBe('Ask for administrator rights');
  expect(openChannel('ask').channel.status().action).toBe('');
});
