/*
 * Shows the MCP state as a coloured badge and wraps the action that switches MCP on or off, so
 * screens can share both.
 */
import { Badge } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { type AnswerOf, useAction } from '../../data/operations.ts';

export type McpState = AnswerOf<'get-mcp-state'>;

export function McpStateBadge({ state }: { state: McpState }) {
  const { t } = useTranslation();
  // Tested before the plain enabled case, or a failing connection would look green. A failure
  // counts only while enabled.
  if (state.enabled && state.failure)
    return <Badge color="red">{t('tasks.board.mcpFailedShort', 'Ne fonctionne pas')}</Badge>;
  return state.enabled ? (
    <Badge color="green">{t('mcpPage.stateEnabled', 'Activé')}</Badge>
  ) : (
    <Badge color="gray">{t('mcpPage.stateDisabled', 'Désactivé')}</Badge>
  );
}

export function useSwitchMcp() {
  const { mutate, isPending } = useAction('set-mcp-enabled');
  return { setEnabled: (enabled: boolean) => mutate({ enabled }), isSwitching: isPending };
}
