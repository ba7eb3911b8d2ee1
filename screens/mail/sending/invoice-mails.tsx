/*
 * Takes a prepared list of invoices through two views: a summary to confirm, then the progress and
 * results. The items are split by their skip reason, and sendInTurn works through the sendable
 * ones, calling send for the mail and reporting each outcome back into state. That state also
 * selects the view, as it is null until the run starts. Stopping goes through a ref which the run
 * reads while it is under way.
 */
import { Button, Checkbox, Group, Progress, ScrollArea, Stack, Table, Text } from '@mantine/core';
import { type ReactNode, use, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { printedDay } from '#shared/dates.ts';
import type { InvoiceEmailEligibility } from '#shared/mail/invoice-emails.ts';
import { useInvoiceNumber } from '../../billing/history/history-rows.ts';
import { IgnoredRows } from '../../billing/ignored-rows.tsx';
import { useRequest, WindowDoctor } from '../../data/operations.ts';
import { RequestKey } from '../../data/request-key.ts';
import { useUnsaved } from '../../ui/pages/unsaved.ts';
import { Detail, MailFailure } from '../failure.tsx';
import { type InvoiceEmailOutcome, sendInTurn } from './invoice-run.ts';
import { patientOf, type StepProps, useTexts } from './invoice-texts.ts';
import { ResultButtons } from './result-buttons.tsx';
import { invoiceEmailKindLabel, skipReasonText } from './words.ts';

/** Lists who gets what, then sends one mail after the other, and tells each outcome. */
export function InvoiceMails({
  prepared,
  ignoredCount,
  isSending,
  setSending,
  onFinished,
  onClose,
}: StepProps) {
  const { t } = useTranslation();
  const request = useRequest();
  const doctor = use(WindowDoctor);
  const textsOf = useTexts(prepared);
  const { numberOf } = useInvoiceNumber();
  const { items, rowsById } = prepared;
  // An item without a skip reason is to be mailed, so each item lands in exactly one of the two
  // lists, in its prepared order.
  const sendable = items.filter(({ skipReason }) => !skipReason);
  const skipped = items.filter(({ skipReason }) => skipReason);
  const [markAsSent, setMarkAsSent] = useState(false);
  // Null means that no run was started. It does not become null again, so the summary does not
  // return and one mounting allows one run.
  const [outcomes, setOutcomes] = useState<Record<number, InvoiceEmailOutcome> | null>(null);
  const [interruption, setInterruption] = useState<unknown>();
  const [isStopping, setStopping] = useState(false);
  // A ref and not state, because the running loop keeps the functions of the render in which it
  // began and would not see a newer state value.
  const stop = useRef(false);
  // Unmounting asks the run to stop as well. React's strict mode also runs this cleanup right
  // after the first mount in development, so start() has to clear the flag.
  useEffect(() => () => void Object.assign(stop, { current: true }), []);
  useUnsaved(isSending);

  function send({ invoiceId, kind, recipient, recipientName }: InvoiceEmailEligibility) {
    const row = rowsById.get(invoiceId);
    // An item that lacks its row, kind or recipient resolves to a rejected outcome instead of
    // throwing, and no request is made for it.
    if (!row || !kind || !recipient)
      return Promise.resolve({ outcome: 'rejected' as const, reason: 'not_found' });
    const email = { invoiceId, kind, recipient, ...textsOf(kind, row, recipientName) };
    // After a lost answer, the next attempt learns what became of this one, also from another dialog.
    const attempt = new RequestKey(`invoice-email/${doctor}/${invoiceId}/${kind}`);
    // The choice to mark travels with each mail, so no separate marking request is made here.
    const ask = (key: string) => request('send-invoice-email', { email, markAsSent }, key);
    return attempt.create(email, ask, async () => {});
  }
  async function start() {
    stop.current = false;
    // The surrounding dialog gives up its close handler while this is true.
    setSending(true);
    // The empty record switches to the progress view before the first outcome arrives.
    setOutcomes({});
    // Outcomes are merged into the latest record and not into the one this function closed over;
    // otherwise each new outcome would erase those before it. What the run resolves to is kept as
    // the interruption and shown if it is set.
    const failure = await sendInTurn(sendable, {
      send,
      isStopped: () => stop.current,
      onOutcome: ({ invoiceId }, outcome) => setOutcomes((known) => ({ ...known, [invoiceId]: outcome })),
    });
    setInterruption(failure);
    setSending(false);
    // Reached after a stopped or interrupted run too, since mails may have gone out by then.
    onFinished();
  }

  // Called as a plain function. As a component defined in here it would be a new type on each
  // render, and React would rebuild the table, losing the scroll position with every outcome. The
  // heading of the third column is dropped by comparing the array itself, so the skipped list must
  // be passed as it is and not as a copy.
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
            <Table.Th w="16%">{t('columnsConfig.number', 'N°')}</Table.Th>
            <Table.Th w="26%">{t('invoiceEmails.send.columnPatient', 'Patient')}</Table.Th>
            <Table.Th w="17%">{listed !== skipped && t('invoiceEmails.kinds.document', 'Document')}</Table.Th>
            <Table.Th>{last}</Table.Th>
          </Table.Tr>
        </Table.Thead>
        <Table.Tbody style={{ overflowWrap: 'anywhere' }}>
          {listed.map((item) => {
            // Without a row, the table falls back to the invoice's id in place of its number.
            const row = rowsById.get(item.invoiceId);
            return (
              <Table.Tr key={item.invoiceId}>
                <Table.Td>{row ? numberOf(row) : item.invoiceId}</Table.Td>
                <Table.Td role="rowheader">{patientOf(row)}</Table.Td>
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
    // Counts failures as well as sent mails: 3 outcomes for 12 sendable items put the bar at 25.
    const done = Object.keys(outcomes).length;
    const isSent = ({ invoiceId }: InvoiceEmailEligibility) => outcomes[invoiceId]?.type === 'sent';
    // Passed to the result buttons as unmarked, unless the mark was already requested with each
    // mail.
    const sent = sendable.filter(isSent);
    // An item that the run did not reach has no outcome and belongs to neither list. If 10 were to
    // be sent and the run stops after 6 sent and 1 failed, the final table has 7 rows, the failed
    // one first.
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
        {isSending ? (
          <Group justify="end">
            <Button
              variant="default"
              loading={isStopping}
              onClick={() => {
                // The ref is what the run reads; the state beside it just shows the button as busy
                // until the run ends.
                stop.current = true;
                setStopping(true);
              }}
            >
              {t('invoiceEmails.send.stop', 'Arrêter')}
            </Button>
          </Group>
        ) : (
          <ResultButtons unmarked={markAsSent ? [] : sent} onClose={onClose} />
        )}
      </Stack>
    );
  }

  // Serves as the visible heading and as the accessible name of the table below it.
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
          ({ invoiceId, kind, recipient, recipientName }) => {
            // A note on an earlier mail needs the same kind: an invoice already mailed does not
            // make its reminder look sent.
            const row = rowsById.get(invoiceId);
            // Until it is marked as sent, a letter stays due after its mail.
            const isSent = row?.invoice_email_status === 'sent' && row.invoice_email_kind === kind;
            return (
              <>
                {recipient}
                {recipientName !== patientOf(row) && (
                  <Text size="xs" c="dimmed">
                    {recipientName}
                  </Text>
                )}
                {isSent && (
                  <Text size="xs">
                    {t('healthNet.reminder.sentOn', 'Déjà envoyé le {{date}}', {
                      date: printedDay(row.invoice_email_sent_at),
                    })}
                  </Text>
                )}
              </>
            );
          },
        )}
      {skipped.length > 0 && <Text fw={600}>{leftOut}</Text>}
      {skipped.length > 0 &&
        table(skipped, leftOut, t('invoiceEmails.send.columnReason', 'Raison'), ({ skipReason }) =>
          skipReasonText(skipReason),
        )}
      <IgnoredRows count={ignoredCount} />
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
