import { createHash } from 'node:crypto';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { zipSync } from 'fflate';
import { expect, test } from 'vitest';
import { testStandIn } from '#stand-ins/testing.ts';
import { testPractice } from '../../app/testing.ts';
import { tunnelProgram } from './tunnel-program.ts';

test('the tunnels’ program is downloaded once for all, and only used if it is the right one', async () => {
  const { folder } = testPractice();
  const archive = zipSync({ tunnel: Buffer.from('program') });
  let downloads = 0;
  await testStandIn('VUZO_MCP_TUNNEL', ({ url }) => {
    if (url.pathname !== '/tunnel.zip') return undefined;
    downloads++;
    return { body: Buffer.from(archive) };
  });
  const name = `${process.platform}-${process.arch}`;
  const startTwo = (sha256: string) => {
    const archives = { [name]: { file: 'tunnel.zip', sha256 } };
    const table = { address: 'https://example.com/', executable: 'tunnel', archives };
    mkdirSync(join(folder, 'mcp'), { recursive: true });
    writeFileSync(join(folder, 'mcp', 'tunnel-programs.json'), JSON.stringify(table));
    return Promise.all([1, 2].map(() => tunnelProgram(() => {})));
  };
  expect(await startTwo('0'.repeat(64))).toEqual([{ failure: 'checksum' }, { failure: 'checksum' }]);
  const path = join(folder, 'mcp', 'tunnel-client', 'tunnel');
  expect(await startTwo(createHash('sha256').update(archive).digest('hex'))).toEqual([{ path }, { path }]);
  expect(readFileSync(path, 'utf8')).toBe('program');
  // One for the refused pair, which left nothing installed, and one for the accepted pair;
  // unshared it would be four.
  expect(downloads).toBe(2);
});
