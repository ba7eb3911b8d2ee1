import { parseArgs } from 'node:util';
import { startBackEnd } from './app/start.ts';

try {
  const { values } = parseArgs({
    options: { data: { type: 'string' }, headless: { type: 'boolean' }, demo: { type: 'boolean' } },
  });
  await startBackEnd(values);
} catch (error) {
  console.error((error as Error).message);
  process.exit(1);
}
