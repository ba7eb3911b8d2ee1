/*
 * Lists the labels from the settings, each with a checkbox, and reports every pick by its uuid. It
 * doesn't know whether a pick adds or removes: the caller owns the checked set and decides. The
 * link to the settings serves as the footer and can also be used alone.
 */
import { Anchor, Checkbox, Group } from '@mantine/core';
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { Link } from 'react-router';
import type { TaskSettings } from '../data/board.ts';
import { LabelChip } from '../labels/label-chip.tsx';
import { nameOf } from '../names.ts';
import { PickList } from './pick-list.tsx';

/** Chooses labels, one after the other. */
export function LabelPicker({
  target,
  settings,
  checked,
  onToggle,
}: {
  target: (open: () => void, isOpen: boolean) => ReactNode;
  settings: TaskSettings;
  /**
   * Uuids of labels. The boxes are read-only and show just this set, so a pick becomes visible
   * only once the caller passes a changed one.
   */
  checked: ReadonlySet<string>;
  onToggle(label: string): void;
}) {
  return (
    <PickList
      isMultiple
      width="18rem"
      target={target}
      groups={[
        {
          options: settings.labels.map((label) => ({
            value: label.uuid,
            name: nameOf(label),
            show: (
              <Group gap="sm" wrap="nowrap">
                <Checkbox size="xs" checked={checked.has(label.uuid)} readOnly tabIndex={-1} aria-hidden />
                <LabelChip label={label} />
              </Group>
            ),
          })),
        },
      ]}
      onPick={onToggle}
      footer={<ManageLabels settings={settings} />}
    />
  );
}

/** The way to the settings of the labels, for whoever may change them. */
export function ManageLabels({ settings }: { settings: TaskSettings }) {
  const { t } = useTranslation();
  // Without the right to edit, this gives false, which React shows as nothing.
  return (
    settings.canEditBoards && (
      <Anchor component={Link} to="/practice/tasks/settings" size="sm">
        {t('tasks.board.manageLabels', 'Gérer les étiquettes')}
      </Anchor>
    )
  );
}
