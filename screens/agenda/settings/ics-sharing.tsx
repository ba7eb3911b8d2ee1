/*
 * Lets the doctor publish the agenda as a calendar feed, copy its address, change that address or
 * stop publishing. IcsSharingSection loads the state of the feed and passes it to Feed once it is
 * answered. Feed draws one of two faces, published or not, and asks for a confirmation before each
 * action. It keeps no copy of the state itself: what it shows comes from its props, and the two
 * actions' pending flags lock the buttons.
 */
import { Alert, Button, CopyButton, Group, Stack, Text, Textarea } from '@mantine/core';
import { IconCheck, IconCopy, IconLink, IconRefresh } from '@tabler/icons-react';
import { useTranslation } from 'react-i18next';
import type { IcsFeedState } from '#shared/agenda/practice.ts';
import { useAction, useAnswer } from '../../data/operations.ts';
import { confirm } from '../../ui/pages/confirm.tsx';
import { Answered } from '../../ui/pages/states.tsx';

/** Publishes the doctor's agenda at an address to which calendar programs subscribe. */
export function IcsSharingSection() {
  const { t } = useTranslation();
  const feed = useAnswer('ics-sharing', {});
  // The explanation and the warning don't wait for the answer; only the part inside Answered does.
  return (
    <Stack gap="md" data-testid="ics-sharing-section">
      <Text>
        {t(
          'calendar.icsSharing.description',
          'Vos rendez-vous s’affichent aussi dans le calendrier de votre téléphone ou d’un autre programme.',
        )}
      </Text>
      <Alert color="yellow">
        {t('calendar.icsSharing.warning', 'Qui connaît l’adresse lit votre agenda. Ne la partagez pas.')}
      </Alert>
      <Answered by={feed}>{(state) => <Feed {...state} />}</Answered>
    </Stack>
  );
}

/**
 * `enabled` decides nearly everything here: the texts, the icon, the question, and whether the
 * address, the stop button and the copy button are there at all.
 */
function Feed({ enabled, url }: IcsFeedState) {
  const { t } = useTranslation();
  // One action serves both the first publication and a change of address, so its success text has
  // to follow the state from which it was started.
  const regenerate = useAction('regenerate-ics-sharing', {
    done: enabled
      ? t('calendar.icsSharing.regenerated', 'Nouvelle adresse créée')
      : t('calendar.icsSharing.enabled', 'Agenda publié'),
  });
  const revoke = useAction('revoke-ics-sharing', {
    done: t('calendar.icsSharing.disabled', 'L’agenda n’est plus publié'),
  });
  // The address may be about to change or to stop working while either action runs, so it can't be
  // copied meanwhile.
  const isBusy = regenerate.isPending || revoke.isPending;
  // These three texts serve as button labels and as the confirming answers in the dialogs, so that
  // both say the same.
  const renew = t('calendar.icsSharing.regenerateButton', 'Changer l’adresse');
  const publish = t('calendar.icsSharing.enableButton', 'Publier l’agenda');
  const stop = t('calendar.icsSharing.disableButton', 'Ne plus publier');

  // Changing the address cuts off the calendars that subscribed to the old one, while a first
  // publication cuts off nobody. Only the latter is marked as harmless in its question.
  async function askAndPublish() {
    const isConfirmed = await confirm(
      enabled
        ? {
            title: t('calendar.icsSharing.regenerateConfirmTitle', 'Changer l’adresse ?'),
            message: t(
              'calendar.icsSharing.regenerateConfirmText',
              'Les calendriers abonnés à l’ancienne adresse ne recevront plus rien.',
            ),
            yes: renew,
          }
        : {
            title: t('calendar.icsSharing.enableConfirmTitle', 'Publier votre agenda ?'),
            message: t(
              'calendar.icsSharing.enableConfirmText',
              'Il sera lisible par tous ceux qui en ont l’adresse.',
            ),
            yes: publish,
            isHarmless: true,
          },
    );
    // Declining leaves the feed as it was, because nothing has been sent before this point.
    if (isConfirmed) regenerate.mutate({});
  }
  // This question carries no isHarmless, since the subscribed calendars lose the appointments.
  async function askAndStop() {
    const isConfirmed = await confirm({
      title: t('calendar.icsSharing.disableConfirmTitle', 'Ne plus publier l’agenda ?'),
      message: t(
        'calendar.icsSharing.disableConfirmText',
        'Les calendriers abonnés ne recevront plus vos rendez-vous.',
      ),
      yes: stop,
    });
    if (isConfirmed) revoke.mutate({});
  }
  // A missing address shows as an empty field and keeps the copy button disabled. Each of the
  // other two buttons spins for its own action and is disabled during the other one, so the two
  // can't be started together from here. After copying, the button shows its check mark for 1500
  // ms.
  return (
    <>
      {enabled ? (
        <Textarea
          readOnly
          autosize
          minRows={2}
          ff="monospace"
          data-testid="ics-feed-url"
          aria-label={t('calendar.icsSharing.address', 'Adresse de l’agenda')}
          value={url ?? ''}
          onFocus={(event) => event.currentTarget.select()}
        />
      ) : (
        <Text c="dimmed">{t('calendar.icsSharing.disabledState', 'Votre agenda n’est pas publié.')}</Text>
      )}
      <Group justify="space-between">
        <Button
          variant="default"
          leftSection={enabled ? <IconRefresh size={16} /> : <IconLink size={16} />}
          loading={regenerate.isPending}
          disabled={revoke.isPending}
          onClick={askAndPublish}
        >
          {enabled ? renew : publish}
        </Button>
        {enabled && (
          <Group gap="sm">
            <Button
              variant="default"
              c="red"
              loading={revoke.isPending}
              disabled={regenerate.isPending}
              onClick={askAndStop}
            >
              {stop}
            </Button>
            <CopyButton value={url ?? ''} timeout={1500}>
              {({ copied, copy }) => (
                <Button
                  variant="default"
                  disabled={!url || isBusy}
                  leftSection={copied ? <IconCheck size={16} /> : <IconCopy size={16} />}
                  onClick={copy}
                >
                  {copied
                    ? t('calendar.icsSharing.copied', 'Copiée')
                    : t('calendar.icsSharing.copyButton', 'Copier')}
                </Button>
              )}
            </CopyButton>
          </Group>
        )}
      </Group>
    </>
  );
}
