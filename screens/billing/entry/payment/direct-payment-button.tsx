/*
 * Draws a split button that reports a transport through `onChoose`: the main part passes the one
 * last used for the window's doctor, the menu whichever item is clicked. It stores nothing itself,
 * so the choice is remembered only if something else calls `lastPidVariant.set`.
 */
import { Button, Menu } from '@mantine/core';
import { IconCheck, IconChevronDown } from '@tabler/icons-react';
import { use } from 'react';
import { useTranslation } from 'react-i18next';
import type { PidVariant } from '#shared/billing/invoices/invoice-steps.ts';
import { WindowDoctor } from '../../../data/operations.ts';
import { lastPidVariant, pidVariantNames } from './direct-payment.ts';

/** Starts a direct payment by the transport last used; its menu offers the others. */
export function DirectPaymentButton(props: {
  label: string;
  shortcut?: string;
  onChoose(variant: PidVariant): void;
}) {
  const { label, shortcut, onChoose } = props;
  const { t } = useTranslation();
  const doctor = use(WindowDoctor);
  // Read from the storage at each render and not kept as state, so a newly stored transport shows
  // here only after the next render. With nothing stored it is 'soap-v2', which the menu then
  // ticks.
  const last = lastPidVariant.get(doctor);
  return (
    <Button.Group>
      <Button variant="default" title={shortcut} onClick={() => onChoose(last)}>
        {label}
      </Button>
      <Menu position="bottom-end">
        <Menu.Target>
          <Button
            variant="default"
            px="xs"
            aria-label={t('invoiceStep1.pidVariant', 'Voie du paiement direct')}
          >
            <IconChevronDown size={14} />
          </Button>
        </Menu.Target>
        <Menu.Dropdown>
          {Object.entries(pidVariantNames).map(([variant, { key, french }]) => (
            <Menu.Item
              key={variant}
              rightSection={variant === last && <IconCheck size={14} />}
              onClick={() => onChoose(variant as PidVariant)}
            >
              {t(key, french)}
            </Menu.Item>
          ))}
        </Menu.Dropdown>
      </Menu>
    </Button.Group>
  );
}
