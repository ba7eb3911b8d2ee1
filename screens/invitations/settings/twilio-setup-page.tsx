/*
 * Offers the SMS account form on a page of its own, with a short explanation and a way to skip it.
 * The stored settings are loaded first, then a draft is made from them and handed to the shared
 * provider form. Saving and skipping both lead to the calendar, but skipping sends nothing.
 */
import { Anchor, Text } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useNavigate } from 'react-router';
import type { AgendaNotificationSettings } from '#shared/invitations/notifications.ts';
import { normalizeSmsSettings, toSmsProviderSettings } from '#shared/invitations/sms-provider.ts';
import { useAction, useAnswer } from '../../data/operations.ts';
import { mainPages } from '../../shell/pages/main-page.tsx';
import { SettingsPage } from '../../ui/pages/layouts.tsx';
import { Answered } from '../../ui/pages/states.tsx';
import { OnlineAgendaOnly } from '../online-agenda-only.tsx';
import { SmsProviderSetupForm } from './sms-provider-form.tsx';
import { useDefaultSender } from './use-default-sender.ts';

/** Only the SMS account, for a doctor who has just gone online. */
export const TwilioSetupPage = () => (
  <OnlineAgendaOnly>
    <SmsAccountPage />
  </OnlineAgendaOnly>
);

/**
 * The form is a separate component that is rendered with the loaded settings, since its draft
 * takes its initial value only once, at mounting.
 */
function SmsAccountPage() {
  const settings = useAnswer('get-notification-settings', {});
  return (
    <SettingsPage>
      <Answered by={settings}>{(stored) => <TwilioSetupForm stored={stored} />}</Answered>
    </SettingsPage>
  );
}

function TwilioSetupForm({ stored }: { stored: AgendaNotificationSettings }) {
  const { t } = useTranslation();
  const navigate = useNavigate();
  const defaultSender = useDefaultSender();
  const [value, setValue] = useState(() => normalizeSmsSettings(stored));
  // Serves the skip button directly and the save only on success, so a failed save leaves the
  // doctor here with the draft intact.
  const goOn = () => navigate(mainPages.calendar);
  // The page is left after a save, so the answer needn't be put back into the draft nor the form
  // mounted anew.
  const save = useAction('save-notification-settings', {
    done: t('twilioSetup.saved', 'Compte SMS enregistré'),
    onSuccess: goOn,
  });
  return (
    <>
      <Text maw="32rem">
        {t(
          'twilioSetup.explanation',
          'Les SMS à vos patients partent de votre propre compte chez un opérateur, qui vous les facture :',
        )}{' '}
        <Anchor href="https://www.twilio.com" target="_blank" inherit underline="always">
          Twilio
        </Anchor>
        {' · '}
        <Anchor href="https://www.smstools.com" target="_blank" inherit underline="always">
          Smstools
        </Anchor>
      </Text>
      <SmsProviderSetupForm
        value={value}
        onChange={setValue}
        defaultSender={defaultSender}
        onSave={() => save.mutateAsync(toSmsProviderSettings(value, defaultSender))}
        onSkip={goOn}
      />
    </>
  );
}
