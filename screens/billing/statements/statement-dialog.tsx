/*
 * Shows one CNS statement with its invoices and lets the user print it, correct its period, note
 * its payment or delete it. The main dialog keeps a single state that says which further dialog
 * stands over it; closing that one clears the state and leads back to the statement. The payment
 * dialog serves both a single invoice and the whole statement, depending on whether it is given a
 * line. The period dialog asks beforehand what new dates would change, and shows the answer under
 * its fields. The statement itself comes in as a prop and is not altered here.
 */
import { Anchor, Badge, Button, Checkbox, Group, Stack, Table, Text } from '@mantine/core';
import { IconPrinter } from '@tabler/icons-react';
import { keepPreviousData } from '@tanstack/react-query';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import {
  type CnsStatement,
  type CnsStatementLine,
  statementPayerKinds,
} from '#shared/billing/cns-statements.ts';
import { dayOfMoment, printedDay } from '#shared/dates.ts';
import { statementDetails, statementSummary } from '#shared/documents/cns-statement.ts';
import { joined, patientNameOf } from '#shared/documents/people.ts';
import { printable } from '#shared/documents/print.ts';
import { shownMatricule } from '#shared/patients/matricule.ts';
import { useAction, useAnswer } from '../../data/operations.ts';
import { DateField } from '../../ui/forms/date-field.tsx';
import { Form } from '../../ui/forms/form.tsx';
import { FormRow } from '../../ui/forms/form-row.tsx';
import { confirm } from '../../ui/pages/confirm.tsx';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { shownAmount } from '../history/amounts.ts';
import { useOutcome } from '../history/recorded-payments.ts';
import { SheetDialog } from '../print/sheet-dialog.tsx';

interface Props {
  statement: CnsStatement;
  onClose(): void;
}

/** A statement's invoices, with its two prints and its payment. */
export function StatementDialog({ statement, onClose }: Props) {
  const { t } = useTranslation();
  const { id, kind, from, to, invoices, total, left } = statement;
  // Says which further dialog is open, so there is at most one. A string names a dialog; a
  // statement line means the payment of that one invoice, told apart below by `typeof open ===
  // 'object'`. Undefined means none, and is no object either.
  const [open, setOpen] = useState<'summary' | 'details' | 'period' | 'payment' | CnsStatementLine>();
  const close = () => setOpen(undefined);
  const doctor = useAnswer('get-doctor', {});
  // Only the summary needs the accounts. Until they are there, its `by` is the accounts' own query
  // with the data taken out, so the sheet shows their loading or their failure and is not drawn
  // without them. After that `by` is the doctor's query. The first account with `is_cns` goes on
  // the page; if there is none, the summary is built with undefined.
  const accounts = useAnswer('get-doctor-bank-accounts', {});
  const remove = useAction('delete-cns-invoice', { done: t('cnsRelevesPage.deleted', 'Relevé supprimé.') });
  const askToRemove = async () => {
    const question = {
      title: t('cnsRelevesPage.sure', 'Supprimer ce relevé ?'),
      message: t(
        'cnsRelevesPage.deleteWarning',
        'Ses factures et leurs paiements sont conservés. Celles que la CNS n’a pas payées iront sur le prochain relevé.',
      ),
      yes: t('customInvoicesPage.delete', 'Supprimer'),
    };
    // Nothing is sent unless the user agrees.
    if (await confirm(question)) remove.mutate({ id });
  };
  // Used on the buttons and in the sheets' titles, where the id is added: statement 12 gives
  // "Relevé 12". That title is also the name of the saved PDF.
  const prints = {
    summary: t('cnsRelevesPage.releve', 'Relevé'),
    details: t('cnsRelevesPage.releveDetailed', 'Relevé détaillé'),
  };
  // `every` is true for an empty list, so the payment button checks the length before it speaks of
  // correcting a date; without invoices it is disabled as well. The rows in `left` come after the
  // total and get no `onPay`, which is how `Line` knows them.
  return (
    <Dialog
      onClose={onClose}
      size="wide"
      title={`${statementPayerKinds[kind].name} · ${printedDay(from)} – ${printedDay(to)}`}
    >
      <Stack>
        <Group gap="xs">
          {(['summary', 'details'] as const).map((print) => (
            <Button
              key={print}
              variant="default"
              leftSection={<IconPrinter size={16} />}
              onClick={() => setOpen(print)}
            >
              {prints[print]}
            </Button>
          ))}
          <Button variant="subtle" onClick={() => setOpen('period')}>
            {t('cnsRelevesPage.editReleveDates', 'Corriger la période')}
          </Button>
          <Button variant="subtle" color="red" onClick={askToRemove}>
            {t('customInvoicesPage.delete', 'Supprimer')}
          </Button>
          <Button ml="auto" data-autofocus disabled={!invoices.length} onClick={() => setOpen('payment')}>
            {invoices.length > 0 && invoices.every((line) => line.invoice_paid_by_cns_at)
              ? t('cnsRelevesPage.bulkRedate', 'Corriger la date du paiement')
              : t('cnsRelevesPage.bulkPaid', 'Noter le paiement du relevé')}
          </Button>
        </Group>
        <Table>
          <Table.Thead>
            <Table.Tr>
              <Table.Th>{t('dashboard.invoice', 'Facture')}</Table.Th>
              <Table.Th>{t('consultationsInvoices.patient', 'Patient')}</Table.Th>
              <Table.Th>{t('consultationsInvoices.matricule', 'Matricule')}</Table.Th>
              <Table.Th>{t('cnsRelevesPage.paidByCnsAt', 'Payée par la CNS le')}</Table.Th>
              <Table.Th ta="end">{t('dashboard.amount', 'Montant')}</Table.Th>
            </Table.Tr>
          </Table.Thead>
          <Table.Tbody>
            {invoices.map((line) => (
              <Line key={line.invoice_id} line={line} onPay={() => setOpen(line)} />
            ))}
            <Table.Tr fw={600}>
              <Table.Td colSpan={4}>
                {t('cnsRelevesPage.totalInvoices', 'Factures : {{number}}', { number: invoices.length })}
              </Table.Td>
              <Table.Td ta="end">{shownAmount(total)}</Table.Td>
            </Table.Tr>
            {left.map((line) => (
              <Line key={line.invoice_id} line={line} />
            ))}
          </Table.Tbody>
        </Table>
      </Stack>
      {open === 'details' && (
        <SheetDialog
          title={`${prints.details} ${id}`}
          by={doctor}
          htmlOf={(doctor) => printable(statementDetails(statement, doctor))}
          onClose={close}
        />
      )}
      {open === 'summary' && (
        <SheetDialog
          title={`${prints.summary} ${id}`}
          by={accounts.data ? doctor : { ...accounts, data: undefined }}
          htmlOf={(doctor) =>
            printable(
              statementSummary(statement, doctor, accounts.data?.find(({ is_cns }) => is_cns)?.details),
            )
          }
          onClose={close}
        />
      )}
      {open === 'period' && <PeriodDialog statement={statement} onClose={close} />}
      {open === 'payment' && <PaymentDialog statement={statement} onClose={close} />}
      {typeof open === 'object' && <PaymentDialog statement={statement} line={open} onClose={close} />}
    </Dialog>
  );
}

/** An invoice that has left the statement is only named: it counts in no sum. */
function Line({ line, onPay }: { line: CnsStatementLine; onPay?(): void }) {
  const { t } = useTranslation();
  // The keys are the values of `invoice_change`; a line without a change gets no badge.
  const changes = {
    left: t('cnsRelevesPage.left', 'Ne compte plus'),
    corrected: t('cnsRelevesPage.corrected', 'Actes corrigés depuis'),
  };
  // `onPay` decides more than the click: without it the row is dimmed, its badge is grey and the
  // payment cell stays empty. With it, the cell shows the day of payment, or the offer to note
  // one. A missing amount is shown as 0.
  return (
    <Table.Tr c={onPay ? undefined : 'dimmed'}>
      <Table.Td>
        {line.invoice_custom_number || line.invoice_id}{' '}
        {line.invoice_change && (
          <Badge variant="light" color={onPay ? 'yellow' : 'gray'}>
            {changes[line.invoice_change]}
          </Badge>
        )}
      </Table.Td>
      <Table.Td>{patientNameOf(line)}</Table.Td>
      <Table.Td>{shownMatricule(line.patient_matricule)}</Table.Td>
      <Table.Td>
        {onPay && (
          <Anchor component="button" type="button" onClick={onPay}>
            {printedDay(line.invoice_paid_by_cns_at) || t('customInvoicesPage.markPaid', 'Noter comme payée')}
          </Anchor>
        )}
      </Table.Td>
      <Table.Td ta="end">{shownAmount(line.invoice_total_amount ?? 0)}</Table.Td>
    </Table.Tr>
  );
}

/** Asks for the day on which the CNS paid one invoice, or all of the statement that are still open. */
function PaymentDialog({ statement, line, onClose }: Props & { line?: CnsStatementLine }) {
  const { t } = useTranslation();
  const paid = statement.invoices.filter((each) => each.invoice_paid_by_cns_at);
  // With 2 of 3 invoices paid this is false. It would be true for a statement without invoices,
  // but the button that leads here is disabled then.
  const isAllPaid = paid.length === statement.invoices.length;
  // A single invoice starts with its own day of payment. A fully paid statement starts with the
  // day of its first invoice, even if the others differ. A partly paid one suggests none of the
  // days already noted.
  const [time, setTime] = useState<string | null>(
    dayOfMoment((line ?? (isAllPaid ? paid[0] : undefined))?.invoice_paid_by_cns_at),
  );
  // Tells the action whether days already noted are replaced too. With 0 of 3 paid it is false and
  // the checkbox is hidden; with 2 of 3 it is false and the user may tick it; with 3 of 3 it is
  // true and hidden, as there is nothing but noted days to change.
  const [redate, setRedate] = useState(isAllPaid);
  const outcome = useOutcome(t('cnsRelevesPage.paid', 'Paiement noté.'));
  // Reports how many invoices were changed, then closes. It runs only on success, so after a
  // failure the dialog stays open with the chosen day.
  const tell = (changes = 0) => {
    outcome.onSuccess({ changes });
    onClose();
  };
  const payOne = useAction('change-invoice-paid-by-cns-at', { onSuccess: ({ changes }) => tell(changes) });
  // This action gives its count as `updated`, the single one as `changes`; `tell` takes either.
  const payAll = useAction('bulk-change-invoices-paid-by-cns-at', {
    onSuccess: ({ updated }) => tell(updated),
  });
  // The promise is returned so that the form can follow the saving. `time!` only quiets the
  // compiler: it relies on the required field to hold back an empty day. `cns_invoice_id` is the
  // statement's id, not an invoice's.
  const pay = () =>
    line
      ? payOne.mutateAsync({ id: line.invoice_id!, time: time! })
      : payAll.mutateAsync({ cns_invoice_id: statement.id, time: time!, redate });
  return (
    <Dialog onClose={onClose} title={t('cnsRelevesPage.payment', 'Paiement de la CNS')}>
      <Form submit={t('ui.save', 'Enregistrer')} onSubmit={pay} onCancel={onClose}>
        <DateField
          data-autofocus
          required
          means="last"
          label={t('cnsRelevesPage.paidByCnsAt', 'Payée par la CNS le')}
          value={time}
          onChange={setTime}
        />
        {!line && paid.length > 0 && !isAllPaid && (
          <Checkbox
            label={t('cnsRelevesPage.redate', 'Changer aussi les dates déjà notées')}
            checked={redate}
            onChange={(event) => setRedate(event.currentTarget.checked)}
          />
        )}
      </Form>
    </Dialog>
  );
}

function PeriodDialog({ statement, onClose }: Props) {
  const { t } = useTranslation();
  // Both fields start from the statement's period cut down to days. They are read once, when the
  // dialog opens; later edits live here until they are saved.
  const [from, setFrom] = useState<string | null>(dayOfMoment(statement.from));
  const [to, setTo] = useState<string | null>(dayOfMoment(statement.to));
  // Closes only after a successful change, and leads back to the statement.
  const save = useAction('change-releve-dates', { onSuccess: onClose });
  // The effect is asked for only when both days are set and in order, so a half-filled or reversed
  // period sends no question. The days are compared as strings, which works as long as the year
  // comes first, then month and day: '2024-03-01' is before '2024-03-31'. The end field also gets
  // the start as its lower bound.
  return (
    <Dialog onClose={onClose} title={t('cnsRelevesPage.editReleveDates', 'Corriger la période')}>
      <Form
        submit={t('ui.save', 'Enregistrer')}
        onSubmit={() => save.mutateAsync({ id: statement.id, from_at: from!, to_at: to! })}
        onCancel={onClose}
      >
        <FormRow>
          <DateField
            means="last"
            data-autofocus
            required
            label={t('taxesPage.startDate', 'Date début')}
            value={from}
            onChange={setFrom}
          />
          <DateField
            means="lastOrSoon"
            required
            after={from ?? undefined}
            label={t('taxesPage.endDate', 'Date fin')}
            value={to}
            onChange={setTo}
          />
        </FormRow>
        {from && to && from <= to && <PeriodEffect id={statement.id} from_at={from} to_at={to} />}
      </Form>
    </Dialog>
  );
}

/** Says beforehand which invoices move. Its place stays while it loads. */
function PeriodEffect(period: { id: number; from_at: string; to_at: string }) {
  const { t } = useTranslation();
  // The period is the question's input, so a changed day asks anew. Meanwhile the previous answer
  // stays on screen, which may for a moment belong to the former dates.
  const effect = useAnswer('get-releve-dates-effect', period, { placeholderData: keepPreviousData }).data;
  // Before the first answer, a space that does not collapse holds the line's height, so the form
  // does not jump.
  if (!effect) return <Text size="sm">&nbsp;</Text>;
  const { added, released } = effect;
  // `count` picks the singular or the plural. With 1 added and 3 released, both sentences appear,
  // the first in the singular; with 2 added and 0 released, only the first is left.
  const parts = [
    added > 0
      ? t('cnsRelevesPage.periodAdds', {
          defaultValue_one: '{{count}} facture s’ajoute au relevé.',
          defaultValue_other: '{{count}} factures s’ajoutent au relevé.',
          count: added,
        })
      : '',
    released > 0
      ? t('cnsRelevesPage.periodReleases', {
          defaultValue_one: '{{count}} facture en sort et ira sur le prochain.',
          defaultValue_other: '{{count}} factures en sortent et iront sur le prochain.',
          count: released,
        })
      : '',
  ];
  // Two zeros leave nothing to join, and the empty result gives way to the sentence that the
  // invoices stay the same.
  return (
    <Text size="sm">
      {joined(' ', ...parts) || t('cnsRelevesPage.periodSame', 'Les factures du relevé restent les mêmes.')}
    </Text>
  );
}
