/*
 * Renders the bar below the acts: notes, the number of acts, their total and the buttons that lead
 * on. The acts come in from the step that owns them, and control goes back to it through `goOn`
 * and `retry`. The notes give way to one another: a problem hides the message about stale prices,
 * and either of them hides the note about the sample list. That last note reads its own data and
 * keeps its own dialog state.
 */
import { Anchor, Button, Group, Text } from '@mantine/core';
import { type ReactNode, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { type CnsCodeLine, totalOf } from '#shared/billing/act-line.ts';
import type { PidVariant } from '#shared/billing/invoices/invoice-steps.ts';
import { useAnswer } from '../../data/operations.ts';
import { usePermission } from '../../shell/context.ts';
import { MainAction } from '../../ui/pages/main-action.tsx';
import { shownAmount } from '../history/amounts.ts';
import { NomenclatureModal } from '../nomenclature-modal.tsx';
import { DirectPaymentButton } from './payment/direct-payment-button.tsx';
import { useHasDirectPayment } from './payment/has-direct-payment.ts';
import classes from './steps.module.css';

/** The total and the next step, always in view. */
export function EntryFooter({
  acts,
  warning,
  problem,
  staleTables,
  goOn,
  retry,
}: {
  /**
   * `EntryStep` passes only its filled lines, so a blank row adds nothing to the count. Without
   * acts the count disappears, but the total still shows.
   */
  acts: readonly CnsCodeLine[];
  /**
   * Stays visible beside a problem, since it can hold the wait for the distance, which the user
   * must be able to stop.
   */
  warning: ReactNode;
  /** Why the invoice can't continue. */
  problem: string | null;
  /** Set when the prices come from an earlier read, because the last one failed. */
  staleTables: Error | null;
  /** Goes to the direct payment by that transport, or else to the classic one. */
  goOn(variant?: PidVariant): void;
  /**
   * Offered here only while earlier prices are still in use. Without any prices, `EntryStep` shows
   * the failure itself and passes null as `staleTables`.
   */
  retry(): void;
}) {
  // `useHasDirectPayment` in the JSX below is a hook too, so it must not move behind a condition.
  const { t } = useTranslation();
  return (
    <footer className={classes.footer}>
      <div className={classes.notes}>
        {warning}
        {problem && (
          <Text c="var(--mantine-color-error)" role="alert">
            {problem}
          </Text>
        )}
        {!problem && staleTables && (
          <Text c="dimmed" role="status">
            {t(
              'invoiceStep1.staleTables',
              'Les tarifs n’ont pas pu être relus ; les derniers connus restent utilisés.',
            )}{' '}
            <Anchor component="button" type="button" onClick={retry}>
              {t('ui.retry', 'Réessayer')}
            </Anchor>
          </Text>
        )}
        {!problem && !staleTables && <SampleNote />}
      </div>
      <span className={classes.count}>
        {acts.length > 0 &&
          `${acts.length} ${t('invoiceStep1.acts', { count: acts.length, defaultValue_one: 'acte', defaultValue_other: 'actes' })}`}
      </span>
      <output className={classes.total} aria-label={t('invoiceStep1.total', 'Total')}>
        {shownAmount(totalOf(acts))} €
      </output>
      <MainAction>
        <Group gap="sm" wrap="nowrap">
          {useHasDirectPayment() && (
            <DirectPaymentButton
              label={t('invoiceStep1.directPayment', 'Paiement direct')}
              shortcut={t('invoiceStep1.directPaymentKeys', 'Ctrl + Entrée')}
              onChoose={goOn}
            />
          )}
          <Button onClick={() => goOn()}>{t('invoiceStep1.toPayment', 'Passer au paiement')}</Button>
        </Group>
      </MainAction>
    </footer>
  );
}

/** Shown until the practice loads the official list of acts. */
function SampleNote() {
  const { t } = useTranslation();
  // Undefined until the answer arrives, so the note doesn't flash up during loading.
  const isSample = useAnswer('get-nomenclature', {}).data?.sample;
  const mayLoad = usePermission('settings.access');
  // The dialog lives inside the note: when the answer stops being a sample, or a problem takes the
  // note's place, the dialog goes with it.
  const [isLoading, setLoading] = useState(false);
  if (!isSample) return null;
  return (
    <Text c="dimmed">
      {t('invoiceStep1.sample', 'Les actes et leurs prix sont des exemples.')}{' '}
      {mayLoad && (
        <Anchor component="button" type="button" onClick={() => setLoading(true)}>
          {t('invoiceStep1.loadOfficial', 'Charger la liste officielle')}
        </Anchor>
      )}
      {isLoading && <NomenclatureModal onClose={() => setLoading(false)} />}
    </Text>
  );
}
