/*
 * Switches the connection for AI programs on and off, shows how to connect one, and lists what
 * such programs can do. The answer of get-mcp-state drives the badge, the button and the
 * connection section, which is there only while the connection is enabled. The list of tools is a
 * request of its own and is shown in either state, so the user can read it before enabling
 * anything.
 */
import { Button, Group, Stack, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { useAnswer } from '../../data/operations.ts';
import { toolName } from '../../tasks/ai/ai-texts.ts';
import { SettingsPage } from '../../ui/pages/layouts.tsx';
import { Section } from '../../ui/pages/section.tsx';
import { Answered } from '../../ui/pages/states.tsx';
import { McpConnection } from './mcp-connection.tsx';
import { McpStateBadge, useSwitchMcp } from './mcp-state.tsx';

/** Lets AI programs of this computer connect, and says what they can do then. */
export function McpPage() {
  const { t } = useTranslation();
  const answer = useAnswer('get-mcp-state', {});
  // Asked at the same time as the state but shown through its own Answered, so the switch doesn't
  // wait for the list.
  const tools = useAnswer('list-mcp-tools', {});
  // The button asks for the opposite of enabled in the last answer; the page keeps no copy of its
  // own. While isSwitching is true the button shows as loading, and Mantine takes no clicks on it
  // then.
  const { setEnabled, isSwitching } = useSwitchMcp();
  // McpConnection gets neither executor nor withTunnel here, so it shows the main executor's
  // address and offers no tunnel. The descriptions of tools are shown as they arrive and marked as
  // English, while their names go through toolName.
  return (
    <SettingsPage>
      <Answered by={answer}>
        {(state) => (
          <Stack gap="xl">
            <Section title={t('mcpPage.title', 'Programmes d’IA (MCP)')}>
              <Text>
                {t(
                  'mcpPage.description',
                  'Un programme d’IA installé sur cet ordinateur peut travailler aux tâches que le cabinet lui confie, chercher un patient, et lire le dossier ouvert à l’écran. Ce qu’il lit part chez son fournisseur.',
                )}
              </Text>
              <Group gap="md">
                <Text fw={600}>{t('mcpPage.currentState', 'État')}</Text>
                <McpStateBadge state={state} />
                <Button
                  variant="light"
                  color={state.enabled ? 'red' : 'green'}
                  loading={isSwitching}
                  onClick={() => setEnabled(!state.enabled)}
                >
                  {state.enabled
                    ? t('mcpPage.disableButton', 'Désactiver')
                    : t('mcpPage.enableButton', 'Activer')}
                </Button>
              </Group>
            </Section>
            {state.enabled && (
              <Section title={t('mcpPage.configTitle', 'Connecter un programme')}>
                <Text>
                  {t(
                    'mcpPage.configInstruction',
                    'Donnez cette adresse au programme d’IA, ou installez-y l’extension. Qui connaît l’adresse peut lire ce que le programme peut lire.',
                  )}
                </Text>
                <McpConnection state={state} />
              </Section>
            )}
            <Section title={t('mcpPage.tools', 'Ce que les programmes peuvent faire')} wide>
              <Answered by={tools}>
                {(list) =>
                  list.map(({ name, description }) => (
                    <details key={name}>
                      <summary>
                        <b>{toolName(name, t)}</b> · <code>{name}</code>
                      </summary>
                      <Text size="sm" c="dimmed" lang="en">
                        {description}
                      </Text>
                    </details>
                  ))
                }
              </Answered>
            </Section>
          </Stack>
        )}
      </Answered>
    </SettingsPage>
  );
}
