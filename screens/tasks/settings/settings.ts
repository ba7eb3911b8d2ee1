import type { PracticeSettingsOpInput } from '#shared/tasks/settings-ops.ts';
import { type AnswerOf, useAction, useAnswer } from '../../data/operations.ts';

export type ShownSettings = AnswerOf<'get-task-settings'>['settings'];
export type Usage = AnswerOf<'count-task-usage'>['usage'];

/** Changes the settings of the practice, and knows what the open tasks use of them. */
export function useSettingsEditor() {
  const usage = useAnswer('count-task-usage', {});
  const { mutate, data, isPending } = useAction('change-task-settings');
  return {
    usage: usage.data?.usage,
    /** Counts again before something is deleted. If that fails, the last count has to do. */
    countAgain: async (): Promise<Usage | undefined> => (await usage.refetch()).data?.usage,
    change: (op: PracticeSettingsOpInput) => mutate({ op }),
    /** What was added last: its name is selected, to be replaced. */
    created: data?.created,
    isBusy: isPending,
  };
}
export type SettingsEditor = ReturnType<typeof useSettingsEditor>;
