/*
 * Edits the instructions with which a task is given to an AI. InstructionsSection creates one
 * editor and passes it to the cards; a field saves by itself with an 'instruction-update' that
 * names the instruction and holds just the value that changed. Deleting counts, asks and then
 * sends. A person without canEditInstructions sees the same cards with their fields locked and no
 * buttons to add or delete.
 */
import { ActionIcon, Button, Group, Paper, Select, Stack, Text } from '@mantine/core';
import { IconPlus, IconTrash } from '@tabler/icons-react';
import i18next from 'i18next';
import { useTranslation } from 'react-i18next';
import type { Language } from '#shared/languages.ts';
import { MAIN_EXECUTOR } from '#shared/tasks/main-executor.ts';
import { type AiInstruction, LONGEST_INSTRUCTION } from '#shared/tasks/settings.ts';
import { instructionText } from '#shared/tasks/shipped.ts';
import { AutosaveInput } from '../../ui/forms/autosave-input.tsx';
import { confirm } from '../../ui/pages/confirm.tsx';
import { Section } from '../../ui/pages/section.tsx';
import { TaskAvatar } from '../board/task-pieces.tsx';
import { nameOf } from '../names.ts';
import { type SettingsEditor, type ShownSettings, useSettingsEditor } from './settings.ts';

/** What the practice tells an AI to do with the tasks that it gives to it. */
export function InstructionsSection({ settings }: { settings: ShownSettings }) {
  const { t } = useTranslation();
  const editor = useSettingsEditor();
  // The name stored for the new instruction; the button has a caption of its own.
  const name = t('tasks.board.newInstrName', 'Nouvelle consigne');
  const { instructions, canEditInstructions } = settings;
  return (
    <Section title={t('tasks.board.instructions', 'Consignes de l’IA')} wide>
      <Text c="dimmed">
        {t(
          'tasks.board.instrHint',
          'Une tâche se confie à l’IA avec une de ces consignes. L’IA ne lit le dossier d’un patient que si une consigne écrite par le cabinet le demande.',
        )}
      </Text>
      {!instructions.length && <Text>{t('tasks.board.noInstr', 'Il n’y a aucune consigne.')}</Text>}
      {instructions.map((instruction) => (
        <InstructionCard key={instruction.uuid} {...{ instruction, settings, editor }} />
      ))}
      {canEditInstructions && (
        <Button
          variant="default"
          leftSection={<IconPlus size={16} />}
          style={{ alignSelf: 'start' }}
          loading={editor.isBusy}
          onClick={() => editor.change({ kind: 'instruction-add', name })}
        >
          {t('tasks.board.newInstr', 'Ajouter une consigne')}
        </Button>
      )}
    </Section>
  );
}

/**
 * Name, text and executor are three independent fields. As an update leaves out the other two,
 * saving one can't send an old value of another along.
 */
function InstructionCard({
  instruction,
  settings: { executors, canEditInstructions: canEdit },
  editor: { change, countAgain, created, usage },
}: {
  instruction: AiInstruction;
  settings: ShownSettings;
  editor: SettingsEditor;
}) {
  const { t } = useTranslation();
  // `shipped` decides the line beside the name: a shipped instruction shows where it comes from,
  // another one its author, with a dash when there is no authorName.
  const { uuid: instructionUuid, shipped, authorName } = instruction;
  const name = nameOf(instruction);
  const remove = async () => {
    // Counts anew because the loaded numbers may be out of date. If that gives nothing, the loaded
    // usage serves, and without an entry the count is 0. The number only feeds the question and
    // doesn't stop the deletion.
    const count = ((await countAgain()) ?? usage)?.instructions[instructionUuid] ?? 0;
    const isSure = await confirm({
      title: t('tasks.board.confirmDeleteInstr', 'Supprimer la consigne « {{i}} » ?', { i: name }),
      message: t('tasks.board.confirmDeleteInstrText', {
        count,
        defaultValue_one: 'Sa tâche ouverte revient à la personne qui l’a confiée à l’IA.',
        defaultValue_other:
          'Ses {{count}} tâches ouvertes reviennent aux personnes qui les ont confiées à l’IA.',
      }),
      yes: t('commonButtons.delete', 'Supprimer'),
    });
    // No command has been sent up to here, so declining leaves the instruction as it was.
    if (isSure) change({ kind: 'instruction-delete', instructionUuid });
  };
  // The text is looked up for the current language of i18next. The executor is asked only if there
  // is a choice, with more than one; an instruction without executorUuid shows MAIN_EXECUTOR,
  // which must be among the executors for its name to appear. The select can't be deselected,
  // which is why the `!` on its value holds.
  return (
    <Paper withBorder p="md">
      <Stack gap="sm">
        <Group gap="sm" wrap="nowrap">
          <TaskAvatar kind="ai" />
          <AutosaveInput
            aria-label={t('tasks.board.instrName', 'Nom de la consigne')}
            flex={1}
            isNeeded
            maxLength={100}
            readOnly={!canEdit}
            autoFocus={created === instructionUuid}
            value={name}
            onSave={(text) => change({ kind: 'instruction-update', instructionUuid, name: text })}
          />
          <Text size="sm" c="dimmed">
            {shipped
              ? t('tasks.board.instrByVendaliss', 'Fournie avec Vuzo')
              : t('tasks.board.instrBy', 'De {{who}}', { who: authorName ?? '—' })}
          </Text>
          {canEdit && (
            <ActionIcon color="red" aria-label={t('commonButtons.delete', 'Supprimer')} onClick={remove}>
              <IconTrash size={16} />
            </ActionIcon>
          )}
        </Group>
        <AutosaveInput
          isLong
          aria-label={t('tasks.board.instrText', 'Ce que l’IA doit faire')}
          placeholder={t('tasks.board.instrText', 'Ce que l’IA doit faire')}
          maxLength={LONGEST_INSTRUCTION}
          readOnly={!canEdit}
          value={instructionText(instruction, i18next.language as Language)}
          onSave={(text) => change({ kind: 'instruction-update', instructionUuid, text })}
        />
        {executors.length > 1 && (
          <Select
            label={t('tasks.board.instrExecutor', 'IA qui s’en charge')}
            maw="20rem"
            allowDeselect={false}
            disabled={!canEdit}
            data={executors.map((executor) => ({ value: executor.uuid, label: nameOf(executor) }))}
            value={instruction.executorUuid ?? MAIN_EXECUTOR}
            onChange={(executorUuid) =>
              change({ kind: 'instruction-update', instructionUuid, executorUuid: executorUuid! })
            }
          />
        )}
      </Stack>
    </Paper>
  );
}
