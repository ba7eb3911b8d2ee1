import { writeFileSync } from 'node:fs';
import type { Reporter } from 'vitest/node';

/** Lists the files in which a test failed or left an error behind, for the second run of `tools/test.mjs`. */
export const failedTests: Reporter = {
  onTestRunEnd(modules, errors, reason) {
    const list = process.env.VUZO_FAILED_TESTS;
    if (!list || reason !== 'failed') return;
    const failed = modules.filter((module) => !module.ok()).map(({ moduleId }) => moduleId);
    const left = errors.map((error) => String(error.VITEST_TEST_PATH));
    writeFileSync(list, JSON.stringify([...new Set([...failed, ...left])]));
  },
};
