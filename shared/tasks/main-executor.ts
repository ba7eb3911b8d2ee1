/** The executor that works under every instruction that names no other. It can't be deleted. */
export const MAIN_EXECUTOR = '92f2ba3b-2127-435d-9180-5f22c02dd6fd';

export const mainExecutor = {
  kind: 'mcp' as const,
  uuid: MAIN_EXECUTOR,
  name: null,
  nameKey: 'tasks.defaults.executors.main',
};
