import { demoAccess } from '#shared/demo-access.ts';
import type { PracticeSettingsOp } from '#shared/tasks/settings-ops.ts';
import { shippedInstructions } from '#shared/tasks/shipped.ts';
import type { DemoSeed } from '../core/data/demo-practice.ts';
import { changeTaskSettings } from '../files/files.ts';
import { saveHelperKey } from './runner/keys.ts';

/** An AI to which the demo's post can be given at once: the demo's service accepts this key. */
export const seedDemo: DemoSeed = function* ({ doctors: [data] }) {
  const change = (op: PracticeSettingsOp) => changeTaskSettings(data, op, 'not_found').created;
  const executorUuid = change({ kind: 'executor-add', name: 'IA de démonstration', provider: 'openai' })!;
  saveHelperKey(executorUuid, demoAccess.aiKey);
  change({ kind: 'executor-update', executorUuid, model: 'gpt-5.4' });
  for (const { uuid } of shippedInstructions)
    change({ kind: 'instruction-update', instructionUuid: uuid, executorUuid });
  yield 1;
};
