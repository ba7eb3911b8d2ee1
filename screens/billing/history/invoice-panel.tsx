/*
 * Shows one selected history row in a side panel. InvoicePanel asks for the row by its key, and
 * the ids in the answer decide which sections follow: refused acts, an estimate, a preview or a
 * full invoice. Everything above those sections is drawn from the row alone. InvoiceDetails and
 * PreviewActs make a second request for the document behind the row, so the heading and amounts
 * stand before that document arrives. Amounts come from the row in cents.
 */
import { Alert, Anchor, CloseButton, Group, Stack, Text, Title } from '@mantine/core';
import { keepPreviousData } from '@tanstack/react-query';
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { readInvoiceData } from '#shared/billing/invoices/invoice-data.ts';
import type { HistoryKey, InvoiceHistoryRow } from '#shared/billing/invoices/invoice-history.ts';
import { printedDay } from '#shared/dates.ts';
import { patientNameOf } from '#shared/documents/people.ts';
import { useAnswer } from '../../data/operations.ts';
import { useOpenPatient } from '../../patients/current-patient.ts';
import { usePermission } from '../../shell/context.ts';
import { Slots } from '../../shell/extensions.tsx';
import { SidePanel } from '../../ui/pages/layouts.tsx';
import { Answered, Empty } from '../../ui/pages/states.tsx';
import { EstimateDetails } from '../estimates/estimate-details.tsx';
import { memoireSending } from '../memoire-points.ts';
import { shownAmount } from './amounts.ts';
import { ChildInvoice } from './child-invoice.tsx';
import { CnsIds, ConvertToDirectPayment } from './direct-payment-facts.tsx';
import classes from './history.module.css';
import { useInvoiceNumber } from './history-rows.ts';
import { ActList, InvoiceActs } from './invoice-acts.tsx';
import { InvoiceChanges } from './invoice-changes.tsx';
import { InvoiceFacts } from './invoice-facts.tsx';
import { InvoicePayments } from './invoice-payments.tsx';
import { StatusMark } from './status-mark.tsx';
import { unpaid } from './status-tabs.tsx';

interface Props {
  /**
   * The request takes a list of keys, so this single key is wrapped in an array and the first row
   * of the answer is the one shown.
   */
  historyKey: HistoryKey;
  /** What can be done with the row. */
  actions: ReactNode;
  /**
   * Called by Escape and by the heading's close button. The panel holds no open state, so it stays
   * until the caller stops rendering it.
   */
  onClose(): void;
  /** Lists all that this patient was billed. */
  onListPatient(patientId: number): void;
}

/** The details of the selected row, beside the list. It follows the arrow keys. */
export function InvoicePanel({ historyKey, actions, onClose, onListPatient }: Props) {
  const { t } = useTranslation();
  // While the next key loads, the former row stays in place, so moving through the list doesn't
  // blank the panel. For that moment the row can be older than historyKey, which is why the
  // sections below take their ids from the row.
  const rows = useAnswer('get-invoice-rows', { keys: [historyKey] }, { placeholderData: keepPreviousData });
  return (
    <SidePanel
      className={classes.panel}
      aria-label={t('invoiceHistory.panel', 'Détails')}
      onKeyDown={({ key, target, currentTarget }) => {
        // Escape closes only an open calendar or list, not the panel too.
        const field = target as HTMLElement;
        // React passes key events up from dialogs rendered in a portal, though their DOM nodes lie
        // outside the panel. The contains test leaves those alone, so Escape in such a dialog
        // doesn't close the panel behind it. An open Mantine list marks its field with
        // data-expanded.
        if (key === 'Escape' && currentTarget.contains(field) && !field.dataset.expanded) onClose();
      }}
    >
      <Answered
        by={rows}
        empty={<Empty>{t('invoiceHistory.gone', 'Cette facture a été supprimée définitivement.')}</Empty>}
      >
        {([row]) =>
          row && (
            <Stack gap="lg">
              <Heading row={row} onClose={onClose} />
              <div data-actions>{actions}</div>
              <PatientLinks row={row} onListPatient={onListPatient} />
              <Amounts row={row} />
              {row.pid_history_id && <RefusedActs data={row.invoice_data} />}
              {row.estimation_id && <EstimateDetails id={row.estimation_id} />}
              {row.invoice_preview_id && <PreviewActs id={row.invoice_preview_id} />}
              {row.invoice_id && !row.pid_history_id ? (
                <InvoiceDetails key={row.invoice_id} row={row} />
              ) : null}
            </Stack>
          )
        }
      </Answered>
    </SidePanel>
  );
}

/**
 * Mounted just for rows with an invoice_id and no pid_history_id, which is what the non-null
 * assertion below rests on. The caller keys it by invoice id, so React builds it anew for another
 * invoice, and a payment day chosen for one can't carry over to the next.
 */
function InvoiceDetails({ row }: { row: InvoiceHistoryRow }) {
  // Payments and facts don't wait for this answer: the accident is simply undefined until it
  // arrives. The parts inside Answered need the document itself. ChildInvoice appears for an
  // unpaid status, but also once a child exists, so a linked invoice stays visible after its
  // parent is paid.
  const invoice = useAnswer('get-invoice', { id: row.invoice_id! });
  return (
    <>
      <InvoicePayments row={row} />
      <Slots point={memoireSending} props={{ row }} />
      <InvoiceFacts row={row} accident={readInvoiceData(invoice.data?.invoice_data)?.accident} />
      <Answered by={invoice}>
        {(document) => (
          <>
            <InvoiceActs row={row} document={document} />
            {(unpaid.includes(row.invoice_status) || row.invoice_child_id !== null) && (
              <ChildInvoice parent={document} />
            )}
            {row.invoice_is_pid === 1 && <CnsIds invoice={document} />}
            {isConvertible(row) && <ConvertToDirectPayment invoice={document} />}
            <InvoiceChanges changes={document.invoice_changes_history} />
          </>
        )}
      </Answered>
    </>
  );
}

/**
 * One recorded payment, from the patient or from the CNS, is enough to rule the conversion out, as
 * is deletion or being a direct payment already.
 */
const isConvertible = (row: InvoiceHistoryRow) =>
  !row.invoice_is_pid &&
  row.invoice_status !== 'deleted' &&
  !row.invoice_paid_by_patient_at &&
  !row.invoice_paid_by_cns_at;

/**
 * A component of its own because a hook can't be called conditionally: the request is made just
 * for rows that have a preview id.
 */
function PreviewActs({ id }: { id: number }) {
  const preview = useAnswer('get-invoice-preview', { id });
  return <Answered by={preview}>{({ invoice_data }) => <ActList data={invoice_data} />}</Answered>;
}

/** What the CNS wouldn't pay at once, and why. */
function RefusedActs({ data }: { data: string | null }) {
  // Data that is null or lists no anomalies gives an empty array, and the alert is left out while
  // the acts are still listed. An anomaly with an empty motif shows its code instead.
  const anomalies = readInvoiceData(data)?.anomalies ?? [];
  return (
    <>
      {anomalies.length > 0 && (
        <Alert color="red">
          {anomalies.map(({ id, code, motif }) => (
            <div key={`${code} ${id}`}>{motif || code}</div>
          ))}
        </Alert>
      )}
      <ActList data={data} />
    </>
  );
}

function Heading({ row, onClose }: { row: InvoiceHistoryRow; onClose(): void }) {
  const { t } = useTranslation();
  const { numberOf } = useInvoiceNumber();
  // A row without a number is titled with the day it was created.
  const number = numberOf(row);
  return (
    <div>
      <Group justify="space-between" wrap="nowrap">
        <Title order={2}>
          {number
            ? t('invoiceHistory.invoiceNumber', 'Facture {{number}}', { number })
            : printedDay(row.invoice_created_at)}
        </Title>
        <CloseButton aria-label={t('invoiceHistory.closePanel', 'Fermer')} onClick={onClose} />
      </Group>
      <StatusMark status={row.invoice_status} row={row} />
    </div>
  );
}

function PatientLinks({ row, onListPatient }: { row: InvoiceHistoryRow } & Pick<Props, 'onListPatient'>) {
  const { t } = useTranslation();
  const openPatient = useOpenPatient();
  // The permission decides whether the name is a link or plain text. The link to the patient's
  // other invoices is there either way.
  const mayOpen = usePermission('patients.profile');
  const name = patientNameOf(row);
  return (
    <div>
      {mayOpen ? (
        <Anchor component="button" type="button" fw={600} onClick={() => openPatient(row.patient_id)}>
          {name}
        </Anchor>
      ) : (
        <Text span fw={600}>
          {name}
        </Text>
      )}
      <br />
      <Anchor component="button" type="button" size="sm" onClick={() => onListPatient(row.patient_id)}>
        {t('invoiceHistory.ofPatient', 'Toutes ses factures')}
      </Anchor>
    </div>
  );
}

function Amounts({ row }: { row: InvoiceHistoryRow }) {
  const { t } = useTranslation();
  const { invoice_total_amount: total, invoice_due_amount: due, invoice_status: status } = row;
  // Received and due make sense only for a real invoice that still stands, so estimates, previews,
  // deleted and failed rows show the total alone. What was received is derived: a total of 12000
  // and 4500 due give 7500 cents. React writes data-due as "true" or "false", so a style has to
  // test its value, not its presence.
  const isOwed = row.invoice_id !== null && status !== 'deleted' && status !== 'pid_failed';
  return (
    <dl className={classes.amounts}>
      <dt>{t('columnsConfig.totalAmount', 'Total')}</dt>
      <dd>{shownAmount(total)} €</dd>
      {isOwed && (
        <>
          <dt>{t('invoiceHistory.received', 'Reçu')}</dt>
          <dd>{shownAmount(total - due)} €</dd>
          <dt>{t('columnsConfig.dueAmount', 'Reste dû')}</dt>
          <dd data-due={due > 0}>{shownAmount(due)} €</dd>
        </>
      )}
    </dl>
  );
}
