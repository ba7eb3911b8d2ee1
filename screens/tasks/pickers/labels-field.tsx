/*
 * Shows a button that opens the `LabelPicker`, and beside it a chip for each chosen label. The
 * choice lives with the caller.
 */
import { Button, Group } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import type { TaskSettings } from '../data/board.ts';
import { LabelChip } from '../labels/label-chip.tsx';
import { LabelPicker } from './label-picker.tsx';

/** The labels of a task that doesn't exist yet. */
export function LabelsField({
  settings,
  value,
  onChange,
}: {
  settings: TaskSettings;
  /**
   * Uuids in the order they were picked. The chips follow the order of the settings instead, and a
   * uuid without a label there gets no chip but stays in the list.
   */
  value: readonly string[];
  /**
   * Gets the whole new list, not the change: with ['a', 'b'], picking 'a' gives ['b'] and picking
   * 'c' gives ['a', 'b', 'c'].
   */
  onChange(labels: string[]): void;
}) {
  const { t } = useTranslation();
  return (
    <Group gap="sm">
      <LabelPicker
        settings={settings}
        checked={new Set(value)}
        onToggle={(uuid) =>
          onChange(value.includes(uuid) ? value.filter((each) => each !== uuid) : [...value, uuid])
        }
        target={(open) => (
          <Button variant="default" onClick={open}>
            {t('tasks.board.labels', 'Étiquettes')}
          </Button>
        )}
      />
      {settings.labels
        .filter(({ uuid }) => value.includes(uuid))
        .map((label) => (
          <LabelChip key={label.uuid} label={label} />
        ))}
    </Group>
  );
}
