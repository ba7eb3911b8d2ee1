import { Button, Group } from '@mantine/core';
import { notifications } from '@mantine/notifications';

/** How long such a notice stands. */
export const NOTICE_MS = 7000;
/** What has failed needs more time to be read. */
const FAILURE_MS = 12_000;

let last = 0;

/**
 * Tells what happened, with a button for what can be done about it. It replaces the last notice of its group. Returns how
 * to take it away, since it stays while the mouse is on it.
 */
export function notifyWithAction(
  message: string,
  { label, run, group, color = 'green' }: { label: string; run(): unknown; group?: string; color?: string },
): () => void {
  const id = group ?? `action ${++last}`;
  notifications.hide(id);
  notifications.show({
    id,
    color,
    ...(color === 'red' ? { autoClose: FAILURE_MS, role: 'alert' } : { autoClose: NOTICE_MS }),
    message: (
      <Group gap="md" wrap="nowrap">
        {message}
        <Button
          size="compact-sm"
          variant="light"
          onClick={() => {
            notifications.hide(id);
            void run();
          }}
        >
          {label}
        </Button>
      </Group>
    ),
  });
  return () => void notifications.hide(id);
}
