/*
 * Shows the acts read-only, one row each with day, fast text, label, quantity and price, above a
 * footer with their total. The rows come from `acts` alone; the fetched code table serves just to
 * decide whether the notice about sample prices appears below.
 */
import { Paper, Table, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { type CnsCodeLine, quantityOf, totalOf } from '#shared/billing/act-line.ts';
import { findCnsCode } from '#shared/billing/codes/cns-codes.ts';
import { fastTextOf } from '#shared/billing/fast-text.ts';
import { printedDay } from '#shared/dates.ts';
import { cents } from '#shared/money.ts';
import { cachedForGood, useAnswer } from '../../../data/operations.ts';
import { shownAmount } from '../../history/amounts.ts';
import classes from '../payment/payment-step.module.css';

/** The acts that are about to be billed, for a last look. */
export function BilledActs({ acts }: { acts: readonly CnsCodeLine[] }) {
  const { t } = useTranslation();
  // Undefined until the answer arrives. The acts are drawn meanwhile, and the sample notice can
  // only join them afterwards.
  const codes = useAnswer('fetch-cns-codes-indexed-by-code-data', {}, cachedForGood).data;
  // The doctor's own acts have his prices, whichever list is in use.
  const isSample = codes && acts.some(({ code }) => findCnsCode(codes, code)?.sample);
  // A quantity shows from 2 upwards: 3 gives "× 3", while 1 yields `false`, which React draws as
  // an empty cell. The total's heading spans four columns so that its amount stands under the
  // fifth, the prices; a new column must change that span too.
  return (
    <div className={classes.billed}>
      <Paper className={classes.acts}>
        <Table aria-label={t('invoiceLines.label', 'Actes')} horizontalSpacing="md">
          <Table.Tbody>
            {acts.map((act) => (
              <Table.Tr key={act.uuid}>
                <Table.Td c="dimmed">{printedDay(act.dateOfService)}</Table.Td>
                <Table.Th scope="row">{fastTextOf([act])}</Table.Th>
                <Table.Td className={classes.label}>{act.desc}</Table.Td>
                <Table.Td ta="end">{quantityOf(act) > 1 && `× ${act.number}`}</Table.Td>
                <Table.Td ta="end">{shownAmount(cents(act.tarif))} €</Table.Td>
              </Table.Tr>
            ))}
          </Table.Tbody>
          <Table.Tfoot>
            <Table.Tr>
              <Table.Th scope="row" colSpan={4}>
                {t('invoiceStep1.total', 'Total')}
              </Table.Th>
              <Table.Th ta="end">{shownAmount(totalOf(acts))} €</Table.Th>
            </Table.Tr>
          </Table.Tfoot>
        </Table>
      </Paper>
      {isSample && (
        <Text c="dimmed">{t('invoiceStep1.sample', 'Les actes et leurs prix sont des exemples.')}</Text>
      )}
    </div>
  );
}
