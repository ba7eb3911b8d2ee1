/*
 * Shows custom invoices and their recipients as two tabs of one page. Each tab reads its own
 * answers, lists them in a table, and opens a dialog whenever its state holds a record or the word
 * new. The invoice tab also marks payment, deletes after a confirmation, and builds the printed
 * sheet from the invoice, the doctor and the bank accounts. When that sheet lacks an account, its
 * notice leads either to the invoice form or to the bank account page.
 */
import { ActionIcon, Anchor, Badge, Button, Group, Tabs } from '@mantine/core';
import {
  type Icon,
  IconArrowBackUp,
  IconCircleCheck,
  IconPencil,
  IconPrinter,
  IconTrash,
} from '@tabler/icons-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Link } from 'react-router';
import {
  bankAccountLabel,
  type CustomInvoice,
  customNumber,
} from '#shared/billing/invoices/custom-invoices.ts';
import { printedDay } from '#shared/dates.ts';
import { customInvoiceDocument } from '#shared/documents/custom-invoice.ts';
import { lacksAccount } from '#shared/documents/invoice-texts.ts';
import { printable } from '#shared/documents/print.ts';
import { cents } from '#shared/money.ts';
import { useAction, useAnswer } from '../../data/operations.ts';
import { usePermission } from '../../shell/context.ts';
import { DataTable } from '../../ui/lists/data-table.tsx';
import { confirm } from '../../ui/pages/confirm.tsx';
import { ListPage } from '../../ui/pages/layouts.tsx';
import { MainAction } from '../../ui/pages/main-action.tsx';
import { Empty } from '../../ui/pages/states.tsx';
import { shownAmount } from '../history/amounts.ts';
import { MissingAccount } from '../print/invoice-preview.tsx';
import { SheetDialog } from '../print/sheet-dialog.tsx';
import { CustomInvoiceForm } from './custom-invoice-form.tsx';
import { type Recipient, RecipientForm } from './recipient-form.tsx';

/** Fee notes to organisations, and the list of their recipients. */
export function CustomInvoicesPage() {
  const { t } = useTranslation();
  // Only the chosen tab is mounted, so switching tabs discards the local state of the one left.
  const [tab, setTab] = useState('invoices');
  return (
    <ListPage
      toolbar={
        <Tabs value={tab} onChange={(value) => setTab(value!)}>
          <Tabs.List>
            <Tabs.Tab value="invoices">{t('dashboard.invoiceHistory', 'Factures')}</Tabs.Tab>
            <Tabs.Tab value="recipients">{t('customInvoicesPage.tabRecipients', 'Destinataires')}</Tabs.Tab>
          </Tabs.List>
        </Tabs>
      }
    >
      {tab === 'invoices' ? <Invoices /> : <Recipients />}
    </ListPage>
  );
}

function Invoices() {
  const { t } = useTranslation();
  const invoices = useAnswer('get-custom-invoices', {});
  const doctor = useAnswer('get-doctor', {});
  const accounts = useAnswer('get-doctor-bank-accounts', {});
  // The invoice with the highest id, whatever its issue date: of ids 3, 7 and 5 it is 7. toSorted
  // works on a copy, which matters because the answer's array is also what the table shows.
  // Undefined while loading or when there are no invoices.
  const latest = invoices.data?.toSorted((a, b) => b.id - a.id)[0];
  // Proposes for a new invoice the account used on the latest one. If that invoice has no account,
  // or its account is gone or has no label, nothing is proposed and the form starts with null.
  const usualAccount = accounts.data
    ?.filter(bankAccountLabel)
    .find(({ id }) => id === latest?.bank_account_id);
  // Decides only whether the delete button is drawn in a row.
  const mayDelete = usePermission('invoice.delete');
  // Undefined keeps the form closed, 'new' opens it blank, and an invoice opens it for editing.
  // The form is mounted afresh at each opening, which is what lets it take its starting draft just
  // once.
  const [edited, setEdited] = useState<CustomInvoice | 'new'>();
  // The invoice whose sheet is open. The sheet dialog is handed the doctor's answer only once the
  // accounts have arrived; until then it gets the state of the accounts request with no data, so a
  // sheet is not built without account details merely because they were still loading.
  const [printed, setPrinted] = useState<CustomInvoice>();
  const markPaid = useAction('mark-custom-invoice-paid');
  const markUnpaid = useAction('unmark-custom-invoice-paid');
  const remove = useAction('delete-custom-invoice');
  const removal = t('customInvoicesPage.delete', 'Supprimer');
  // Waits for the answer in the dialog; declining leaves the invoice untouched. The name in the
  // question is the invoice number, as in the table's first column.
  const askToRemove = async (invoice: CustomInvoice) => {
    const title = t('customInvoicesPage.confirmDelete', 'Supprimer {{name}} ?', {
      name: customNumber(invoice),
    });
    if (await confirm({ title, yes: removal })) remove.mutate({ id: invoice.id });
  };
  // Buttons for one row. The presence of paid_at picks between marking the invoice paid and taking
  // the payment back, so the two are not offered together.
  const actionsOf = (invoice: CustomInvoice) => (
    <Group gap={4} justify="end" wrap="nowrap">
      <RowAction
        Icon={IconPrinter}
        title={t('commonButtons.print', 'Imprimer')}
        run={() => setPrinted(invoice)}
      />
      {invoice.paid_at ? (
        <RowAction
          Icon={IconArrowBackUp}
          title={t('customInvoicesPage.markUnpaid', 'Retirer le paiement')}
          run={() => markUnpaid.mutate({ id: invoice.id })}
        />
      ) : (
        <RowAction
          Icon={IconCircleCheck}
          title={t('customInvoicesPage.markPaid', 'Noter comme payée')}
          run={() => markPaid.mutate({ id: invoice.id })}
        />
      )}
      <RowAction
        Icon={IconPencil}
        title={t('customInvoicesPage.editInvoice', 'Modifier la facture')}
        run={() => setEdited(invoice)}
      />
      {mayDelete && <RowAction Icon={IconTrash} title={removal} run={() => askToRemove(invoice)} />}
    </Group>
  );
  return (
    <>
      <MainAction>
        <Button onClick={() => setEdited('new')}>{t('headers.invoiceStep1', 'Nouvelle facture')}</Button>
      </MainAction>
      <DataTable
        label={t('miscPage.customInvoices', 'Factures libres')}
        rows={invoices}
        keyOf={({ id }) => id}
        onOpen={(row) => setEdited(row)}
        empty={
          <Empty>
            {t('customInvoicesPage.noInvoices', 'Facturez ici une garde ou une expertise à un organisme.')}
          </Empty>
        }
        columns={[
          { title: t('consultationsInvoices.number', 'N°'), width: '6rem', value: customNumber },
          {
            title: t('consultationsInvoices.date', 'Date'),
            width: '6.75rem',
            // The table gets the stored date as the value and the printed form only for display.
            value: ({ issue_date }) => issue_date,
            show: ({ issue_date }) => printedDay(issue_date),
          },
          {
            title: t('customInvoicesPage.recipient', 'Destinataire'),
            isName: true,
            value: ({ recipient_name }) => recipient_name,
          },
          {
            title: t('dashboard.total', 'Total'),
            width: '7rem',
            align: 'end',
            value: ({ total_amount }) => total_amount,
            // The total is stored in whole currency units, so it goes through cents before
            // shownAmount, which expects hundredths. The value above stays the plain number.
            show: ({ total_amount }) => shownAmount(cents(total_amount)),
          },
          {
            title: t('customInvoicesPage.status', 'État'),
            width: '11rem',
            // Empty for an unpaid invoice; the badge turns that into a word and otherwise shows
            // the day of payment.
            value: ({ paid_at }) => paid_at,
            show: ({ paid_at }) => (
              <Badge variant="light" color={paid_at ? 'green' : 'gray'}>
                {paid_at
                  ? t('bankReconciliation.matchPaid', 'Payée le {{day}}', { day: printedDay(paid_at) })
                  : t('customInvoicesPage.unpaid', 'Impayée')}
              </Badge>
            ),
          },
        ]}
        actions={actionsOf}
        actionsWidth="10rem"
      />
      {edited && (
        <CustomInvoiceForm
          invoice={edited === 'new' ? undefined : edited}
          usualAccount={usualAccount?.id}
          onClose={() => setEdited(undefined)}
        />
      )}
      {printed && (
        <SheetDialog
          title={customNumber(printed)}
          by={accounts.data ? doctor : { ...accounts, data: undefined }}
          htmlOf={(doctor) =>
            printable(
              customInvoiceDocument(
                printed,
                doctor,
                accounts.data?.find(({ id }) => id === printed.bank_account_id)?.details,
              ),
            )
          }
          noticeOf={(html) =>
            lacksAccount(html) && (
              <MissingAccount
                mend={
                  accounts.data?.some(bankAccountLabel) ? (
                    <Anchor
                      component="button"
                      onClick={() => {
                        // Swaps the sheet for the form on the same invoice. Both changes come from
                        // one click and are rendered together, so the two dialogs do not overlap.
                        // Closing the form afterwards returns to the list, not to the sheet.
                        setPrinted(undefined);
                        setEdited(printed);
                      }}
                    >
                      {t('customInvoicesPage.chooseAccount', 'Choisir le compte dans la facture')}
                    </Anchor>
                  ) : (
                    <Anchor component={Link} to="/misc/bank-accounts">
                      {t('headers.bankAccounts', 'Comptes bancaires')}
                    </Anchor>
                  )
                }
              />
            )
          }
          onClose={() => setPrinted(undefined)}
        />
      )}
    </>
  );
}

/**
 * Lists the recipients with add, edit and delete. It follows the same pattern as the invoice tab:
 * a row opens the form with that recipient, the main button opens it blank, and closing clears the
 * state.
 */
function Recipients() {
  const { t } = useTranslation();
  const recipients = useAnswer('get-custom-invoice-recipients', {});
  const [edited, setEdited] = useState<Recipient | 'new'>();
  const remove = useAction('delete-custom-invoice-recipient');
  const removal = t('customInvoicesPage.delete', 'Supprimer');
  // Takes the whole row but sends just the id; the name serves only for the question.
  const askToRemove = async ({ id, name }: Recipient) => {
    const title = t('customInvoicesPage.confirmDelete', 'Supprimer {{name}} ?', { name });
    if (await confirm({ title, yes: removal })) remove.mutate({ id });
  };
  return (
    <>
      <MainAction>
        <Button onClick={() => setEdited('new')}>
          {t('customInvoicesPage.newRecipient', 'Nouveau destinataire')}
        </Button>
      </MainAction>
      <DataTable
        label={t('customInvoicesPage.tabRecipients', 'Destinataires')}
        rows={recipients}
        keyOf={({ id }) => id}
        onOpen={(row) => setEdited(row)}
        columns={[
          { title: t('bankReconciliation.matchName', 'Nom'), value: ({ name }) => name },
          {
            title: t('customInvoicesPage.recipientAddress', 'Adresse'),
            // Puts an address of several lines on one row: two lines "a" and "b" become "a, b".
            // The stored address keeps its line breaks.
            value: ({ address }) => address.replaceAll('\n', ', '),
          },
        ]}
        actions={(recipient) => (
          <RowAction Icon={IconTrash} title={removal} run={() => askToRemove(recipient)} />
        )}
      />
      {edited && (
        <RecipientForm
          recipient={edited === 'new' ? undefined : edited}
          onClose={() => setEdited(undefined)}
        />
      )}
    </>
  );
}

/**
 * An icon alone has no text, so the title serves twice, as tooltip and as the name read out by
 * screen readers. The Icon prop is capitalised because JSX treats a lowercase tag as an HTML
 * element.
 */
const RowAction = ({ Icon, title, run }: { Icon: Icon; title: string; run(): void }) => (
  <ActionIcon aria-label={title} title={title} onClick={run}>
    <Icon size={16} />
  </ActionIcon>
);
