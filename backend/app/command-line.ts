/*
 * Starts the back end with the options of the command line, after the extra steps that a trial or
 * the first start after an update asks for. A failure anywhere ends the process with an exit code.
 */
import { parseArgs } from 'node:util';
import { ownOptions } from '#desktop/program.ts';
import { dueDataFolder } from './data-folder.ts';
import { dataFolderOf, startBackEnd } from './start.ts';
import { showStartFailure } from './start-failure.ts';

let isHeadless = false;
try {
  const { values } = parseArgs({
    options: {
      data: { type: 'string' },
      headless: { type: 'boolean' },
      demo: { type: 'boolean' },
      patient: { type: 'string' },
      service: { type: 'boolean' },
      // The next two are the application's own, for its updates.
      trial: { type: 'boolean' },
      'after-update': { type: 'string' },
    },
  });
  // If `parseArgs` throws, this stays false and the failure is shown in a window as well.
  isHeadless = (values.headless || values.service) ?? false;
  const { trial, 'after-update': newVersion } = values;
  if (trial) {
    const { runTrial } = await import('./trial.ts');
    await runTrial(dataFolderOf(values));
  }
  if (newVersion) {
    // Loaded only here, so an ordinary start does without the update code.
    const { failInstall, runVersion, watchFirstStart } = await import('../updates/updates.ts');
    const options = ownOptions(process.argv.slice(2));
    const server = dataFolderOf(values);
    if (!values.service && dueDataFolder(server) !== server) await runVersion(newVersion, options);
    const failure = await watchFirstStart(newVersion, server, options);
    failInstall(newVersion, failure);
  }
  await startBackEnd(values);
} catch (error) {
  console.error((error as Error).message);
  // After an update, the version before hears of it and takes over.
  if (!isHeadless && !process.connected) {
    // A notice that can't be shown is only logged, so that the exit below is still reached.
    await showStartFailure(error).catch((failure) => console.error(failure.message));
  }
  process.exit(Object(error).exitCode ?? 1);
}
