/*
 * Lists the AIs of the practice and lets editors add, rename and remove them. The settings give
 * the list and a second answer gives the state of the AIs with a key; the two are joined by uuid.
 * The first AI is the main one and has a section of its own, while each other gets a card with a
 * head and either its MCP access or its key panel. Changes to the list pass through a single
 * settings editor shared by the cards, whereas access for outside programs goes through MCP
 * actions.
 */
import { ActionIcon, Anchor, Button, Group, Menu, Paper, Stack, Text } from '@mantine/core';
import { IconKey, IconPlugConnected, IconPlus, IconTrash } from '@tabler/icons-react';
import { useTranslation } from 'react-i18next';
import { Link } from 'react-router';
import { aiProviders, PROVIDER_LABEL } from '#shared/ai/providers.ts';
import type { AiExecutor } from '#shared/tasks/settings.ts';
import { AI_TASKS } from '#shared/tasks/task.ts';
import { useAction, useAnswer } from '../../data/operations.ts';
import { TaskAvatar } from '../../tasks/board/task-pieces.tsx';
import { nameOf } from '../../tasks/names.ts';
import { type SettingsEditor, type ShownSettings, useSettingsEditor } from '../../tasks/settings/settings.ts';
import { AutosaveInput } from '../../ui/forms/autosave-input.tsx';
import { confirm } from '../../ui/pages/confirm.tsx';
import { Section } from '../../ui/pages/section.tsx';
import { Answered } from '../../ui/pages/states.tsx';
import { McpConnection } from '../mcp/mcp-connection.tsx';
import { McpStateBadge, useSwitchMcp } from '../mcp/mcp-state.tsx';
import { ApiExecutorPanel } from './api-executor.tsx';

/** Which AIs work for the practice: programs that connect from outside, and models with a key of the practice. */
export function ExecutorsTab() {
  const answer = useAnswer('get-task-settings', {});
  return <Answered by={answer}>{({ settings }) => <Executors settings={settings} />}</Answered>;
}

function Executors({ settings }: { settings: ShownSettings }) {
  const { t } = useTranslation();
  const editor = useSettingsEditor();
  // Loaded beside the settings without holding up the page: until it arrives, the key panels are
  // drawn with an undefined state.
  const helpers = useAnswer('get-ai-helpers', {});
  const { executors, canEditInstructions: canEdit } = settings;
  // Order matters, since the first executor is the main one. The cast promises at least one entry;
  // nothing checks this at run time, and main is used without a test.
  const [main, ...others] = executors as [AiExecutor, ...AiExecutor[]];
  // Its error handler does nothing on purpose of the call order: by the time it runs, the deletion
  // has already been handed to the editor.
  const forget = useAction('forget-mcp-executor', { onError: () => {} });
  // Missing usage counts as 0, which is shown as plain text; only a positive number links to the
  // list of tasks.
  const waiting = editor.usage?.aiWaiting ?? 0;

  // Asks first, with a message that fits the kind: a program loses its access, an AI with a key
  // loses that key. Both messages name the main AI as the one that takes over the instructions.
  const remove = async (executor: AiExecutor) => {
    const names = { name: nameOf(executor), first: nameOf(main) };
    const isSure = await confirm({
      title: t('tasks.board.aiExecutorDeleteTitle', 'Supprimer « {{name}} » ?', names),
      message:
        executor.kind === 'mcp'
          ? t(
              'tasks.board.aiExecutorDeleteText',
              'Son programme n’a plus accès. Ses consignes passent à « {{first}} ».',
              names,
            )
          : t(
              'tasks.board.aiApiDeleteText',
              'Sa clé est effacée. Ses consignes passent à « {{first}} ».',
              names,
            ),
      yes: t('commonButtons.delete', 'Supprimer'),
    });
    // Both calls come after this line, so a cancelled dialog changes nothing.
    if (!isSure) return;
    editor.change({ kind: 'executor-delete', executorUuid: executor.uuid });
    // Only a program has an MCP side to forget, so an AI with a key needs the settings change
    // alone.
    if (executor.kind === 'mcp') forget.mutate({ executor: executor.uuid });
  };
  // Used for the other AIs only. The main one gets no head, and so no name field or delete button,
  // which keeps it there to inherit instructions.
  const head = (executor: AiExecutor) => <ExecutorHead {...{ executor, canEdit, editor, remove }} />;

  return (
    <Stack gap="xl">
      <Section title={nameOf(main)} wide>
        <Text c="dimmed">
          {t(
            'tasks.board.aiWorkText',
            'Un programme d’IA installé sur cet ordinateur prend les tâches qui attendent quand on lui écrit « Vas-y ».',
          )}
        </Text>
        <McpAccess />
        <Group gap="sm">
          <Text>{t('tasks.board.aiWaiting', 'Tâches qui attendent l’IA')}</Text>
          {waiting > 0 ? (
            <Anchor component={Link} to={`/practice/tasks?people=${AI_TASKS}`}>
              {t('tasks.board.tasksN', {
                count: waiting,
                defaultValue_one: '{{count}} tâche',
                defaultValue_other: '{{count}} tâches',
              })}
            </Anchor>
          ) : (
            <Text>0</Text>
          )}
        </Group>
      </Section>
      <Section title={t('executors.others', 'Autres IA du cabinet')} wide>
        <Text c="dimmed">
          {t(
            'executors.othersHint',
            'Une IA avec une clé du cabinet travaille toute seule : Vuzo envoie au fournisseur ce que ses outils lisent, et le journal de chaque tâche le montre.',
          )}
        </Text>
        {others.map((executor) => (
          <Paper key={executor.uuid} withBorder p="md">
            <Stack gap="md">
              {head(executor)}
              {executor.kind === 'mcp' ? (
                <McpAccess executor={executor.uuid} />
              ) : (
                <ApiExecutorPanel
                  {...{ executor, settings, editor }}
                  state={helpers.data?.helpers.find(({ executorUuid }) => executorUuid === executor.uuid)}
                />
              )}
            </Stack>
          </Paper>
        ))}
        {canEdit && (
          <Group gap="sm">
            <Menu position="bottom-start">
              <Menu.Target>
                <Button variant="default" leftSection={<IconKey size={16} />}>
                  {t('tasks.board.aiApiAdd', 'Ajouter une IA avec une clé')}
                </Button>
              </Menu.Target>
              <Menu.Dropdown>
                {aiProviders.map((provider) => (
                  <Menu.Item
                    key={provider}
                    onClick={() =>
                      editor.change({ kind: 'executor-add', name: PROVIDER_LABEL[provider], provider })
                    }
                  >
                    {PROVIDER_LABEL[provider]}
                  </Menu.Item>
                ))}
              </Menu.Dropdown>
            </Menu>
            <Button
              variant="default"
              leftSection={<IconPlus size={16} />}
              loading={editor.isBusy}
              onClick={() =>
                editor.change({
                  kind: 'executor-add',
                  name: t('tasks.board.aiExecutorNew', 'Nouveau programme'),
                })
              }
            >
              {t('tasks.board.aiExecutorAdd', 'Ajouter un programme d’IA')}
            </Button>
          </Group>
        )}
      </Section>
    </Stack>
  );
}

/**
 * Names one AI and offers its removal. When created equals this executor's uuid the name field
 * takes the focus, so an AI just added under its default name can be renamed at once.
 */
function ExecutorHead({
  executor,
  canEdit,
  editor: { change, created },
  remove,
}: {
  /**
   * The kind decides more than the icon: provider is read only after testing for api, as a program
   * is added without one.
   */
  executor: AiExecutor;
  /**
   * When false, the name is still shown but read-only, and the delete button is left out.
   */
  canEdit: boolean;
  editor: SettingsEditor;
  /**
   * Declared as void although the tab passes an async function: the head starts the removal and
   * does not wait for the confirmation or its outcome.
   */
  remove(executor: AiExecutor): void;
}) {
  const { t } = useTranslation();
  return (
    <Group gap="sm" wrap="nowrap">
      {executor.kind === 'api' ? <TaskAvatar kind="ai" /> : <IconPlugConnected size={20} />}
      <AutosaveInput
        aria-label={t('tasks.board.aiExecutorName', 'Nom de l’IA')}
        flex={1}
        maw="24rem"
        isNeeded
        maxLength={100}
        readOnly={!canEdit}
        autoFocus={created === executor.uuid}
        value={nameOf(executor)}
        onSave={(name) => change({ kind: 'executor-rename', executorUuid: executor.uuid, name })}
      />
      {executor.kind === 'api' && (
        <Text size="sm" c="dimmed">
          {PROVIDER_LABEL[executor.provider]}
        </Text>
      )}
      {canEdit && (
        <ActionIcon
          color="red"
          ml="auto"
          aria-label={t('commonButtons.delete', 'Supprimer')}
          onClick={() => remove(executor)}
        >
          <IconTrash size={16} />
        </ActionIcon>
      )}
    </Group>
  );
}

/** The connection of an outside program, or the button that lets programs in. */
function McpAccess({ executor }: { executor?: string }) {
  const { t } = useTranslation();
  // The main section passes no executor and the card of a program passes its uuid, so each place
  // asks for its own state.
  const answer = useAnswer('get-mcp-state', { executor });
  // The switch sends only the enabled flag and no executor, so pressing it in one program's card
  // is not limited to that program. It is offered only while MCP is disabled, where the badge
  // beside it can only be the grey one.
  const { setEnabled, isSwitching } = useSwitchMcp();
  return (
    <Answered by={answer}>
      {(state) =>
        state.enabled ? (
          <McpConnection state={state} executor={executor} withTunnel />
        ) : (
          <Group gap="sm">
            <McpStateBadge state={state} />
            <Button size="compact-sm" variant="light" loading={isSwitching} onClick={() => setEnabled(true)}>
              {t('mcpPage.enableButton', 'Activer')}
            </Button>
          </Group>
        )
      }
    </Answered>
  );
}
