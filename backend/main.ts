import { parseArgs } from 'node:util';
import { startBackEnd } from './app/app.ts';

const { values } = parseArgs({
  options: { data: { type: 'string' }, headless: { type: 'boolean' }, demo: { type: 'boolean' } },
});

startBackEnd(values).catch((error: Error) => {
  console.error(error.message);
  process.exit(1);
});
