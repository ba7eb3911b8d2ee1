/*
 * Shows one mailbox as a table row: its switches, the outcome of its last check, and the actions
 * to check, edit, sign or remove it. The values come from the account that the parent passes, and
 * the actions send changes without keeping a local copy. The row's own state is just which of its
 * two small dialogs is open. Editing is left to the parent through onEdit, while notifyChecked is
 * shared with the page, which reports newly linked accounts the same way.
 */
import {
  ActionIcon,
  Anchor,
  Badge,
  Group,
  Menu,
  Stack,
  Switch,
  Table,
  Text,
  Textarea,
  Tooltip,
} from '@mantine/core';
import { IconDots, IconKey, IconRefresh } from '@tabler/icons-react';
import i18next from 'i18next';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { printedMoment } from '#shared/dates.ts';
import type { EmailAccount } from '#shared/mail/mail.ts';
import { notifyError, notifySuccess } from '../../data/notifications.ts';
import { useAction, useAnswer } from '../../data/operations.ts';
import { ExplainedError, refusalText } from '../../data/refusals.ts';
import { CopyButton } from '../../ui/copy-button.tsx';
import { useRecordEdit } from '../../ui/edit/use-record-edit.ts';
import { Form } from '../../ui/forms/form.tsx';
import { confirm } from '../../ui/pages/confirm.tsx';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { Answered, Empty } from '../../ui/pages/states.tsx';

/**
 * Needs an entry for each provider that an account can have, as the row looks it up without a
 * fallback.
 */
const types = { gmail: 'Gmail', outlook: 'Outlook', imap: 'IMAP', demo: '—' };

/**
 * Any status other than ok is told as an error, a missing one included, so it should be called
 * with an account that has just been checked. It uses i18next directly because it runs in
 * callbacks, outside the render of a component, where the useTranslation hook cannot be called.
 */
export function notifyChecked({ email, last_status, last_status_message }: EmailAccount): void {
  // The stored message may be a refusal code or plain text. A code with a known text becomes that
  // text, anything else is shown as it stands.
  const reason = refusalText(last_status_message ?? '') ?? last_status_message ?? '';
  if (last_status === 'ok')
    notifySuccess(i18next.t('emailSettingsPage.notifVerified', 'La boîte {{email}} répond.', { email }));
  else
    notifyError(
      new ExplainedError(
        i18next.t(
          'emailSettingsPage.notifVerifyError',
          'La boîte {{email}} n’a pas pu être ouverte. {{reason}}',
          { email, reason },
        ),
      ),
    );
}

export function AccountRow({ account, onEdit }: { account: EmailAccount; onEdit(): void }) {
  const { t } = useTranslation();
  // No status gives a grey badge, ok a green one and any other value a red one. The message goes
  // into the tooltip, and mail_password_lost also appears as a link that opens the editing, since
  // entering the access again is the way out of that state.
  const { id, email, last_status: status, last_status_message: message } = account;
  // One state for both dialogs, so they cannot be open together. Each is mounted when opened, and
  // therefore starts afresh every time.
  const [dialog, setDialog] = useState<'code' | 'signature' | null>(null);
  // The action can succeed although the mailbox did not open: the answer is an account, and
  // notifyChecked tells the two cases apart by its last_status.
  const check = useAction('check-email-account', { onSuccess: notifyChecked });
  // The switches are controlled by account.is_for_esante and account.is_practice, so they move
  // when the parent passes a changed account, not at the click.
  const setForCodes = useAction('set-email-account-esante-codes');
  const setPractice = useAction('set-email-account-practice');
  const remove = useAction('delete-email-account', {
    done: t('emailSettingsPage.notifDeleted', '{{email}} n’est plus reliée.', { email }),
  });
  // One running action locks both switches, both buttons and the menu of this row, so that no
  // second change overlaps the first. Other rows have their own hooks and stay usable.
  const disabled = [check, setForCodes, setPractice, remove].some(({ isPending }) => isPending);
  // The deletion is sent after the confirmation resolves to a truthy value; a refusal ends here
  // without a request.
  const askToRemove = async () =>
    (await confirm({
      title: t('emailSettingsPage.confirmDelete', 'Supprimer le compte {{email}} ?', { email }),
      message: t('emailSettingsPage.deleteNote', 'Les messages restent chez votre fournisseur.'),
      yes: t('mail.delete', 'Supprimer'),
    })) && remove.mutate({ id });
  // Each of these two labels serves as the accessible name and as the title of a button that shows
  // just an icon.
  const codeLabel = t('emailSettingsPage.esanteCodeTitle', 'Dernier code eSanté');
  const checkLabel = t('emailSettingsPage.actionCheck', 'Vérifier la connexion');
  return (
    <Table.Tr>
      <Table.Td style={{ overflowWrap: 'anywhere' }}>{email}</Table.Td>
      <Table.Td>{types[account.provider]}</Table.Td>
      <Table.Td>
        <Switch
          aria-label={t('emailSettingsPage.colEsanteCodes', 'Codes eSanté')}
          disabled={disabled}
          checked={account.is_for_esante !== 0}
          onChange={(event) => setForCodes.mutate({ id, value: event.currentTarget.checked })}
        />
      </Table.Td>
      <Table.Td>
        <Switch
          aria-label={t('emailSettingsPage.colPractice', 'Cabinet')}
          disabled={disabled}
          checked={account.is_practice === 1}
          onChange={(event) => setPractice.mutate({ id, value: event.currentTarget.checked })}
        />
      </Table.Td>
      <Table.Td>
        <Tooltip label={refusalText(message ?? '') ?? message} disabled={!message} multiline maw="24rem">
          <Badge
            variant="light"
            miw="max-content"
            color={!status ? 'gray' : status === 'ok' ? 'green' : 'red'}
          >
            {!status
              ? t('emailSettingsPage.statusUnchecked', 'Non vérifiée')
              : status === 'ok'
                ? t('emailSettingsPage.statusOk', 'Reliée')
                : t('emailSettingsPage.statusError', 'En échec')}
          </Badge>
        </Tooltip>
        {message === 'mail_password_lost' && (
          <Anchor component="button" size="xs" display="block" ta="start" onClick={onEdit}>
            {refusalText(message)}
          </Anchor>
        )}
      </Table.Td>
      <Table.Td>{printedMoment(account.last_checked_at ?? '—')}</Table.Td>
      <Table.Td>
        <Group gap="xs" wrap="nowrap" justify="end">
          <ActionIcon
            aria-label={codeLabel}
            title={codeLabel}
            disabled={disabled || !account.is_for_esante}
            onClick={() => setDialog('code')}
          >
            <IconKey size={16} />
          </ActionIcon>
          <ActionIcon
            aria-label={checkLabel}
            title={checkLabel}
            disabled={disabled}
            loading={check.isPending}
            onClick={() => check.mutate({ id })}
          >
            <IconRefresh size={16} />
          </ActionIcon>
          <Menu position="bottom-end">
            <Menu.Target>
              <ActionIcon disabled={disabled} aria-label={t('mail.moreActions', 'Autres actions')}>
                <IconDots size={16} />
              </ActionIcon>
            </Menu.Target>
            <Menu.Dropdown>
              <Menu.Item onClick={onEdit}>
                {account.provider === 'imap'
                  ? t('emailSettingsPage.actionEditCredentials', 'Modifier les identifiants')
                  : t('emailSettingsPage.actionReauthorize', 'Se reconnecter')}
              </Menu.Item>
              <Menu.Item onClick={() => setDialog('signature')}>
                {t('emailSettingsPage.actionSignature', 'Signature')}
              </Menu.Item>
              <Menu.Item color="red" onClick={askToRemove}>
                {t('mail.delete', 'Supprimer')}
              </Menu.Item>
            </Menu.Dropdown>
          </Menu>
        </Group>
        {dialog === 'signature' && <SignatureDialog account={account} onClose={() => setDialog(null)} />}
        {dialog === 'code' && <CodeDialog account={account} onClose={() => setDialog(null)} />}
      </Table.Td>
    </Table.Tr>
  );
}

interface DialogProps {
  account: EmailAccount;
  onClose(): void;
}

/**
 * Edits the signature in local state and closes after the save has resolved. A rejected save skips
 * onClose, so the dialog stays open with the typed text still in it.
 */
function SignatureDialog({ account, onClose }: DialogProps) {
  const { t } = useTranslation();
  // Read from the account once, on mounting. A refreshed account therefore does not overwrite what
  // is being typed.
  const [signature, setSignature] = useState(account.signature ?? '');
  const label = t('emailSettingsPage.actionSignature', 'Signature');
  // Holds the signature as it was when the dialog opened. As a state without a setter it remains
  // the same object across renders, even if account is replaced meanwhile; passing
  // account.signature directly would let the starting point of the edit shift.
  const [begun] = useState({ signature: account.signature });
  const save = useRecordEdit('set-email-account-signature', {
    record: begun,
    // Maps a missing signature to an empty string, the same value that the text area starts with.
    // Opening and saving without typing thus gives equal values on both sides.
    read: ({ signature }: typeof begun) => ({ signature: signature ?? '' }),
    // The edited values hold just the signature; the action also needs to know whose it is.
    write: (values) => ({ id: account.id, ...values }),
    describe: () => ({ name: label, hasLines: true }),
  });
  return (
    <Dialog title={account.email} onClose={onClose}>
      <Form
        submit={t('mail.save', 'Enregistrer')}
        onSubmit={() => save({ signature }).then(onClose)}
        onCancel={onClose}
      >
        <Textarea
          label={label}
          data-autofocus
          autosize
          minRows={6}
          maxRows={14}
          maxLength={2000}
          value={signature}
          onChange={(event) => setSignature(event.currentTarget.value)}
        />
      </Form>
    </Dialog>
  );
}

/**
 * Mounted while open, so the search for a code begins when the dialog is opened and not when the
 * table is drawn.
 */
function CodeDialog({ account, onClose }: DialogProps) {
  const { t } = useTranslation();
  // With a gcTime of 0 the answer is not kept in the cache after the dialog closes. Opening it
  // again asks anew, rather than first showing a code that may have been replaced or used since.
  const found = useAnswer('get-last-esante-code', { id: account.id }, { gcTime: 0 });
  return (
    <Dialog title={t('emailSettingsPage.esanteCodeTitle', 'Dernier code eSanté')} onClose={onClose}>
      <Answered
        by={found}
        empty={
          <Empty>
            {t('emailSettingsPage.esanteCodeNotFound', 'Aucun code parmi les derniers messages.')}
          </Empty>
        }
      >
        {({ code, receivedAt }) => (
          <Stack align="center">
            <Text fz="h1" ff="monospace" lts="0.2em">
              {code}
            </Text>
            <Text c="dimmed">{printedMoment(receivedAt ?? '')}</Text>
            <CopyButton text={code ?? ''} />
          </Stack>
        )}
      </Answered>
    </Dialog>
  );
}
