import { ActionIcon, Button, Group, Kbd, Tooltip } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import type { InvoiceAction } from './invoice-actions.ts';

interface Props {
  actions: readonly InvoiceAction[];
  /** For a narrow place: shows only the labels. */
  isTight?: boolean;
}

/** The action buttons. The tooltip of a rare one names the key that does the same in the list. */
export function ActionButtons({ actions, isTight = false }: Props) {
  const { t } = useTranslation();
  return (
    <Group gap="xs">
      {actions.map(({ title, Icon, shortcut, isRare, run }) =>
        isRare ? (
          <Tooltip
            key={title}
            label={[title, ' ', shortcut && <Kbd size="xs">{t('ui.deleteKey', 'Suppr')}</Kbd>]}
          >
            <ActionIcon variant="default" aria-label={title} onClick={run}>
              <Icon size={16} />
            </ActionIcon>
          </Tooltip>
        ) : (
          <Button key={title} variant="default" leftSection={!isTight && <Icon size={16} />} onClick={run}>
            {title}
          </Button>
        ),
      )}
    </Group>
  );
}
