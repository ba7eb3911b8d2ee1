/*
 * Edits the credentials and sender name for one of two SMS providers, and explains how to open an
 * account with either. The form holds no settings of its own: each change goes up as a complete
 * new value, and the owner passes it back down and saves it. Secrets that are already stored
 * arrive as a marker instead of their text. The credential fields turn that marker into an empty
 * input and put it back when nothing else is typed, so an owner must mount the form anew after a
 * save that it stays open for.
 */
import { Anchor, Button, Group, List, PasswordInput, TextInput } from '@mantine/core';
import { type ReactNode, useState } from 'react';
import { useTranslation } from 'react-i18next';
import {
  normalizeSmsSender,
  type SmsProviderSettings,
  STORED_SECRET,
  smsProviderNames,
  smsProviderOf,
} from '#shared/invitations/sms-provider.ts';
import { type Text, text } from '../../data/text.ts';
import { Form } from '../../ui/forms/form.tsx';
import { FormRow } from '../../ui/forms/form-row.tsx';
import { SegmentedControl } from '../../ui/forms/segmented-control.tsx';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { SiteChoice, SiteField, SitePicture } from '../../ui/pages/site-picture.tsx';

interface Props {
  value: SmsProviderSettings;
  /**
   * Receives the complete settings, not just the changed field, so the owner can put them in its
   * state as they are.
   */
  onChange(value: SmsProviderSettings): void;
  /**
   * Appears as the placeholder of an empty sender field. It isn't written into the value, so the
   * owner has to apply it when saving.
   */
  defaultSender: string;
  /**
   * The promise is handed to the form, so it should settle only when the save has.
   */
  onSave(): Promise<unknown>;
  /**
   * The button for later appears only if this is given.
   */
  onSkip?(): void;
  onCancel?(): void;
}

/** The doctor's account with an SMS provider. The owner of the form loads and saves it. */
export function SmsProviderSetupForm(props: Props) {
  const { value, onChange, defaultSender, onSave, onSkip, onCancel } = props;
  const { t } = useTranslation();
  const [isExplained, setExplained] = useState(false);
  // Derived from the value on each render, so the control, the credential fields and the
  // instructions can't disagree about the provider.
  const provider = smsProviderOf(value);
  // Gives an input the value and change handler for one setting. The provider is left out because
  // the segmented control sets it.
  const field = (name: Exclude<keyof SmsProviderSettings, 'sms_provider'>) => ({
    value: value[name],
    // Copies the settings of the last render and replaces one of them. Two calls in the same event
    // would both start from that copy and the second would undo the first, so an event should
    // change one field only.
    onChange: (typed: string) => onChange({ ...value, [name]: typed }),
  });
  // Switching provider changes only sms_provider, so what was typed for the other one is still in
  // the draft when switching back. The key on each row makes React mount new credential fields:
  // both rows sit in the same place, and a reused field would remember whether the other
  // provider's secret was stored. The sender is kept in twilio_sms_sender for both providers.
  return (
    <Form
      submit={t('ui.save', 'Enregistrer')}
      onSubmit={onSave}
      onCancel={onCancel}
      beside={
        onSkip && (
          <Button variant="default" onClick={onSkip}>
            {t('twilioSetup.skip', 'Plus tard')}
          </Button>
        )
      }
    >
      <Group justify="space-between">
        <SegmentedControl
          aria-label={t('smsProvider.title', 'Opérateur SMS')}
          data={Object.entries(smsProviderNames).map(([value, label]) => ({ value, label }))}
          value={provider}
          onChange={(chosen) => onChange({ ...value, sms_provider: chosen })}
        />
        <Anchor component="button" type="button" onClick={() => setExplained(true)}>
          {provider === 'smstools'
            ? t('smstoolsSetup.instructionLink', 'Comment ouvrir un compte Smstools ?')
            : t('twilioSetup.instructionLink', 'Comment ouvrir un compte Twilio ?')}
        </Anchor>
      </Group>
      {provider === 'smstools' ? (
        <FormRow key={provider}>
          <Credential
            label={t('inviteWave.clientId', 'Client ID')}
            missing={t('smstoolsSetup.fillRequired', 'Indiqué dans votre compte Smstools')}
            {...field('smstools_client_id')}
          />
          <Credential
            isSecret
            label={t('inviteWave.clientSecret', 'Client secret')}
            missing={t('smstoolsSetup.fillRequired', 'Indiqué dans votre compte Smstools')}
            {...field('smstools_client_secret')}
          />
        </FormRow>
      ) : (
        <FormRow key={provider}>
          <Credential
            label={t('calendar.twilio.accountSid', 'Account SID')}
            missing={t('twilioSetup.fillRequired', 'Indiqué dans votre compte Twilio')}
            {...field('twilio_account_sid')}
          />
          <Credential
            isSecret
            label={t('calendar.twilio.authToken', 'Auth token')}
            missing={t('twilioSetup.fillRequired', 'Indiqué dans votre compte Twilio')}
            {...field('twilio_auth_token')}
          />
        </FormRow>
      )}
      <SenderField {...field('twilio_sms_sender')} defaultSender={defaultSender} />
      {isExplained && <InstructionsModal provider={provider} onClose={() => setExplained(false)} />}
    </Form>
  );
}

/**
 * Normalises the sender on each change, before it reaches the draft, so the field shows the name
 * in the form in which it is kept.
 */
function SenderField(props: { value: string; onChange(value: string): void; defaultSender: string }) {
  const { value, onChange, defaultSender } = props;
  const { t } = useTranslation();
  return (
    <TextInput
      w="50%"
      autoComplete="off"
      label={t('calendar.twilio.sender', 'Expéditeur affiché')}
      description={t('calendar.twilio.senderHint', '11 lettres ou chiffres au plus')}
      placeholder={defaultSender}
      value={value}
      onChange={(event) => onChange(normalizeSmsSender(event.currentTarget.value))}
    />
  );
}

interface CredentialProps {
  label: string;
  /** Where the provider shows it. */
  missing: string;
  /**
   * Picks the masked input and the handling of the stored marker. A field without it shows its
   * value as it is, so a value that may be the marker needs this.
   */
  isSecret?: boolean;
  value: string;
  onChange(value: string): void;
}

/** A stored secret isn't shown. It stays unless another one is typed. */
function Credential({ label, missing, isSecret, value, onChange }: CredentialProps) {
  const { t } = useTranslation();
  // Fixed at mounting, so it still holds after the marker has been typed over. A stored secret
  // shows as empty; typing 'a' makes the value 'a', and deleting it brings the marker back. Worked
  // out anew on each render, it would be false after the 'a', and the deletion would leave an
  // empty secret.
  const [wasStored] = useState(value === STORED_SECRET);
  // A stored secret looks empty in its input, so requiring it would demand that it be typed again
  // on each save.
  const input = { label, autoComplete: 'off', 'data-required-message': missing, required: !wasStored };
  if (!isSecret)
    return <TextInput {...input} value={value} onChange={(event) => onChange(event.currentTarget.value)} />;
  // The autocomplete setting comes after the spread, so that it overrides the 'off' from the
  // shared props.
  return (
    <PasswordInput
      {...input}
      autoComplete="new-password"
      placeholder={wasStored ? t('smsProvider.stored', 'Enregistré') : undefined}
      value={value === STORED_SECRET ? '' : value}
      onChange={(event) => onChange(event.currentTarget.value || (wasStored ? STORED_SECRET : ''))}
    />
  );
}

interface Instructions {
  title: Text;
  /**
   * The link is both the target and the visible text, shown after the step. Picture is capitalised
   * because it is rendered as a component.
   */
  steps: { step: Text; link?: string; Picture?(): ReactNode }[];
}

/**
 * Built when the module loads, before execution reaches the picture components further down. That
 * works because they are function declarations, which are hoisted; as const arrow functions they
 * would throw here.
 */
const instructions: Record<'twilio' | 'smstools', Instructions> = {
  twilio: {
    title: text('twilioSetup.instructionTitle', 'Ouvrir un compte Twilio'),
    steps: [
      {
        step: text('twilioSetup.instructionStep1', 'Inscrivez-vous sur'),
        link: 'https://www.twilio.com/try-twilio',
      },
      {
        step: text(
          'twilioSetup.instructionStep2',
          'Passez au paiement à l’usage (« Pay as you go ») : le compte d’essai n’écrit pas à vos patients.',
        ),
        Picture: PayAsYouGoPicture,
      },
      { step: text('twilioSetup.instructionStep3', 'Créditez le compte du montant de votre choix.') },
      {
        step: text('twilioSetup.instructionStep4', 'Ouvrez la console :'),
        link: 'https://console.twilio.com',
      },
      {
        step: text(
          'twilioSetup.instructionStep5',
          'Sous « Account Info », copiez « Account SID » et « Auth Token » dans les champs de Vuzo.',
        ),
        Picture: CredentialsPicture,
      },
    ],
  },
  smstools: {
    title: text('smstoolsSetup.instructionTitle', 'Ouvrir un compte Smstools'),
    steps: [
      {
        step: text('smstoolsSetup.instructionStep1', 'Inscrivez-vous sur'),
        link: 'https://www.smstools.com',
      },
      { step: text('smstoolsSetup.instructionStep2', 'Achetez des crédits SMS.') },
      { step: text('smstoolsSetup.instructionStep3', 'Créez un accès à l’API dans les réglages du compte.') },
      {
        step: text(
          'smstoolsSetup.instructionStep4',
          'Copiez « Client ID » et « Client secret » dans les champs de Vuzo.',
        ),
      },
    ],
  },
};

/**
 * The key of each step also identifies its list item, so it must be unique within one guide.
 */
function InstructionsModal(props: { provider: keyof typeof instructions; onClose(): void }) {
  const { t } = useTranslation();
  const { title, steps } = instructions[props.provider];
  return (
    <Dialog size="form" title={t(title.key, title.french)} onClose={props.onClose}>
      <List type="ordered" spacing="sm">
        {steps.map(({ step, link, Picture }) => (
          <List.Item key={step.key}>
            {t(step.key, step.french)}{' '}
            {link && (
              <Anchor href={link} target="_blank" inherit underline="always">
                {link}
              </Anchor>
            )}
            {Picture && <Picture />}
          </List.Item>
        ))}
      </List>
    </Dialog>
  );
}

/**
 * Both choices are drawn so that the marked one, which the step asks for, can be told from the
 * trial.
 */
function PayAsYouGoPicture() {
  return (
    <SitePicture site="Twilio" about="Twilio pay as you go">
      <SiteChoice x={24} label="Trial" />
      <SiteChoice x={168} label="Pay as you go" isMarked />
    </SitePicture>
  );
}

/**
 * The labels are fixed English words because they must match the names that the step quotes, in
 * whatever language it is shown.
 */
function CredentialsPicture() {
  return (
    <SitePicture site="Twilio" about="Twilio credentials">
      <text x="24" y="52">
        Account Info
      </text>
      <SiteField y={68} label="Account SID" isMarked />
      <SiteField y={104} label="Auth Token" isMarked />
    </SitePicture>
  );
}
