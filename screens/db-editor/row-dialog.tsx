/*
 * Edits one row of a database table, or fills in a new one, with a text field for each column. A
 * stored row is read first and then handed to the same fields that a new row starts with empty.
 * The fields keep just what was changed, apart from the stored values, and only that is sent.
 * Saving and deleting close the dialog once they have succeeded.
 */
import { ActionIcon, Button, Stack, Textarea } from '@mantine/core';
import { IconTrash, IconX } from '@tabler/icons-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { type AnswerOf, useAction, useAnswer } from '../data/operations.ts';
import { Form } from '../ui/forms/form.tsx';
import { confirm } from '../ui/pages/confirm.tsx';
import { Dialog } from '../ui/pages/dialog.tsx';
import { Answered, Empty } from '../ui/pages/states.tsx';
import type { Value } from './cell.tsx';

interface Props {
  table: string;
  columns: AnswerOf<'get-db-editor-columns'>['columns'];
  /** Null for a new row. */
  rowKey: Record<string, string | number | null> | null;
  onClose(): void;
}

/**
 * The values of a key with several columns are joined for the title: { a: 1, b: 2 } gives "1, 2".
 */
export function RowDialog({ rowKey, ...props }: Props) {
  const { t } = useTranslation();
  const title = rowKey
    ? t('dbEditor.row', '{{table}} : {{key}}', { table: props.table, key: Object.values(rowKey).join(', ') })
    : t('dbEditor.newRowOf', '{{table}} : nouvelle ligne', { table: props.table });
  return (
    <Dialog size="form" title={title} onClose={props.onClose}>
      {rowKey ? <StoredRow {...props} rowKey={rowKey} /> : <Fields {...props} rowKey={null} />}
    </Dialog>
  );
}

function StoredRow(props: Props & { rowKey: NonNullable<Props['rowKey']> }) {
  const { t } = useTranslation();
  // With a `gcTime` of 0 the answer isn't kept after closing, so opening the row again doesn't
  // start from values read earlier.
  const row = useAnswer('get-db-editor-row', { table: props.table, key: props.rowKey }, { gcTime: 0 });
  return (
    <Answered by={row} empty={<Empty>{t('dbEditor.rowGone', 'Cette ligne n’existe plus.')}</Empty>}>
      {({ values, cut }) => <Fields {...props} stored={values} cut={cut} />}
    </Answered>
  );
}

/**
 * For a new row `stored` is empty: each field starts blank, and what is typed stays a text, as
 * there is no stored number to go by.
 */
function Fields(props: Props & { stored?: Record<string, string | number | null>; cut?: string[] }) {
  const { table, columns, rowKey, stored = {}, cut = [], onClose } = props;
  const { t } = useTranslation();
  // Holds the touched columns only. A column typed back to its old value still counts as changed.
  const [changes, setChanges] = useState<Record<string, string | number | null>>({});
  const insert = useAction('insert-db-editor-row');
  const update = useAction('update-db-editor-row');
  const remove = useAction('delete-db-editor-row', { onSuccess: onClose });
  // A failed call throws before `onClose`, so the dialog stays open with what was typed. An update
  // finds the row by the key it was opened with, even if a key column is among the changes.
  const save = async () => {
    if (rowKey) await update.mutateAsync({ table, key: rowKey, changes });
    else await insert.mutateAsync({ table, values: changes });
    onClose();
  };
  // Each step guards the next: a new row has no key and ends here, and nothing is deleted without
  // a yes.
  const askToRemove = async () =>
    rowKey &&
    (await confirm({
      title: t('dbEditor.deleteRow', 'Supprimer cette ligne ?'),
      message: t('dbEditor.deleteNote', 'Elle reste lisible dans le journal.'),
      yes: t('commonButtons.delete', 'Supprimer'),
    })) &&
    remove.mutate({ table, key: rowKey });
  // Where 12 is stored, a typed "15" becomes the number 15, but "abc" stays a text, and an emptied
  // field gives '' rather than 0.
  const change = (name: string, value: string | null) =>
    setChanges({ ...changes, [name]: ofSameKind(value, stored[name]) });
  return (
    <Form
      submit={t('ui.save', 'Enregistrer')}
      onSubmit={save}
      onCancel={onClose}
      isChanged={Object.keys(changes).length > 0}
      isBusy={remove.isPending}
      beside={
        rowKey && (
          <Button
            variant="subtle"
            color="red"
            mr="auto"
            leftSection={<IconTrash size={16} />}
            loading={remove.isPending}
            onClick={askToRemove}
          >
            {t('commonButtons.delete', 'Supprimer')}
          </Button>
        )
      }
    >
      <Stack gap="sm">
        {columns.map(({ name, type, notnull, dflt_value }) => {
          // What is shown of a cut value isn't the whole of it. Locking the field and leaving out
          // its NULL button keeps the column out of the changes, so a part can't overwrite the
          // whole.
          const isCut = cut.includes(name);
          // `in` tells a column set to NULL from an untouched one; with `??` the stored value
          // would come back after a click on the NULL button. The placeholder then tells NULL from
          // an empty text.
          const value: Value = name in changes ? changes[name] : stored[name];
          return (
            <Textarea
              key={name}
              autosize
              maxRows={8}
              spellCheck={false}
              label={name}
              description={[type, notnull ? 'NOT NULL' : '', dflt_value && `DEFAULT ${dflt_value}`]
                .filter(Boolean)
                .join(' · ')}
              error={isCut && t('dbEditor.tooLong', 'Trop long, ou pas un texte : à changer par SQL')}
              disabled={isCut}
              placeholder={value === null ? 'NULL' : undefined}
              value={value ?? ''}
              onChange={(event) => change(name, event.currentTarget.value)}
              rightSection={
                !isCut &&
                !notnull &&
                value !== null && (
                  <ActionIcon
                    size="sm"
                    tabIndex={-1}
                    aria-label={t('dbEditor.setNull', '{{column}} : mettre à NULL', { column: name })}
                    onClick={() => change(name, null)}
                  >
                    <IconX size={14} />
                  </ActionIcon>
                )
              }
            />
          );
        })}
      </Stack>
    </Form>
  );
}

/** A column without a type would keep a typed number as a text. */
const ofSameKind = (value: string | null, stored: Value) =>
  typeof stored === 'number' && value?.trim() && Number.isFinite(Number(value)) ? Number(value) : value;
