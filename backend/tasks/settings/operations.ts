import { decidePermission } from '#shared/permissions.ts';
import { permissionOf, practiceSettingsOp } from '#shared/tasks/settings-ops.ts';
import { type Call, operation } from '../../core/operation.ts';
import { refuse } from '../../core/refusal.ts';
import { changeTaskSettings, countNewNotifications, readTaskSettings } from '../../files/files.ts';
import { authorOf } from '../people.ts';
import { changeRouting, routingChange, shownRouting } from './routing.ts';
import { countTaskUsage } from './usage.ts';

const needs = 'user';

/** The practice's settings, with what the person who asks may change of them. */
const shownSettings = (call: Call) => ({
  ...readTaskSettings(call),
  canEditBoards: decidePermission('tasks.boards', call.user),
  canEditInstructions: decidePermission('tasks.ai_instructions', call.user),
});

export const settingsOperations = {
  'get-task-settings': operation('POST tasks/settings-get', {
    needs,
    executors: true,
    reads: ['settings', 'users'],
    run: (_, call) => ({ settings: shownSettings(call) }),
  }),

  'change-task-settings': operation('POST tasks/settings-op', {
    needs,
    input: { op: practiceSettingsOp },
    run({ op }, call) {
      if (!decidePermission(permissionOf(op), call.user)) refuse('permission_denied');
      const { created } = changeTaskSettings(call, op, 'task_settings_changed', authorOf(call));
      return { settings: shownSettings(call), created };
    },
  }),

  /** Keeps when an outside AI last worked for the practice. */
  'note-ai-seen': operation('POST tasks/ai-seen', {
    needs,
    executors: true,
    run(_, call) {
      if (!call.executor) refuse('permission_denied');
      const at = new Date().toISOString();
      changeTaskSettings(call, { kind: 'ai-seen', at }, 'task_settings_changed');
      return { aiSeenAt: at };
    },
  }),

  /** How many open tasks of the whole practice use each board, column, label and instruction. */
  'count-task-usage': operation('POST tasks/settings-usage', {
    needs,
    reads: 'tasks',
    others: true,
    run: (_, call) => ({ usage: countTaskUsage(call) }),
  }),

  'get-results-routing': operation('POST tasks/routing-get', {
    needs,
    reads: ['settings', 'users'],
    run: (_, call) => shownRouting(call),
  }),

  'set-results-routing': operation('POST tasks/routing-set', {
    needs: 'tasks.new_results',
    input: routingChange.shape,
    run(change, call) {
      changeRouting(call, change);
      return shownRouting(call);
    },
  }),

  /** The new documents that become tasks once the board is switched on. */
  'count-pending-results': operation('POST tasks/results-pending', {
    needs,
    reads: 'notices',
    run: (_, { db }) => ({ count: countNewNotifications(db) }),
  }),
};
