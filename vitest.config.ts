import { globSync, readFileSync } from 'node:fs';
import { defineConfig } from 'vitest/config';
import { BaseSequencer, type TestSpecification } from 'vitest/node';
import { failedTests } from './tools/failed-tests.ts';

const unit = ['backend', 'desktop', 'rules', 'screens', 'shared', 'stand-ins', 'tools'];

/** These can't share modules yet: they replace some, or depend on what a module remembers. */
const isolated =
  /(reference|letters|services|error-reports|p12-store|full-disk|kill|backup|files|steps-92-173)\.test\.ts$/;

/** Test files that load all features do it once for each worker, because it takes longer than most tests. */
const sharing = globSync('backend/**/*.test.ts')
  .filter((file) => !isolated.test(file) && readFileSync(file, 'utf8').includes('testPractice('))
  .map((file) => file.replaceAll('\\', '/'));

/** Generous, because test machines are busy. Only a failure waits that long. */
const patience = {
  testTimeout: 300_000,
  hookTimeout: 300_000,
  expect: { poll: { timeout: 60_000 } },
  setupFiles: ['tools/patience.ts'],
};

/** In UTC, a moment that is taken for local time, or the reverse, would show nowhere. */
const env = { TZ: 'Europe/Luxembourg' };

/** Short files that run for minutes. Started last, they would run alone. */
const isLong = ({ moduleId }: TestSpecification) =>
  /tests.(accessibility|certificate-pages|document-forms|backup|mail|web-demo)\.test/.test(moduleId);

class LongFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]) {
    const sorted = await super.sort(files);
    return [...sorted.filter(isLong), ...sorted.filter((file) => !isLong(file))];
  }
}

export default defineConfig({
  test: {
    globalSetup: ['tools/current-build.ts', 'tools/temporary-folder.ts'],
    sequence: { sequencer: LongFirst },
    silent: 'passed-only',
    reporters: ['default', failedTests],
    projects: [
      {
        test: {
          name: 'unit',
          include: unit.map((folder) => `${folder}/**/*.test.{ts,tsx}`),
          exclude: sharing,
          env,
          ...patience,
        },
      },
      {
        test: {
          name: 'unit-sharing',
          include: sharing,
          isolate: false,
          env,
          ...patience,
          setupFiles: ['tools/restore-globals.ts', ...patience.setupFiles],
        },
      },
      {
        test: {
          name: 'journeys',
          include: ['tests/**/*.test.ts'],
          ...patience,
          maxWorkers: 4,
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
});
