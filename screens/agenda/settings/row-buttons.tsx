/*
 * Draws the pencil and bin buttons that cards, table rows and section headings share, and leaves
 * the effect of a click to the caller.
 */
import { ActionIcon, Group } from '@mantine/core';
import { IconPencil, IconTrash } from '@tabler/icons-react';
import { useTranslation } from 'react-i18next';

/** Edit and delete, for a card or a row. `name` tells a screen reader which. */
export function RowButtons({ name, onEdit, onDelete }: { name: string; onEdit(): void; onDelete?(): void }) {
  const { t } = useTranslation();
  // The title is the verb alone; the label adds the name, as in "Modifier 08:00 – 12:00". A caller
  // without onDelete, such as a section heading, gets no bin.
  const edit = t('calendarPersonSettings.actions.edit', 'Modifier');
  const remove = t('commonButtons.delete', 'Supprimer');
  return (
    <Group gap={0} wrap="nowrap" justify="end">
      <ActionIcon title={edit} aria-label={`${edit} ${name}`} onClick={onEdit}>
        <IconPencil size={16} />
      </ActionIcon>
      {onDelete && (
        <ActionIcon color="red" title={remove} aria-label={`${remove} ${name}`} onClick={onDelete}>
          <IconTrash size={16} />
        </ActionIcon>
      )}
    </Group>
  );
}
