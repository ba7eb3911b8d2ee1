/*
 * Stands in front of the settings panel while macOS still withholds a permission, showing the
 * state of both and a card of instructions for each one that isn't granted. The list and the cards
 * are built from the same table, so its order is the order on the page. The buttons only send
 * requests: the page moves on when the caller passes newer `permissions`.
 */
import { Badge, Button, Group, List, Loader, Stack, Text } from '@mantine/core';
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { useAction } from '../data/operations.ts';
import { type Text as Translated, text } from '../data/text.ts';
import { Section } from '../ui/pages/section.tsx';
import { permissionNames } from './permission-names.ts';
import { PermissionStateIcon } from './permission-state-icon.tsx';
import allowControl from './pictures/1-allow-control.svg';
import findInList from './pictures/2-find-in-list.svg';
import switchOn from './pictures/3-switch-on.svg';
import restart from './pictures/4-restart.svg';
import allowScreen from './pictures/5-allow-screen.svg';
import { lacksMacPermission, type RemoteSupportStatus } from './use-remote-support.ts';

type Permissions = RemoteSupportStatus['permissions'];

/**
 * One numbered instruction on a card, with the pictures that illustrate it.
 */
interface Step {
  says: Translated;
  /**
   * Image addresses, shown in this order. Each is also a React key, so a step must not hold the
   * same picture twice.
   */
  pictures: string[];
}

/**
 * Wording only, because the picture of the request differs between the two permissions. The
 * `toggle` step is the same for both and is shared whole.
 */
const request = text('remoteDesktop.onboarding.stepRequest', 'Demandez l’autorisation, et acceptez.');
const toggle: Step = {
  says: text('remoteDesktop.onboarding.stepToggle', 'Trouvez Vuzo dans la liste, et activez-le.'),
  pictures: [findInList, switchOn],
};

/** What macOS must allow before the support can help, in the order in which it is asked. */
const wanted: {
  /**
   * Looks up both the state in `permissions` and the name in `permissionNames`.
   */
  item: 'accessibility' | 'screenRecording';
  /**
   * The name by which the operations know the same permission: `screenRecording` is sent as
   * `screen`.
   */
  kind: 'accessibility' | 'screen';
  title: Translated;
  why: Translated;
  /**
   * The wording's key serves as React key, so a text may occur once per permission. Reusing it in
   * the other one does no harm, as that is a separate list.
   */
  steps: Step[];
}[] = [
  {
    item: 'accessibility',
    kind: 'accessibility',
    title: text('remoteDesktop.onboarding.accessibilityTitle', 'Souris et clavier'),
    why: text(
      'remoteDesktop.onboarding.accessibilityWhy',
      'Pour que l’assistance puisse agir à votre place.',
    ),
    steps: [{ says: request, pictures: [allowControl] }, toggle],
  },
  {
    item: 'screenRecording',
    kind: 'screen',
    title: text('remoteDesktop.onboarding.screenTitle', 'Écran'),
    why: text('remoteDesktop.onboarding.screenWhy', 'Pour que l’assistance voie ce que vous voyez.'),
    steps: [
      { says: request, pictures: [allowScreen] },
      toggle,
      {
        says: text('remoteDesktop.onboarding.stepRestart', 'Redémarrez Vuzo quand macOS le propose.'),
        pictures: [restart],
      },
    ],
  },
];

/** Shows its children once the system lets the support see the screen and use the mouse. Only macOS asks for that. */
export function MacPermissionsGate({
  permissions,
  isEnabled,
  children,
}: {
  /**
   * Anything but `ok` counts as not granted below: a `pending` permission has the red badge and a
   * card too.
   */
  permissions: Permissions;
  /** Then it can be switched off all the same: macOS may have taken back only one of the two. */
  isEnabled: boolean;
  /**
   * Shown alone once nothing is lacking, or below the cards while `isEnabled`. The two places
   * differ in the tree, so React mounts the children anew when the gate opens and their local
   * state is lost.
   */
  children: ReactNode;
}) {
  const { t } = useTranslation();
  // The helper decides whether the gate appears at all; which cards it then holds depends on each
  // state being `ok`.
  if (!lacksMacPermission(permissions)) return children;
  // `isNext` comes from the position after filtering. With both permissions missing, the mouse's
  // card comes first and has the filled button. Once that one is `ok`, the screen's card moves to
  // index 0 and takes over the filled button.
  return (
    <>
      <Section title={t('remoteDesktop.onboarding.title', 'Deux autorisations d’abord')}>
        <Text>
          {t(
            'remoteDesktop.onboarding.intro',
            'macOS demande votre accord avant qu’un programme montre l’écran ou utilise la souris.',
          )}
        </Text>
        <Stack gap="xs" role="group" aria-label={t('remoteDesktop.onboarding.currentStatus', 'État actuel')}>
          {wanted.map(({ item }) => (
            <Group key={item} gap="xs">
              <PermissionStateIcon state={permissions[item]} />
              <Text>{t(permissionNames[item]!.key, permissionNames[item]!.french)}</Text>
              <Badge color={permissions[item] === 'ok' ? 'green' : 'red'}>
                {permissions[item] === 'ok'
                  ? t('remoteDesktop.onboarding.granted', 'Accordé')
                  : t('remoteDesktop.onboarding.required', 'Nécessaire')}
              </Badge>
            </Group>
          ))}
        </Stack>
      </Section>
      {wanted
        .filter(({ item }) => permissions[item] !== 'ok')
        .map((permission, index) => (
          <PermissionCard key={permission.item} {...permission} isNext={index === 0} />
        ))}
      {isEnabled && children}
    </>
  );
}

/**
 * The waiting line at the foot doesn't depend on a request having been made. It goes away with the
 * whole card, when the permission becomes `ok`.
 */
function PermissionCard({
  kind,
  title,
  why,
  steps,
  isNext,
}: Omit<(typeof wanted)[number], 'item'> & { isNext: boolean }) {
  const { t } = useTranslation();
  // Each card has its own mutation, so the spinner shows only on the card whose button was
  // pressed.
  const ask = useAction('request-remote-support-permission');
  const openSettings = useAction('open-remote-support-settings');
  return (
    <Section title={t(title.key, title.french)}>
      <Text>{t(why.key, why.french)}</Text>
      <Group gap="sm">
        <Button
          variant={isNext ? 'filled' : 'default'}
          loading={ask.isPending}
          onClick={() => ask.mutate({ kind })}
        >
          {t('remoteDesktop.onboarding.request', 'Demander l’autorisation')}
        </Button>
        <Text>{t('remoteDesktop.onboarding.or', 'ou')}</Text>
        <Button variant="subtle" onClick={() => openSettings.mutate({ kind })}>
          {t('remoteDesktop.onboarding.openSettings', 'ouvrir les réglages')}
        </Button>
      </Group>
      <List type="ordered" spacing="md">
        {steps.map(({ says, pictures }) => (
          <List.Item key={says.key}>
            {t(says.key, says.french)}
            {pictures.map((picture) => (
              <img
                key={picture}
                src={picture}
                alt=""
                style={{ display: 'block', width: 'min(16rem, 100%)', marginTop: 8 }}
              />
            ))}
          </List.Item>
        ))}
      </List>
      <Group gap="xs" role="status">
        <Loader size="xs" />
        <Text c="dimmed">{t('remoteDesktop.onboarding.waiting', 'En attente de votre accord…')}</Text>
      </Group>
    </Section>
  );
}
