/*
 * Draws the settings of remote support: the switch that turns it on or off, the code to read out
 * with the state of the connection, and the choice of how a session is accepted. What it shows
 * comes from the `status` prop, with no copy kept here, so a change becomes visible once a new
 * status arrives. The switch and the choice both go through `useChange`, which sends the request
 * to one of two operations, depending on the mode that would apply afterwards.
 */
import { Alert, Button, Group, Loader, Text } from '@mantine/core';
import { useClipboard } from '@mantine/hooks';
import { useTranslation } from 'react-i18next';
import { useAction } from '../data/operations.ts';
import { SegmentedControl } from '../ui/forms/segmented-control.tsx';
import { MainAction } from '../ui/pages/main-action.tsx';
import { Section } from '../ui/pages/section.tsx';
import { MacInstructions } from './mac-instructions.tsx';
import { permissionNames } from './permission-names.ts';
import { PermissionStateIcon } from './permission-state-icon.tsx';
import type { RemoteSupportStatus } from './use-remote-support.ts';

/**
 * Taken from the answer's own type, so it follows the back end. The cast in the `onChange` below
 * relies on 'ask' and 'full', the two values offered there, belonging to it.
 */
type ConsentMode = RemoteSupportStatus['config']['consentMode'];

export function RemoteDesktopSettingsPanel({ status }: { status: RemoteSupportStatus }) {
  const { t } = useTranslation();
  const { config, supportCode, checklist, permissions, connectedToSignaling } = status;
  // The stored mode goes in because the switch sends `enabled` alone, and the mode still decides
  // which operation has to be used.
  const change = useChange(config.consentMode);
  return (
    <>
      <MainAction>
        <Button
          variant={config.enabled ? 'default' : 'filled'}
          loading={change.isPending}
          onClick={() => change.mutate({ enabled: !config.enabled })}
        >
          {config.enabled ? t('remoteDesktop.disable', 'Désactiver') : t('remoteDesktop.enable', 'Activer')}
        </Button>
      </MainAction>
      <Section title={t('remoteDesktop.supportCodeLabel', 'Code d’assistance')}>
        <SupportCode code={supportCode} />
        <Text c="dimmed">
          {t(
            'remoteDesktop.intro',
            'Donnez ce code à l’assistance au téléphone. Elle peut alors demander à voir cet écran et à prendre la main.',
          )}
        </Text>
        <Group gap="xs" role="status">
          {config.enabled && !connectedToSignaling && <Loader size="xs" />}
          <Text>
            {!config.enabled
              ? t('remoteDesktop.off', 'L’assistance à distance est désactivée.')
              : connectedToSignaling
                ? t('remoteDesktop.ready', 'L’assistance peut vous joindre.')
                : t('remoteDesktop.connecting', 'Connexion au service d’assistance…')}
          </Text>
        </Group>
        {checklist.map(({ key, state }) => {
          const name = permissionNames[key];
          // Entries that don't apply here, and keys for which there is no name to show, leave no
          // row.
          if (state === 'na' || !name) return null;
          return (
            <Group key={key} gap="xs">
              <PermissionStateIcon state={state} />
              <Text>{t(name.key, name.french)}</Text>
            </Group>
          );
        })}
      </Section>
      <Section title={t('remoteDesktop.consentTitle', 'Quand l’assistance se connecte')}>
        <SegmentedControl
          fullWidth
          aria-label={t('remoteDesktop.consentTitle', 'Quand l’assistance se connecte')}
          value={config.consentMode}
          onChange={(mode) => change.mutate({ mode: mode as ConsentMode })}
          data={[
            { value: 'ask', label: t('remoteDesktop.consentAsk', 'Demander à chaque fois') },
            { value: 'full', label: t('remoteDesktop.consentFull', 'Accepter sans demander') },
          ]}
        />
        {config.consentMode === 'ask' ? (
          <Text size="sm" c="dimmed">
            {t('remoteDesktop.consentAskHint', 'Rien n’est montré ni commandé avant votre accord.')}
          </Text>
        ) : (
          <Alert color="yellow">
            {t(
              'remoteDesktop.consentFullHint',
              'L’assistance peut voir cet écran et prendre la main à tout moment, même en votre absence.',
            )}
          </Alert>
        )}
      </Section>
      {permissions.os === 'darwin' && <MacInstructions />}
    </>
  );
}

/** It takes the right to change settings to let the support in without a question. */
function useChange(consentMode: ConsentMode) {
  const guarded = useAction('save-remote-support');
  const unattended = useAction('save-unattended-remote-support');
  return {
    isPending: guarded.isPending || unattended.isPending,
    // A missing `mode` falls back to the stored one, while a missing `enabled` stays undefined,
    // which means that only the mode changes.
    mutate({ enabled, mode = consentMode }: { enabled?: boolean; mode?: ConsentMode }) {
      // Turning it off never needs the stricter operation. With 'full' stored, `{ enabled: true }`
      // goes to `unattended`, but `{ enabled: false }` goes to `guarded`, and without a
      // `consentMode`, since that is added for 'ask' alone. Choosing 'full' while `enabled` is
      // undefined also goes to `unattended`.
      if (mode === 'full' && enabled !== false) unattended.mutate({ enabled, consentMode: mode });
      else guarded.mutate({ enabled, ...(mode === 'ask' && { consentMode: mode }) });
    },
  };
}

function SupportCode({ code }: { code: string }) {
  const { t } = useTranslation();
  const clipboard = useClipboard();
  const copy = t('remoteDesktop.copy', 'Copier');
  // The pattern matches the empty places that have a multiple of three digits after them up to the
  // end, except the very start: '123456789' is shown as '123 456 789', and '1234567' as '1 234
  // 567'. The clipboard gets the code without these spaces.
  return (
    <Group>
      <Text ff="monospace" fz={28} fw={600}>
        {code.replace(/(?=(\d{3})+$)(?!^)/g, ' ')}
      </Text>
      <Button variant="default" size="compact-sm" onClick={() => clipboard.copy(code)}>
        {clipboard.copied ? `${copy} ✓` : copy}
      </Button>
    </Group>
  );
}
