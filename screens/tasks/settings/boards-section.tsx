/*
 * Lets the practice edit its boards and their columns. An edit is a command with a `kind` that
 * goes through the one editor that BoardsSection creates and shares with its cards, which draw
 * what the settings prop holds. A delete first counts the open tasks again, then asks, and only
 * then sends its command. Without canEditBoards the names are read-only and the controls to add,
 * move or delete aren't drawn.
 */
import { ActionIcon, Button, Group, Paper, Stack, Text } from '@mantine/core';
import { IconArrowLeft, IconArrowRight, IconPlus, IconTrash } from '@tabler/icons-react';
import { useTranslation } from 'react-i18next';
import type { TaskBoard } from '#shared/tasks/settings.ts';
import { AutosaveInput } from '../../ui/forms/autosave-input.tsx';
import { confirm } from '../../ui/pages/confirm.tsx';
import { Section } from '../../ui/pages/section.tsx';
import { nameOf } from '../names.ts';
import { type ShownSettings, useSettingsEditor } from './settings.ts';

/** The boards of the practice with their columns. */
export function BoardsSection({ settings }: { settings: ShownSettings }) {
  const { t } = useTranslation();
  // One editor for all cards: an id in `created` has to reach the card that mounts for it after
  // the add.
  const editor = useSettingsEditor();
  // Serves twice: as the caption of the button and as the name sent for the new board, in the
  // language of the moment.
  const name = t('tasks.board.newBoard', 'Nouveau tableau');
  return (
    <Section title={t('tasks.board.boards', 'Tableaux')} wide>
      {!settings.canEditBoards && (
        <Text c="dimmed">
          {t(
            'tasks.board.noRightAll',
            'Vous n’avez pas le droit de modifier les tableaux et les étiquettes.',
          )}
        </Text>
      )}
      {settings.boards.map((board) => (
        <BoardCard key={board.uuid} {...{ board, settings, editor }} />
      ))}
      {settings.canEditBoards && (
        <Button
          variant="default"
          leftSection={<IconPlus size={16} />}
          style={{ alignSelf: 'start' }}
          loading={editor.isBusy}
          onClick={() => editor.change({ kind: 'board-add', name })}
        >
          {name}
        </Button>
      )}
    </Section>
  );
}

function BoardCard({
  board,
  settings: { boards, canEditBoards },
  editor,
}: {
  board: TaskBoard;
  settings: ShownSettings;
  editor: ReturnType<typeof useSettingsEditor>;
}) {
  const { t } = useTranslation();
  const { uuid: boardUuid, columns } = board;
  // `usage` can be missing, in which case the card shows no count. `created` is compared with the
  // uuid of the board and of each column, so the name field of a newly added one takes the focus
  // as it mounts.
  const { usage, change, created } = editor;
  const name = nameOf(board);
  const newColumn = t('tasks.board.newColumnName', 'Nouvelle colonne');

  const deleteBoard = async () => {
    // The first other board, used only to name it in the question. With A, B and C, deleting A
    // names B and deleting C names A. It exists because the delete button is drawn only with more
    // than one board. The comparison is by identity, so `board` must be an element of `boards`.
    const to = boards.find((each) => each !== board)!;
    // A fresh count comes first, then the usage already loaded, then 0. The fallback is for the
    // whole answer: a fresh answer without an entry for this board means 0, even if the older
    // usage said 3.
    const count = ((await editor.countAgain()) ?? usage)?.boards[boardUuid] ?? 0;
    const isSure = await confirm({
      title: t('tasks.board.confirmDeleteBoard', 'Supprimer le tableau « {{b}} » ?', { b: name }),
      message: count
        ? t('tasks.board.confirmDeleteBoardText', {
            defaultValue_one: 'Sa tâche ouverte passe au tableau « {{to}} ».',
            defaultValue_other: 'Ses {{count}} tâches ouvertes passent au tableau « {{to}} ».',
            count,
            to: nameOf(to),
          })
        : t('tasks.board.confirmDeleteBoardEmpty', 'Il ne contient aucune tâche ouverte.'),
      yes: t('commonButtons.delete', 'Supprimer'),
    });
    // The command doesn't carry the target, so the board named in the question is right only as
    // long as whoever applies the command also picks the first other one.
    if (isSure) change({ kind: 'board-delete', boardUuid });
  };

  // Works as deleteBoard does, within one board: the tasks are counted per column, and the target
  // named is the first other column, not the neighbour. With A, B and C, deleting C names A.
  const deleteColumn = async (column: TaskBoard['columns'][number]) => {
    const to = columns.find((each) => each !== column)!;
    const count = ((await editor.countAgain()) ?? usage)?.columns[column.uuid] ?? 0;
    const isSure = await confirm({
      title: t('tasks.board.confirmDeleteCol', 'Supprimer la colonne « {{col}} » ?', {
        col: nameOf(column),
      }),
      message: count
        ? t('tasks.board.confirmDeleteColText', {
            defaultValue_one: 'Sa tâche ouverte passe à la colonne « {{to}} ».',
            defaultValue_other: 'Ses {{count}} tâches ouvertes passent à la colonne « {{to}} ».',
            count,
            to: nameOf(to),
          })
        : t('tasks.board.confirmDeleteColEmpty', 'Elle ne contient aucune tâche ouverte.'),
      yes: t('commonButtons.delete', 'Supprimer'),
    });
    if (isSure) change({ kind: 'column-delete', boardUuid, columnUuid: column.uuid });
  };

  return (
    <Paper withBorder p="md">
      <Stack gap="md">
        <Group gap="md">
          <AutosaveInput
            aria-label={t('tasks.board.boardName', 'Nom du tableau')}
            flex={1}
            maw="20rem"
            isNeeded
            maxLength={100}
            readOnly={!canEditBoards}
            autoFocus={created === boardUuid}
            value={name}
            onSave={(text) => change({ kind: 'board-rename', boardUuid, name: text })}
          />
          {usage && (
            <Text c="dimmed">
              {t('tasks.board.tasksN', {
                defaultValue_one: '{{count}} tâche',
                defaultValue_other: '{{count}} tâches',
                count: usage.boards[boardUuid] ?? 0,
              })}
            </Text>
          )}
          {canEditBoards && boards.length > 1 && (
            <ActionIcon
              ml="auto"
              color="red"
              aria-label={`${t('tasks.board.deleteBoard', 'Supprimer le tableau')} : ${name}`}
              onClick={deleteBoard}
            >
              <IconTrash size={16} />
            </ActionIcon>
          )}
        </Group>
        <Group gap="md">
          {columns.map((column, index) => {
            const columnName = nameOf(column);
            // -1 moves to the left and 1 to the right. The arrows are drawn only where there is
            // room: of three columns, index 0 gets no left arrow and index 2 no right one, so an
            // end column isn't sent beyond the row.
            const move = (direction: number) =>
              change({ kind: 'column-move', boardUuid, columnUuid: column.uuid, direction });
            return (
              <Group key={column.uuid} gap={0} wrap="nowrap">
                <AutosaveInput
                  aria-label={t('tasks.board.columnName', 'Nom de la colonne')}
                  maw="10rem"
                  isNeeded
                  maxLength={100}
                  readOnly={!canEditBoards}
                  autoFocus={created === column.uuid}
                  value={columnName}
                  onSave={(text) =>
                    change({ kind: 'column-rename', boardUuid, columnUuid: column.uuid, name: text })
                  }
                />
                {canEditBoards && index > 0 && (
                  <ActionIcon
                    aria-label={`${t('tasks.board.moveLeft', 'Déplacer vers la gauche')} : ${columnName}`}
                    onClick={() => move(-1)}
                  >
                    <IconArrowLeft size={16} />
                  </ActionIcon>
                )}
                {canEditBoards && index < columns.length - 1 && (
                  <ActionIcon
                    aria-label={`${t('tasks.board.moveRight', 'Déplacer vers la droite')} : ${columnName}`}
                    onClick={() => move(1)}
                  >
                    <IconArrowRight size={16} />
                  </ActionIcon>
                )}
                {canEditBoards && columns.length > 1 && (
                  <ActionIcon
                    color="red"
                    aria-label={`${t('tasks.board.deleteColumn', 'Supprimer la colonne')} : ${columnName}`}
                    onClick={() => deleteColumn(column)}
                  >
                    <IconTrash size={16} />
                  </ActionIcon>
                )}
              </Group>
            );
          })}
          {canEditBoards && (
            <Button
              variant="subtle"
              leftSection={<IconPlus size={16} />}
              onClick={() => change({ kind: 'column-add', boardUuid, name: newColumn })}
            >
              {t('tasks.board.addColumn', 'Ajouter une colonne')}
            </Button>
          )}
        </Group>
      </Stack>
    </Paper>
  );
}
