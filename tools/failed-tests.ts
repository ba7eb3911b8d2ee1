import { writeFileSync } from 'node:fs';
import type { Reporter } from 'vitest/node';

/** Lists by file the tests that failed or left an error behind, for the second run of `tools/test.mjs`. */
export const failedTests: Reporter = {
  onTestRunEnd(modules, errors, reason) {
    const list = process.env.VUZO_FAILED_TESTS;
    if (!list || reason !== 'failed') return;
    const failed: Record<string, string[]> = {};
    for (const module of modules) {
      if (module.ok()) continue;
      failed[module.moduleId] = Array.from(module.children.allTests('failed'), (test) => test.fullName);
    }
    for (const error of errors) failed[String(error.VITEST_TEST_PATH)] ??= [];
    writeFileSync(list, JSON.stringify(failed));
  },
};
