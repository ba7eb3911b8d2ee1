/*
 * Shows the ports and passwords under which this computer serves its doctors, either in place or
 * in a dialog of its own. Both entries ask `get-multi-ports` and hand the whole query to
 * `ServerAccess`, which adds the local network addresses and builds one text from both to copy to
 * another workstation. A refusal with `unknown_person` means that somebody must sign in first: the
 * dialog then shows the password prompt in its own place, while the version in place offers a
 * button that opens it. Once the ports are refetched, the same components go on to the content.
 */
import { ActionIcon, Button, Code, CopyButton, Group, Stack, Switch, Text } from '@mantine/core';
import { IconCheck, IconCopy, IconEye, IconEyeOff } from '@tabler/icons-react';
import type { UseQueryResult } from '@tanstack/react-query';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { buildServerDoctorLines } from '#shared/doctor-lines.ts';
import { Refusal } from '../data/bridge.ts';
import { type AnswerOf, useAction, useAnswer } from '../data/operations.ts';
import { useInstallation } from '../shell/context.ts';
import { Dialog } from '../ui/pages/dialog.tsx';
import { Failed, Loading } from '../ui/pages/states.tsx';
import { PasswordPrompt } from '../users/password-prompt.tsx';

/** On the practice server: what the other workstations need in order to connect. */
export function OtherWorkstations() {
  return <ServerAccess ports={useAnswer('get-multi-ports', {})} />;
}

/**
 * Takes the query instead of asking itself, because the dialog must look at the same query before
 * it decides whether to open. Its own hooks all stand above the early returns, since React needs
 * them in the same order on every render.
 */
function ServerAccess({ ports }: { ports: UseQueryResult<AnswerOf<'get-multi-ports'>> }) {
  const { t } = useTranslation();
  const { doctors, isServer, isDemo } = useInstallation();
  const addresses = useAnswer('get-lan-addresses', {});
  const setIsServer = useAction('set-is-server');
  // Built on every render, also while an answer is still missing: empty lists stand in for it. The
  // address and the copy button below appear only when this gives a text.
  const lines = buildServerDoctorLines(doctors, ports.data ?? [], addresses.data ?? []);
  // Stays undefined until the addresses have come, so that "no network" isn't shown too early.
  // Afterwards an empty list really means that no usable address was found, as when each one is
  // marked `junk`.
  const own = addresses.data?.filter(({ junk }) => !junk).map(({ ip }) => ip);
  if (ports.isPending) return <Loading />;
  // Must come before the general error below, which would otherwise offer a retry where only
  // signing in helps.
  if (needsSignIn(ports.error)) return <SignInButton />;
  if (ports.error) return <Failed error={ports.error} retry={ports.refetch} />;
  return (
    <Stack>
      <Switch
        label={t('otherWorkstations.allow', 'Les autres postes du cabinet peuvent se connecter ici')}
        checked={isServer}
        disabled={setIsServer.isPending}
        onChange={(event) => setIsServer.mutate({ value: event.currentTarget.checked })}
      />
      {isDemo && ports.data?.length === 0 && (
        <Text c="dimmed">{t('demo.staysHere', 'La démonstration ne s’ouvre que sur cet ordinateur.')}</Text>
      )}
      {lines && own && (
        <Text>
          {own.length
            ? t('otherWorkstations.address', 'Adresse du serveur : {{addresses}}', {
                addresses: own.join(', '),
              })
            : t('otherWorkstations.noNetwork', 'Cet ordinateur n’est relié à aucun réseau local.')}
        </Text>
      )}
      {isServer &&
        ports.data?.map((served) => (
          <div key={served.codePrestataire}>
            <Text fw={500}>
              {doctors.find(({ codePrestataire }) => codePrestataire === served.codePrestataire)?.name}
            </Text>
            <ServerTokenRow served={served} />
          </div>
        ))}
      {lines && (
        <Group>
          <CopyButton value={lines} timeout={1500}>
            {({ copied, copy }) => (
              <Button
                variant="default"
                leftSection={copied ? <IconCheck size={16} /> : <IconCopy size={16} />}
                onClick={copy}
              >
                {copied
                  ? t('patientCopy.copied', 'Copié')
                  : t('otherWorkstations.copyAll', 'Copier pour un autre poste')}
              </Button>
            )}
          </CopyButton>
        </Group>
      )}
    </Stack>
  );
}

/** For the start page. The tokens and the switch concern the whole practice, so a password is asked first. */
export function OtherWorkstationsDialog({ onClose }: { onClose(): void }) {
  const { t } = useTranslation();
  const ports = useAnswer('get-multi-ports', {});
  // Nothing is drawn until it is known which of the two dialogs is needed, so that one doesn't
  // flash up before the other.
  if (ports.isPending) return null;
  if (needsSignIn(ports.error)) return <PasswordPrompt onClose={onClose} />;
  return (
    <Dialog
      onClose={onClose}
      closeOnClickOutside
      title={t('otherWorkstations.title', 'Connecter un autre poste')}
    >
      <ServerAccess ports={ports} />
    </Dialog>
  );
}

/** Signing in changes the session, which refetches the ports. */
const needsSignIn = (error: Error | null) => error instanceof Refusal && error.code === 'unknown_person';

/**
 * Stands where the ports would be when they were refused for want of a signed-in person. The
 * prompt opens on a click, so that merely visiting the page doesn't ask for a password.
 */
function SignInButton() {
  const { t } = useTranslation();
  const [isAsking, setAsking] = useState(false);
  return (
    <Group>
      <Button variant="default" onClick={() => setAsking(true)}>
        {t('multiDb.enterPassword', 'S’identifier')}
      </Button>
      {isAsking && <PasswordPrompt onClose={() => setAsking(false)} />}
    </Group>
  );
}

/**
 * Sixteen characters whatever the length of the token, so that the mask doesn't tell how long it
 * is.
 */
const HIDDEN = '*'.repeat(16);

/**
 * One doctor's port and token. The copy button takes the real token even while the mask is shown,
 * so nobody has to reveal it in order to copy it.
 */
function ServerTokenRow({ served }: { served: AnswerOf<'get-multi-ports'>[0] }) {
  const { t } = useTranslation();
  const [isShown, show] = useState(false);
  // Names what the next click does, not the present state. It serves as tooltip and as the name
  // for screen readers, since the button holds just an icon.
  const label = isShown ? t('common.hide', 'Masquer') : t('common.show', 'Afficher');
  return (
    <Group gap="xs">
      <Text c="dimmed">
        {t('otherWorkstations.port', 'Port {{port}} · Mot de passe', { port: served.port })}
      </Text>
      <Code>{isShown ? served.serverToken : HIDDEN}</Code>
      <ActionIcon size="sm" aria-label={label} title={label} onClick={() => show(!isShown)}>
        {isShown ? <IconEyeOff size={16} /> : <IconEye size={16} />}
      </ActionIcon>
      <CopyButton value={served.serverToken} timeout={1500}>
        {({ copied, copy }) => {
          const title = copied ? t('patientCopy.copied', 'Copié') : t('commonButtons.copy', 'Copier');
          return (
            <ActionIcon size="sm" aria-label={title} title={title} onClick={copy}>
              {copied ? <IconCheck size={16} /> : <IconCopy size={16} />}
            </ActionIcon>
          );
        }}
      </CopyButton>
    </Group>
  );
}
