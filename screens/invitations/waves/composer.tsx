/*
 * Draws the form for the next wave of invitations and turns its draft into the message handed to
 * `onSend`. The draft is the proposed texts from `data.defaults` overlaid with the edits kept in
 * session storage, and each field writes back through `change`. From the draft, the chosen SMS
 * account and the wave's size, a chain of flags decides which errors appear and whether the send
 * button works. On SMS, the sender must be saved before the message goes out. The wave itself
 * comes in as a prop: this code can change it just through `mark` and `onLimit`.
 */
import { Button, Checkbox, Text, Textarea, TextInput, Title } from '@mantine/core';
import { useCallbackRef, useSessionStorage } from '@mantine/hooks';
import { IconSend } from '@tabler/icons-react';
import { memo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { InviteMarks, InviteWave } from '#shared/invitations/audience.ts';
import type { Channel } from '#shared/invitations/campaigns.ts';
import {
  type InviteComposerDraft,
  type InviteSenderDoctor,
  isReplyAddress,
  withSenderName,
} from '#shared/invitations/composer.ts';
import { inviteEmailSignature } from '#shared/invitations/texts.ts';
import { shownCount } from '../../data/numbers.ts';
import { nobodySends } from './invite-texts.ts';
import { InvitesUnread } from './invites-unread.tsx';
import type { InviteData, InviteScope } from './load.ts';
import type { Operation } from './one-at-a-time.ts';
import { SmsAccount } from './sms-account.tsx';
import { SmsLength } from './sms-length.tsx';
import type { InviteMessage } from './use-invite-actions.ts';
import { useSmsSender } from './use-sms-sender.ts';
import { WaveSize } from './wave-size.tsx';
import classes from './waves.module.css';

export interface ComposerProps {
  scope: InviteScope;
  data: InviteData;
  channel: Channel;
  /**
   * `count` is the number of messages and `ids` holds the patients. When three relatives share one
   * address, `ids.size` can be 3 while `count` is 1, and the form then explains the difference.
   */
  wave: InviteWave;
  /** The messages of the wave without a limit. */
  everybody: number;
  /** The most messages of an SMS wave; null for all. */
  limit: number | null;
  onLimit(limit: number | null): void;
  /** How many contacts of invited patients weren't used yet, and whether the wave includes them. */
  newContacts: number;
  extra: boolean;
  mark(changes: Partial<InviteMarks>): void;
  areInvitesKnown: boolean;
  /**
   * Anything but null blocks sending, whichever operation it is. The button spins just for 'send'.
   */
  running: Operation | null;
  /** A doctor's SMS account was changed. */
  onDoctor(doctor: InviteSenderDoctor): void;
  onSend(message: InviteMessage, wave: InviteWave, account: string): Promise<void>;
}

/** Writes the next wave. It alone redraws while somebody types, however many patients there are. */
export function InviteComposer(props: ComposerProps) {
  const { scope, data, channel, wave, everybody, limit, running, areInvitesKnown } = props;
  const { isPractice } = scope;
  const { t } = useTranslation();
  // Set by `WaveSize`, which is drawn for SMS alone. The email branch of `isReady` doesn't look at
  // it, so a wrong limit left behind on SMS doesn't hold up emails.
  const [isLimitWrong, setLimitWrong] = useState(false);
  // What wasn't touched follows the proposed texts. The rest survives a reload of the window.
  const [edits, setEdits] = useSessionStorage<Partial<InviteComposerDraft>>({
    key: `invitation ${isPractice ? 'practice' : scope.doctor}`,
    defaultValue: {},
    getInitialValueInEffect: false,
  });
  // Edits win field by field: with defaults of text A and name B, and an edit of the text to C,
  // the draft has text C and name B. If a reload of the data proposes another name, it shows up,
  // but C stays.
  const draft = { ...data.defaults, ...edits };
  // Merges into the latest edits, not those of this drawing, so that two changes in a row don't
  // undo each other.
  const change = (changes: Partial<InviteComposerDraft>) => setEdits((before) => ({ ...before, ...changes }));

  // Keeps one identity between drawings while calling the newest `change`. With a plain arrow
  // function, `Subject` would get a new prop at each key and its memo would be useless.
  const changeSubject = useCallbackRef((subject: string) => change({ subject }));

  const able = data.doctors.filter(({ canSend }) => canSend);
  // A practice can choose only among accounts that are set up already. On a doctor's own page the
  // account stays a candidate without being set up, and `isReady` holds back the SMS until it is.
  const candidates = isPractice ? able.filter(({ configured }) => configured) : able;
  // The drafted choice may come from session storage and no longer be a candidate; then the
  // proposed account takes over. If that is no candidate either, `account` is undefined.
  const account =
    candidates.find(({ code }) => code === draft.smsAccount) ??
    candidates.find(({ code }) => code === data.defaults.smsAccount);
  const sender = useSmsSender({ isPractice, draft, change, account, onDoctor: props.onDoctor });

  const isSms = channel === 'sms';
  // The trimmed text is compared, measured and sent, while the field keeps the spaces somebody is
  // still typing.
  const smsText = draft.smsText.trim();
  const emailText = draft.emailText.trim();
  // Built from the drafted name, so the comparison below follows a change of the name. The type of
  // `doctors` promises at least one entry.
  const signature = inviteEmailSignature(draft.name, data.doctors[0].profile).trim();
  // A signature alone invites nobody.
  const isTextMissing = isSms
    ? !smsText || smsText === draft.smsFooter.trim()
    : !emailText || emailText === signature;
  // Emptying the field counts as typing, since an empty string isn't undefined. A missing text
  // then shows as an error; before any typing there is only a hint.
  const isTextTyped = (isSms ? edits.smsText : edits.emailText) !== undefined;
  const isNameMissing = isPractice && !draft.name.trim();
  // An empty name blocks sending at once but turns red only after it was edited, so a fresh form
  // doesn't open with an error.
  const isNameWrong = isNameMissing && edits.name !== undefined;
  // A reason that stops the whole practice comes before the missing SMS accounts. It is shown on a
  // practice's page alone.
  const issue = data.issue ?? (isSms && isPractice && !candidates.length ? 'sms' : null);
  // Each channel checks only its own fields, so an invalid reply address doesn't stop an SMS wave.
  // The value may be a string or undefined; it is only ever tested for truth.
  const isReady = isSms
    ? account?.configured && draft.smsSender && !isLimitWrong
    : draft.subject.trim() && isReplyAddress(draft.replyTo);
  const canSend =
    areInvitesKnown &&
    !running &&
    wave.count > 0 &&
    able.length > 0 &&
    isReady &&
    !isTextMissing &&
    !isNameMissing;

  // Checks `canSend` again before doing anything. For SMS it then waits for `sender.save()`, and a
  // falsy answer ends it with nothing sent. Emails skip that step.
  async function send() {
    if (!canSend || (isSms && !(await sender.save()))) return;
    // False on a doctor's own page, where spreading it adds no fields. A practice adds its trimmed
    // name, and for SMS the sender too.
    const name = isPractice && {
      senderName: draft.name.trim(),
      ...(isSms && { smsSender: draft.smsSender }),
    };
    const message: InviteMessage = isSms
      ? { channel, language: 'fr', messageTemplate: smsText, ...name }
      : {
          channel,
          language: 'fr',
          messageTemplate: emailText,
          emailReplyTo: draft.replyTo.trim(),
          emailSubject: draft.subject.trim(),
          ...name,
        };
    // Emails don't need an account to be ready, so `account` can be undefined here; for SMS
    // `isReady` has made sure of one.
    await props.onSend(message, wave, account?.code ?? '');
  }

  const required = t('inviteWave.required', 'À remplir');
  // `count` lets i18next pick the singular or plural, and `n` is the formatted number that the
  // text shows. Both are needed.
  const counted = (count: number) => ({ count, n: shownCount(count) });
  // For SMS the name field is drawn only for a practice without a proposed name or with an empty
  // one, because a missing name would block sending there as well. Emails show it each time,
  // read-only for a single doctor.
  return (
    <section className={classes.composer}>
      <Title order={2}>{t('inviteWave.message', 'Message')}</Title>
      {(!isSms || (isPractice && (!data.defaults.name || !draft.name))) && (
        <TextInput
          label={t('inviteWave.from', 'De la part de')}
          description={!isNameWrong && t('inviteWave.via', 'par l’agenda en ligne')}
          maxLength={255}
          readOnly={!isPractice}
          value={draft.name}
          placeholder={t('inviteWave.practiceName', 'Nom du cabinet')}
          error={isNameWrong && required}
          onChange={(event) =>
            change(withSenderName(draft, event.currentTarget.value, data.doctors[0].profile))
          }
        />
      )}
      {isSms ? (
        <SmsAccount
          {...{ isPractice, able, candidates, account, sender, draft, change }}
          isBusy={running !== null}
          onDoctor={props.onDoctor}
        />
      ) : (
        <>
          <TextInput
            type="email"
            label={t('inviteWave.replyTo', 'Les réponses arrivent à')}
            value={draft.replyTo}
            error={
              !isReplyAddress(draft.replyTo) &&
              t('invitePatients.emailReplyToInvalid', 'Il faut une adresse e-mail.')
            }
            onChange={(event) => change({ replyTo: event.currentTarget.value })}
          />
          <Subject value={draft.subject} onChange={changeSubject} />
        </>
      )}
      <Textarea
        className={classes.text}
        label={t('inviteWave.text', 'Texte')}
        value={isSms ? draft.smsText : draft.emailText}
        description={
          isTextMissing &&
          !isTextTyped &&
          t('inviteWave.writeAbove', 'Écrivez votre invitation au-dessus de la signature.')
        }
        error={isTextMissing && isTextTyped && required}
        onChange={(event) =>
          change(isSms ? { smsText: event.currentTarget.value } : { emailText: event.currentTarget.value })
        }
      />
      {isSms && <SmsLength text={smsText} onReplace={(text) => change({ smsText: text })} />}
      {issue && isPractice && <Text>{t(nobodySends[issue].key, nobodySends[issue].french)}</Text>}
      {!areInvitesKnown && <InvitesUnread />}
      {props.newContacts > 0 && (
        <Checkbox
          label={
            isSms
              ? t('inviteWave.extraPhone', {
                  ...counted(props.newContacts),
                  defaultValue_one: 'Aussi {{n}} autre numéro de patients déjà invités',
                  defaultValue_other: 'Aussi {{n}} autres numéros de patients déjà invités',
                })
              : t('inviteWave.extraEmail', {
                  ...counted(props.newContacts),
                  defaultValue_one: 'Aussi {{n}} autre adresse de patients déjà invités',
                  defaultValue_other: 'Aussi {{n}} autres adresses de patients déjà invités',
                })
          }
          checked={props.extra}
          onChange={(event) => props.mark({ extra: event.currentTarget.checked })}
        />
      )}
      {isSms && (
        <WaveSize everybody={everybody} limit={limit} onChange={props.onLimit} onWrong={setLimitWrong} />
      )}
      {wave.ids.size > wave.count && (
        <Text size="sm" c="dimmed">
          {t(
            'inviteWave.sharedContacts',
            'Pour {{n}} patients : une famille aux mêmes coordonnées reçoit un seul message.',
            { n: shownCount(wave.ids.size) },
          )}
        </Text>
      )}
      <Button
        fullWidth
        flex="none"
        leftSection={<IconSend size={16} />}
        loading={running === 'send'}
        disabled={!canSend}
        onClick={send}
      >
        {isSms
          ? t('inviteWave.sendSms', {
              ...counted(wave.count),
              defaultValue_one: 'Envoyer {{n}} SMS',
              defaultValue_other: 'Envoyer {{n}} SMS',
            })
          : t('inviteWave.sendEmail', {
              ...counted(wave.count),
              defaultValue_one: 'Envoyer {{n}} e-mail',
              defaultValue_other: 'Envoyer {{n}} e-mails',
            })}
      </Button>
    </section>
  );
}

/** Memoised: it measures its text whenever it is drawn, which would hold up each key in the message. */
const Subject = memo(function Subject(props: { value: string; onChange(subject: string): void }) {
  const { value, onChange } = props;
  const { t } = useTranslation();
  // Blank counts as missing, by the same trimming that `isReady` applies to the subject.
  return (
    <Textarea
      autosize
      minRows={2}
      maxRows={4}
      label={t('inviteWave.subject', 'Objet')}
      value={value}
      error={!value.trim() && t('invitePatients.emailSubjectRequired', 'Il faut un objet.')}
      onChange={(event) => onChange(event.currentTarget.value)}
    />
  );
});
