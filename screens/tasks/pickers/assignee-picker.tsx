import { Group, Text } from '@mantine/core';
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import type { TaskPerson } from '#shared/tasks/task.ts';
import type { Assignee } from '#shared/tasks/task-changes.ts';
import { TaskAvatar } from '../board/task-pieces.tsx';
import { PickList } from './pick-list.tsx';

interface Props {
  target: (open: () => void, isOpen: boolean) => ReactNode;
  people: readonly TaskPerson[];
  me: TaskPerson | null;
  value?: Assignee;
  /** The tasks of a doctor with users always belong to somebody. */
  allowsNobody?: boolean;
  onPick(assignee: Assignee): void;
}

const NOBODY = '';

/** Chooses who does a task. */
export function AssigneePicker({ target, people, me, value, allowsNobody = true, onPick }: Props) {
  const { t } = useTranslation();
  const chosen = value && 'person' in value ? value.person : value === null ? NOBODY : undefined;
  const show = (avatar: ReactNode, name: string) => (
    <Group gap="sm" wrap="nowrap">
      {avatar}
      {name}
    </Group>
  );
  return (
    <PickList
      target={target}
      search={people.length > 6 ? t('tasks.board.assignSearchPh', 'Chercher une personne') : undefined}
      groups={[
        {
          label: t('tasks.board.people', 'Cabinet'),
          options: people.map(({ uuid, name }) => {
            const shown = name ?? t('tasks.board.nameless', 'Sans nom');
            const own = uuid === me?.uuid ? ` (${t('tasks.board.me', 'moi')})` : '';
            return {
              value: uuid,
              name: shown + own,
              isOn: uuid === chosen,
              show: show(<TaskAvatar kind="person" name={name} />, shown + own),
            };
          }),
        },
        {
          options: allowsNobody
            ? [
                {
                  value: NOBODY || 'nobody',
                  name: t('tasks.board.unassigned', 'Personne'),
                  isFixed: true,
                  isOn: chosen === NOBODY,
                  show: show(
                    <TaskAvatar kind="none" />,
                    t('tasks.board.unassigned', 'Personne'),
                  ) as ReactNode,
                },
              ]
            : [],
        },
      ]}
      onPick={(picked) => onPick(picked === 'nobody' ? null : { person: picked })}
      footer={people.length === 0 && <Text size="sm">{t('tasks.board.noPeople', 'Aucun utilisateur')}</Text>}
    />
  );
}
