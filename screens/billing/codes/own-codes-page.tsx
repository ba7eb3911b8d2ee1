/*
 * Lists the practice's codes in a table whose cells are edited in place, and opens a dialog to add
 * one. Typing is collected per row in `edits`, as only the changed fields next to the row they
 * started from, and the form's submit saves the touched rows in turn. The list is then fetched
 * again before the edits are dropped. Deleting doesn't wait for the submit: it is sent at once.
 */
import { ActionIcon, Button, Checkbox, Table, TextInput } from '@mantine/core';
import { IconTrash } from '@tabler/icons-react';
import { useMutation } from '@tanstack/react-query';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { printedDay } from '#shared/dates.ts';
import { notifyError, notifySuccess } from '../../data/notifications.ts';
import { type AnswerOf, useAction, useAnswer } from '../../data/operations.ts';
import { useRecordEdits } from '../../ui/edit/use-record-edit.ts';
import { Form } from '../../ui/forms/form.tsx';
import { SettingsPage } from '../../ui/pages/layouts.tsx';
import { Answered, Empty } from '../../ui/pages/states.tsx';
import { DecimalField } from './decimal-field.tsx';
import {
  codeEdit,
  type OwnCode,
  type OwnCodeCard,
  OwnCodeDialog,
  useCodeTitles,
} from './own-code-dialog.tsx';

/** The doctor's own acts, which the nomenclature lacks or which he prices differently. */
export function CnsCodesPage() {
  const { t } = useTranslation();
  const codes = useAnswer('get-cns-codes', {});
  const [isAdding, setAdding] = useState(false);
  // One element for two places: above the table once there are codes, and inside the empty state
  // otherwise. While the list loads, the page header shows no button.
  const add = (
    <Button variant="default" onClick={() => setAdding(true)}>
      {t('cnsCodesPage.addCode', 'Ajouter un code')}
    </Button>
  );
  return (
    <SettingsPage actions={!!codes.data?.length && add}>
      <Answered
        by={codes}
        empty={
          <Empty action={add}>{t('cnsCodesPage.none', 'Le cabinet n’a pas encore de code à lui.')}</Empty>
        }
      >
        {(stored) => <OwnCodes stored={stored} refetch={codes.refetch} />}
      </Answered>
      {isAdding && <OwnCodeDialog onClose={() => setAdding(false)} />}
    </SettingsPage>
  );
}

/**
 * Split from the page so that its state begins only once there is a stored list to edit. The page
 * passes `refetch` down because it owns the query.
 */
function OwnCodes({ stored, refetch }: { stored: AnswerOf<'get-cns-codes'>; refetch(): unknown }) {
  const { t } = useTranslation();
  const titles = useCodeTitles();
  const saveEdit = useRecordEdits('update-cns-code');
  /** The changed values of each row, and the row as it was when its typing began. */
  const [edits, setEdits] = useState<Record<number, { begun: OwnCode; changes: Partial<OwnCodeCard> }>>({});
  const remove = useAction('delete-cns-code', { done: t('cnsCodesPage.codeDeleted', 'Code supprimé.') });
  const save = useMutation({
    async mutationFn() {
      // Rows are saved one after another, and the first failure ends the loop. Rows before it are
      // already stored, but all edits stay in place, since they are cleared only on success.
      for (const { begun, changes } of Object.values(edits)) {
        const edit = codeEdit(begun, titles);
        const { desc, coefficient } = changes;
        // The order of the spreads matters: the row as it was, then the changes, then the two
        // fields that may not be blank. A description of only spaces or an emptied price falls
        // back to the old value: with "Visite" stored, "  " saves "Visite" and " Visite B " saves
        // "Visite B". The checkbox needs no such fallback, as `false` is a real choice.
        await saveEdit(edit, {
          ...edit.read(begun),
          ...changes,
          desc: desc?.trim() || begun.desc,
          coefficient: coefficient || begun.coefficient,
        });
      }
      // Must finish before `onSuccess` empties the edits, or the cells would show the old values
      // for a moment.
      await refetch();
    },
    onError: notifyError,
    onSuccess() {
      setEdits({});
      notifySuccess(t('cnsCodesPage.codesUpdated', 'Codes enregistrés.'));
    },
  });
  return (
    <Form isPage submit={t('ui.save', 'Enregistrer')} onSubmit={() => save.mutateAsync()}>
      <Table>
        <Table.Thead>
          <Table.Tr>
            <Table.Th>{titles.code}</Table.Th>
            <Table.Th w="40%">{titles.desc}</Table.Th>
            <Table.Th w="7rem" ta="end">
              {titles.coefficient}
            </Table.Th>
            <Table.Th>{titles.send_to_cns}</Table.Th>
            <Table.Th>{t('cnsCodesPage.table.lastChanged', 'Modifié le')}</Table.Th>
            <Table.Td />
          </Table.Tr>
        </Table.Thead>
        <Table.Tbody>
          {stored.map((row) => {
            // An untouched row starts from the stored one. Once touched, it keeps the `begun` of
            // its first change, even when a refetch brings a newer row, because the save passes
            // that version on as the record.
            const { begun, changes } = edits[row.id] ?? { begun: row, changes: {} };
            // The changes lie over the current row, so fields the user hasn't touched still follow
            // a refetch. An emptied field stays empty on screen, since an empty string also
            // replaces the stored value; the fallback comes only at saving.
            const card = { ...row, ...changes };
            // Merges into the row's earlier changes: a new description followed by a new price
            // leaves both in `changes`. Other rows' edits are carried over untouched.
            const edit = (change: Partial<OwnCodeCard>) =>
              setEdits({ ...edits, [row.id]: { begun, changes: { ...changes, ...change } } });
            return (
              <Table.Tr key={row.id}>
                <Table.Td fw={600}>{row.code}</Table.Td>
                <Table.Td>
                  <TextInput
                    aria-label={`${titles.desc}, ${row.code}`}
                    value={card.desc}
                    onChange={(event) => edit({ desc: event.currentTarget.value })}
                  />
                </Table.Td>
                <Table.Td>
                  <DecimalField
                    aria-label={`${titles.coefficient}, ${row.code}`}
                    value={card.coefficient}
                    onChange={(coefficient) => edit({ coefficient })}
                  />
                </Table.Td>
                <Table.Td>
                  <Checkbox
                    aria-label={`${titles.send_to_cns}, ${row.code}`}
                    checked={!!card.send_to_cns}
                    onChange={(event) => edit({ send_to_cns: event.currentTarget.checked })}
                  />
                </Table.Td>
                <Table.Td>{printedDay(row.changed_at)}</Table.Td>
                <Table.Td>
                  <ActionIcon
                    aria-label={`${t('invoiceHistory.remove', 'Supprimer')} ${row.code}`}
                    disabled={remove.isPending}
                    onClick={() => remove.mutate({ code: row.code })}
                  >
                    <IconTrash size={16} />
                  </ActionIcon>
                </Table.Td>
              </Table.Tr>
            );
          })}
        </Table.Tbody>
      </Table>
    </Form>
  );
}
