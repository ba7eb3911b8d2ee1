/*
 * Explains why no mail can be sent and offers the way to the settings that change it. The presence
 * of `email` selects the message: with one, the mailbox lacks a server for sending; without one,
 * no mailbox is chosen. The link to the accounts also calls `onClose`, so the notice is closed as
 * the page changes.
 */
import { Alert, Button, Group, Stack } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { Link } from 'react-router';
import { useInstallation } from '../../shell/context.ts';
import { canAccess } from '../../shell/page.ts';

/** Says why the doctor's mailbox can't send: none is chosen, or it has no outgoing server. */
export function SenderNotice({ email, onClose }: { email?: string; onClose(): void }) {
  const { t } = useTranslation();
  return (
    <Stack>
      <Alert color="yellow">
        {email
          ? t('invoiceEmails.send.smtpMissing', 'La boîte {{email}} n’a pas de serveur d’envoi (SMTP).', {
              email,
            })
          : t('invoiceEmails.send.noMailbox', 'Aucune boîte d’envoi n’est choisie dans les réglages.')}
      </Alert>
      <Group justify="end" gap="sm">
        <Button variant="default" onClick={onClose}>
          {t('ui.close', 'Fermer')}
        </Button>
        <AccountsButton onClick={onClose} />
      </Group>
    </Stack>
  );
}

/** Leads to the account settings, for those who may open them. */
export function AccountsButton({ onClick }: { onClick?(): void }) {
  const { t } = useTranslation();
  const installation = useInstallation();
  // The button needs both a doctor in this installation and the right to open the settings;
  // otherwise nothing is rendered and the notice keeps its close button alone.
  if (!installation.doctor || !canAccess({ needs: 'settings.access' }, installation)) return null;
  return (
    <Button component={Link} to="/misc/email-accounts" variant="default" onClick={onClick}>
      {t('miscPage.emailAccounts', 'Comptes e-mail')}
    </Button>
  );
}
