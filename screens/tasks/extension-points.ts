import type { TaskDetail } from '#shared/tasks/task.ts';
import type { Text } from '../data/text.ts';
import { extensionPoint, type Slot } from '../shell/extensions.tsx';

/** Further tabs of the board's settings. `tab` names one in the page's address. */
export const taskSettingsTabs = extensionPoint<Slot & { tab: string; label: Text }>();

/** Buttons beside "Terminer" in the panel of a task. The `WindowDoctor` is the task's. */
export const taskPanelActions = extensionPoint<Slot<{ task: TaskDetail }>>();
