/*
 * Edits the account printed on invoices to pay, the accounts for payments from the CNS and those
 * for classic invoices. The last two groups are parts of one list, told apart by id, and an edit
 * in either saves that list whole through one action. A ref holds the newest list, so that edits
 * made in quick succession add up instead of undoing each other. The printed account is apart from
 * this, with its own field and request.
 */
import { Radio, Stack, Text } from '@mantine/core';
import { useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { type AnswerOf, useAction, useAnswer } from '../../data/operations.ts';
import { AutosaveInput } from '../../ui/forms/autosave-input.tsx';
import { FormRow } from '../../ui/forms/form-row.tsx';
import { SettingsPage } from '../../ui/pages/layouts.tsx';
import { Section } from '../../ui/pages/section.tsx';
import { Answered } from '../../ui/pages/states.tsx';
import { PrintedAccountField } from './printed-account-field.tsx';

type Account = AnswerOf<'get-doctor-bank-accounts'>[0];

/** An imported account has another id: it isn't shown, and stays unchanged. */
const takesDirectPayments = ({ id }: Account) => id >= 1 && id <= 3;
/**
 * Both ends count, so 101 and 105 are included. The user doesn't see these ids, but a number that
 * starts at 1.
 */
const takesClassicInvoices = ({ id }: Account) => id >= 101 && id <= 105;

/**
 * Shared by the title row and the account rows, so that each title stands above its column.
 */
const SPANS = [3, 9];

export function BankAccountsPage() {
  // `BankAccounts` gets its list from inside `Answered`, so its refs start from an answer and need
  // no case for a missing one.
  const accounts = useAnswer('get-doctor-bank-accounts', {});
  return (
    <SettingsPage>
      <Answered by={accounts}>{(all) => <BankAccounts accounts={all} />}</Answered>
    </SettingsPage>
  );
}

function BankAccounts({ accounts }: { accounts: readonly Account[] }) {
  const { t } = useTranslation();
  const save = useAction('save-doctor-bank-accounts', {
    done: t('bankAccountsPage.saved', 'Comptes enregistrés.'),
  });
  // The list is saved as a whole, so each change must build on the previous one, even before that is confirmed.
  const latest = useRef(accounts);
  // The list of the previous render, which tells a new answer from a mere re-render. `latest`
  // takes over a new answer only while no save is running: one that arrives during a save may be
  // older than the edits in `latest`, and the next change would then send the list without them.
  const read = useRef(accounts);
  if (read.current !== accounts && !save.isPending) latest.current = accounts;
  read.current = accounts;
  // Lays what `changed` returns over each account and saves the whole list, where `{}` leaves an
  // account as it is. `latest` must be set here and not after the answer: if the details of
  // account 1 and then of account 2 are edited at once, the second save carries both, although
  // `accounts` may still show neither.
  const change = (changed: (account: Account) => Partial<Account>) => {
    const data = latest.current.map((account) => ({ ...account, ...changed(account) }));
    latest.current = data;
    save.mutate({ data });
  };
  // Changes one account by its id and passes the others on as they are.
  const keep = (id: number, text: Partial<Account>) => change((account) => (account.id === id ? text : {}));

  // The account's name goes into the label because the column title isn't tied to the field.
  // Without it, a screen reader would announce the same words in each row. Details that are null
  // show as an empty field.
  const detailsOf = (account: Account, name: string) => (
    <AutosaveInput
      aria-label={t('bankAccountsPage.fiscalDetailsOf', 'Banque et IBAN, {{name}}', { name })}
      value={account.details ?? ''}
      onSave={(details) => keep(account.id, { details })}
    />
  );
  return (
    <Stack gap="xl">
      <Section title={t('bankAccountsPage.printed', 'Compte imprimé sur les factures à payer')}>
        <PrintedAccountField />
      </Section>
      <Section title={t('bankAccountsPage.pidSocial', 'Versements de la CNS')}>
        <Text c="dimmed">
          {t(
            'bankAccountsPage.pidSocialHelp',
            'Le compte choisi est noté sur les factures que la CNS paie au cabinet.',
          )}
        </Text>
        <Titles first={t('bankAccountsPage.active', 'Compte choisi')} />
        {accounts.filter(takesDirectPayments).map((account) => {
          // Here the id is the number shown. Choosing an account writes `is_cns` across the list
          // in a single save: choosing 2 gives it 1 and gives 0 to the rest, so two accounts never
          // stay chosen together.
          const name = t('bankAccountsPage.account', 'Compte {{number}}', { number: account.id });
          return (
            <FormRow key={account.id} spans={SPANS}>
              <Radio
                name="cns-account"
                mt={6}
                label={name}
                checked={account.is_cns === 1}
                onChange={() => change(({ id }) => ({ is_cns: id === account.id ? 1 : 0 }))}
              />
              {detailsOf(account, name)}
            </FormRow>
          );
        })}
      </Section>
      <Section title={t('bankAccountsPage.classic', 'Factures classiques')}>
        <Text c="dimmed">
          {t(
            'bankAccountsPage.classicHelp',
            'Un compte qui a un nom court est proposé parmi les moyens de paiement.',
          )}
        </Text>
        <Titles first={t('bankAccountsPage.short', 'Nom court')} />
        {accounts.filter(takesClassicInvoices).map((account, index) => {
          // Numbered by place among the classic accounts, as the ids start at 101: with all five
          // in order, 101 reads « Compte 1 » and 105 « Compte 5 ». Saving still goes by
          // `account.id`.
          const name = t('bankAccountsPage.account', 'Compte {{number}}', { number: index + 1 });
          return (
            <FormRow key={account.id} spans={SPANS}>
              <AutosaveInput
                aria-label={t('bankAccountsPage.shortOf', 'Nom court, {{name}}', { name })}
                maxLength={5}
                value={account.short ?? ''}
                onSave={(short) => keep(account.id, { short })}
              />
              {detailsOf(account, name)}
            </FormRow>
          );
        })}
      </Section>
    </Stack>
  );
}

function Titles({ first }: { first: string }) {
  const { t } = useTranslation();
  return (
    <FormRow spans={SPANS}>
      <Text fw={500}>{first}</Text>
      <Text fw={500}>{t('bankAccountsPage.fiscalDetails', 'Banque et IBAN')}</Text>
    </FormRow>
  );
}
