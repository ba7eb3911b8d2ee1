/*
 * The rows in which a consultation's people are listed, and the buttons on them. Participant lays
 * out one person and takes the buttons as children, and Guests fills it for each guest of a
 * session. The buttons change nothing themselves: they call the actions passed in.
 */
import { ActionIcon, Badge, Group, Stack, Text } from '@mantine/core';
import { IconCopy, IconMailForward, IconUserMinus } from '@tabler/icons-react';
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import type { VideoSession } from '#shared/agenda/video-session.ts';
import { PersonAvatar } from '../../ui/person-avatar.tsx';
import type { VideoSessionActions } from './use-video-session.ts';

/** One person of a consultation: name, address, whether he is there, and the actions. */
export function Participant({
  name,
  email,
  isOnline,
  children,
}: {
  name: string;
  email: ReactNode;
  /** Undefined for somebody who isn't invited yet. */
  isOnline?: boolean;
  children: ReactNode;
}) {
  const { t } = useTranslation();
  // Rendered as a list item, so whoever uses it must put it inside a list. The badge has three
  // cases: green for true, gray for false, and none for undefined.
  return (
    <Group component="li" gap="sm" wrap="nowrap">
      <PersonAvatar name={name} size={32} />
      <Stack gap={0} flex={1} miw={0}>
        <Group gap="xs">
          <Text fw={600}>{name}</Text>
          {isOnline !== undefined && (
            <Badge variant="dot" color={isOnline ? 'green' : 'gray'}>
              {isOnline
                ? t('calendar.video.guestOnline', 'En ligne')
                : t('calendar.video.guestInvited', 'Invité')}
            </Badge>
          )}
        </Group>
        <Text c="dimmed" size="sm" truncate>
          {email}
        </Text>
      </Stack>
      <Group gap="xs" wrap="nowrap">
        {children}
      </Group>
    </Group>
  );
}

/** `present` are the ids of those whom the call window sees, which is quicker than the service. */
export function Guests({
  session: { guests },
  actions,
  present,
}: {
  session: VideoSession;
  actions: VideoSessionActions;
  /**
   * If given, it replaces the service's word entirely: an empty array means that nobody is there,
   * not that nothing is known.
   */
  present?: readonly string[];
}) {
  const { t } = useTranslation();
  // The call's ids carry a prefix, so the guest with id 7 is looked up as "g7". A guest whose name
  // is null goes by his address, which then appears twice.
  return guests.map(({ id, name, email, online, link }) => (
    <Participant
      key={id}
      name={name ?? email}
      email={email}
      isOnline={present ? present.includes(`g${id}`) : online}
    >
      <ResendButton
        label={t('calendar.video.resendGuest', 'Renvoyer l’invitation')}
        onClick={() => actions.resendToGuest(id, email)}
      />
      <CopyLinkButton link={link} actions={actions} />
      <ActionIcon
        title={t('calendar.video.removeGuest', 'Retirer cet invité')}
        aria-label={t('calendar.video.removeGuest', 'Retirer cet invité')}
        onClick={() => actions.removeGuest(id, email)}
      >
        <IconUserMinus size={18} />
      </ActionIcon>
    </Participant>
  ));
}

/**
 * An icon has no text, so the label is given both as the tooltip and as the name that a screen
 * reader speaks.
 */
export const ResendButton = ({ label, onClick }: { label: string; onClick(): void }) => (
  <ActionIcon title={label} aria-label={label} onClick={onClick}>
    <IconMailForward size={18} />
  </ActionIcon>
);

/**
 * The link may be null. The button is shown regardless and passes it on, so copyLink has to deal
 * with that case.
 */
export function CopyLinkButton({ link, actions }: { link: string | null; actions: VideoSessionActions }) {
  const { t } = useTranslation();
  const label = t('calendar.video.copyLink', 'Copier le lien');
  return (
    <ActionIcon title={label} aria-label={label} onClick={() => actions.copyLink(link)}>
      <IconCopy size={18} />
    </ActionIcon>
  );
}
