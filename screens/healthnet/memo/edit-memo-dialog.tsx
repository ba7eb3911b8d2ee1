/*
 * Edits a local copy of a memo's lines and saves the difference in one go. Changing a date or
 * place and removing a row touch only that copy, so cancelling needs no undo. On submit the copy
 * is compared with `memo.lines`, and the action gets the ids that stay and the lines that differ.
 */
import { ActionIcon, Select, Table } from '@mantine/core';
import { IconTrash } from '@tabler/icons-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { HealthNetMemo, HealthNetMemoLine } from '#shared/healthnet/records.ts';
import { useAction, useAnswer } from '../../data/operations.ts';
import { DateField } from '../../ui/forms/date-field.tsx';
import { Form } from '../../ui/forms/form.tsx';
import { Dialog } from '../../ui/pages/dialog.tsx';

interface Props {
  memo: HealthNetMemo;
  onClose(): void;
}

/**
 * The only fields that can be corrected here. The code of a line is shown but stays fixed.
 */
type Change = Pick<HealthNetMemoLine, 'date' | 'lieu'>;

/** Corrects the lines of a fee note that hasn't left, or takes some out. */
export function EditMemoDialog({ memo, onClose }: Props) {
  const { t } = useTranslation();
  // Undefined until answered. The places are left out until then, while dates and removal already
  // work.
  const config = useAnswer('get-healthnet-config', {}).data?.config;
  // Read from the memo only once, when the dialog opens. `memo.lines` remains the state to compare
  // with.
  const [lines, setLines] = useState(memo.lines);
  const save = useAction('edit-healthnet-memo', { onSuccess: onClose });
  // Builds new line objects and leaves those of the memo alone. Mutating them would make every
  // edit look unchanged in `submit`.
  const change = (id: number, changes: Partial<Change>) =>
    setLines(lines.map((line) => (line.id === id ? { ...line, ...changes } : line)));
  const submit = () =>
    save.mutateAsync({
      id: memo.id,
      keepLineIds: lines.map(({ id }) => id),
      changes: lines.flatMap(({ id, date, lieu }) => {
        // Rows are edited or removed here but never added, so each id was in the memo when the
        // dialog opened.
        const before = memo.lines.find((line) => line.id === id)!;
        // The empty array adds nothing to the flatMap result. A date that was changed and then set
        // back counts as unchanged.
        if (before.date === date && before.lieu === lieu) return [];
        // Both fields are sent even if just one differs. A line without a place sends undefined,
        // not null.
        return { lineId: id, date, lieu: lieu ?? undefined };
      }),
    });
  // Removing the last row makes the form incomplete, so a memo can't be emptied here. `isChanged`
  // reports removed rows only: with three lines of which one is taken out, 2 < 3 holds. A cleared
  // date is ignored, and the line keeps its former day.
  return (
    <Dialog
      size="form"
      title={t('healthNet.memo.editTitle', 'Modifier le mémoire n° {{number}}', { number: memo.number })}
      onClose={onClose}
    >
      <Form
        submit={t('ui.save', 'Enregistrer')}
        isComplete={lines.length > 0}
        isChanged={lines.length < memo.lines.length}
        onSubmit={submit}
        onCancel={onClose}
      >
        <Table>
          <Table.Thead>
            <Table.Tr>
              <Table.Th>{t('healthNet.sessions.date', 'Date')}</Table.Th>
              <Table.Th>{t('healthNet.reply.acte', 'Acte')}</Table.Th>
              <Table.Th>{t('healthNet.sessions.place', 'Lieu')}</Table.Th>
              <Table.Th />
            </Table.Tr>
          </Table.Thead>
          <Table.Tbody>
            {lines.map(({ id, date, code, lieu, isIndemnity }) => (
              <Table.Tr key={id}>
                <Table.Td>
                  <DateField
                    aria-label={t('healthNet.sessions.date', 'Date')}
                    means="last"
                    value={date}
                    onChange={(day) => day && change(id, { date: day })}
                  />
                </Table.Td>
                <Table.Td fw={600}>{code}</Table.Td>
                <Table.Td>
                  {!isIndemnity && config && (
                    <Select
                      aria-label={t('healthNet.sessions.place', 'Lieu')}
                      allowDeselect={false}
                      data={config.places.map((value) => ({
                        value,
                        label: config.labels.places[value] ?? value,
                      }))}
                      value={lieu}
                      onChange={(place) => change(id, { lieu: place })}
                    />
                  )}
                </Table.Td>
                <Table.Td>
                  <ActionIcon
                    aria-label={t('commonButtons.delete', 'Supprimer')}
                    onClick={() => setLines(lines.filter((line) => line.id !== id))}
                  >
                    <IconTrash size={18} />
                  </ActionIcon>
                </Table.Td>
              </Table.Tr>
            ))}
          </Table.Tbody>
        </Table>
      </Form>
    </Dialog>
  );
}
