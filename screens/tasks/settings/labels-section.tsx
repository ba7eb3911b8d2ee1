/*
 * Draws the table in which the practice edits its labels. A label with `system` set gets a fixed
 * row, another one a row whose name, look, top mark and deletion go through the shared editor.
 * LabelRow wraps the editor in a `change` that adds the label's uuid, and LookPicker gets that
 * wrapper, so it needs neither the uuid nor the editor. The chip at the start of a row shows the
 * label as it looks.
 */
import {
  ActionIcon,
  Button,
  Checkbox,
  ColorSwatch,
  Group,
  Popover,
  SimpleGrid,
  Stack,
  Table,
} from '@mantine/core';
import { IconChevronDown, IconLock, IconPlus, IconTrash } from '@tabler/icons-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { labelColors, labelIcons } from '#shared/tasks/label-looks.ts';
import { LONGEST_LABEL_TEXT, type TaskLabel } from '#shared/tasks/settings.ts';
import { AutosaveInput } from '../../ui/forms/autosave-input.tsx';
import { SegmentedControl } from '../../ui/forms/segmented-control.tsx';
import { confirm } from '../../ui/pages/confirm.tsx';
import { Section } from '../../ui/pages/section.tsx';
import { LabelChip } from '../labels/label-chip.tsx';
import { colorNames, iconsOfLabels } from '../labels/label-icons.ts';
import { nameOf } from '../names.ts';
import { type SettingsEditor, type ShownSettings, useSettingsEditor } from './settings.ts';

/** The labels of the practice's tasks. */
export function LabelsSection({ settings: { labels, canEditBoards } }: { settings: ShownSettings }) {
  const { t } = useTranslation();
  const editor = useSettingsEditor();
  // Caption of the add button and also the name the new label is sent with. The new label has an
  // icon and no text, so its LookPicker opens on the icon grid.
  const name = t('tasks.board.newLabel', 'Nouvelle étiquette');
  return (
    <Section title={t('tasks.board.labels', 'Étiquettes')} wide>
      <Table>
        <Table.Thead>
          <Table.Tr>
            <Table.Th>{t('tasks.board.label', 'Étiquette')}</Table.Th>
            <Table.Th>{t('tasks.board.labelName', 'Nom')}</Table.Th>
            <Table.Th>{t('tasks.board.labelLook', 'Aspect')}</Table.Th>
            <Table.Th>{t('tasks.board.labelTop', 'Marque la carte')}</Table.Th>
            <Table.Td w="3rem" />
          </Table.Tr>
        </Table.Thead>
        <Table.Tbody>
          {labels.map((label) =>
            label.system ? (
              <SystemLabelRow key={label.uuid} label={label} />
            ) : (
              <LabelRow key={label.uuid} label={label} canEdit={canEditBoards} editor={editor} />
            ),
          )}
        </Table.Tbody>
      </Table>
      {canEditBoards && (
        <Button
          variant="default"
          leftSection={<IconPlus size={16} />}
          style={{ alignSelf: 'start' }}
          loading={editor.isBusy}
          onClick={() => editor.change({ kind: 'label-add', label: { name, icon: 'clock', color: 'blue' } })}
        >
          {name}
        </Button>
      )}
    </Section>
  );
}

/** A label that the application sets by itself. */
function SystemLabelRow({ label }: { label: TaskLabel }) {
  // Five columns wide like the other rows: the chip, one cell across name, look and mark, and the
  // lock in the place of the delete button. It takes no editor, so nothing here can be changed,
  // whatever the rights are.
  const { t } = useTranslation();
  return (
    <Table.Tr>
      <Table.Td>
        <LabelChip label={label} />
      </Table.Td>
      <Table.Td colSpan={3} c="dimmed">
        {t('tasks.board.sysLabelHint_partial', 'Le résultat n’est pas encore complet.')}
      </Table.Td>
      <Table.Td>
        <IconLock size={16} aria-label={t('tasks.board.predefined', 'Étiquette prédéfinie')} />
      </Table.Td>
    </Table.Tr>
  );
}

function LabelRow({
  label,
  canEdit,
  editor,
}: {
  label: TaskLabel;
  canEdit: boolean;
  editor: SettingsEditor;
}) {
  const { t } = useTranslation();
  // What is being typed, for the chip alone; null until then, when the stored name is shown. An
  // emptied field gives '', which `??` keeps, so the chip follows the field and doesn't jump back
  // to the stored name.
  const [typed, setTyped] = useState<string | null>(null);
  const { uuid: labelUuid, top } = label;
  const name = nameOf(label);
  // Sends just the given fields: { top: true } leaves name and look out, so an edit doesn't carry
  // old values of the other fields along.
  const change = (changes: Partial<Pick<TaskLabel, 'icon' | 'text' | 'color' | 'top'>> & { name?: string }) =>
    editor.change({ kind: 'label-update', labelUuid, label: changes });

  const remove = async () => {
    // The fresh count wins over the loaded usage, and a label without an entry counts as 0, which
    // picks the message that no open task has it. Only the wording depends on the number; the
    // question comes either way.
    const count = ((await editor.countAgain()) ?? editor.usage)?.labels[labelUuid] ?? 0;
    const isSure = await confirm({
      title: t('tasks.board.confirmDeleteLabel', 'Supprimer l’étiquette « {{l}} » ?', { l: name }),
      message: count
        ? t('tasks.board.confirmDeleteLabelText', {
            defaultValue_one: 'Une tâche ouverte la porte et la perdra.',
            defaultValue_other: '{{count}} tâches ouvertes la portent et la perdront.',
            count,
          })
        : t('tasks.board.confirmDeleteLabelNone', 'Aucune tâche ouverte ne la porte.'),
      yes: t('commonButtons.delete', 'Supprimer'),
    });
    // Calls the editor directly, since `change` above can only make 'label-update' commands.
    if (isSure) editor.change({ kind: 'label-delete', labelUuid });
  };

  return (
    <Table.Tr>
      <Table.Td>
        <LabelChip label={{ ...label, name: typed ?? name }} />
      </Table.Td>
      <Table.Td>
        <AutosaveInput
          aria-label={t('tasks.board.labelName', 'Nom')}
          isNeeded
          maxLength={100}
          readOnly={!canEdit}
          autoFocus={editor.created === labelUuid}
          value={name}
          onType={setTyped}
          onSave={(text) => change({ name: text })}
        />
      </Table.Td>
      <Table.Td>{canEdit && <LookPicker {...{ label, name, change }} />}</Table.Td>
      <Table.Td>
        <Checkbox
          aria-label={`${t('tasks.board.labelTop', 'Marque la carte')} : ${name}`}
          disabled={!canEdit}
          checked={top}
          onChange={() => change({ top: !top })}
        />
      </Table.Td>
      <Table.Td>
        {canEdit && (
          <ActionIcon
            color="red"
            aria-label={`${t('commonButtons.delete', 'Supprimer')} : ${name}`}
            onClick={remove}
          >
            <IconTrash size={16} />
          </ActionIcon>
        )}
      </Table.Td>
    </Table.Tr>
  );
}

/** An icon or a short text, and the colour. */
function LookPicker({
  label,
  name,
  change,
}: {
  /**
   * Its `icon` sets the mode: the grid if there is one, otherwise the text field. Its `color` has
   * to be a name from Mantine's palette, as it becomes part of a CSS variable such as
   * --mantine-color-blue-filled.
   */
  label: TaskLabel;
  name: string;
  /**
   * Gets an icon or a text, not both. The picker reads its mode from label.icon alone, so whoever
   * applies a text must also drop the icon, or the picker would stay on the grid.
   */
  change(changes: Partial<Pick<TaskLabel, 'icon' | 'text' | 'color'>>): void;
}) {
  // Switching the mode saves at once with a starting value: 'check' for an icon, the beginning of
  // the name for a text. Were the limit 2, 'À faire' would be cut to 'À ' and trimmed to 'À'. A
  // name that leaves nothing gives '?', so the new text isn't empty.
  const { t } = useTranslation();
  const title = t('tasks.board.changeLook', 'Icône et couleur');
  const kindText = t('tasks.board.kindText', 'Texte');
  return (
    <Popover width={300} position="bottom-start" shadow="md" trapFocus returnFocus>
      <Popover.Target>
        <Button
          variant="default"
          rightSection={<IconChevronDown size={14} />}
          aria-label={`${title} : ${name}`}
        >
          <ColorSwatch size={16} color={`var(--mantine-color-${label.color}-filled)`} />
        </Button>
      </Popover.Target>
      <Popover.Dropdown p="sm">
        <Stack gap="sm">
          <SegmentedControl
            data-autofocus
            value={label.icon ? 'icon' : 'text'}
            data={[
              { value: 'icon', label: t('tasks.board.kindIcon', 'Icône') },
              { value: 'text', label: kindText },
            ]}
            onChange={(kind) =>
              change(
                kind === 'icon'
                  ? { icon: 'check' }
                  : { text: name.slice(0, LONGEST_LABEL_TEXT).trim() || '?' },
              )
            }
          />
          {label.icon ? (
            <SimpleGrid cols={8} spacing="xs">
              {labelIcons.map((icon) => {
                // This `name` is the icon's own, a translation key with its French default, and
                // hides the label's name from the props.
                const { Icon, name } = iconsOfLabels[icon];
                return (
                  <ActionIcon
                    key={icon}
                    title={t(name.key, name.french)}
                    aria-pressed={icon === label.icon}
                    variant={icon === label.icon ? 'outline' : 'subtle'}
                    onClick={() => change({ icon })}
                  >
                    <Icon size={18} />
                  </ActionIcon>
                );
              })}
            </SimpleGrid>
          ) : (
            <AutosaveInput
              label={kindText}
              isNeeded
              maxLength={LONGEST_LABEL_TEXT}
              value={label.text ?? ''}
              onSave={(text) => change({ text })}
            />
          )}
          <Group gap="xs">
            {labelColors.map((color) => (
              <ColorSwatch
                key={color}
                component="button"
                type="button"
                size={22}
                color={`var(--mantine-color-${color}-filled)`}
                title={t(colorNames[color].key, colorNames[color].french)}
                aria-pressed={color === label.color}
                style={{
                  cursor: 'pointer',
                  boxShadow:
                    color === label.color
                      ? '0 0 0 2px var(--surface), 0 0 0 4px var(--accent-text)'
                      : undefined,
                }}
                onClick={() => change({ color })}
              />
            ))}
          </Group>
        </Stack>
      </Popover.Dropdown>
    </Popover>
  );
}
