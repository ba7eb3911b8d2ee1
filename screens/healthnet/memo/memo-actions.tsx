/*
 * Turns the state of a fee note into the buttons that apply to it. `memoState` judges the memo
 * together with its file, and the conditions in the markup are independent, so several buttons can
 * show at once. A button opens a dialog through `open`, asks for confirmation before it runs an
 * action, or, for reopening and the statement, acts at once. The memo's file and course are looked
 * up in the patient's data, and either may be absent.
 */
import { Button, Stack } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { printedDay } from '#shared/dates.ts';
import { fullName } from '#shared/documents/people.ts';
import { memoState } from '#shared/healthnet/memo-state.ts';
import type { HealthNetMemo, HealthNetPatientData } from '#shared/healthnet/records.ts';
import { shownAmount } from '../../billing/history/amounts.ts';
import { useAction } from '../../data/operations.ts';
import { usePermission } from '../../shell/context.ts';
import { confirm } from '../../ui/pages/confirm.tsx';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { openHealthNetModal } from '../modals.ts';
import { monthName } from '../names.ts';
import { BillPatientDialog } from './bill-patient-dialog.tsx';
import { EditMemoDialog } from './edit-memo-dialog.tsx';
import { MemoEmailButton } from './memo-email-button.tsx';
import { PaymentForm } from './payment-form.tsx';
import { RebillDialog } from './rebill-dialog.tsx';

interface Props {
  memo: HealthNetMemo;
  data: HealthNetPatientData;
  onClose(): void;
}

/** What can be done with a fee note, by its state. */
export function MemoActions({ memo, data, onClose }: Props) {
  const { t } = useTranslation();
  // One value for all dialogs, so at most one of them is open. Null means none.
  const [open, setOpen] = useState<'pay' | 'rebill' | 'patient' | 'edit' | null>(null);
  // Undefined when the memo is in no file. `memoState` is called with that too.
  const file = data.files.find(({ id }) => id === memo.fileId);
  // Falls back to the file in which the memo was rejected, and serves only the button for the
  // monthly statement. The state and the day of the decision go by `file` alone.
  const lastFile = file ?? data.files.find(({ id }) => id === memo.rejectedFileId);
  // Without its course the memo can't be edited, even if its state would allow it.
  const course = data.ordonnances.find(({ id }) => id === memo.ordonnanceId);
  const { state, due, isCollectable, payableFrom, isEditable } = memoState(memo, file);
  // Affects the delete button only, which needs an editable memo as well.
  const mayDelete = usePermission('invoice.delete');
  // The dialog closes on success only, so a failed payment leaves the form open for another try.
  const pay = useAction('pay-healthnet-memo', { onSuccess: () => setOpen(null) });
  const unpay = useAction('unpay-healthnet-memo');
  // Serves both directions: `classed` is true to file the memo away and false to reopen it.
  const classify = useAction('class-healthnet-memo');
  // Closes the whole memo dialog and not just a dialog within it, as the memo shown is gone.
  const remove = useAction('delete-healthnet-memo', { onSuccess: onClose });
  const { id, number } = memo;

  // The way out is labelled "Retour" because the confirming button itself begins with "Annuler".
  const askToUnpay = async () => {
    const yes = t('healthNet.invoices.cancelPayment', 'Annuler le paiement');
    const title = t('healthNet.invoices.cancelPaymentTitle', 'Annuler ce paiement ?');
    if (await confirm({ title, yes, no: t('commonButtons.back', 'Retour') })) unpay.mutate({ id });
  };
  // Marked harmless because it can be taken back: a classed memo offers the button to reopen it.
  const askToClass = async () => {
    const title = t('healthNet.memo.classTitle', 'Classer le mémoire n° {{number}} ?', { number });
    const yes = t('healthNet.memo.classer', 'Classer');
    if (await confirm({ title, yes, isHarmless: true })) classify.mutate({ id, classed: true });
  };
  // Reminds the user of money already received before the memo goes. The message appears only for
  // a paid memo with an amount above zero, and a missing payment method becomes an empty string in
  // it.
  const askToRemove = async () => {
    const title = t('healthNet.memo.deleteTitle', 'Supprimer le mémoire n° {{number}} ?', { number });
    const message =
      memo.paidAt && due > 0
        ? t('healthNet.memo.deletePaid', 'Le patient a payé {{amount}} € le {{date}}. {{method}}', {
            amount: shownAmount(due),
            date: printedDay(memo.paidAt),
            method: memo.paymentMethod ?? '',
          })
        : undefined;
    if (await confirm({ title, message, yes: t('commonButtons.delete', 'Supprimer') })) remove.mutate({ id });
  };
  // The label doubles as the React key, so buttons shown together need different labels. `isFinal`
  // only colours the text and asks for no confirmation; that is up to `run`.
  const button = (label: string, run: () => void, isFinal?: boolean) => (
    <Button
      key={label}
      variant="default"
      c={isFinal ? 'var(--mantine-color-error)' : undefined}
      onClick={run}
    >
      {label}
    </Button>
  );
  // Editing also needs at least one line that comes from a session. The patient dialog gets the
  // first ten characters of `replyAt` as its day, so "2025-03-14T09:30" becomes "2025-03-14", or
  // null if the file or its reply is missing.
  return (
    <Stack gap="sm">
      <MemoEmailButton memo={memo} letter="invoice" />
      {isCollectable &&
        button(`${t('healthNet.invoices.collect', 'Encaisser')} · ${shownAmount(due)} €`, () =>
          setOpen('pay'),
        )}
      {state === 'contested' && (
        <>
          {button(t('healthNet.memo.rebill', 'Facturer à nouveau à la CNS'), () => setOpen('rebill'))}
          {button(t('healthNet.memo.billPatient', 'Facturer au patient'), () => setOpen('patient'))}
          {button(t('healthNet.memo.classer', 'Classer'), askToClass)}
        </>
      )}
      {state === 'classed' &&
        button(t('healthNet.ordonnance.reopen', 'Rouvrir'), () => classify.mutate({ id, classed: false }))}
      {isEditable &&
        course &&
        memo.lines.some(({ sessionId }) => sessionId) &&
        button(t('commonButtons.edit', 'Modifier'), () => setOpen('edit'))}
      {lastFile?.period &&
        button(
          t('healthNet.files.decompte', 'Décompte de {{month}}', { month: monthName(lastFile.period) }),
          () => openHealthNetModal('file', { fileId: lastFile.id }),
        )}
      {memo.paidAt &&
        due > 0 &&
        !memo.deletedAt &&
        button(t('healthNet.invoices.cancelPayment', 'Annuler le paiement'), askToUnpay)}
      {isEditable && mayDelete && button(t('commonButtons.delete', 'Supprimer'), askToRemove, true)}

      {open === 'pay' && (
        <Dialog
          size="form"
          title={t('healthNet.memo.payTitle', 'Paiement de {{who}}', {
            who: data.patient ? fullName(data.patient) : '',
          })}
          onClose={() => setOpen(null)}
        >
          <PaymentForm
            {...{ due, payableFrom }}
            isBusy={pay.isPending}
            onPay={({ label, paidAt }) => pay.mutate({ id, paymentMethod: label, paidAt })}
          />
        </Dialog>
      )}
      {open === 'edit' && course && <EditMemoDialog memo={memo} onClose={() => setOpen(null)} />}
      {open === 'rebill' && <RebillDialog memo={memo} onClose={() => setOpen(null)} />}
      {open === 'patient' && (
        <BillPatientDialog
          memo={memo}
          decidedOn={file?.replyAt?.slice(0, 10) ?? null}
          onClose={() => setOpen(null)}
        />
      )}
    </Stack>
  );
}
