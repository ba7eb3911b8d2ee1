/*
 * Offers people, the AI's instructions and, where allowed, nobody in one `PickList`, and reports
 * the pick as an `Assignee`. The list knows only texts, so `toValue` writes each assignee as one
 * and `fromValue` reads the picked one back; the two have to change together. Nothing is kept
 * here: the caller passes the current value and hears of a new one through `onPick`. The footer
 * leads to the settings once there is an instruction, and otherwise says so if there are no people
 * either.
 */
import { Anchor, Group, Text } from '@mantine/core';
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { Link } from 'react-router';
import type { AiInstruction } from '#shared/tasks/settings.ts';
import type { TaskPerson } from '#shared/tasks/task.ts';
import type { Assignee } from '#shared/tasks/task-changes.ts';
import { TaskAvatar } from '../board/task-pieces.tsx';
import { nameOf, personName } from '../names.ts';
import { PickList, type PickOption } from './pick-list.tsx';

interface Props {
  target: (open: () => void, isOpen: boolean) => ReactNode;
  people: readonly TaskPerson[];
  /**
   * Compared by uuid only, to mark one's own row. With null, no row is marked.
   */
  me: TaskPerson | null;
  /** What an AI can be told to do. */
  instructions: readonly AiInstruction[];
  /**
   * Left out, no row is ticked. Null is a choice of its own and ticks the row for nobody.
   */
  value?: Assignee;
  /** The tasks of a doctor with users always belong to somebody. */
  allowsNobody?: boolean;
  onPick(assignee: Assignee): void;
}

/** The values of the list, which are texts. */
const toValue = (assignee: Assignee): string =>
  assignee ? ('ai' in assignee ? `ai ${assignee.ai}` : `person ${assignee.person}`) : 'nobody';
/**
 * "person 7f" gives { person: '7f' }, and "nobody" matches neither kind and gives null. The split
 * relies on a uuid without spaces: anything after a second space would be lost.
 */
const fromValue = (value: string): Assignee => {
  const [kind, uuid = ''] = value.split(' ');
  return kind === 'ai' ? { ai: uuid } : kind === 'person' ? { person: uuid } : null;
};

/** Chooses who does a task: a person, or the AI under one of its instructions. */
export function AssigneePicker({
  target,
  people,
  me,
  instructions,
  value,
  allowsNobody = true,
  onPick,
}: Props) {
  const { t } = useTranslation();
  // Builds one row. Whether it is ticked is decided on the texts, because two assignee objects
  // with the same uuid are still different objects to `===`.
  const option = (assignee: Assignee, name: string, avatar: ReactNode, note?: string): PickOption => ({
    value: toValue(assignee),
    name,
    isOn: value !== undefined && toValue(value) === toValue(assignee),
    show: (
      <Group gap="sm" wrap="nowrap">
        {avatar}
        <div>
          {name}
          {note && (
            <Text size="xs" c="dimmed">
              {note}
            </Text>
          )}
        </div>
      </Group>
    ),
  });
  const unassigned = t('tasks.board.unassigned', 'Personne');
  return (
    <PickList
      target={target}
      search={t('tasks.board.assignSearchPh', 'Chercher une personne')}
      groups={[
        {
          label: t('tasks.board.people', 'Cabinet'),
          options: people.map(({ uuid, name }) => {
            // The mark becomes part of the row's name, which the search compares, so typing "moi"
            // can find one's own row too.
            const own = uuid === me?.uuid ? ` (${t('tasks.board.me', 'moi')})` : '';
            const shown = personName(name, t) + own;
            return option({ person: uuid }, shown, <TaskAvatar kind="person" name={name} />);
          }),
        },
        {
          label: t('tasks.board.aiFull', 'Assistant IA'),
          options: instructions.map((instruction) =>
            option(
              { ai: instruction.uuid },
              nameOf(instruction),
              <TaskAvatar kind="ai" />,
              instruction.shipped
                ? t('tasks.board.instrByVendaliss', 'Fournie avec Vuzo')
                : t('tasks.board.instrBy', 'De {{who}}', { who: instruction.authorName ?? '—' }),
            ),
          ),
        },
        {
          options: allowsNobody
            ? [{ ...option(null, unassigned, <TaskAvatar kind="none" />), isFixed: true }]
            : [],
        },
      ]}
      onPick={(picked) => onPick(fromValue(picked))}
      footer={
        instructions.length > 0 ? (
          <Anchor component={Link} to="/practice/tasks/settings" size="sm">
            {t('tasks.board.manageInstr', 'Consignes de l’IA')}
          </Anchor>
        ) : (
          people.length === 0 && <Text size="sm">{t('tasks.board.noPeople', 'Aucun utilisateur')}</Text>
        )
      }
    />
  );
}
