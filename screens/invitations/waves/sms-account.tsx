/*
 * Lets the user choose and set up the SMS account for a wave, and edit the sender name that
 * patients see. A practice picks among several doctors' accounts, while a doctor alone sees just
 * his own. Setting up an account first loads its settings, then opens a dialog with them; once
 * saved, the updated doctor goes to the parent and the draft is adapted. The draft and the list of
 * doctors belong to the parent, and only the dialog and the loading state are kept here.
 */
import { Button, Group, Menu, Select, Text, TextInput } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { InviteComposerDraft, InviteSenderDoctor } from '#shared/invitations/composer.ts';
import {
  defaultSmsSender,
  isSmsConfigured,
  normalizeSmsSender,
  normalizeSmsSettings,
  type SmsProviderSettings,
  smsProviderNames,
  smsProviderOf,
  toSmsProviderSettings,
} from '#shared/invitations/sms-provider.ts';
import { notifyError } from '../../data/notifications.ts';
import { makeRequest, useAction } from '../../data/operations.ts';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { SmsProviderSetupForm } from '../settings/sms-provider-form.tsx';
import { noSmsAccount } from './invite-texts.ts';

interface Props {
  isPractice: boolean;
  /** The doctors who can send, and those of them whose account can be chosen. */
  able: readonly InviteSenderDoctor[];
  /**
   * The choices in the practice's account list; when it is empty, the list is disabled.
   */
  candidates: readonly InviteSenderDoctor[];
  /**
   * Undefined when no account is chosen or found; the button that edits it is then left out.
   */
  account: InviteSenderDoctor | undefined;
  /**
   * Saves the sender name on its own, apart from the account dialog. The field is disabled while
   * this runs.
   */
  sender: { isSaving: boolean; save(): Promise<boolean> };
  draft: InviteComposerDraft;
  change(changes: Partial<InviteComposerDraft>): void;
  isBusy: boolean;
  onDoctor(doctor: InviteSenderDoctor): void;
}

/**
 * smsProviderOf reads the provider from a settings object, so the doctor's provider is wrapped in
 * one.
 */
const providerOf = ({ provider }: InviteSenderDoctor) =>
  smsProviderNames[smsProviderOf({ sms_provider: provider })];

/**
 * The doctor and his loaded settings are set together, so the dialog never opens without its
 * values.
 */
interface Editing {
  doctor: InviteSenderDoctor;
  settings: SmsProviderSettings;
}

/** Whose SMS account pays for the wave, and what the patients see as its sender. */
export function SmsAccount(props: Props) {
  const { isPractice, able, candidates, account, sender, draft, change, isBusy, onDoctor } = props;
  const { t } = useTranslation();
  const [editing, setEditing] = useState<Editing | null>(null);
  const [isLoading, setLoading] = useState(false);
  // For a practice, these doctors are offered in a separate menu where an account can be entered
  // for them.
  const without = able.filter(({ configured }) => !configured);
  const setUp = t('inviteWave.setup', 'Indiquer un compte');

  // Loads the settings before the dialog opens. The buttons are disabled meanwhile, so a second
  // doctor can't be loaded over the first.
  async function edit(doctor: InviteSenderDoctor) {
    setLoading(true);
    try {
      // The request is made for the given doctor's code, who in a practice need not be the one
      // whose account is chosen.
      const settings = normalizeSmsSettings(await makeRequest('get-notification-settings', {}, doctor.code));
      // An empty sender is filled with the default made from the doctor's profile. This only
      // prepares the form: nothing is stored until the dialog is saved.
      const twilio_sms_sender = settings.twilio_sms_sender || defaultSmsSender(doctor.profile);
      setEditing({ doctor, settings: { ...settings, twilio_sms_sender } });
    } catch (error) {
      // After a failure editing stays null, so the dialog doesn't open and the error is all that
      // appears.
      notifyError(error);
    } finally {
      // Runs after a failure too; otherwise the buttons would stay disabled.
      setLoading(false);
    }
  }
  // In the sender field, Enter only removes the focus, so that both ways of finishing reach
  // sender.save through onBlur, and once.
  return (
    <>
      <Group gap="sm" align="end" justify="space-between">
        {isPractice ? (
          <Select
            flex={1}
            allowDeselect={false}
            label={t('inviteWave.account', 'Compte SMS')}
            data={candidates.map((doctor) => ({
              value: doctor.code,
              label: `${doctor.name} · ${providerOf(doctor)}`,
            }))}
            value={account?.code ?? null}
            disabled={!candidates.length || isBusy || isLoading || editing !== null}
            onChange={(smsAccount) => change({ smsAccount: smsAccount ?? '' })}
          />
        ) : (
          <Text>
            {t('smsProvider.title', 'Opérateur SMS')}
            {account && ` · ${providerOf(account)}`}
          </Text>
        )}
        {account && (
          <Button
            size="compact-sm"
            variant="default"
            disabled={isBusy || isLoading}
            onClick={() => edit(account)}
          >
            {account.configured ? t('commonButtons.edit', 'Modifier') : setUp}
          </Button>
        )}
        {isPractice && without.length > 0 && (
          <Menu>
            <Menu.Target>
              <Button size="compact-sm" variant="default" disabled={isBusy || isLoading}>
                {setUp}
              </Button>
            </Menu.Target>
            <Menu.Dropdown>
              {without.map((doctor) => (
                <Menu.Item key={doctor.code} onClick={() => edit(doctor)}>
                  {doctor.name}
                </Menu.Item>
              ))}
            </Menu.Dropdown>
          </Menu>
        )}
        {!isPractice && !account?.configured && (
          <Text c="var(--mantine-color-error)">{t(noSmsAccount.key, noSmsAccount.french)}</Text>
        )}
      </Group>
      <TextInput
        autoComplete="off"
        label={t('calendar.twilio.sender', 'Expéditeur affiché')}
        value={draft.smsSender}
        disabled={sender.isSaving}
        error={!draft.smsSender && t('inviteWave.required', 'À remplir')}
        onChange={(event) => change({ smsSender: normalizeSmsSender(event.currentTarget.value) })}
        onBlur={sender.save}
        onKeyDown={(event) => event.key === 'Enter' && event.currentTarget.blur()}
      />
      {editing && (
        <AccountDialog
          {...editing}
          onClose={() => setEditing(null)}
          onSaved={(doctor) => {
            // Hands over the doctor with his new provider and sender, since the parent still holds
            // the values from before the save.
            onDoctor(doctor);
            // A practice selects the account just saved and keeps the sender name in its draft. A
            // doctor alone has no account to select, so his draft takes over the saved sender.
            change(isPractice ? { smsAccount: doctor.code } : { smsSender: doctor.sender });
            setEditing(null);
          }}
        />
      )}
    </>
  );
}

/**
 * Edits a copy of the loaded settings, which useState takes only when the dialog mounts. Closing
 * it unmounts it, so cancelling drops the changes and the next opening starts from freshly loaded
 * settings.
 */
function AccountDialog(props: Editing & { onClose(): void; onSaved(doctor: InviteSenderDoctor): void }) {
  const { doctor, onClose, onSaved } = props;
  const { t } = useTranslation();
  const [value, setValue] = useState(props.settings);
  // Used both as a hint for the form and when the form is turned into the settings to save.
  const defaultSender = defaultSmsSender(doctor.profile);
  // The updated doctor is built from the server's answer, not from the form. Spaces are removed
  // from the sender, so "Cabinet Nord" becomes "CabinetNord", and a missing one becomes an empty
  // text.
  const save = useAction('save-notification-settings', {
    doctor: doctor.code,
    done: t('twilioSetup.saved', 'Compte SMS enregistré'),
    onSuccess: (answer) =>
      onSaved({
        ...doctor,
        configured: isSmsConfigured(answer),
        provider: smsProviderOf(answer),
        sender: answer.twilio_sms_sender?.replace(/\s/g, '') ?? '',
      }),
  });
  // The form gets the promise of the save, so it can tell when the save has ended or failed.
  return (
    <Dialog
      size="form"
      title={t('inviteWave.accountOf', 'Compte SMS de {{name}}', { name: doctor.name })}
      onClose={onClose}
    >
      <SmsProviderSetupForm
        value={value}
        onChange={setValue}
        defaultSender={defaultSender}
        onSave={() => save.mutateAsync(toSmsProviderSettings(value, defaultSender))}
        onCancel={onClose}
      />
    </Dialog>
  );
}
