import { Button, Menu, Text } from '@mantine/core';
import { IconCheck, IconChevronDown } from '@tabler/icons-react';
import { useTranslation } from 'react-i18next';
import { useAction } from '../../../data/operations.ts';
import { usePermission } from '../../../shell/context.ts';
import { type FastInvoiceTypeName, fastInvoiceTypes } from './fast-invoice-types.ts';

/** Says beside the acts what a click on them prepares. Whoever may change the settings can choose it here. */
export function FastInvoiceKind({ type }: { type: FastInvoiceTypeName }) {
  const { t } = useTranslation();
  const mayChange = usePermission('settings.access');
  const save = useAction('change-billing-settings');
  const { short } = fastInvoiceTypes[type];
  const label = t(short.key, short.french);
  if (!mayChange) {
    return (
      <Text size="sm" c="dimmed">
        {label}
      </Text>
    );
  }
  return (
    <Menu position="top-start">
      <Menu.Target>
        <Button
          variant="subtle"
          color="gray"
          size="compact-sm"
          flex="none"
          title={t('settingsInvoice.fastInvoiceType', 'Un clic sur des actes, au pied de la fiche')}
          rightSection={<IconChevronDown size={14} />}
        >
          {label}
        </Button>
      </Menu.Target>
      <Menu.Dropdown>
        {Object.entries(fastInvoiceTypes).map(([fastInvoiceType, { name }]) => (
          <Menu.Item
            key={fastInvoiceType}
            rightSection={fastInvoiceType === type && <IconCheck size={14} />}
            onClick={() => save.mutate({ fastInvoiceType })}
          >
            {t(name.key, name.french)}
          </Menu.Item>
        ))}
      </Menu.Dropdown>
    </Menu>
  );
}
