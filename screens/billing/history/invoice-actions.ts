/*
 * Works out what can be done with the selected rows of the invoice history, and does it. A
 * selection can mix invoices, previews, failed rows and estimates, so its keys are first split by
 * kind, and each kind goes to operations of its own. From these lists, the common status and the
 * user's permission, `useInvoiceActions` builds the actions to offer. Printing, e-mailing, billing
 * and cancelling at the CNS are left to the caller's callbacks; the rest runs here as mutations
 * that end in a notification and `onDone`.
 */
import {
  type Icon,
  IconMailForward,
  IconPrinter,
  IconReceipt,
  IconRestore,
  IconSend,
  IconTrash,
  IconTrashX,
} from '@tabler/icons-react';
import i18next from 'i18next';
import { useTranslation } from 'react-i18next';
import {
  type HistoryKey,
  type InvoiceHistoryRow,
  MOST_PRINTED_TOGETHER,
} from '#shared/billing/invoices/invoice-history.ts';
import type { InvoiceListStatus } from '#shared/billing/invoices/invoice-status.ts';
import type { InvoicePaper } from '#shared/billing/invoices/reminders.ts';
import { joined } from '#shared/documents/people.ts';
import { Refusal } from '../../data/bridge.ts';
import { notifyError, notifySuccess } from '../../data/notifications.ts';
import { useAction, useRequest } from '../../data/operations.ts';
import { type Text, text } from '../../data/text.ts';
import { usePermission } from '../../shell/context.ts';
import { confirm } from '../../ui/pages/confirm.tsx';
import { shownAmount } from './amounts.ts';
import { warningOfClaimed } from './at-cns.ts';
import { openLinkedInvoices } from './linked-invoices.ts';
import { warningOfPaid } from './recorded-payments.ts';

export interface InvoiceAction {
  title: string;
  Icon: Icon;
  /** The key that does the same in the list. No letter: it begins a search. */
  shortcut?: 'Delete';
  /** Shown as an icon only. */
  isRare?: boolean;
  /**
   * Nothing is returned, so the caller can't wait for the end or catch a failure. An action that
   * may fail has to report that itself.
   */
  run(): void;
}

/** Steps that happen outside the application and are only recorded here. */
export const steps = {
  invoice_not_sent: {
    title: text('invoiceHistory.noteSent', 'Noter l’envoi'),
    operation: 'mark-invoices-as-mail-sent',
    paper: 'invoice',
  },
  ready_for_rappel1: {
    title: text('invoiceHistory.noteRappel1', 'Noter le 1er rappel'),
    operation: 'mark-invoices-as-rappel1-sent',
    paper: 'rappel1',
  },
  ready_for_rappel2: {
    title: text('invoiceHistory.noteRappel2', 'Noter le 2e rappel'),
    operation: 'mark-invoices-as-rappel2-sent',
    paper: 'rappel2',
  },
  ready_for_final: {
    title: text('invoiceHistory.noteFinal', 'Noter la mise en demeure'),
    operation: 'mark-invoices-as-final-sent',
    paper: 'tribunal',
  },
} as const satisfies Partial<
  Record<InvoiceListStatus, { title: Text; operation: string; paper: InvoicePaper }>
>;

/**
 * Uses `i18next` directly and not the hook, so it can be called outside a component's rendering.
 * An answer with 0 changes gets a sentence of its own instead of a count.
 */
export function notifyChanged({ changes }: { changes: number }): void {
  const changed = i18next.t('invoiceHistory.changed', {
    defaultValue_one: '{{count}} facture modifiée.',
    defaultValue_other: '{{count}} factures modifiées.',
    count: changes,
  });
  notifySuccess(changes ? changed : i18next.t('invoiceHistory.unchanged', 'Il n’y avait rien à changer.'));
}

/**
 * What printing and e-mailing receive. Of five selected rows with two estimates, three ids go
 * along and `ignoredCount` is 2, so that the receiver can account for the difference.
 */
export interface ChosenInvoices {
  invoiceIds: number[];
  /** How many selected rows aren't invoices. */
  ignoredCount: number;
}

interface Chosen {
  keys: readonly HistoryKey[];
  /** The rows' common status; undefined if it differs or isn't known. */
  status?: InvoiceListStatus;
  onPrint(chosen: ChosenInvoices): void;
  onEmail(chosen: ChosenInvoices): void;
  onBill(previewId: number): void;
  /** For invoices that the CNS holds: they must be cancelled there. */
  onCancelAtCns(rows: InvoiceHistoryRow[]): void;
  /**
   * Called after each successful mutation, so several times if a mixed selection is removed or
   * restored. It must bear being repeated.
   */
  onDone(): void;
}

/** Returns the actions for the selected rows, the most common first. */
export function useInvoiceActions({
  keys,
  status,
  onPrint,
  onEmail,
  onBill,
  onCancelAtCns,
  onDone,
}: Chosen): InvoiceAction[] {
  const { t } = useTranslation();
  const request = useRequest();
  const mayDelete = usePermission('invoice.delete');
  // Invoices have plain numbers as keys; the other kinds have a text with a prefix, which `idsOf`
  // takes apart.
  const ids = keys.filter((key) => typeof key === 'number');
  const previewIds = idsOf('preview', keys);
  // These are ids of the PID history and not of invoices. The two must not be mixed, since the
  // same number can occur in both.
  const failedIds = idsOf('failed', keys);
  const estimateIds = idsOf('estimation', keys);
  const tell = (answer: { changes: number }) => {
    notifyChanged(answer);
    onDone();
  };
  // A hook must be called on each render, so `note` needs an operation even if the status has no
  // step. Sending the invoice is the default, which also serves a selection of differing statuses.
  const step = status && status in steps ? steps[status as keyof typeof steps] : steps.invoice_not_sent;
  const note = useAction(step.operation, { onSuccess: tell });
  const remove = useAction('mark-invoices-as-deleted', { onSuccess: tell });
  const removeFailed = useAction('mark-pid-history-as-deleted', { onSuccess: tell });
  const removePreviews = useAction('delete-invoice-preview', { onSuccess: tell });
  const restore = useAction('remove-deleted-at-from-invoices', { onSuccess: tell });
  const restoreFailed = useAction('remove-deleted-at-from-pid-history', { onSuccess: tell });
  const removeForGood = useAction('mark-invoices-as-fully-deleted', { onSuccess: tell });
  const removeFailedForGood = useAction('mark-pid-history-as-fully-deleted', { onSuccess: tell });
  const noteEstimates = useAction('mark-estimations-as-mail-sent', { onSuccess: tell });
  const removeEstimates = useAction('delete-estimations', { onSuccess: tell });
  const restoreEstimates = useAction('remove-deleted-at-from-estimations', { onSuccess: tell });
  const removeEstimatesForGood = useAction('mark-estimations-as-fully-deleted', { onSuccess: tell });

  const count = keys.length;
  // Previews are left out, because there is no operation here that restores them.
  const restorable = ids.length + failedIds.length + estimateIds.length;
  // Fetches the rows first, since the keys don't tell which invoices the CNS has accepted. Those
  // go to `onCancelAtCns` and the others to `removeOthers`. With five selected rows, one of them
  // accepted, the question is about four.
  const askToRemove = async () => {
    const rows = await request('get-invoice-rows', { keys: ids });
    const atCns = rows.filter((row) => row.invoice_econnector_accepted);
    const others = ids.filter((id) => !atCns.some(({ invoice_id }) => invoice_id === id));
    const removed = rows.filter(({ invoice_id }) => others.includes(invoice_id!));
    if (count > atCns.length) await removeOthers(removed, count - atCns.length);
    // Comes after the other question has been answered, so that two dialogs don't open at once. It
    // also runs if that question was answered with no.
    if (atCns.length) onCancelAtCns(atCns);
  };
  // `count` and `ids` hide the outer variables of the same name: here they leave out what the CNS
  // has accepted. The failed rows, estimates and previews still come from the outer lists.
  const removeOthers = async (rows: InvoiceHistoryRow[], count: number) => {
    const ids = rows.map(({ invoice_id }) => invoice_id!);
    const title = t('invoiceHistory.removeTitle', {
      defaultValue_one: 'Supprimer cette facture ?',
      defaultValue_other: 'Supprimer {{count}} factures ?',
      count,
    });
    const message = t('invoiceHistory.removeMessage', {
      defaultValue_one: 'Elle pourra être restaurée sous « Supprimée ».',
      defaultValue_other: 'Elles pourront être restaurées sous « Supprimée ».',
      count,
    });
    // Only kinds that can be restored get the sentence about restoring; previews selected alone
    // don't. Declining ends everything here, before the linked invoices are looked up.
    if (
      !(await confirm({
        title,
        message:
          joined(' ', restorable ? message : '', warningOfPaid(rows), warningOfClaimed(rows)) || undefined,
        yes: t('invoiceHistory.remove', 'Supprimer'),
      }))
    )
      return;
    // Linked invoices that are selected themselves are dropped, or the user would be asked about
    // them twice.
    const linked = (await openLinkedInvoices(request, rows)).filter((row) => !ids.includes(row.invoice_id!));
    // Adds to the new array made above and not to the selection. Declining leaves the linked
    // invoices due, but the selected ones are still removed.
    if (linked.length && (await askToRemoveLinked(linked)))
      ids.push(...linked.map(({ invoice_id }) => invoice_id!));
    if (ids.length) remove.mutate({ ids });
    if (failedIds.length) removeFailed.mutate({ ids: failedIds });
    if (estimateIds.length) removeEstimates.mutate({ ids: estimateIds });
    if (previewIds.length) removePreviews.mutate({ ids: previewIds });
  };
  const askToRemoveLinked = (linked: InvoiceHistoryRow[]) =>
    confirm({
      title: t('invoiceHistory.removeLinked', {
        defaultValue_one: 'Supprimer aussi la facture liée, {{amount}} € ?',
        defaultValue_other: 'Supprimer aussi {{count}} factures liées, {{amount}} € en tout ?',
        count: linked.length,
        amount: shownAmount(linked.reduce((sum, row) => sum + row.invoice_due_amount, 0)),
      }),
      yes: t('invoiceHistory.remove', 'Supprimer'),
      no: t('invoiceHistory.leaveLinkedDue', 'Non, elle reste due'),
    });
  // Offered only for deleted rows. Previews have no part in it, as they are gone after their first
  // removal.
  const askToRemoveForGood = async () => {
    const title = t('invoiceHistory.removeForGoodTitle', {
      defaultValue_one: 'Supprimer cette facture définitivement ?',
      defaultValue_other: 'Supprimer {{count}} factures définitivement ?',
      count,
    });
    const yes = t('invoiceHistory.removeForGood', 'Supprimer définitivement');
    if (!(await confirm({ title, yes }))) return;
    if (ids.length) removeForGood.mutate({ ids });
    if (failedIds.length) removeFailedForGood.mutate({ ids: failedIds });
    if (estimateIds.length) removeEstimatesForGood.mutate({ ids: estimateIds });
  };
  const restoreAll = () => {
    if (ids.length) restore.mutate({ ids });
    if (failedIds.length) restoreFailed.mutate({ ids: failedIds });
    if (estimateIds.length) restoreEstimates.mutate({ ids: estimateIds });
  };

  const invoices = { invoiceIds: ids, ignoredCount: count - ids.length };
  const isDeleted = status === 'deleted';
  // Conditions compare with `> 0` because the final filter drops only `false`: a bare length of 0
  // would stay in the list as an action.
  const actions: (InvoiceAction | false)[] = [
    count === 1 &&
      previewIds.length === 1 && {
        title: t('invoiceHistory.bill', 'Facturer'),
        Icon: IconReceipt,
        run: () => onBill(previewIds[0]!),
      },
    ids.length > 0 && {
      title: t('invoiceHistory.print', 'Imprimer'),
      Icon: IconPrinter,
      // Too many invoices are refused as a whole instead of printing a part of them. Exactly
      // `MOST_PRINTED_TOGETHER` still go through.
      run: () =>
        ids.length > MOST_PRINTED_TOGETHER
          ? notifyError(new Refusal('too_many_sheets', { most: MOST_PRINTED_TOGETHER }))
          : onPrint(invoices),
    },
    ids.length > 0 &&
      (status === undefined || status in steps) && {
        title: t(step.title.key, step.title.french),
        Icon: IconSend,
        // A selection of differing statuses can contain paid invoices, hence `unlessPaid`.
        run: () => note.mutate({ ids, unlessPaid: true }),
      },
    ids.length > 0 &&
      !isDeleted &&
      // Patients ask for a copy of what they have paid.
      (count === 1 || status !== 'paid') && {
        title: t('historyRowMenu.sendByEmail', 'Envoyer par e-mail'),
        Icon: IconMailForward,
        isRare: true,
        run: () => onEmail(invoices),
      },
    status === 'Devis' && {
      title: t(steps.invoice_not_sent.title.key, steps.invoice_not_sent.title.french),
      Icon: IconSend,
      // The common status means that the selection consists of estimates. They share the title
      // with invoices, but have their own operation and ids.
      run: () => noteEstimates.mutate({ ids: estimateIds }),
    },
    restorable > 0 &&
      isDeleted && {
        title: t('invoiceHistory.restore', 'Restaurer'),
        Icon: IconRestore,
        run: restoreAll,
      },
    !isDeleted &&
      mayDelete &&
      restorable + previewIds.length > 0 && {
        title: t('invoiceHistory.remove', 'Supprimer'),
        Icon: IconTrash,
        shortcut: 'Delete',
        isRare: true,
        // Fetching the rows can fail, and nobody waits for this promise, so the error is reported
        // here.
        run: () => askToRemove().catch(notifyError),
      },
    isDeleted &&
      mayDelete &&
      restorable > 0 && {
        title: t('invoiceHistory.removeForGood', 'Supprimer définitivement'),
        Icon: IconTrashX,
        isRare: true,
        run: askToRemoveForGood,
      },
  ];
  return actions.filter((action) => action !== false);
}

/**
 * Returns the ids of one kind, in the order of the selection. From 345, 'failed:7' and
 * 'preview:9', the kind 'failed' gives 7 alone. A plain number has no colon, so its first part is
 * the number itself and matches no kind.
 */
const idsOf = (kind: string, keys: readonly HistoryKey[]): number[] =>
  keys.flatMap((key) => {
    const [its, id] = String(key).split(':');
    return its === kind ? Number(id) : [];
  });
