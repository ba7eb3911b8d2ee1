import { ActionIcon, Button, Group, Kbd, Tooltip } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import type { InvoiceAction } from './invoice-actions.ts';

/** What can be done, with the keys that do the same in the list. */
export function ActionButtons({ actions }: { actions: readonly InvoiceAction[] }) {
  const { t } = useTranslation();
  const keyNames: Record<string, string> = { Delete: t('ui.deleteKey', 'Suppr') };
  return (
    <Group gap="xs">
      {actions.map(({ title, Icon, shortcut, isRare, run }) => {
        const key = shortcut && <Kbd size="xs">{keyNames[shortcut] ?? shortcut.toUpperCase()}</Kbd>;
        return isRare ? (
          <Tooltip key={title} label={[title, ' ', key]}>
            <ActionIcon variant="default" aria-label={title} onClick={run}>
              <Icon size={16} />
            </ActionIcon>
          </Tooltip>
        ) : (
          <Button
            key={title}
            variant="default"
            leftSection={<Icon size={16} />}
            rightSection={key}
            onClick={run}
          >
            {title}
          </Button>
        );
      })}
    </Group>
  );
}
