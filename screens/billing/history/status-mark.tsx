/*
 * Gives each invoice status its words and draws it as an icon with a label. The words are a plain
 * table, which the status filter also reads; the icon is found in two steps, from the status to
 * its mark and from the mark to an icon and a meaning. Statuses without a mark are drawn as
 * drafts.
 */
import {
  IconAlertTriangle,
  IconBell,
  IconCircleCheck,
  IconFileText,
  IconHourglass,
  IconMail,
  IconSend,
  IconTrash,
} from '@tabler/icons-react';
import { useTranslation } from 'react-i18next';
import type { InvoiceHistoryRow } from '#shared/billing/invoices/invoice-history.ts';
import { type InvoiceListStatus, statusMarks } from '#shared/billing/invoices/invoice-status.ts';
import { type Text, text } from '../../data/text.ts';
import { Slots } from '../../shell/extensions.tsx';
import { invoiceEmailMark } from '../email-points.ts';
import classes from './history.module.css';

/**
 * Holds keys with their French text, translated only at rendering, so a change of language takes
 * effect. A new status doesn't compile until it has words here.
 */
export const statusWords: Record<InvoiceListStatus, Text> = {
  paid: text('invoiceStatus.paid', 'Payée'),
  pid_not_checked: text('invoiceStatus.pidNotChecked', 'Attendue de la CNS'),
  pid_patient_due: text('invoiceStatus.pidPatientDue', 'Part du patient due'),
  invoice_not_sent: text('invoiceStatus.invoiceNotSent', 'À envoyer'),
  invoice_sent: text('invoiceStatus.invoiceSent', 'Envoyée'),
  ready_for_rappel1: text('invoiceStatus.readyForRappel1', '1er rappel à faire'),
  rappel1_sent: text('invoiceStatus.rappel1Sent', '1er rappel envoyé'),
  ready_for_rappel2: text('invoiceStatus.readyForRappel2', '2e rappel à faire'),
  rappel2_sent: text('invoiceStatus.rappel2Sent', '2e rappel envoyé'),
  ready_for_final: text('invoiceStatus.readyForFinal', 'Mise en demeure à faire'),
  tribunal_sent: text('invoiceStatus.tribunalSent', 'Mise en demeure envoyée'),
  deleted: text('invoiceStatus.deleted', 'Supprimée'),
  pid_failed: text('invoiceStatus.pidFailed', 'PID refusé'),
  Prefacture: text('invoiceStatus.preview', 'Préfacture'),
  Devis: text('invoiceStatus.estimation', 'Devis'),
  estimation_sent: text('invoiceStatus.estimationSent', 'Devis envoyé'),
  estimation_converted: text('invoiceStatus.estimationConverted', 'Devis avec facture'),
};

/**
 * Keyed by mark and not by status, so several statuses share an icon. The meaning ends up in the
 * data-meaning attribute.
 */
const marks = {
  paid: { Icon: IconCircleCheck, meaning: 'done' },
  due: { Icon: IconHourglass, meaning: 'call' },
  'not-sent': { Icon: IconMail, meaning: 'call' },
  sent: { Icon: IconSend, meaning: 'rest' },
  deleted: { Icon: IconTrash, meaning: 'rest' },
  failed: { Icon: IconAlertTriangle, meaning: 'fault' },
};
const reminder = { Icon: IconBell, meaning: 'call' };
const draft = { Icon: IconFileText, meaning: 'rest' };

/** An invoice's status as an icon and a label. Only statuses that call for action are coloured. */
export function StatusMark({ status, row }: { status: InvoiceListStatus; row?: InvoiceHistoryRow }) {
  const { t } = useTranslation();
  const { key, french } = statusWords[status];
  const known = statusMarks[status];
  // A mark of 'not-sent' covers both a first invoice and a reminder; a stage tells that it is a
  // reminder. Without one, the status keeps the envelope.
  const isReminderDue = known?.mark === 'not-sent' && known.stage;
  // The reminder has to be tested first, because its status also has a mark and would otherwise
  // get the envelope.
  const { Icon, meaning } = isReminderDue ? reminder : known ? marks[known.mark] : draft;
  // Without a row, as in the filter's menu, only the icon and the words are drawn; the email mark
  // also needs an email status on the row.
  return (
    <span className={classes.status}>
      <Icon size={16} stroke={1.8} data-meaning={meaning} />
      {t(key, french)}
      {row?.invoice_email_status && <Slots point={invoiceEmailMark} props={{ row }} />}
    </span>
  );
}
