/*
 * Shows a reminder or the request to the court for an unpaid memo or invoice, and notes the day
 * once it is printed or mailed. Two components, one for each kind of document, fetch their record
 * and the paper for the level, then hand both to the shared Reminder. That one decides when to
 * note the day and which letter can be mailed. The callbacks it receives hide that memos and
 * invoices are marked by different actions.
 */
import { Stack, Text } from '@mantine/core';
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { printedDay } from '#shared/dates.ts';
import { fullName } from '#shared/documents/people.ts';
import { useInvoiceNumber } from '../../billing/history/history-rows.ts';
import { useAction, useAnswer } from '../../data/operations.ts';
import { usePatient } from '../../patients/current-patient.ts';
import { numberOf as matriculeOf } from '../../patients/search/patient-line.tsx';
import { InvoiceEmailButton } from '../invoice/invoice-email-button.tsx';
import type { HealthNetModals } from '../modals.ts';
import { invoiceMarks, type ReminderLevel, reminderPapers, reminderTitles } from '../reminder-levels.ts';
import { SheetDialog } from '../sheet-dialog.tsx';
import { MemoEmailButton } from './memo-email-button.tsx';

/**
 * Picks the variant of the modal's props that has the fields of `Doc`. The dialog tells the
 * variants apart by the presence of `memoId`.
 */
type Props<Doc> = Extract<HealthNetModals['rappel'], Doc> & { onClose(): void };

/** A reminder to a patient, or the request to the court. Printing or mailing it notes the day. */
export const ReminderDialog = (props: HealthNetModals['rappel'] & { onClose(): void }) =>
  'memoId' in props ? <MemoReminder {...props} /> : <InvoiceReminder {...props} />;

function MemoReminder({ patientId, memoId, level, onClose }: Props<{ memoId: number }>) {
  const { t } = useTranslation();
  const { data } = useAnswer('get-healthnet-patient', { patientId });
  // Undefined until the patient's data is there. The sheet doesn't wait for it, but the number,
  // the day sent and the mail button do.
  const memo = data?.memos.find(({ id }) => id === memoId);
  // One action covers all levels for memos and gets the level as `step`. It closes the dialog only
  // when the day has been noted.
  const mark = useAction('mark-healthnet-dunning', { onSuccess: onClose });
  // The object indexed by `level` picks the day noted for that step: level 2 reads `rappel2At`.
  // Noted days of other levels don't count here.
  return (
    <Reminder
      {...{ patientId, level }}
      name={t('healthNet.memo.number', 'Mémoire n° {{number}}', { number: memo?.number ?? '' })}
      by={useAnswer('get-printed-healthnet-memo', { id: memoId, paper: reminderPapers[level] })}
      sentOn={memo && { 1: memo.rappel1At, 2: memo.rappel2At, 3: memo.tribunalAt }[level]}
      onMark={() => mark.mutate({ ids: [memoId], step: level })}
      email={(letter, onSent) => memo && <MemoEmailButton {...{ memo, letter, onSent }} />}
      onClose={onClose}
    />
  );
}

function InvoiceReminder({ invoiceId, level, onClose }: Props<{ invoiceId: number }>) {
  const { t } = useTranslation();
  const { numberOf } = useInvoiceNumber();
  // Asks for a single key and takes the first row. The empty array lets the destructuring work
  // before the answer is there, leaving `row` undefined.
  const [row] = useAnswer('get-invoice-rows', { keys: [invoiceId] }).data ?? [];
  // Invoices have a separate action for each level, so the level chooses the action and isn't sent
  // with the ids.
  const mark = useAction(invoiceMarks[level], { onSuccess: onClose });
  const number = row ? numberOf(row) : '';
  // `useAnswer` is a hook called within the markup. It must run on every render, so it can't be
  // moved behind a condition on `row`.
  return (
    <Reminder
      patientId={row?.patient_id}
      level={level}
      name={t('invoiceHistory.invoiceNumber', 'Facture {{number}}', { number })}
      by={useAnswer('get-printed-invoice', { id: invoiceId, paper: reminderPapers[level] })}
      sentOn={
        row && { 1: row.invoice_rappel1_at, 2: row.invoice_rappel2_at, 3: row.invoice_tribunal_at }[level]
      }
      onMark={() => mark.mutate({ ids: [invoiceId] })}
      email={(letter, onSent) => row && <InvoiceEmailButton {...{ row, letter, onSent }} />}
      onClose={onClose}
    />
  );
}

interface ReminderProps {
  /**
   * Undefined until an invoice's row has loaded. The recipient is left out until then.
   */
  patientId: number | undefined;
  level: ReminderLevel;
  /** The document that isn't paid. */
  name: string;
  by: Parameters<typeof SheetDialog>[0]['by'];
  /**
   * Null and undefined both count as not sent yet.
   */
  sentOn: string | null | undefined;
  onMark(): void;
  /**
   * Called for levels 1 and 2 only, as there is no letter for the request to the court.
   */
  email(letter: 'rappel1' | 'rappel2', onSent: () => void): ReactNode;
  onClose(): void;
}

/**
 * Common frame for both kinds of document. Printing and mailing end in the same `markSent`: the
 * first time it notes the day, while a letter with a noted day just closes the dialog, so sending
 * it again keeps the first day.
 */
function Reminder({ patientId, level, name, by, sentOn, onMark, email, onClose }: ReminderProps) {
  const { t } = useTranslation();
  // The letter has left by now. If that can't be noted, the action says so, and the dialog stays open.
  const markSent = () => (sentOn ? onClose() : onMark());
  const { key, french } = reminderTitles[level];
  return (
    <SheetDialog
      title={`${t(key, french)} · ${name}`}
      by={by}
      head={
        <Stack gap={0} mb="md">
          {patientId && <Recipient patientId={patientId} />}
          {sentOn && (
            <Text>
              {t('healthNet.reminder.sentOn', 'Déjà envoyé le {{date}}', { date: printedDay(sentOn) })}
            </Text>
          )}
        </Stack>
      }
      onPrinted={markSent}
      onClose={onClose}
    >
      {level < 3 && email(level === 1 ? 'rappel1' : 'rappel2', markSent)}
    </SheetDialog>
  );
}

/** Warns before a letter is printed that couldn't be delivered. */
function Recipient({ patientId }: { patientId: number }) {
  const { t } = useTranslation();
  const patient = usePatient(patientId).data;
  // Renders nothing while the patient loads, so the address warning can't appear too early.
  if (!patient) return null;
  // Needs all three parts, and an empty string counts as missing. A street and postal code without
  // a house number bring up the warning, which doesn't prevent printing.
  const hasAddress = patient.address && patient.house_number && patient.postal_code;
  return (
    <>
      <Text fw={600}>{fullName(patient)}</Text>
      <Text>{matriculeOf(patient)}</Text>
      {!hasAddress && (
        <Text c="var(--mantine-color-error)">{t('healthNet.invoices.noAddress', 'Adresse incomplète')}</Text>
      )}
    </>
  );
}
