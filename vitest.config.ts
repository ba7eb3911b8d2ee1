import { defineConfig } from 'vitest/config';

const unit = ['backend', 'desktop', 'rules', 'screens', 'shared', 'stand-ins', 'tools'];

export default defineConfig({
  test: {
    globalSetup: 'tools/temporary-folder.ts',
    silent: 'passed-only',
    projects: [
      {
        test: {
          name: 'unit',
          include: unit.map((folder) => `${folder}/**/*.test.{ts,tsx}`),
          testTimeout: 60_000,
          hookTimeout: 60_000,
        },
      },
      {
        test: {
          name: 'journeys',
          include: ['tests/**/*.test.ts'],
          testTimeout: 90_000,
          hookTimeout: 90_000,
          maxWorkers: 4,
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
});
