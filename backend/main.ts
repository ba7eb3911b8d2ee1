import { parseArgs } from 'node:util';
import { startBackEnd } from './app/start.ts';
import { showStartFailure } from './app/start-failure.ts';

let isHeadless = false;
try {
  const { values } = parseArgs({
    options: {
      data: { type: 'string' },
      headless: { type: 'boolean' },
      demo: { type: 'boolean' },
      patient: { type: 'string' },
    },
  });
  isHeadless = values.headless ?? false;
  await startBackEnd(values);
} catch (error) {
  console.error((error as Error).message);
  if (!isHeadless) await showStartFailure(error).catch((failure) => console.error(failure.message));
  process.exit(1);
}
