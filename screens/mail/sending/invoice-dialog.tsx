import { Button, Checkbox, Group, Progress, ScrollArea, Stack, Table, Text } from '@mantine/core';
import { useQuery } from '@tanstack/react-query';
import { type ReactNode, useEffect, useId, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { InvoiceHistoryRow } from '#shared/billing/invoices/invoice-history.ts';
import { printedDay } from '#shared/dates.ts';
import { doctorName, joined } from '#shared/documents/people.ts';
import type { InvoiceEmailEligibility } from '#shared/mail/invoice-emails.ts';
import { fillTemplate } from '#shared/mail/templates.ts';
import type { InvoiceEmailProps } from '../../billing/email-points.ts';
import { shownAmount } from '../../billing/history/amounts.ts';
import { useInvoiceNumber } from '../../billing/history/history-rows.ts';
import { useRequest } from '../../data/operations.ts';
import { ExplainedError } from '../../data/refusals.ts';
import { Dialog } from '../../ui/dialog.tsx';
import { Answered } from '../../ui/states.tsx';
import { useUnsaved } from '../../ui/unsaved.ts';
import { Detail, MailFailure } from '../failure.tsx';
import { type InvoiceEmailOutcome, sendInTurn } from './invoice-run.ts';
import { SenderNotice } from './sender-notice.tsx';
import { invoiceEmailKindLabel, skipReasonText } from './words.ts';

const MOST_AT_ONCE = 500;

type Request = ReturnType<typeof useRequest>;
type Prepared = Awaited<ReturnType<typeof prepare>>;

/** Mails the selected invoices and reminders: first who gets what, then the progress and each outcome. */
export function InvoiceEmailSendDialog(props: InvoiceEmailProps) {
  const { t } = useTranslation();
  const request = useRequest();
  const [isSending, setSending] = useState(false);
  const tooMany = t('invoiceEmails.send.tooMany', 'Choisissez au plus {{most}} factures à la fois.', {
    most: MOST_AT_ONCE,
  });
  // Asked once and never refetched: the list must hold still while it is sent.
  const prepared = useQuery({
    queryKey: ['invoice-email-run', useId()],
    queryFn: () =>
      props.invoiceIds.length > MOST_AT_ONCE
        ? Promise.reject(new ExplainedError(tooMany))
        : prepare(request, props.invoiceIds),
    gcTime: 0,
  });
  const [held, hold] = useState<Prepared>();
  if (prepared.data && !held) hold(prepared.data);
  return (
    <Dialog
      size="wide"
      title={t('invoiceEmails.send.title', 'Envoyer par e-mail')}
      onClose={isSending ? undefined : props.onClose}
    >
      <Answered by={{ ...prepared, data: held }}>
        {(found) =>
          found.sender && !found.sender.smtpMissing ? (
            <Run {...props} {...{ isSending, setSending }} prepared={found} />
          ) : (
            <SenderNotice email={found.sender?.email} onClose={props.onClose} />
          )
        }
      </Answered>
    </Dialog>
  );
}

async function prepare(request: Request, ids: number[]) {
  const [{ items, sender }, { templates }, doctor, rows] = await Promise.all([
    request('prepare-invoice-emails', { ids }),
    request('get-invoice-email-settings', {}),
    request('get-doctor', {}),
    request('get-invoice-rows', { keys: ids }),
  ]);
  const children = await request('get-invoice-rows', {
    keys: rows.flatMap((row) => row.invoice_child_id ?? []),
  });
  const rowsById = new Map([...rows, ...children].map((row) => [row.invoice_id, row]));
  return { items, sender, templates, rowsById, doctorName: doctor ? doctorName(doctor) : '' };
}

interface RunProps extends InvoiceEmailProps {
  prepared: Prepared;
  isSending: boolean;
  setSending(isSending: boolean): void;
}

function Run({ prepared, ignoredCount, isSending, setSending, onFinished, onClose }: RunProps) {
  const { t } = useTranslation();
  const request = useRequest();
  const { numberOf } = useInvoiceNumber();
  const { items, rowsById } = prepared;
  const sendable = items.filter(({ skipReason }) => !skipReason);
  const skipped = items.filter(({ skipReason }) => skipReason);
  const [markAsSent, setMarkAsSent] = useState(false);
  const [outcomes, setOutcomes] = useState<Record<number, InvoiceEmailOutcome> | null>(null);
  const [interruption, setInterruption] = useState<unknown>();
  const [isStopping, setStopping] = useState(false);
  const stop = useRef(false);
  useEffect(() => () => void Object.assign(stop, { current: true }), []);
  useUnsaved(isSending);

  function send({ invoiceId, kind, recipient, recipientName }: InvoiceEmailEligibility) {
    const row = rowsById.get(invoiceId);
    if (!row || !kind || !recipient)
      return Promise.resolve({ outcome: 'rejected' as const, reason: 'not_found' });
    const amounts = {
      invoice: row.invoice_total_amount,
      pid_patient_due: row.invoice_patient_amount,
      // A reminder also asks for the invoice that belongs to this one.
      reminder: row.invoice_total_amount + (rowsById.get(row.invoice_child_id)?.invoice_due_amount ?? 0),
    };
    const texts = fillTemplate(prepared.templates[kind], {
      patientName: recipientName ?? patientOf(row),
      invoiceNumber: numberOf(row),
      invoiceDate: printedDay(row.invoice_created_at),
      amount: `${shownAmount(amounts[kind === 'rappel1' || kind === 'rappel2' ? 'reminder' : kind])} €`,
      doctorName: prepared.doctorName,
    });
    return request('send-invoice-email', { email: { invoiceId, kind, recipient, ...texts }, markAsSent });
  }
  async function start() {
    stop.current = false;
    setSending(true);
    setOutcomes({});
    const failure = await sendInTurn(sendable, {
      send,
      isStopped: () => stop.current,
      onOutcome: ({ invoiceId }, outcome) => setOutcomes((known) => ({ ...known, [invoiceId]: outcome })),
    });
    setInterruption(failure);
    setSending(false);
    onFinished();
  }

  const table = (
    listed: InvoiceEmailEligibility[],
    label: string,
    last: string,
    cell: (item: InvoiceEmailEligibility) => ReactNode,
  ) => (
    <ScrollArea.Autosize mah="16rem" viewportProps={{ tabIndex: 0 }}>
      <Table stickyHeader layout="fixed" aria-label={label}>
        <Table.Thead>
          <Table.Tr>
            <Table.Th w="16%">№</Table.Th>
            <Table.Th w="26%">{t('invoiceEmails.send.columnPatient', 'Patient')}</Table.Th>
            <Table.Th w="17%">{listed !== skipped && t('invoiceEmails.kinds.document', 'Document')}</Table.Th>
            <Table.Th>{last}</Table.Th>
          </Table.Tr>
        </Table.Thead>
        <Table.Tbody style={{ overflowWrap: 'anywhere' }}>
          {listed.map((item) => {
            const row = rowsById.get(item.invoiceId);
            return (
              <Table.Tr key={item.invoiceId}>
                <Table.Td>{row ? numberOf(row) : item.invoiceId}</Table.Td>
                <Table.Td>{patientOf(row)}</Table.Td>
                <Table.Td>{invoiceEmailKindLabel(item.kind)}</Table.Td>
                <Table.Td>{cell(item)}</Table.Td>
              </Table.Tr>
            );
          })}
        </Table.Tbody>
      </Table>
    </ScrollArea.Autosize>
  );

  if (outcomes) {
    const done = Object.keys(outcomes).length;
    const isSent = ({ invoiceId }: InvoiceEmailEligibility) => outcomes[invoiceId]?.type === 'sent';
    const sent = sendable.filter(isSent);
    const problems = sendable.filter((item) => outcomes[item.invoiceId] && !isSent(item));
    const progress = t('invoiceEmails.send.progress', 'Envoi : {{done}} sur {{total}}', {
      done,
      total: sendable.length,
    });
    const result = t('invoiceEmails.send.columnResult', 'Résultat');
    return (
      <Stack>
        {isSending && <Progress animated value={(100 * done) / sendable.length} aria-label={progress} />}
        {Boolean(interruption) && (
          <MailFailure
            error={interruption}
            title={t('invoiceEmails.result.interrupted', 'L’envoi a été interrompu')}
          />
        )}
        <Group role="status" fw={600}>
          <span>
            {isSending
              ? progress
              : t('invoiceEmails.result.sentCount', 'Envoyés : {{n}}', { n: sent.length })}
          </span>
          {problems.length > 0 && (
            <Text span inherit c="var(--mantine-color-error)">
              {t('invoiceEmails.result.problemsCount', 'À vérifier : {{n}}', { n: problems.length })}
            </Text>
          )}
        </Group>
        {table(isSending ? sendable : [...problems, ...sent], result, result, (item) => (
          <>
            <Text c={isSent(item) ? undefined : 'var(--mantine-color-error)'}>
              {outcomes[item.invoiceId]?.text}
            </Text>
            <Detail>{outcomes[item.invoiceId]?.detail}</Detail>
          </>
        ))}
        <Group justify="end">
          {isSending ? (
            <Button
              variant="default"
              loading={isStopping}
              onClick={() => {
                stop.current = true;
                setStopping(true);
              }}
            >
              {t('invoiceEmails.send.stop', 'Arrêter')}
            </Button>
          ) : (
            <Button key="close" autoFocus onClick={onClose}>
              {t('ui.close', 'Fermer')}
            </Button>
          )}
        </Group>
      </Stack>
    );
  }

  const toSend = sendable.length
    ? t('invoiceEmails.send.toSend', 'À envoyer : {{n}}', { n: sendable.length })
    : t('invoiceEmails.send.nothingToSend', 'Il n’y a rien à envoyer.');
  const leftOut = t('invoiceEmails.send.skipped', 'Sans envoi : {{n}}', { n: skipped.length });
  return (
    <Stack>
      <Text c="dimmed">
        {t('invoiceEmails.send.from', 'De : {{email}}', { email: prepared.sender?.email })}
      </Text>
      <Text fw={600}>{toSend}</Text>
      {sendable.length > 0 &&
        table(
          sendable,
          toSend,
          t('invoiceEmails.send.columnRecipient', 'Destinataire'),
          ({ invoiceId, recipient, recipientName }) => (
            <>
              {recipient}
              {recipientName !== patientOf(rowsById.get(invoiceId)) && (
                <Text size="xs" c="dimmed">
                  {recipientName}
                </Text>
              )}
            </>
          ),
        )}
      {skipped.length > 0 && <Text fw={600}>{leftOut}</Text>}
      {skipped.length > 0 &&
        table(skipped, leftOut, t('invoiceEmails.send.columnReason', 'Raison'), ({ skipReason }) =>
          skipReasonText(skipReason),
        )}
      {ignoredCount > 0 && (
        <Text size="xs" c="dimmed">
          {t('invoiceEmails.send.ignored', 'Lignes ignorées, qui ne sont pas des factures : {{n}}', {
            n: ignoredCount,
          })}
        </Text>
      )}
      <Group justify="end" gap="sm">
        {sendable.length > 0 && (
          <Checkbox
            mr="auto"
            label={t('invoiceEmails.send.mark', 'Les marquer comme envoyées')}
            checked={markAsSent}
            onChange={(event) => setMarkAsSent(event.currentTarget.checked)}
          />
        )}
        <Button variant="default" onClick={onClose}>
          {t('ui.cancel', 'Annuler')}
        </Button>
        {sendable.length > 0 && (
          <Button onClick={start}>
            {t('invoiceEmails.send.confirm', 'Envoyer ({{n}})', { n: sendable.length })}
          </Button>
        )}
      </Group>
    </Stack>
  );
}

const patientOf = (row?: InvoiceHistoryRow) =>
  joined(' ', row?.patient_surname, row?.patient_maiden_name, row?.patient_name);
