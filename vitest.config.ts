import { defineConfig } from 'vitest/config';
import { BaseSequencer, type TestSpecification } from 'vitest/node';
import { failedTests } from './tools/failed-tests.ts';

const unit = ['backend', 'desktop', 'rules', 'screens', 'shared', 'stand-ins', 'tools'];

/** Generous, because test machines are busy. Only a failure waits that long. */
const patience = { testTimeout: 300_000, hookTimeout: 300_000, expect: { poll: { timeout: 60_000 } } };

/** Short files that run for minutes. Started last, they would run alone. */
const isLong = ({ moduleId }: TestSpecification) =>
  /tests.(accessibility|certificate-pages|document-forms|backup|mail)\.test/.test(moduleId);

class LongFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]) {
    const sorted = await super.sort(files);
    return [...sorted.filter(isLong), ...sorted.filter((file) => !isLong(file))];
  }
}

export default defineConfig({
  test: {
    globalSetup: 'tools/temporary-folder.ts',
    sequence: { sequencer: LongFirst },
    silent: 'passed-only',
    reporters: ['default', failedTests],
    projects: [
      {
        test: {
          name: 'unit',
          include: unit.map((folder) => `${folder}/**/*.test.{ts,tsx}`),
          ...patience,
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
