/*
 * Draws a titled section with a summary of its rows and, behind the edit button, a dialog that
 * lists them in a table. Summary and table read the same query, so they show the same rows. The
 * caller supplies the texts, cells and form, and the section itself needs nothing of a row but its
 * id. The form opens in a second dialog, so closing it leads back to the table.
 */
import { Button, Group, Table, Text, Title } from '@mantine/core';
import { IconPlus } from '@tabler/icons-react';
import { type ReactNode, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { Answered, type QueryState } from '../../ui/pages/states.tsx';
import { RowButtons } from './row-buttons.tsx';

interface Props<Row> {
  rows: QueryState<readonly Row[]>;
  /**
   * `title` heads both the section and the table, `dialog` names the window around the table, and
   * `empty` is given to both summary and table for a list without rows.
   */
  texts: Record<'title' | 'dialog' | 'empty' | 'addTitle' | 'editTitle', string>;
  /** The table's first column; the start and the end follow. */
  firstColumn: string;
  /**
   * A plain function and not a component, so hooks belong in a component that it returns.
   */
  overview(rows: readonly Row[]): ReactNode;
  /**
   * Start and end are strings because they also form the name of the row's buttons.
   */
  cells(row: Row): [first: ReactNode, start: string, end: string];
  /** The form for a row, or for a new one. */
  form(row: Row | null, close: () => void): ReactNode;
  /**
   * Called directly by the bin; asking first would be up to the caller.
   */
  onDelete(row: Row): void;
}

/** A section of a person's card, with the dialog in which its rows are added, changed and deleted. */
export function ScheduleSection<Row extends { id: number }>(props: Props<Row>) {
  const { rows, texts, firstColumn, overview, cells, form, onDelete } = props;
  const { t } = useTranslation();
  const [isOpen, setOpen] = useState(false);
  // Null means that no form is open, { row: null } that one is open for a new row.
  const [editing, setEditing] = useState<{ row: Row | null } | null>(null);
  const empty = <Text c="dimmed">{texts.empty}</Text>;
  // The form's dialog is mounted only while `editing` is set, so its fields begin afresh from the
  // chosen row each time it opens.
  return (
    <section>
      <Group justify="space-between" wrap="nowrap">
        <Title order={3}>{texts.title}</Title>
        <RowButtons name={texts.title} onEdit={() => setOpen(true)} />
      </Group>
      <Answered by={rows} empty={empty}>
        {overview}
      </Answered>
      <Dialog opened={isOpen} title={texts.dialog} size="form" onClose={() => setOpen(false)}>
        <Group justify="space-between" mb="sm">
          <Title order={3}>{texts.title}</Title>
          <Button
            data-autofocus
            leftSection={<IconPlus size={16} />}
            onClick={() => setEditing({ row: null })}
          >
            {t('calendarPersonSettings.actions.add', 'Ajouter')}
          </Button>
        </Group>
        <Answered by={rows} empty={empty}>
          {(listed) => (
            <Table>
              <Table.Thead>
                <Table.Tr>
                  <Table.Th>{firstColumn}</Table.Th>
                  <Table.Th>{t('calendar.editor.startLabel', 'Début')}</Table.Th>
                  <Table.Th>{t('calendar.editor.endLabel', 'Fin')}</Table.Th>
                  <Table.Td />
                </Table.Tr>
              </Table.Thead>
              <Table.Tbody>
                {listed.map((row) => {
                  // The times tell one row's buttons from the next: a row from 08:00 to 12:00 is
                  // called "08:00 – 12:00".
                  const [first, start, end] = cells(row);
                  return (
                    <Table.Tr key={row.id}>
                      <Table.Td>{first}</Table.Td>
                      <Table.Td>{start}</Table.Td>
                      <Table.Td>{end}</Table.Td>
                      <Table.Td>
                        <RowButtons
                          name={`${start} – ${end}`}
                          onEdit={() => setEditing({ row })}
                          onDelete={() => onDelete(row)}
                        />
                      </Table.Td>
                    </Table.Tr>
                  );
                })}
              </Table.Tbody>
            </Table>
          )}
        </Answered>
      </Dialog>
      {editing && (
        <Dialog
          title={editing.row ? texts.editTitle : texts.addTitle}
          size="form"
          onClose={() => setEditing(null)}
        >
          {form(editing.row, () => setEditing(null))}
        </Dialog>
      )}
    </section>
  );
}
