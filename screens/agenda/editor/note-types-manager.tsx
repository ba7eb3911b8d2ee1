/*
 * Lists the note types in a dialog where each can be renamed, recoloured or deleted and one new
 * type can be drafted. Unsaved changes are held by the dialog, not by the rows, so it knows
 * whether anything would be lost on closing. Stored and new types share one row component, which
 * checks the name and reports changes; the wrapper around it decides which request is sent. A
 * successful save hands null back, which drops the draft.
 */
import { ActionIcon, Button, Group, Table, Text, TextInput } from '@mantine/core';
import { IconPlus, IconTrash } from '@tabler/icons-react';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { NoteType } from '#shared/agenda/reasons.ts';
import { notifyError } from '../../data/notifications.ts';
import { useAction, useAnswer, useRequest } from '../../data/operations.ts';
import { confirm } from '../../ui/pages/confirm.tsx';
import { Dialog, DialogCloseButton } from '../../ui/pages/dialog.tsx';
import { Answered } from '../../ui/pages/states.tsx';
import { ColorSwatchPicker, DEFAULT_COLOUR } from '../fields/colours.tsx';

export function NoteTypesManager({ onClose }: { onClose(): void }) {
  const { t } = useTranslation();
  const types = useAnswer('agenda-note-types', {});
  // Unsaved changes by type id; a missing entry or null means that the row shows what is stored.
  const [edits, setEdits] = useState<Record<number, Edits | null>>({});
  // The draft of the new row, or null without one. The add button is disabled meanwhile, so there
  // is one draft at most.
  const [added, setAdded] = useState<Required<Edits> | null>(null);
  const addButton = useRef<HTMLButtonElement>(null);
  // A row that goes away takes the focus with it.
  useEffect(() => {
    // The browser falls back to the body when the focused element is removed. If anything else has
    // the focus, it is left there.
    if (document.activeElement === document.body) addButton.current?.focus();
  }, [types.data, added]);
  // A new row counts as a change only once it has a name; a colour alone doesn't. Edits count only
  // for types still listed, so those of a deleted type don't hold up closing.
  return (
    <Dialog
      title={t('calendar.noteTypes.title', 'Types de note')}
      size="form"
      isChanged={Boolean(added?.name.trim() || types.data?.some(({ id }) => edits[id]))}
      onClose={onClose}
    >
      <Answered by={types}>
        {(listed) =>
          listed.length === 0 && !added ? (
            <Text c="dimmed">
              {t('calendar.editor.noteTypesEmpty', 'Aucun type de note pour l’instant.')}
            </Text>
          ) : (
            <Table>
              <Table.Thead>
                <Table.Tr>
                  <Table.Th w="4.5rem">{t('doctorSettings.color', 'Couleur')}</Table.Th>
                  <Table.Th>{t('calendar.noteTypes.column.name', 'Nom')}</Table.Th>
                  <Table.Th ta="right">{t('calendar.noteTypes.column.usage', 'Notes')}</Table.Th>
                  <Table.Td w="12rem" />
                </Table.Tr>
              </Table.Thead>
              <Table.Tbody>
                {listed.map((type) => (
                  <StoredType
                    key={type.id}
                    type={type}
                    edits={edits[type.id] ?? null}
                    onEdit={(changed) => setEdits((before) => ({ ...before, [type.id]: changed }))}
                  />
                ))}
                {added && (
                  <NewType
                    type={added}
                    sortOrder={Math.max(0, ...listed.map(({ sortOrder }) => sortOrder)) + 10}
                    onEdit={setAdded}
                  />
                )}
              </Table.Tbody>
            </Table>
          )
        }
      </Answered>
      <Group justify="space-between" mt="lg">
        <Button
          ref={addButton}
          variant="default"
          leftSection={<IconPlus size={16} />}
          disabled={added !== null}
          onClick={() => setAdded({ name: '', color: DEFAULT_COLOUR })}
        >
          {t('calendar.noteTypes.add', 'Ajouter un type de note')}
        </Button>
        <DialogCloseButton>{t('calendar.noteTypes.done', 'Terminer')}</DialogCloseButton>
      </Group>
    </Dialog>
  );
}

/**
 * Holds just the fields that were touched. A new type needs both, hence `Required` there.
 */
type Edits = Partial<Pick<NoteType, 'name' | 'color'>>;

/** `edits` aren't saved yet. */
function StoredType({
  type,
  edits,
  onEdit,
}: {
  type: NoteType;
  edits: Edits | null;
  onEdit(edits: Edits | null): void;
}) {
  const { t } = useTranslation();
  // Edits are dropped on success only; after a failed save they stay in the row for another try.
  const update = useAction('update-note-type', { onSuccess: () => onEdit(null) });
  const remove = useAction('delete-note-type');
  const { id, name } = type;
  const yes = t('commonButtons.delete', 'Supprimer');
  const ask = useRequest();
  // Reads the types afresh for the count in the question. If that fails, the caller shows the
  // error and nothing is deleted; a type that is no longer listed counts as 0.
  const askAndRemove = async () => {
    // Colleagues may have written notes since the list was read.
    const usageCount = (await ask('agenda-note-types', {})).find((each) => each.id === id)?.usageCount ?? 0;
    const title = t('calendarPersonSettings.confirm.deletePersonTitle', 'Confirmez la suppression');
    const message = t(
      'calendar.noteTypes.confirmDelete',
      'Supprimer le type « {{name}} » ? Ses notes ({{usageCount}}) seront supprimées aussi.',
      { name, usageCount },
    );
    if (await confirm({ title, message, yes })) remove.mutate({ id });
  };
  // The edits are laid over the stored type for display, but the update sends only the id and the
  // touched fields. Saving is possible as soon as there is an edit, even if the name was typed
  // back to what it was.
  return (
    <TypeRow
      type={{ ...type, ...edits }}
      submit={t('ui.save', 'Enregistrer')}
      canSubmit={edits !== null}
      isBusy={update.isPending}
      onChange={(changed) => onEdit({ ...edits, ...changed })}
      onSubmit={() => update.mutate({ id, ...edits })}
    >
      <ActionIcon
        aria-label={`${yes} ${name}`}
        loading={remove.isPending}
        onClick={() => askAndRemove().catch(notifyError)}
      >
        <IconTrash size={16} />
      </ActionIcon>
    </TypeRow>
  );
}

function NewType({
  type,
  sortOrder,
  onEdit,
}: {
  type: Required<Edits>;
  /**
   * Ten above the highest in the list, which puts the new type last: 10 and 20 give 30. The 0 in
   * `Math.max` makes an empty list give 10 instead of minus infinity.
   */
  sortOrder: number;
  onEdit(type: Required<Edits> | null): void;
}) {
  const { t } = useTranslation();
  // Null removes the draft row and enables the add button again.
  const create = useAction('add-note-type', { onSuccess: () => onEdit(null) });
  return (
    <TypeRow
      type={type}
      submit={t('calendar.noteTypes.create', 'Créer')}
      canSubmit
      isBusy={create.isPending}
      onChange={(changed) => onEdit({ ...type, ...changed })}
      onSubmit={() => create.mutate({ ...type, sortOrder })}
    >
      <Button variant="subtle" disabled={create.isPending} onClick={() => onEdit(null)}>
        {t('ui.cancel', 'Annuler')}
      </Button>
    </TypeRow>
  );
}

interface RowProps {
  /**
   * A new type has no `id` and no `usageCount`: the missing id gives its name field the focus, and
   * the count cell stays empty.
   */
  type: Required<Edits> & Partial<NoteType>;
  submit: string;
  canSubmit: boolean;
  isBusy: boolean;
  onChange(edits: Edits): void;
  onSubmit(): void;
  /** The row's second button. */
  children: ReactNode;
}

function TypeRow({ type, submit, canSubmit, isBusy, onChange, onSubmit, children }: RowProps) {
  const { t } = useTranslation();
  // Set by the first attempt to save, so a fresh row doesn't start with an error.
  const [isChecked, setChecked] = useState(false);
  // Trims for the check only; the name is passed on as it was typed.
  const isBlank = type.name.trim() === '';
  const label = t('calendar.noteTypes.namePlaceholder', 'Nom du type de note');
  // Serves both the button and the Enter key. Enter isn't stopped by a disabled or loading button,
  // so the conditions are checked here again; otherwise pressing it twice could create a type
  // twice.
  const send = () => {
    // Comes before the check, so that a blank name shows its message although nothing is sent.
    setChecked(true);
    if (canSubmit && !isBusy && !isBlank) onSubmit();
  };
  return (
    <Table.Tr>
      <Table.Td>
        <ColorSwatchPicker value={type.color} onChange={(color) => onChange({ color })} />
      </Table.Td>
      <Table.Td>
        <TextInput
          autoFocus={type.id === undefined}
          aria-label={label}
          placeholder={label}
          maxLength={200}
          value={type.name}
          error={isChecked && isBlank && t('calendar.noteTypes.nameRequired', 'Le nom ne peut pas être vide')}
          onChange={(event) => onChange({ name: event.currentTarget.value })}
          onKeyDown={(event) => event.key === 'Enter' && send()}
        />
      </Table.Td>
      <Table.Td ta="right">{type.usageCount}</Table.Td>
      <Table.Td>
        <Group gap="xs" justify="end" wrap="nowrap">
          <Button variant="default" disabled={!canSubmit} loading={isBusy} onClick={send}>
            {submit}
          </Button>
          {children}
        </Group>
      </Table.Td>
    </Table.Tr>
  );
}
