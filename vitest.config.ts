import { defineConfig } from 'vitest/config';
import { BaseSequencer, type TestSpecification } from 'vitest/node';
import { failedTests } from './tools/failed-tests.ts';

const unit = ['backend', 'desktop', 'rules', 'screens', 'shared', 'stand-ins', 'tools'];

/**
 * Test files share their modules, because loading all features takes longer than most tests. These can't yet: they
 * replace modules, or depend on what a module remembers.
 */
const isolated = [
  'backend/**/{reference,letters,services,error-reports,p12-store,full-disk,kill,backup}.test.ts',
  'backend/core/files.test.ts',
  'backend/db/steps/steps-92-173.test.ts',
  'screens/agenda/editor/save.test.ts',
  'screens/record/forms/open-forms.test.ts',
];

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
          exclude: isolated,
          isolate: false,
          setupFiles: 'tools/restore-globals.ts',
          ...patience,
        },
      },
      { test: { name: 'unit-isolated', include: isolated, ...patience } },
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
