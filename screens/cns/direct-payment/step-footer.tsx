/*
 * Derives from the current invoice the state for another way to go on, and leaves the navigation
 * to the host. A classic invoice goes out through onClassic, another transport through go. The
 * error report stands apart from both: it changes nothing in the invoice and only notifies the
 * user of its result.
 */
import { Button, Group, Menu } from '@mantine/core';
import { IconChevronDown } from '@tabler/icons-react';
import { useTranslation } from 'react-i18next';
import {
  pidVariantFlags,
  pidVariantOf,
  pidVariants,
  withAllActs,
} from '#shared/billing/invoices/invoice-steps.ts';
import { pidVariantNames } from '../../billing/entry/payment/direct-payment.ts';
import type { DirectPaymentHost } from '../../billing/entry/payment/direct-payment-point.ts';
import { keepPaymentKeys } from '../../billing/entry/payment/payment-keys.ts';
import { notifySuccess, notifyWarning } from '../../data/notifications.ts';
import { useAction } from '../../data/operations.ts';

/** The ways out of a direct payment that hasn't been made. */
export function InvoiceStepFooter({
  state,
  go,
  onClassic,
  offersTransports,
}: DirectPaymentHost & { offersTransports?: boolean }) {
  const { t } = useTranslation();
  const toClassic = () => {
    // The classic invoice gets its acts in this one list, as codesNotCNS is handed over empty.
    // Acts whose number is the text "0" are left out.
    const codesCNS = withAllActs(state).codesCNS?.filter(({ number }) => number !== '0');
    void keepPaymentKeys(async () => {
      onClassic({ ...state, codesCNS, codesNotCNS: [], v2: true });
      return true;
    });
  };
  // An invoice that is being converted has no button for a classic one. The menu leaves out the
  // current variant; the others call go without a key, which leads to a simulation and not to a
  // payment, and the flags are spread last so that they override those in the state.
  return (
    <Group gap="sm">
      {!state.convertInvoiceId && (
        <Button variant="default" onClick={toClassic}>
          {t('commonButtons.classique', 'Faire une facture classique')}
        </Button>
      )}
      {offersTransports && (
        <Menu position="top-start">
          <Menu.Target>
            <Button variant="subtle" rightSection={<IconChevronDown size={14} />}>
              {t('invoicePIDStep2.otherTransport', 'Essayer une autre voie')}
            </Button>
          </Menu.Target>
          <Menu.Dropdown>
            {pidVariants
              .filter((variant) => variant !== pidVariantOf(state))
              .map((variant) => (
                <Menu.Item key={variant} onClick={() => go({ ...state, ...pidVariantFlags(variant) })}>
                  {t(pidVariantNames[variant].key, pidVariantNames[variant].french)}
                </Menu.Item>
              ))}
          </Menu.Dropdown>
        </Menu>
      )}
      <SendErrorReport />
    </Group>
  );
}

/**
 * An answer without an error can still say that nothing was sent. That case and a failed request
 * give the same warning, so success is announced only when sent is true.
 */
export function SendErrorReport() {
  const { t } = useTranslation();
  const failed = () => notifyWarning(t('errors.reportNotSent', 'Échec de l’envoi du rapport.'));
  const report = useAction('report-last-pid-request-response', {
    onSuccess: ({ sent }) =>
      sent ? notifySuccess(t('errors.reportSent', 'Rapport envoyé avec succès.')) : failed(),
    onError: failed,
  });
  return (
    <Button variant="subtle" ml="auto" loading={report.isPending} onClick={() => report.mutate({})}>
      {t('errors.sendErrorReport', 'Envoyer un rapport d’erreur')}
    </Button>
  );
}
