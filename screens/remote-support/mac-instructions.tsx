/*
 * Offers remedies for macOS in a section that is folded at first: ask for a permission again, open
 * the system settings, restart, or reset the permissions. Each button sends one operation to the
 * back end. The present state of the permissions isn't read here, so the buttons are offered
 * whatever it is.
 */
import { Button, Collapse, Group, Stack, Text } from '@mantine/core';
import { useDisclosure } from '@mantine/hooks';
import { useTranslation } from 'react-i18next';
import { useAction } from '../data/operations.ts';
import { Section } from '../ui/pages/section.tsx';
import { permissionNames } from './permission-names.ts';

/**
 * Maps the checklist's item to the `kind` that the operations take: `screenRecording` is sent as
 * `screen`, while `accessibility` keeps its name. The items also look up `permissionNames`, whose
 * type admits any string, so the `!` there holds only while each item has a name. `as const` keeps
 * the kinds as literals instead of plain strings.
 */
const kinds = { screenRecording: 'screen', accessibility: 'accessibility' } as const;

/** For a Mac that has the permissions, but where the operator sees or moves nothing. */
export function MacInstructions() {
  const { t } = useTranslation();
  const [isOpen, { toggle }] = useDisclosure();
  // Both rows share this mutation and the next one; only the `kind` in the argument tells them
  // apart.
  const request = useAction('request-remote-support-permission');
  const openSettings = useAction('open-remote-support-settings');
  // Its button shows the pending state, and Mantine disables a loading button, so a second click
  // can't start another reset meanwhile.
  const reset = useAction('reset-remote-support-permissions');
  const restart = useAction('restart-application');
  return (
    <Section title="macOS">
      <Button variant="default" aria-expanded={isOpen} onClick={toggle} style={{ alignSelf: 'start' }}>
        {t('remoteDesktop.macInstructionsToggle', 'L’écran reste noir ou la souris ne bouge pas ?')}
      </Button>
      <Collapse expanded={isOpen}>
        <Stack>
          {Object.entries(kinds).map(([item, kind]) => (
            <Group key={kind} justify="space-between">
              <Text>{t(permissionNames[item]!.key, permissionNames[item]!.french)}</Text>
              <Group gap="sm">
                <Button variant="default" onClick={() => request.mutate({ kind })}>
                  {t('remoteDesktop.requestPermission', 'Demander l’autorisation')}
                </Button>
                <Button variant="default" onClick={() => openSettings.mutate({ kind })}>
                  {t('remoteDesktop.openSystemSettings', 'Ouvrir les réglages')}
                </Button>
              </Group>
            </Group>
          ))}
          <Text c="dimmed">
            {t(
              'remoteDesktop.restartHint',
              'macOS ne tient compte d’un changement qu’après un redémarrage de Vuzo. Si rien n’y fait, remettez les autorisations à zéro et accordez-les de nouveau.',
            )}
          </Text>
          <Group gap="sm">
            <Button variant="default" onClick={() => restart.mutate({})}>
              {t('remoteDesktop.restartNow', 'Redémarrer Vuzo')}
            </Button>
            <Button variant="default" loading={reset.isPending} onClick={() => reset.mutate({})}>
              {t('remoteDesktop.resetPermissions', 'Remettre les autorisations à zéro')}
            </Button>
          </Group>
        </Stack>
      </Collapse>
    </Section>
  );
}
