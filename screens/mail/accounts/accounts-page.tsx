/*
 * Lists the mailboxes and leads through linking them. Adding goes from the picker to the account
 * form, from which one may turn to a sign-in in the browser; editing goes straight to the form or,
 * for Gmail and Outlook accounts, to a new sign-in. One dialog state holds the step of the form
 * path, while useSignIn keeps the waiting for the browser apart. Both paths end in notifyChecked,
 * which reports whether the mailbox answers.
 */
import { Button, Group, Loader, Stack, Table, Text, Tooltip } from '@mantine/core';
import { useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { EmailAccount, OAuthProvider } from '#shared/mail/mail.ts';
import { notifyError } from '../../data/notifications.ts';
import { useAnswer, useRequest } from '../../data/operations.ts';
import { useInstallation } from '../../shell/context.ts';
import { openDoctorOf } from '../../shell/page.ts';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { SettingsPage } from '../../ui/pages/layouts.tsx';
import { Section } from '../../ui/pages/section.tsx';
import { Answered, Empty } from '../../ui/pages/states.tsx';
import { isRefusal } from '../failure.tsx';
import { InvoiceEmailSettingsPanel } from '../sending/texts-settings.tsx';
import { EmailAccountModal, EmailProviderPicker } from './account-dialog.tsx';
import { AccountRow, notifyChecked } from './account-row.tsx';
import { type EmailProviderPreset, presetForImapHost } from './presets.ts';

/** The doctor's mailboxes, and the texts of the invoices and documents that they send. */
export function EmailAccountsPage() {
  const { t } = useTranslation();
  const installation = useInstallation();
  const accounts = useAnswer('get-email-accounts', {});
  // Null means closed. The object form is spread into EmailAccountModal, so its keys must keep the
  // names of that component's props; without an account the modal adds one.
  const [dialog, setDialog] = useState<
    'picker' | { preset: EmailProviderPreset; account?: EmailAccount } | null
  >(null);
  const close = () => setDialog(null);
  const signIn = useSignIn();
  // Accounts linked by sign-in have no password to edit, so they sign in again, and the id says
  // which account is meant. For the others the preset is looked up by the stored host,
  // imap.gmx.net giving GMX, and supplies the help and the password label; the server fields still
  // come from the account itself.
  const edit = (account: EmailAccount) =>
    account.provider === 'gmail' || account.provider === 'outlook'
      ? signIn.start(account.provider, account.id)
      : setDialog({ account, preset: presetForImapHost(account.imap_host) });
  const mailboxes = t('emailSettingsPage.mailboxes', 'Boîtes');
  return (
    <SettingsPage
      mainAction={
        <Button onClick={() => setDialog('picker')}>
          {t('emailSettingsPage.addAccount', 'Ajouter une boîte')}
        </Button>
      }
    >
      <Section title={mailboxes} wide="full">
        {!installation.user && (
          <Text c="dimmed">
            {t(
              'emailSettingsPage.needsUser',
              'Pour lire les e-mails dans Vuzo, créez d’abord un mot de passe personnel.',
            )}
          </Text>
        )}
        <Answered
          by={accounts}
          empty={
            <Empty>
              {openDoctorOf(installation)?.isDemo
                ? t(
                    'emailSettingsPage.onlyDemoAccounts',
                    'Les boîtes de la démonstration n’existent que dans Vuzo. Vous pouvez relier une vraie boîte.',
                  )
                : t('emailSettingsPage.noAccounts', 'Aucune boîte n’est encore reliée.')}
            </Empty>
          }
        >
          {(rows) => (
            <Table aria-label={mailboxes}>
              <Table.Thead>
                <Table.Tr>
                  <Table.Th>{t('emailSettingsPage.fieldEmail', 'Adresse e-mail')}</Table.Th>
                  <Table.Th>{t('emailSettingsPage.colType', 'Type')}</Table.Th>
                  <Table.Th>{t('emailSettingsPage.colEsanteCodes', 'Codes eSanté')}</Table.Th>
                  <Tooltip
                    multiline
                    maw="20rem"
                    label={t(
                      'emailSettingsPage.colPracticeHint',
                      'Une boîte du cabinet se lit sous « E-mails du cabinet », non parmi celles du médecin.',
                    )}
                  >
                    <Table.Th>{t('emailSettingsPage.colPractice', 'Cabinet')}</Table.Th>
                  </Tooltip>
                  <Table.Th>{t('emailSettingsPage.colStatus', 'État')}</Table.Th>
                  <Table.Th>{t('emailSettingsPage.colChecked', 'Vérifiée le')}</Table.Th>
                  <Table.Td />
                </Table.Tr>
              </Table.Thead>
              <Table.Tbody>
                {rows.map((account) => (
                  <AccountRow key={account.id} account={account} onEdit={() => edit(account)} />
                ))}
              </Table.Tbody>
            </Table>
          )}
        </Answered>
      </Section>
      <Section wide title={t('invoiceEmails.settings.title', 'Envoi des factures et documents')}>
        <InvoiceEmailSettingsPanel />
      </Section>
      {dialog === 'picker' && (
        <EmailProviderPicker onPick={(preset) => setDialog({ preset })} onClose={close} />
      )}
      {dialog && dialog !== 'picker' && (
        <EmailAccountModal
          {...dialog}
          onClose={close}
          onSaved={(account) => {
            // Reads last_status, so an account that was saved but could not be opened is reported
            // as an error although the form closes.
            notifyChecked(account);
            close();
          }}
          onSignIn={(provider) => {
            // Closes the form first, as the sign-in shows its own waiting dialog and the two would
            // otherwise stand on top of each other.
            close();
            // The promise can be dropped because start turns a failed request into a notification
            // itself.
            void signIn.start(provider);
          }}
        />
      )}
      {signIn.isWaiting && (
        <Dialog
          title={t('emailSettingsPage.oauthWaitingTitle', 'Connexion en cours')}
          onClose={signIn.cancel}
        >
          <Stack align="end">
            <Group wrap="nowrap" w="100%">
              <Loader size="sm" />
              <Text>
                {t('emailSettingsPage.oauthWaitingText', 'Terminez la connexion dans votre navigateur.')}
              </Text>
            </Group>
            <Button variant="default" onClick={signIn.cancel}>
              {t('ui.cancel', 'Annuler')}
            </Button>
          </Stack>
        </Dialog>
      )}
    </SettingsPage>
  );
}

/** One sign-in at a time. The outcome of one that was cancelled or replaced stays silent. */
function useSignIn() {
  const request = useRequest();
  const [isWaiting, setWaiting] = useState(false);
  // Identifies the running attempt, null when there is none. It is a ref because start has to read
  // the newest value after its await, where a state variable would still hold the value of the
  // render that began it.
  const current = useRef<object | null>(null);
  // Sends the cancellation just when an attempt is running, so a second call asks nothing of the
  // server. Clearing the ref is what silences the attempt: its late outcome no longer matches in
  // start. The waiting ends at once, whether or not the request succeeds.
  function cancel() {
    if (current.current) request('cancel-oauth-sign-in', {}).catch(notifyError);
    current.current = null;
    setWaiting(false);
  }
  // Returns cancel as the cleanup, so leaving the page ends a sign-in that is still open. The
  // cancel of the first render is good enough, since it reads the ref at the time it runs.
  useEffect(() => cancel, []);
  async function start(provider: OAuthProvider, id?: number) {
    // An empty object serves as a token: no two are equal, so even two attempts for the same
    // provider can be told apart.
    const attempt = {};
    current.current = attempt;
    setWaiting(true);
    // Both outcomes become a function that is called later, after the check that this attempt is
    // still the current one. The rejection is handled here, so the await does not throw. A refusal
    // with oauth_cancelled is dropped without a message.
    const tell = await request('connect-oauth-email-account', { provider, id }).then(
      (account) => () => notifyChecked(account),
      (error) => () => isRefusal(error, 'oauth_cancelled') || notifyError(error),
    );
    // If B starts while A is waiting, A finds B in the ref and stops here, leaving the waiting
    // dialog open for B.
    if (current.current !== attempt) return;
    // Cleared once finished, otherwise leaving the page later would cancel a sign-in that is
    // already complete.
    current.current = null;
    setWaiting(false);
    tell();
  }
  return { isWaiting, start, cancel };
}
