/*
 * Renders the toolbar that acts on the chosen tasks. It keeps no state of its own: the labels,
 * people and columns on offer are worked out on each render from `tasks`, `shown` and the board's
 * settings. A choice made here leaves through `onChange` as one change meant for the whole
 * selection, while choosing everything and clearing go back through `onSelectAll` and `onClear`.
 */
import { Button, CloseButton, Divider, Menu, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import type { TaskBoard } from '#shared/tasks/settings.ts';
import type { TaskRecord } from '#shared/tasks/task.ts';
import type { TaskChangeInput } from '#shared/tasks/task-changes.ts';
import type { Board } from '../data/board.ts';
import { nameOf } from '../names.ts';
import { AssigneePicker } from '../pickers/assignee-picker.tsx';
import { LabelPicker } from '../pickers/label-picker.tsx';
import classes from './board.module.css';

interface Props {
  board: Board;
  /** The board on screen, whose columns are offered first. */
  shown: TaskBoard | undefined;
  /**
   * The chosen tasks. Once their number reaches `total`, the button that chooses everything
   * disappears.
   */
  tasks: TaskRecord[];
  /** How many tasks the view shows in all. */
  total: number;
  onSelectAll(): void;
  onClear(): void;
  /**
   * Called once per choice, not once per task. A move within the board on screen names a column; a
   * move to another board carries only `boardUuid`.
   */
  onChange(change: TaskChangeInput): void;
}

/** What can be done with all chosen tasks at once. */
export function BulkBar({ board, shown, tasks, total, onSelectAll, onClear, onChange }: Props) {
  const { t } = useTranslation();
  // The settings must have loaded before this renders, as the `!` skips the check and a missing
  // `data` would throw here.
  const settings = board.settings.data!.settings;
  // Without a board on screen nothing is filtered out, so the menu then lists all the boards, and
  // appears only if there are at least two.
  const others = settings.boards.filter(({ uuid }) => uuid !== shown?.uuid);
  const count = t('tasks.board.nSelected', {
    count: tasks.length,
    defaultValue_one: '{{count}} tâche choisie',
    defaultValue_other: '{{count}} tâches choisies',
  });
  // The labels that all chosen tasks carry, shown as checked. With three tasks of which two have a
  // label, it isn't in the set, so picking it adds it to all three; picking it once more, now that
  // all have it, removes it.
  const ofAll = new Set(
    settings.labels
      .map(({ uuid }) => uuid)
      .filter((uuid) => tasks.every(({ labels }) => labels.includes(uuid))),
  );
  // A set, so that many tasks of one doctor cost a single lookup for each person below.
  const doctors = new Set(tasks.map(({ doctorCode }) => doctorCode));
  // Keeps the people whom every doctor concerned has. If one doctor has X and Y and the other Y
  // and Z, only Y can be given tasks of both. A doctor whom `doctorOf` doesn't find empties the
  // list, since the missing result counts as a no.
  const people = board.people.filter(({ uuid }) =>
    [...doctors].every((doctor) => board.doctorOf(doctor)?.people.some((person) => person.uuid === uuid)),
  );
  return (
    <div className={classes.bulk} role="toolbar" aria-label={count}>
      <Text fw={600}>{count}</Text>
      {tasks.length < total && (
        <Button
          variant="subtle"
          title={`${t('tasks.board.selectAll', 'Tout choisir ({{n}})', { n: total })} (Ctrl+A)`}
          onClick={onSelectAll}
        >
          {t('tasks.board.selectAll', 'Tout choisir ({{n}})', { n: total })}
        </Button>
      )}
      <Divider orientation="vertical" />
      {(shown || others.length > 1) && (
        <Menu position="top-start">
          <Menu.Target>
            <Button variant="default">{t('tasks.board.moveTo', 'Déplacer')}</Button>
          </Menu.Target>
          <Menu.Dropdown>
            {shown && <Menu.Label>{nameOf(shown)}</Menu.Label>}
            {shown?.columns.map((column) => (
              <Menu.Item
                key={column.uuid}
                onClick={() => onChange({ kind: 'column', boardUuid: shown.uuid, columnUuid: column.uuid })}
              >
                {nameOf(column)}
              </Menu.Item>
            ))}
            {others.length > 0 && (
              <Menu.Label>
                {shown
                  ? t('tasks.board.otherBoards', 'Autres tableaux')
                  : t('tasks.board.boards', 'Tableaux')}
              </Menu.Label>
            )}
            {others.map((other) => (
              <Menu.Item key={other.uuid} onClick={() => onChange({ kind: 'column', boardUuid: other.uuid })}>
                {nameOf(other)}
              </Menu.Item>
            ))}
          </Menu.Dropdown>
        </Menu>
      )}
      {people.length + settings.instructions.length > 0 && (
        <AssigneePicker
          people={people}
          instructions={settings.instructions}
          me={board.doctors[0]?.me ?? null}
          onPick={(assignee) => onChange({ kind: 'assignee', assignee })}
          target={(open) => (
            <Button variant="default" onClick={open}>
              {t('tasks.board.assignee', 'Attribuer')}
            </Button>
          )}
        />
      )}
      <LabelPicker
        settings={settings}
        checked={ofAll}
        onToggle={(label) =>
          onChange({ kind: 'labels', ...(ofAll.has(label) ? { remove: [label] } : { add: [label] }) })
        }
        target={(open) => (
          <Button variant="default" onClick={open}>
            {t('tasks.board.labels', 'Étiquettes')}
          </Button>
        )}
      />
      <Button onClick={() => onChange({ kind: 'done' })}>{t('tasks.board.doneBtn', 'Terminer')}</Button>
      <Divider orientation="vertical" />
      <CloseButton title={`${t('tasks.board.clearSel', 'Ne plus choisir')} (Échap)`} onClick={onClear} />
    </div>
  );
}
