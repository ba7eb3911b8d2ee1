/*
 * Lets a doctor choose the reminders for each channel, set up the SMS account and text, and look
 * through what was sent. One query loads the stored settings, and the tabs hand them to the parts
 * that edit them. Each part saves only its own fields through the same action: the switches at
 * once, the two SMS forms when they are submitted. The forms keep their own drafts, which start
 * from the stored settings and aren't overwritten when these change.
 */
import { Stack, Switch, Tabs, Text } from '@mantine/core';
import { IconBell, IconList, IconMail, IconMessage } from '@tabler/icons-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { TranslatedText } from '#shared/agenda/reasons.ts';
import {
  type AgendaNotificationSettings,
  type NotificationChannel,
  type NotificationSwitch,
  notificationChannels,
  reminderTimes,
} from '#shared/invitations/notifications.ts';
import { normalizeSmsSettings, toSmsProviderSettings } from '#shared/invitations/sms-provider.ts';
import { languages } from '#shared/languages.ts';
import { TranslationsField } from '../../agenda/fields/translations-field.tsx';
import { useAction, useAnswer } from '../../data/operations.ts';
import { Form } from '../../ui/forms/form.tsx';
import { WorkspacePage } from '../../ui/pages/layouts.tsx';
import { Section } from '../../ui/pages/section.tsx';
import { Answered } from '../../ui/pages/states.tsx';
import { OnlineAgendaOnly } from '../online-agenda-only.tsx';
import { NotificationLogsTable } from './notification-logs.tsx';
import { channels, reminderTypes } from './notification-texts.ts';
import classes from './settings.module.css';
import { SmsProviderSetupForm } from './sms-provider-form.tsx';
import { useDefaultSender } from './use-default-sender.ts';

const icons = { sms: IconMessage, email: IconMail, push: IconBell };

/** How the online agenda reminds patients, and what it has sent. */
export const CalendarNotificationSettingsPage = () => (
  <OnlineAgendaOnly>
    <NotificationSettings />
  </OnlineAgendaOnly>
);

/**
 * Each channel has two tabs, such as 'sms' and 'sms-logs', and the value of a tab must equal that
 * of its panel. The settings panels override keepMounted to keep their drafts. The log panels
 * don't, so a log is queried only once its tab is opened, and starts again at its first page after
 * a visit elsewhere.
 */
function NotificationSettings() {
  const { t } = useTranslation();
  const settings = useAnswer('get-notification-settings', {});
  return (
    <WorkspacePage>
      <Answered by={settings}>
        {(stored) => (
          <Tabs defaultValue="sms" keepMounted={false} className={classes.tabs} data-fills-page>
            <Tabs.List>
              {notificationChannels.map((channel) => {
                // Needs a capitalised variable, since JSX takes a lower-case tag for an HTML
                // element and has no syntax for an indexed lookup.
                const Icon = icons[channel];
                return (
                  <Tabs.Tab key={channel} value={channel} leftSection={<Icon size={16} />}>
                    {channels[channel].name}
                  </Tabs.Tab>
                );
              })}
              {notificationChannels.map((channel) => (
                <Tabs.Tab key={channel} value={`${channel}-logs`} leftSection={<IconList size={16} />}>
                  {t(channels[channel].logs.key, channels[channel].logs.french)}
                </Tabs.Tab>
              ))}
            </Tabs.List>
            {notificationChannels.map((channel) => (
              // What is typed stays through a look at another tab.
              <Tabs.Panel key={channel} keepMounted value={channel} className={classes.settings}>
                <Reminders channel={channel} stored={stored} />
                {channel === 'sms' && <SmsAccount stored={stored} />}
                {channel === 'sms' && (
                  // Switching the reminders off and on again must not lose the text.
                  <div hidden={!stored.sms_enabled}>
                    <SmsText stored={stored} />
                  </div>
                )}
              </Tabs.Panel>
            ))}
            {notificationChannels.map((channel) => (
              <Tabs.Panel key={channel} value={`${channel}-logs`} className={classes.logs}>
                <NotificationLogsTable channel={channel} />
              </Tabs.Panel>
            ))}
          </Tabs>
        )}
      </Answered>
    </WorkspacePage>
  );
}

/**
 * Shared by the switches and the SMS text, which need only the notice after saving. The SMS
 * account has its own action because it must also take over the answer.
 */
const useSave = () => {
  const { t } = useTranslation();
  return useAction('save-notification-settings', {
    done: t('notificationSettings.saved', 'Réglages enregistrés'),
  });
};

function Reminders({
  channel,
  stored,
}: {
  channel: NotificationChannel;
  stored: AgendaNotificationSettings;
}) {
  const { t } = useTranslation();
  const save = useSave();
  const { reminders, notes } = channels[channel];
  // What was chosen shows at once, and goes back if it can't be saved.
  const isOn = (field: NotificationSwitch) =>
    Boolean((save.isPending ? save.variables[field] : undefined) ?? stored[field]);
  // Sends just the one field that was switched, for example { sms_enabled: false }. All switches
  // of the channel are disabled until the save ends, because isOn can only look ahead for the
  // fields of the save that is pending.
  const toggle = (field: NotificationSwitch, label: string) => (
    <Switch
      key={field}
      label={label}
      checked={isOn(field)}
      disabled={save.isPending}
      onChange={(event) => save.mutate({ [field]: event.currentTarget.checked })}
    />
  );
  // Goes through isOn rather than the stored value, so the label changes and the times below open
  // or close with the click, before the save has finished.
  const isEnabled = isOn(`${channel}_enabled`);
  return (
    <Section title={t(reminders.key, reminders.french)}>
      {toggle(
        `${channel}_enabled`,
        isEnabled
          ? t('notificationSettings.enabled', 'Activés')
          : t('notificationSettings.disabled', 'Désactivés'),
      )}
      {isEnabled && (
        <Stack gap="sm">
          {notes.map(({ key, french }) => (
            <Text key={key} c="dimmed">
              {t(key, french)}
            </Text>
          ))}
          {!reminderTimes.some((time) => isOn(`${channel}_remind_${time}`)) && (
            <Text>{t('notificationSettings.noTime', 'Choisissez quand le rappel part.')}</Text>
          )}
          {reminderTimes.map((time) => {
            // The assertion holds only while each of the reminder times has an entry in
            // reminderTypes. Without one, the destructuring would throw and the section couldn't
            // render.
            const { key, french } = reminderTypes[time]!;
            return toggle(`${channel}_remind_${time}`, t(key, french));
          })}
        </Stack>
      )}
    </Section>
  );
}

/**
 * Owns the draft of the provider form and saves it. An empty sender is dealt with on saving, where
 * the default sender is passed along with the draft.
 */
function SmsAccount({ stored }: { stored: AgendaNotificationSettings }) {
  const { t } = useTranslation();
  const defaultSender = useDefaultSender();
  // Read from the stored settings once, when the component mounts. A reminder switched on
  // meanwhile therefore doesn't wipe out credentials that are half typed.
  const [edited, setEdited] = useState(() => normalizeSmsSettings(stored));
  /** Starts the form anew, with the saved secrets hidden. */
  const [version, setVersion] = useState(0);
  const save = useAction('save-notification-settings', {
    done: t('notificationSettings.saved', 'Réglages enregistrés'),
    // The saved settings replace the draft, and the new key mounts the form again. Both are
    // needed: each credential field notes only at mounting whether its secret is stored. Without
    // the new key, a secret saved for the first time would appear as an empty field that is still
    // required.
    onSuccess(answer) {
      setEdited(normalizeSmsSettings(answer));
      setVersion(version + 1);
    },
  });
  return (
    <Section title={t('smsProvider.title', 'Opérateur SMS')}>
      <SmsProviderSetupForm
        key={version}
        value={edited}
        onChange={setEdited}
        defaultSender={defaultSender}
        onSave={() => save.mutateAsync(toSmsProviderSettings(edited, defaultSender))}
      />
    </Section>
  );
}

/**
 * Stays mounted in a hidden block while SMS reminders are off, so its draft outlives the switch.
 */
function SmsText({ stored }: { stored: AgendaNotificationSettings }) {
  const { t } = useTranslation();
  // Settings without a custom text start from an empty object, which the lookups by language below
  // rely on.
  const [typed, setTyped] = useState<TranslatedText>(stored.sms_custom_text ?? {});
  const save = useSave();
  // Keeps the listed languages that have a value and drops the undefined ones. An empty string
  // isn't undefined, so it is sent: with fr and de listed, { fr: 'Merci', de: '' } goes out whole,
  // but { fr: 'Merci', de: undefined } as { fr: 'Merci' }.
  const texts = Object.fromEntries(
    languages.flatMap((language) => (typed[language] === undefined ? [] : [[language, typed[language]]])),
  );
  return (
    <Section title={t('notificationSettings.customSmsTitle', 'Texte des SMS')}>
      <Form
        submit={t('ui.save', 'Enregistrer')}
        onSubmit={() => save.mutateAsync({ sms_custom_text: texts })}
      >
        <TranslationsField
          withoutFallback
          minRows={1}
          label={t('notificationSettings.customSmsText', 'Texte ajouté aux rappels')}
          description={t(
            'notificationSettings.customSmsTextDescription',
            'Il termine chaque rappel par SMS, dans la langue du patient.',
          )}
          value={typed}
          onChange={setTyped}
        />
      </Form>
    </Section>
  );
}
