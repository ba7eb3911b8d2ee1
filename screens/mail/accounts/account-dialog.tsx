/*
 * Draws the two steps of linking a mailbox: a grid of providers, then a form for address, password
 * and servers, or just help and a sign-in button when the preset has no servers. The form starts
 * from the picked preset or, when editing, from the account's own values, and a typed address may
 * swap the preset while the server fields are untouched. Submitting runs one validity check, then
 * the add or the update action, whose result reaches the caller through onSaved. OAuth is not
 * carried out here: the button hands the provider to onSignIn.
 */
import {
  Alert,
  Anchor,
  Button,
  Group,
  NumberInput,
  PasswordInput,
  SimpleGrid,
  Stack,
  Text,
  TextInput,
} from '@mantine/core';
import { IconMail } from '@tabler/icons-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { isEmail } from '#shared/email.ts';
import type { EmailAccount, OAuthProvider } from '#shared/mail/mail.ts';
import { useAction, useAnswer } from '../../data/operations.ts';
import { refusalText } from '../../data/refusals.ts';
import { Form } from '../../ui/forms/form.tsx';
import { FormRow } from '../../ui/forms/form-row.tsx';
import { useFields } from '../../ui/forms/use-fields.ts';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { MailFailure } from '../failure.tsx';
import {
  type EmailProviderPreset,
  hasPresetDefaults,
  presetForAddress,
  presetServerDefaults,
  presets,
} from './presets.ts';

/**
 * Undefined until the answer arrives, so the callers read it with ?. and treat a provider as
 * unavailable meanwhile.
 */
const useAvailability = () => useAnswer('get-email-provider-availability', {}).data;

export function EmailProviderPicker({
  onPick,
  onClose,
}: {
  onPick(preset: EmailProviderPreset): void;
  onClose(): void;
}) {
  const { t } = useTranslation();
  const available = useAvailability();
  return (
    <Dialog size="form" title={t('emailSettingsPage.pickerTitle', 'Où est votre boîte ?')} onClose={onClose}>
      <SimpleGrid cols={2} spacing="sm">
        {presets.map((preset) => {
          // A preset without servers can be used by sign-in alone, so its button stays disabled
          // until that provider is known to be available. Gmail has servers as well and remains
          // enabled, since a password can link it. The assertion on oauth relies on the rule that
          // a preset without servers names one.
          const isMissing = !preset.servers && !available?.[preset.oauth!];
          const Icon = preset.icon ?? IconMail;
          return (
            <Button
              leftSection={<Icon size={22} />}
              key={preset.name}
              variant="default"
              h="3.5rem"
              justify="start"
              disabled={isMissing}
              onClick={() => onPick(preset)}
            >
              <Stack gap={0} align="start">
                {preset.name || t('emailSettingsPage.providerOther', 'Autre fournisseur')}
                <Text span size="xs" c="dimmed">
                  {isMissing
                    ? t('emailSettingsPage.outlookMissing', 'Connexion Microsoft non configurée')
                    : preset.name
                      ? preset.hint
                      : 'IMAP, SMTP'}
                </Text>
              </Stack>
            </Button>
          );
        })}
      </SimpleGrid>
    </Dialog>
  );
}

interface Props {
  /** The edited account. */
  account?: EmailAccount;
  /**
   * The starting preset. While adding, it is also the one to fall back to when the typed address
   * matches no preset with servers.
   */
  preset: EmailProviderPreset;
  onSaved(account: EmailAccount): void;
  /**
   * Receives the provider and nothing of what was typed in the form.
   */
  onSignIn(provider: OAuthProvider): void;
  onClose(): void;
}

/**
 * The presence of account switches the whole dialog to editing: the title, the labels, the
 * optional password, the action used, and no preset swapping or sign-in button beside the form.
 */
export function EmailAccountModal({ account, preset: picked, onSaved, onSignIn, onClose }: Props) {
  const { t } = useTranslation();
  const available = useAvailability();
  // A copy of the prop, because typeAddress replaces it. It decides between form and sign-in, and
  // gives the help, the password label and the title.
  const [preset, setPreset] = useState(picked);
  // The password starts empty even when editing, where the label says that empty leaves it
  // unchanged. Missing ports of an edited account show as 993 and 465, and a missing username
  // shows as the address.
  const [values, field, change] = useFields({
    email: account?.email ?? '',
    imap_username: account?.imap_username ?? account?.email ?? '',
    imap_password: '',
    ...(account
      ? {
          imap_host: account.imap_host ?? '',
          imap_port: account.imap_port ?? 993,
          smtp_host: account.smtp_host ?? '',
          smtp_port: account.smtp_port ?? 465,
        }
      : presetServerDefaults(picked)),
  });
  // Field errors stay hidden until the first attempt to submit, so that a half-typed address is
  // not marked wrong.
  const [isTried, setTried] = useState(false);
  const isPort = (port: number) => port >= 1 && port <= 65_535;
  // Computed at each render, so after a failed attempt a message goes away once its field is
  // corrected. The SMTP port counts only with a host: port 0 beside an empty host passes, port 0
  // beside smtp.pt.lu blocks the submission.
  const wrong = {
    email: !isEmail(values.email.trim()),
    imap_port: !isPort(values.imap_port),
    smtp_port: values.smtp_host.trim() !== '' && !isPort(values.smtp_port),
  };
  // Shared by both port inputs. A cleared input gives an empty string, which Number turns into 0;
  // the 0 is shown as empty again and fails isPort, so the emptied field stays empty instead of
  // showing a zero.
  const portField = (name: 'imap_port' | 'smtp_port') => ({
    allowDecimal: false,
    allowNegative: false,
    hideControls: true,
    error: isTried && wrong[name] && t('emailSettingsPage.validatePortInvalid', 'De 1 à 65535'),
    value: values[name] || '',
    onChange: (port: string | number) => change({ [name]: Number(port) }),
  });
  // The form shows a failure itself from saving.error, which leaves onError nothing to do.
  const outcome = { onSuccess: onSaved, onError() {} };
  // Both hooks run at each render, as React requires a constant order of hooks; saving then points
  // to the one that this dialog uses.
  const add = useAction('add-imap-email-account', outcome);
  const update = useAction('update-imap-email-account', outcome);
  const saving = account ? update : add;

  function typeAddress(email: string) {
    // The username follows the address while it is empty or still equal to the previous address.
    // Once it has been typed differently, for instance as a bare login, it is left alone.
    const isFollowing = !values.imap_username || values.imap_username === values.email;
    change({ email, ...(isFollowing && { imap_username: email }) });
    // A match without servers, such as Outlook, would replace the form with the sign-in view in
    // the middle of typing. The picked preset is kept instead, and the alert under the address
    // offers the sign-in.
    const found = presetForAddress(email);
    const candidate = found?.servers ? found : picked;
    if (account || candidate === preset || !hasPresetDefaults(values, preset)) return;
    change(presetServerDefaults(candidate));
    setPreset(candidate);
  }
  // Returns false without calling an action when a field is wrong, otherwise the promise of the
  // save.
  function submit() {
    setTried(true);
    if (Object.values(wrong).includes(true)) return false;
    // Without an SMTP host the port goes as null, so that the prefilled 465 is not sent for a
    // server that does not exist.
    const input = { ...values, smtp_port: values.smtp_host.trim() ? values.smtp_port : null };
    return account ? update.mutateAsync({ id: account.id, ...input }) : add.mutateAsync(input);
  }
  // Gives no button where the preset has no OAuth provider or the provider is not available.
  const signIn = ({ oauth }: EmailProviderPreset) =>
    oauth &&
    available?.[oauth] && (
      <Button variant="default" onClick={() => onSignIn(oauth)}>
        {t('emailSettingsPage.oauthSignIn', 'Se connecter avec {{provider}}', {
          provider: oauth === 'gmail' ? 'Google' : 'Microsoft',
        })}
      </Button>
    );
  const signInOnly = (of: EmailProviderPreset) => (
    <Stack align="start" gap="sm">
      <EmailProviderHelp preset={of} />
      {signIn(of)}
    </Stack>
  );
  // Kept apart from preset, which typing never sets to a provider without servers. It is what
  // makes the alert appear for an Outlook address typed under another preset.
  const typed = account ? undefined : presetForAddress(values.email);
  const title = account
    ? t('emailSettingsPage.actionEditCredentials', 'Modifier les identifiants')
    : t('emailSettingsPage.addAccount', 'Ajouter une boîte') + (preset.name && ` · ${preset.name}`);

  // While a save is pending the dialog receives no close handler.
  return (
    <Dialog size="form" title={title} onClose={saving.isPending ? undefined : onClose}>
      {preset.servers ? (
        <Form
          submit={account ? t('mail.save', 'Enregistrer') : t('emailSettingsPage.btnAdd', 'Ajouter')}
          beside={!account && <Group mr="auto">{signIn(preset)}</Group>}
          onSubmit={submit}
          onCancel={onClose}
        >
          <TextInput
            required
            data-autofocus
            label={t('emailSettingsPage.fieldEmail', 'Adresse e-mail')}
            value={values.email}
            error={isTried && wrong.email && refusalText('recipient_invalid')}
            onChange={(event) => typeAddress(event.currentTarget.value)}
          />
          {typed && !typed.servers && <Alert color="yellow">{signInOnly(typed)}</Alert>}
          <PasswordInput
            required={!account}
            autoComplete="new-password"
            label={
              account
                ? t('emailSettingsPage.fieldPasswordEdit', 'Mot de passe (vide : inchangé)')
                : preset.appPassword
                  ? t('emailSettingsPage.fieldAppPassword', 'Mot de passe d’application')
                  : t('emailSettingsPage.fieldPassword', 'Mot de passe')
            }
            description={preset.help.length > 0 && <EmailProviderHelp preset={preset} />}
            {...field('imap_password')}
          />
          {!preset.name && (
            <Text size="xs" c="dimmed">
              {t(
                'emailSettingsPage.fieldImapHostHelp',
                'Les serveurs et leurs ports figurent dans l’aide de votre fournisseur.',
              )}
            </Text>
          )}
          <FormRow spans={[9, 3]}>
            <TextInput
              required
              placeholder="imap.example.lu"
              label={t('emailSettingsPage.fieldImapHost', 'Serveur de réception (IMAP)')}
              {...field('imap_host')}
            />
            <NumberInput
              required
              label={t('emailSettingsPage.fieldPort', 'Port IMAP')}
              {...portField('imap_port')}
            />
          </FormRow>
          <FormRow spans={[9, 3]}>
            <TextInput
              placeholder="smtp.example.lu"
              label={t('emailSettingsPage.fieldSmtpHost', 'Serveur d’envoi (SMTP)')}
              {...field('smtp_host')}
            />
            <NumberInput
              label={t('emailSettingsPage.fieldSmtpPort', 'Port SMTP')}
              {...portField('smtp_port')}
            />
          </FormRow>
          <TextInput
            required
            label={t('emailSettingsPage.fieldUsername', 'Identifiant')}
            {...field('imap_username')}
          />
          {saving.error && <MailFailure error={saving.error} />}
        </Form>
      ) : (
        signInOnly(preset)
      )}
    </Dialog>
  );
}

/**
 * Numbers the steps when there is more than one: GMX gets 1 and 2, Yahoo no number. The link text
 * is the host, such as hilfe.gmx.net, and new URL throws on a relative link, so links must be
 * absolute. Keys of steps must differ within one preset.
 */
function EmailProviderHelp({ preset: { help } }: { preset: EmailProviderPreset }) {
  const { t } = useTranslation();
  return help.map(({ step, link }, index) => (
    <span key={step.key} style={{ display: 'block' }}>
      {help.length > 1 && `${index + 1}. `}
      {t(step.key, step.french)}{' '}
      {link && (
        <Anchor href={link} target="_blank" inherit underline="always">
          {new URL(link).host}
        </Anchor>
      )}
    </span>
  ));
}
