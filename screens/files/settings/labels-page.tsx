/*
 * Lists the types that a document can have and lets the user add, change and delete them in the
 * table itself. `StoredLabel` and `NewLabel` hold the edited values and send the requests, while
 * `LabelRow` draws the fields for both, checks them and decides when to submit. Each row keeps its
 * own draft, so several can be edited at once and are saved one by one.
 */
import {
  ActionIcon,
  Button,
  Group,
  NumberInput,
  Paper,
  Table,
  TextInput,
  VisuallyHidden,
} from '@mantine/core';
import { IconPlus, IconTrash } from '@tabler/icons-react';
import { type KeyboardEvent, type ReactNode, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { type FileLabel, isBuiltInLabel } from '#shared/files/labels.ts';
import { useAction } from '../../data/operations.ts';
import { DEFAULT_ICON_COLOR, IconPicker } from '../../ui/forms/icon-picker.tsx';
import { confirm } from '../../ui/pages/confirm.tsx';
import { SettingsPage } from '../../ui/pages/layouts.tsx';
import { Answered } from '../../ui/pages/states.tsx';
import { useUnsaved } from '../../ui/pages/unsaved.ts';
import { useFileLabels } from '../labels.ts';

type Fields = Omit<FileLabel, 'id'>;

export function FileLabelsPage() {
  const { t } = useTranslation();
  const { query, labels } = useFileLabels();
  const [isAdding, setAdding] = useState(false);
  // Puts a new type last and leaves gaps for later ones: after 10, 20 and 35 comes 45. The 0 makes
  // an empty list start at 10.
  const nextOrder = Math.max(0, ...labels.map(({ sort_order }) => sort_order)) + 10;
  return (
    <SettingsPage
      mainAction={
        <Button
          leftSection={<IconPlus size={16} />}
          disabled={isAdding || !query.data}
          onClick={() => setAdding(true)}
        >
          {t('fileLabels.addLabel', 'Ajouter un type')}
        </Button>
      }
    >
      <Answered by={query}>
        {() => (
          <Paper>
            <Table>
              <Table.Thead>
                <Table.Tr>
                  <Table.Th w="5rem">{t('iconPicker.icon', 'Icône')}</Table.Th>
                  <Table.Th>{t('fileLabels.column.name', 'Nom')}</Table.Th>
                  <Table.Th w="7rem">{t('fileLabels.column.sortOrder', 'Ordre')}</Table.Th>
                  <Table.Th w="13rem">
                    <VisuallyHidden>{t('fileLabels.column.actions', 'Actions')}</VisuallyHidden>
                  </Table.Th>
                </Table.Tr>
              </Table.Thead>
              <Table.Tbody>
                {labels.map((label) => (
                  <StoredLabel key={label.id} label={label} />
                ))}
                {isAdding && <NewLabel order={nextOrder} onDone={() => setAdding(false)} />}
              </Table.Tbody>
            </Table>
          </Paper>
        )}
      </Answered>
    </SettingsPage>
  );
}

/**
 * The shown values are the stored label with the draft laid over it, and a save sends only the id
 * and the draft's fields. Built-in labels get no delete button, but can be edited like the others.
 */
function StoredLabel({ label }: { label: FileLabel }) {
  const { t } = useTranslation();
  const { id, name } = label;
  // Null means unchanged. Typing a value and then restoring it still leaves a draft, so the row
  // counts as changed until it is saved.
  const [draft, setDraft] = useState<Partial<Fields> | null>(null);
  const update = useAction('update-file-label', {
    done: t('fileLabels.saved', 'Le type est enregistré.'),
    // Dropping the draft makes the row show the stored label again. It doesn't run after a failed
    // save, so the typed values remain.
    onSuccess: () => setDraft(null),
  });
  const remove = useAction('delete-file-label', { done: t('fileLabels.deleted', 'Le type est supprimé.') });
  const deleteText = t('historyRowMenu.delete', 'Supprimer');
  const askToRemove = async () => {
    const title = t('fileLabels.confirmDelete', 'Supprimer le type « {{name}} » ?', { name });
    const message = t('fileLabels.documentsStay', 'Les documents de ce type restent dans les dossiers.');
    if (await confirm({ title, message, yes: deleteText })) remove.mutate({ id });
  };
  // Either request blocks both buttons, so a label can't be deleted while it is being saved.
  const isBusy = update.isPending || remove.isPending;
  return (
    <LabelRow
      values={{ ...label, ...draft }}
      isChanged={draft !== null}
      isBusy={isBusy}
      onChange={(changes) => setDraft({ ...draft, ...changes })}
      submit={t('historyColumn.save', 'Enregistrer')}
      onSubmit={() => update.mutate({ id, ...draft })}
    >
      {!isBuiltInLabel(id) && (
        <ActionIcon
          color="red"
          aria-label={`${deleteText} : ${name}`}
          title={deleteText}
          disabled={isBusy}
          onClick={askToRemove}
        >
          <IconTrash size={18} />
        </ActionIcon>
      )}
    </LabelRow>
  );
}

/**
 * The row for a type that isn't stored yet. `isChanged` is always set, so it can be submitted at
 * once and counts as unsaved even before anything is typed. `order` is read at mounting only, and
 * the user can still change it.
 */
function NewLabel({ order, onDone }: { order: number; onDone(): void }) {
  const { t } = useTranslation();
  const [values, setValues] = useState({ name: '', icon: '', color: DEFAULT_ICON_COLOR, sort_order: order });
  const create = useAction('create-file-label', {
    done: t('fileLabels.created', 'Le type est créé.'),
    onSuccess: onDone,
  });
  return (
    <LabelRow
      isNew
      isChanged
      values={values}
      isBusy={create.isPending}
      onChange={(changes) => setValues({ ...values, ...changes })}
      submit={t('fileLabels.create', 'Créer')}
      onSubmit={() => create.mutate(values)}
    >
      <Button variant="default" disabled={create.isPending} onClick={onDone}>
        {t('ui.cancel', 'Annuler')}
      </Button>
    </LabelRow>
  );
}

/**
 * `isChanged` both enables the submit button and marks the row as unsaved. `isNew` focuses the
 * name and makes an icon compulsory. `children` are extra buttons after the submit button.
 */
interface RowProps {
  values: Fields;
  isNew?: boolean;
  isChanged: boolean;
  isBusy: boolean;
  onChange(changes: Partial<Fields>): void;
  submit: string;
  onSubmit(): void;
  children: ReactNode;
}

function LabelRow({ values, isNew, isChanged, isBusy, onChange, submit, onSubmit, children }: RowProps) {
  const { t } = useTranslation();
  useUnsaved(isChanged);
  // Errors stay hidden until the first attempt to submit, so an empty new row doesn't start out
  // red.
  const [wasTried, setTried] = useState(false);
  const isUnnamed = !values.name.trim();
  // Holds the first problem only, the name before the icon; a name of spaces counts as empty. A
  // stored label without an icon passes, since only new ones must have one.
  const problem =
    (isUnnamed && t('fileLabels.errors.nameRequiredBody', 'Donnez un nom à ce type.')) ||
    (isNew && !values.icon && t('fileLabels.errors.iconRequiredBody', 'Choisissez une icône pour ce type.'));
  // Enter in a field gets here without the button, so the conditions that disable it are checked
  // again. `setTried` comes first, so that a refused attempt shows its reason.
  const send = () => {
    setTried(true);
    if (isChanged && !isBusy && !problem) onSubmit();
  };
  const onKeyDown = ({ key }: KeyboardEvent) => key === 'Enter' && send();
  // Both messages appear under the name field, but only a missing name gives that field its error
  // style. If there is a name and still a problem, it can only be the icon, so the picker is
  // marked instead. Clearing the order gives 0, as `Number('')` is 0 and anything that isn't a
  // number falls back to it.
  return (
    <Table.Tr style={{ verticalAlign: 'top' }}>
      <Table.Td>
        <IconPicker
          value={values.icon || null}
          color={values.color}
          isMissing={wasTried && !isUnnamed && !!problem}
          onChange={(icon, color) => onChange({ icon: icon ?? '', color: color ?? DEFAULT_ICON_COLOR })}
        />
      </Table.Td>
      <Table.Td>
        <TextInput
          autoFocus={isNew}
          aria-label={t('fileLabels.column.name', 'Nom')}
          placeholder={t('fileLabels.namePlaceholder', 'Par exemple : Cardiologie')}
          maxLength={100}
          value={values.name}
          error={wasTried && problem}
          withErrorStyles={isUnnamed}
          mb={0}
          onChange={({ currentTarget }) => onChange({ name: currentTarget.value })}
          onKeyDown={onKeyDown}
        />
      </Table.Td>
      <Table.Td>
        <NumberInput
          aria-label={t('fileLabels.column.sortOrder', 'Ordre')}
          min={0}
          allowNegative={false}
          allowDecimal={false}
          hideControls
          value={values.sort_order}
          onChange={(order) => onChange({ sort_order: Number(order) || 0 })}
          onKeyDown={onKeyDown}
        />
      </Table.Td>
      <Table.Td>
        <Group gap="xs" wrap="nowrap">
          <Button variant="light" disabled={!isChanged} loading={isBusy} onClick={send}>
            {submit}
          </Button>
          {children}
        </Group>
      </Table.Td>
    </Table.Tr>
  );
}
