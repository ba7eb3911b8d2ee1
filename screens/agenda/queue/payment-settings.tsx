/*
 * Offers the queue's payment settings in a popover, to users who have the permission for settings.
 * The selected values are read from `billing` and a choice is sent to a save action, with no copy
 * kept here, so a radio moves once `billing` carries the new value. Which types can be chosen is
 * decided in `useQueueBilling`; this component only names them.
 */
import { ActionIcon, Popover, Radio, Stack } from '@mantine/core';
import { IconAdjustments } from '@tabler/icons-react';
import { useTranslation } from 'react-i18next';
import { pidVariantNames } from '../../billing/entry/payment/direct-payment.ts';
import { useAction } from '../../data/operations.ts';
import { usePermission } from '../../shell/context.ts';
import { pidTypes, type QueueBilling } from './queue-billing.ts';

/** What a click on a paying patient's acts starts, and which acts the front desk is offered. */
export function PaymentSettings({ billing }: { billing: QueueBilling }) {
  const { t } = useTranslation();
  // This action is given a key as well as a value, because a doctor's window and a practice's
  // window store their types apart. The action for the buttons takes a value alone, and its choice
  // is shown only for a practice.
  const saveType = useAction('save-queue-fast-invoice-type');
  const saveButtons = useAction('save-queue-payment-buttons');
  const maySet = usePermission('settings.access');
  const label = t('calendar.queue.paymentSettings', 'Réglages du paiement');
  // Looked up by invoice type when the radios are drawn. A type added to `billing.types` needs a
  // name here or in the loop below, or its radio has no label.
  const names: Record<string, string> = {
    Classicv2: t('calendar.queue.typeClassic', 'Mémoire d’honoraires'),
    Classic: t('calendar.queue.typeClassicOld', 'Mémoire d’honoraires, ancien format'),
    Prefacture: t('calendar.queue.typePrefacture', 'Préfacture pour l’accueil'),
  };
  // Adds one name for each direct payment. For example, 'PIDv2' maps to 'soap-v2', and the name of
  // that variant follows the common words for direct payment.
  for (const [type, variant] of Object.entries(pidTypes)) {
    const { key, french } = pidVariantNames[variant];
    names[type] = `${t('calendar.queue.typePid', 'Paiement direct')} · ${t(key, french)}`;
  }
  // Stands after the hooks, since React needs the same hooks to be called on every render.
  if (!maySet) return null;
  return (
    <Popover position="bottom-end" shadow="md" trapFocus returnFocus>
      <Popover.Target>
        <ActionIcon aria-label={label} title={label}>
          <IconAdjustments size={18} />
        </ActionIcon>
      </Popover.Target>
      <Popover.Dropdown>
        <Radio.Group
          label={t('calendar.queue.fastInvoiceType', 'Un clic sur des actes prépare')}
          value={billing.type}
          onChange={(value) => saveType.mutate({ key: billing.typeKey, value })}
        >
          <Stack gap="xs" mt="xs">
            {billing.types.map((type) => (
              <Radio key={type} value={type} label={names[type]} />
            ))}
          </Stack>
        </Radio.Group>
        {billing.isPractice && (
          <Radio.Group
            mt="md"
            label={t('calendar.queue.paymentButtons', 'Actes proposés')}
            value={billing.buttonsType}
            onChange={(value) => saveButtons.mutate({ value: value as typeof billing.buttonsType })}
          >
            <Stack gap="xs" mt="xs">
              <Radio value="prefactures" label={t('calendar.queue.prefactures', 'Préfactures')} />
              <Radio
                value="topCnsCodes"
                label={t('calendar.queue.frequentActs', 'Actes fréquents et modèles')}
              />
            </Stack>
          </Radio.Group>
        )}
      </Popover.Dropdown>
    </Popover>
  );
}
