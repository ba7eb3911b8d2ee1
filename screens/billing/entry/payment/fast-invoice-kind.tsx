/*
 * Shows which fast invoice type applies: as dimmed text, or as the button of a menu for users who
 * may change the settings. No choice is held here. A click in the menu sends the type to the
 * settings action, while the label and the check mark follow the `type` prop, so they change once
 * the parent passes a new one.
 */
import { Button, Menu, Text } from '@mantine/core';
import { IconCheck, IconChevronDown } from '@tabler/icons-react';
import { useTranslation } from 'react-i18next';
import { useAction } from '../../../data/operations.ts';
import { usePermission } from '../../../shell/context.ts';
import { type FastInvoiceTypeName, fastInvoiceTypes, useFastInvoiceTypes } from './fast-invoice-types.ts';

/** Says beside the acts what a click on them prepares. Whoever may change the settings can choose it here. */
export function FastInvoiceKind({ type }: { type: FastInvoiceTypeName }) {
  const { t } = useTranslation();
  const mayChange = usePermission('settings.access');
  const save = useAction('change-billing-settings');
  // The three direct payment types share one short text, so PIDv2 and PIDv3Docker both read
  // "Paiement direct" here. The menu uses the long names, which tell them apart.
  const { short } = fastInvoiceTypes[type];
  // Called without the stored setting, so its `type` would be that of a missing choice and is left
  // out. `offered` doesn't depend on the setting: without direct payment it is Classicv2 and
  // Prefacture, the two that have no variant.
  const { offered } = useFastInvoiceTypes();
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
        {offered.map((fastInvoiceType) => (
          <Menu.Item
            key={fastInvoiceType}
            rightSection={fastInvoiceType === type && <IconCheck size={14} />}
            onClick={() => save.mutate({ fastInvoiceType })}
          >
            {t(fastInvoiceTypes[fastInvoiceType].name.key, fastInvoiceTypes[fastInvoiceType].name.french)}
          </Menu.Item>
        ))}
      </Menu.Dropdown>
    </Menu>
  );
}
