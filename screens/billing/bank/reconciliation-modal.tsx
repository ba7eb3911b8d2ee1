/*
 * Takes a bank statement from file to recorded payments. The file is parsed here, its transfers
 * are sent off for matching, and the resulting rows are held in state, where the table edits them.
 * Recording sends the ticked and visible rows; those fully recorded leave the list and the others
 * stay for another look. The bank and the hidden payers are remembered in local storage, whereas
 * the rows and the chosen account last only as long as the component.
 */
import {
  Alert,
  Button,
  CloseButton,
  FileButton,
  Group,
  MultiSelect,
  Select,
  Stack,
  Text,
} from '@mantine/core';
import { useLocalStorage } from '@mantine/hooks';
import { useMutation } from '@tanstack/react-query';
import { useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { type Bank, banks } from '#shared/billing/bank/banks.ts';
import { debtsPaidBy } from '#shared/billing/bank/matching.ts';
import { bookingDay, ibanIn, parseBankStatement } from '#shared/billing/bank/statement.ts';
import { bankAccountLabel } from '#shared/billing/invoices/custom-invoices.ts';
import { decodeText } from '#shared/text.ts';
import { notifySuccess, notifyWarning } from '../../data/notifications.ts';
import { useAction, useAnswer, useRequest } from '../../data/operations.ts';
import { errorText } from '../../data/refusals.ts';
import { FileDrop } from '../../ui/forms/file-drop.tsx';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { Loading } from '../../ui/pages/states.tsx';
import { confirmPaidInFull } from './paid-in-full.tsx';
import { PaymentsTable } from './payments-table.tsx';
import { amountDiffers, isPlain, type ReconciliationRow } from './rows.ts';
import { SampleStatements } from './sample-statements.tsx';

/** Stands in the list of hidden payers for the transfers that name none. */
const NAMELESS = '—';
/**
 * A name of nothing but spaces counts as none, so all such transfers can be hidden under one
 * entry.
 */
const payerOf = ({ payment }: ReconciliationRow) => payment.payerName.trim() || NAMELESS;

/** Matches the credits of a bank statement with open invoices, and records those that the user confirms. */
export function BankReconciliationModal({ opened, onClose }: { opened: boolean; onClose(): void }) {
  const { t } = useTranslation();
  const request = useRequest();
  const [storedBank, setBank] = useLocalStorage<Bank>({ key: 'bank-statement-bank', defaultValue: 'BGL' });
  // Local storage may hold a value that is not in the list of banks, hence the check before it is
  // used.
  const bank = banks.includes(storedBank) ? storedBank : 'BGL';
  const [excluded, setExcluded] = useLocalStorage<string[]>({
    key: 'bank-statement-excluded',
    defaultValue: [],
  });
  const [rows, setRows] = useState<ReconciliationRow[]>([]);
  // Stays null until the user chooses, so that the account guessed from the statement can apply.
  const [chosenAccount, setAccount] = useState<string | null>(null);
  const resetFile = useRef<() => void>(null);

  const load = useMutation({
    mutationFn: async (file: File) => {
      // Clears first, so that the rows and the account of the previous file do not remain beside a
      // new one that fails to load.
      setRows([]);
      setAccount(null);
      const statement = parseBankStatement(decodeText(new Uint8Array(await file.arrayBuffer())), bank);
      // An unrecognised file is a result and not an error: the alert below tells null from
      // undefined, which means that nothing has been loaded.
      if (!statement) return null;
      // The parser names the bank of the statement, and that replaces the chosen one for the next
      // time.
      setBank(statement.bank);
      // Only the request gets the shortened texts. The rows below are built from the full payments
      // of the statement.
      const payments = statement.payments.map((payment) => ({
        message: payment.message.slice(0, 1000),
        payerName: payment.payerName.slice(0, 1000),
        amountCents: payment.amountCents,
        day: bookingDay(payment),
      }));
      const matches = await request('match-bank-payments', { payments });
      // Matches belong to payments by position, so neither list may be filtered or sorted before
      // they are joined.
      const matched = statement.payments.map((payment, at) => {
        const row = { ...matches[at]!, payment, day: bookingDay(payment) };
        // Only a match that is both certain and plain starts out ticked; the others wait for the
        // user.
        return { ...row, selected: row.isCertain && isPlain(row) };
      });
      // Days compare as text, latest first, and transfers without a readable day go to the end,
      // where their raw date is shown in red.
      setRows(matched.sort((a, b) => (b.day ?? '').localeCompare(a.day ?? '')));
      return statement;
    },
  });
  // The file last handed to `load`, present also while it is loading and after a failure. It
  // decides between the drop area and the file's name.
  const file = load.variables;

  const accounts = (useAnswer('get-doctor-bank-accounts', {}).data ?? []).filter(bankAccountLabel);
  const iban = load.data?.accountIban;
  // Tries the account with the statement's IBAN, then the first with an id above 100, then the
  // first of all. With ids 3 and 101 and no matching IBAN, 101 is taken. Testing `iban` first
  // keeps a statement without one from matching an account by accident.
  const likely =
    accounts.find(({ details }) => iban && ibanIn(details ?? '') === iban) ??
    accounts.find(({ id }) => id > 100) ??
    accounts[0];
  // The user's choice wins over the guess. The id becomes text for the Select and a number again
  // when it is sent; null means that there is no account to name.
  const account = chosenAccount ?? (likely ? String(likely.id) : null);
  const accountGroups = [
    { group: t('headers.bankAccounts', 'Comptes bancaires'), items: accounts.filter(({ id }) => id > 100) },
    {
      group: t('bankReconciliation.cnsAccounts', 'Comptes pour la CNS'),
      items: accounts.filter(({ id }) => id <= 100),
    },
  ].map(({ group, items }) => ({
    group,
    items: items.map((each) => ({ value: String(each.id), label: bankAccountLabel(each) })),
  }));

  // Upper and lower case are ignored, as a payer may be spelt differently from one statement to
  // the next.
  const hidden = new Set(excluded.map((name) => name.toLowerCase()));
  // Hiding only narrows the view: the rows remain in state and return when their payer is taken
  // off the list.
  const visible = rows.filter((row) => !hidden.has(payerOf(row).toLowerCase()));
  // One entry for each name regardless of case. The later one wins, so the excluded spelling is
  // kept: 'PAYER A' in the rows and 'Payer A' in the excluded list give the option 'Payer A',
  // which the MultiSelect needs to recognise its own value.
  const payers = new Map([...rows.map(payerOf), ...excluded].map((name) => [name.toLowerCase(), name]));
  // Taken from the visible rows, so a hidden transfer is not recorded even if it is still ticked.
  const selected = visible.filter((row) => row.selected);

  const apply = useAction('apply-bank-payments');
  const markPaid = async () => {
    const doubtful = selected.filter(amountDiffers);
    // A refusal ends here with the ticks untouched and nothing sent.
    if (doubtful.length && !(await confirmPaidInFull(doubtful))) return;
    // One transfer may settle several debts, so each entry keeps its payment beside what is sent,
    // to lead the answer back to the row. The assertions depend on ticked rows having an invoice
    // and a day, which the table sees to when ticks are set.
    const debts = selected.flatMap(({ payment, invoice, day }) =>
      debtsPaidBy(payment.amountCents, invoice!).map(({ invoiceId, part }) => ({
        payment,
        sent: { invoiceId, part, day: day! },
      })),
    );
    const payments = debts.map(({ sent }) => sent);
    // `recorded` answers the sent payments by position, so `debts` must keep the order in which
    // they went out.
    const onSuccess = ({ recorded }: { recorded: boolean[] }) => {
      // Each transfer starts as done, and a single debt that was not recorded makes it fail. A
      // transfer for two debts answered with true and false thus stays in the list. The map is
      // keyed by the payment object, which survives because changes to a row copy the row but not
      // its payment.
      const outcomes = new Map(selected.map(({ payment }) => [payment, true]));
      for (const [at, { payment }] of debts.entries()) if (!recorded[at]) outcomes.set(payment, false);
      // Rows that were not sent have no outcome and are kept as they are. Failed ones stay too,
      // but without their tick and marked as duplicates.
      setRows((rows) =>
        rows
          .filter(({ payment }) => !outcomes.get(payment))
          .map((row) => (outcomes.has(row.payment) ? { ...row, selected: false, isDuplicate: true } : row)),
      );
      // Counts debts and not transfers, and both messages can appear: two recorded out of three
      // report a success and then the warning.
      const count = recorded.filter(Boolean).length;
      if (count)
        notifySuccess(
          t('bankReconciliation.markedCount', 'Paiements notés : {{number}}.', { number: count }),
        );
      if (count < recorded.length)
        notifyWarning(
          t(
            'bankReconciliation.skipped',
            'Certaines factures étaient déjà payées ou supprimées. Leurs virements restent dans la liste.',
          ),
        );
    };
    apply.mutate({ payments, bankAccountId: account ? Number(account) : null }, { onSuccess });
  };
  const exclude = t('bankReconciliation.excludePayers', 'Masquer des payeurs');

  return (
    <Dialog
      opened={opened}
      onClose={onClose}
      size={file ? '100%' : 'form'}
      xOffset="1.5rem"
      title={t('bankReconciliation.title', 'Rapprochement bancaire')}
    >
      <Stack>
        <Group gap="xs" align="center">
          <Select
            w="6rem"
            aria-label={t('bankReconciliation.bank', 'Banque')}
            allowDeselect={false}
            data={banks}
            value={bank}
            onChange={(chosen) => chosen && setBank(chosen)}
          />
          {load.data && accounts.length > 1 && (
            <Select
              w="19rem"
              aria-label={t('customInvoicesPage.bankAccount', 'Compte bancaire')}
              allowDeselect={false}
              data={accountGroups}
              value={account}
              onChange={setAccount}
            />
          )}
          <MultiSelect
            flex={1}
            searchable
            hidePickedOptions
            clearable
            aria-label={exclude}
            placeholder={excluded.length ? undefined : exclude}
            data={[...payers.values()].sort((a, b) => a.localeCompare(b))}
            limit={50}
            value={excluded}
            onChange={setExcluded}
          />
          {file && (
            <>
              <Text c="dimmed" maw="12rem" truncate>
                {file.name}
              </Text>
              <FileButton
                accept=".csv"
                resetRef={resetFile}
                onChange={(next) => {
                  // Cancelling the file chooser gives null, and the present statement then stays.
                  if (next) load.mutate(next);
                  // Empties the input, since a browser reports no change when the same file is
                  // chosen again.
                  resetFile.current?.();
                }}
              >
                {(props) => (
                  <Button variant="default" {...props}>
                    {t('bankReconciliation.changeFile', 'Autre fichier')}
                  </Button>
                )}
              </FileButton>
              <CloseButton
                aria-label={t('bankReconciliation.clearFile', 'Retirer le fichier')}
                onClick={() => {
                  // Clears the file, the result and any error at once, which brings back the drop
                  // area. The rows are a state of their own and have to be emptied separately.
                  load.reset();
                  setRows([]);
                }}
              />
            </>
          )}
        </Group>
        {!file && (
          <FileDrop
            label={t('bankReconciliation.dropHint', 'Extrait de compte au format CSV (BGL, BIL ou POST)')}
            file={null}
            onChange={load.mutate}
            ending=".csv"
            most={10}
            autoFocus
          />
        )}
        {!file && <SampleStatements onChoose={load.mutate} />}
        {load.isPending && <Loading />}
        {(load.error || load.data === null) && (
          <Alert color="red" role="alert">
            {load.error
              ? errorText(load.error)
              : t(
                  'bankReconciliation.parseError',
                  'Ce fichier n’est pas un extrait CSV de la BGL, de la BIL ou de POST.',
                )}
          </Alert>
        )}
        {load.data && load.data.unreadable > 0 && (
          <Alert color="yellow" role="alert">
            {t(
              'bankReconciliation.unreadable',
              'Lignes illisibles : {{number}}. Leurs virements manquent ici : comparez avec l’extrait de la banque.',
              { number: load.data.unreadable },
            )}
          </Alert>
        )}
        {load.data?.unreadable === 0 && !rows.length && (
          <Alert color="green">
            {t('bankReconciliation.allProcessed', 'Il ne reste aucun virement à rapprocher dans {{name}}.', {
              name: file?.name,
            })}
          </Alert>
        )}
        {rows.length > 0 && (
          <>
            <PaymentsTable
              rows={visible}
              setRows={setRows}
              height={load.data?.unreadable ? '53vh' : '62vh'}
            />
            <Group justify="end">
              {visible.length < rows.length && (
                <Text c="dimmed" flex={1}>
                  {t('bankReconciliation.excludedCount', 'Virements masqués : {{number}}', {
                    number: rows.length - visible.length,
                  })}
                </Text>
              )}
              <Button disabled={!selected.length} loading={apply.isPending} onClick={markPaid}>
                {t('bankReconciliation.markPaid', 'Noter les paiements ({{number}})', {
                  number: selected.length,
                })}
              </Button>
            </Group>
          </>
        )}
      </Stack>
    </Dialog>
  );
}
