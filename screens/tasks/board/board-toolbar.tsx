/*
 * Shows the search field, the filter list and a removable chip or button for labels and people
 * filtered by. It holds no state: each action builds a complete new set of filters from the
 * current one and hands it to onFilters, and the parent passes it back in. Labels and people share
 * one list, told apart by a prefix on their values, and both the list and the chips go through the
 * same two toggling functions.
 */
import { Badge, Button, Group, TextInput } from '@mantine/core';
import { IconFilter, IconSearch } from '@tabler/icons-react';
import { useTranslation } from 'react-i18next';
import { AI_TASKS, UNASSIGNED_TASKS } from '#shared/tasks/task.ts';
import type { Board } from '../data/board.ts';
import { LabelChip } from '../labels/label-chip.tsx';
import { nameOf } from '../names.ts';
import { ManageLabels } from '../pickers/label-picker.tsx';
import { PickList } from '../pickers/pick-list.tsx';
import { isFiltered, noFilters, type TaskFilters } from './filters.ts';
import { type AvatarKind, avatarLabel, TaskAvatar } from './task-pieces.tsx';

/**
 * Returns a new array and leaves the given one alone, as it belongs to the parent's state. From a
 * and b, toggling b leaves a, and toggling c gives a, b, c.
 */
const toggled = (list: readonly string[], item: string): string[] =>
  list.includes(item) ? list.filter((each) => each !== item) : [...list, item];

/** Searches and filters the board. What is filtered by stands beside the button, and can be taken off one by one. */
export function BoardToolbar({
  board,
  filters,
  onFilters,
}: {
  board: Board;
  filters: TaskFilters;
  /**
   * Expects the whole set of filters, so each caller spreads the current ones and replaces a
   * single field. Leaving out the spread would lose the search text or the other filters.
   */
  onFilters(filters: TaskFilters): void;
}) {
  const { t } = useTranslation();
  // Needs loaded settings, so it can be drawn only after they have been answered.
  const { settings } = board.settings.data!;
  const { labels } = settings;
  // The AI comes first, then the people by name, then the tasks of nobody. In a practice without
  // people the list is empty, and the AI and nobody aren't offered either.
  const people: { value: string; avatar: AvatarKind }[] = board.people.length
    ? [
        { value: AI_TASKS, avatar: { kind: 'ai' } },
        ...board.people.map(({ uuid, name }) => ({ value: uuid, avatar: { kind: 'person', name } as const })),
        { value: UNASSIGNED_TASKS, avatar: { kind: 'none' } },
      ]
    : [];
  // The number on the button: two labels and one person give 3. The search text isn't counted, as
  // it can be read in its own field.
  const count = filters.labels.length + filters.people.length;
  const toggleLabel = (uuid: string) => onFilters({ ...filters, labels: toggled(filters.labels, uuid) });
  const togglePerson = (value: string) => onFilters({ ...filters, people: toggled(filters.people, value) });
  // Serves as placeholder and as label, because a placeholder is gone from view once something is
  // typed.
  const search = t('tasks.board.searchPh', 'Titre ou patient');
  return (
    <Group gap="sm">
      <TextInput
        w="16rem"
        leftSection={<IconSearch size={16} />}
        aria-label={search}
        placeholder={search}
        value={filters.query}
        onChange={({ currentTarget }) => onFilters({ ...filters, query: currentTarget.value })}
      />
      <PickList
        isMultiple
        target={(open) => (
          <Button
            variant={count ? 'light' : 'default'}
            leftSection={<IconFilter size={16} />}
            rightSection={count > 0 && <Badge circle>{count}</Badge>}
            onClick={open}
          >
            {t('tasks.board.filterBtn', 'Filtrer')}
          </Button>
        )}
        groups={[
          {
            label: t('tasks.board.fLabels', 'Étiquettes'),
            options: labels.map((label) => ({
              value: `label ${label.uuid}`,
              name: nameOf(label),
              isOn: filters.labels.includes(label.uuid),
              show: <LabelChip label={label} />,
            })),
          },
          {
            label: t('tasks.board.fAssignee', 'Attribuée à'),
            options: people.map(({ value, avatar }) => ({
              value: `person ${value}`,
              name: avatarLabel(avatar, t),
              isOn: filters.people.includes(value),
              show: (
                <Group gap="sm" wrap="nowrap">
                  <TaskAvatar {...avatar} />
                  {avatarLabel(avatar, t)}
                </Group>
              ),
            })),
          },
        ]}
        onPick={(picked) => {
          // Undoes the prefix given to the options above: "person 12" becomes the kind "person"
          // and the value "12". Only the first two parts are kept, so a value must not contain a
          // space.
          const [kind, value] = picked.split(' ') as [string, string];
          // Picking an option that is already on takes it off again, just as its chip does.
          if (kind === 'label') toggleLabel(value);
          else togglePerson(value);
        }}
        footer={<ManageLabels settings={settings} />}
      />
      {labels
        .filter(({ uuid }) => filters.labels.includes(uuid))
        .map((label) => (
          <LabelChip key={label.uuid} label={label} onRemove={() => toggleLabel(label.uuid)} />
        ))}
      {people
        .filter(({ value }) => filters.people.includes(value))
        .map(({ value, avatar }) => (
          <Button
            key={value}
            size="compact-sm"
            variant="light"
            color="gray"
            leftSection={<TaskAvatar {...avatar} size={18} />}
            title={t('tasks.board.remove', 'Retirer')}
            onClick={() => togglePerson(value)}
          >
            {avatarLabel(avatar, t)}
          </Button>
        ))}
      {isFiltered(filters) && (
        <Button size="compact-sm" variant="subtle" onClick={() => onFilters(noFilters)}>
          {t('tasks.board.fClear', 'Tout afficher')}
        </Button>
      )}
    </Group>
  );
}
