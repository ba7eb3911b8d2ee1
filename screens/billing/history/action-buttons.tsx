import { ActionIcon, Button, Group, Kbd, Tooltip } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import type { InvoiceAction } from './invoice-actions.ts';

interface Props {
  actions: readonly InvoiceAction[];
  /** For a narrow place: shows only the labels, with the shortcuts as tooltips. */
  isTight?: boolean;
}

/** The action buttons, with the keys that do the same in the list. */
export function ActionButtons({ actions, isTight = false }: Props) {
  const { t } = useTranslation();
  const keyNames: Record<string, string> = { Delete: t('ui.deleteKey', 'Suppr') };
  return (
    <Group gap="xs">
      {actions.map(({ title, Icon, shortcut, isRare, run }) => {
        const key = shortcut && <Kbd size="xs">{keyNames[shortcut] ?? shortcut.toUpperCase()}</Kbd>;
        return (
          <Tooltip key={title} label={[title, ' ', key]} disabled={!isRare && !isTight}>
            {isRare ? (
              <ActionIcon variant="default" aria-label={title} onClick={run}>
                <Icon size={16} />
              </ActionIcon>
            ) : (
              <Button
                variant="default"
                leftSection={!isTight && <Icon size={16} />}
                rightSection={!isTight && key}
                onClick={run}
              >
                {title}
              </Button>
            )}
          </Tooltip>
        );
      })}
    </Group>
  );
}
