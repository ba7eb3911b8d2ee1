/*
 * Offers the note types as a row of buttons of which one can be pressed, and opens the dialog that
 * manages them. The choice itself lives with the caller. Because a type can be deleted while it is
 * chosen, the field compares the choice with the loaded list and clears it when the type is gone.
 */
import { Button, Group, Input, Text } from '@mantine/core';
import { IconSettings } from '@tabler/icons-react';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useAnswer } from '../../data/operations.ts';
import { Failed } from '../../ui/pages/states.tsx';
import { ColourDot } from '../fields/colours.tsx';
import { NoteTypesManager } from './note-types-manager.tsx';

interface Props {
  value: number | null;
  isChecked: boolean;
  onChange(noteTypeId: number | null): void;
}

export function NoteTypeField({ value, isChecked, onChange }: Props) {
  const { t } = useTranslation();
  const { data: types, error, refetch } = useAnswer('agenda-note-types', {});
  const [isManaging, setManaging] = useState(false);
  // While the types are loading this is `undefined`, so the choice is kept. An empty list makes it
  // true, as `every` holds for no elements.
  const isDeleted = value !== null && types?.every(({ id }) => id !== value);
  // Runs after rendering, since it changes the caller's state. Once the value is null, `isDeleted`
  // is false again and the effect comes to rest.
  useEffect(() => {
    if (isDeleted) onChange(null);
  }, [isDeleted]);
  return (
    <>
      <Input.Wrapper
        labelElement="div"
        label={t('calendar.editor.noteTypeLabel', 'Type de note')}
        error={isChecked && value === null && t('calendar.validation.noteTypeRequired', 'Choisissez un type')}
      >
        {error && <Failed error={error} retry={refetch} />}
        <Group gap="sm" data-note-types>
          {types?.length === 0 && (
            <Text c="dimmed">
              {t('calendar.editor.noteTypesEmpty', 'Aucun type de note pour l’instant.')}
            </Text>
          )}
          {types?.map(({ id, name, color }) => (
            <Button
              key={id}
              radius="xl"
              variant={id === value ? 'filled' : 'default'}
              aria-pressed={id === value}
              leftSection={<ColourDot colour={color} />}
              onClick={() => onChange(id)}
            >
              {name}
            </Button>
          ))}
          <Button variant="subtle" leftSection={<IconSettings size={16} />} onClick={() => setManaging(true)}>
            {t('calendar.editor.manageNoteTypes', 'Gérer les types')}
          </Button>
        </Group>
      </Input.Wrapper>
      {isManaging && <NoteTypesManager onClose={() => setManaging(false)} />}
    </>
  );
}
