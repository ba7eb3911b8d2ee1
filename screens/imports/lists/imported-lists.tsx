/*
 * Shows the list imports made so far with their date, program and state, and a button to undo
 * those that allow it. The runs come from one query, and without any the whole section is left
 * out. Undoing is left to useUndoList, which gets the id of the run; whether a run can be undone
 * is decided by its canUndo, not here.
 */
import { Button, Table } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { printedMoment } from '#shared/dates.ts';
import { useAnswer } from '../../data/operations.ts';
import { Section } from '../../ui/pages/section.tsx';
import { useSourceName } from '../names.ts';
import { RunState } from '../runs-section.tsx';
import { useUndoList } from './use-undo-list.ts';

/** The lists imported so far, on a workstation. The server's page has them among all imports. */
export function ImportedLists() {
  const { t } = useTranslation();
  const sourceName = useSourceName();
  // A missing answer counts as no runs, so nothing is shown while the query loads either.
  const runs = useAnswer('list-imported-lists', {}).data ?? [];
  // One undo state serves the whole table: while it is pending, the buttons of all runs that can
  // be undone show as loading.
  const undo = useUndoList();
  if (!runs.length) return null;
  return (
    <Section wide title={t('imports.runs', 'Imports faits ici')}>
      <Table>
        <Table.Thead>
          <Table.Tr>
            <Table.Th>{t('imports.startedAt', 'Date')}</Table.Th>
            <Table.Th>{t('imports.program', 'Programme')}</Table.Th>
            <Table.Th>{t('imports.state', 'État')}</Table.Th>
            <Table.Th />
          </Table.Tr>
        </Table.Thead>
        <Table.Tbody>
          {runs.map((run) => (
            <Table.Tr key={run.id}>
              <Table.Td>{printedMoment(run.startedAt)}</Table.Td>
              <Table.Td>{sourceName(run.source)}</Table.Td>
              <Table.Td>
                <RunState state={run.state} />
              </Table.Td>
              <Table.Td ta="right">
                {run.canUndo && (
                  <Button
                    variant="default"
                    size="compact-sm"
                    loading={undo.isPending}
                    onClick={() => undo.ask(run.id)}
                  >
                    {t('imports.undo', 'Annuler l’import')}
                  </Button>
                )}
              </Table.Td>
            </Table.Tr>
          ))}
        </Table.Tbody>
      </Table>
    </Section>
  );
}
