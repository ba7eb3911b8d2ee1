/*
 * Shows the state of a check as one line, an icon followed by its text, red for a failure and
 * dimmed otherwise. The `status` role lets screen readers announce a change of the text.
 */
import { Group, Loader, Text } from '@mantine/core';
import { IconAlertTriangle, IconCheck } from '@tabler/icons-react';

export interface Check {
  state: 'busy' | 'ok' | 'err';
  text: string;
}

/** What a test of a key or model has shown. */
export function CheckLine({ state, text }: Check) {
  const marks = {
    busy: <Loader size={14} />,
    ok: <IconCheck size={16} color="var(--mantine-color-green-filled)" />,
    err: <IconAlertTriangle size={16} color="var(--mantine-color-red-filled)" />,
  };
  return (
    <Group gap="xs" wrap="nowrap" role="status">
      {marks[state]}
      <Text size="sm" c={state === 'err' ? 'red' : 'dimmed'}>
        {text}
      </Text>
    </Group>
  );
}
