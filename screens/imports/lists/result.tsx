/*
 * Shows the outcome of a finished import: one line of counts, the rows that failed, the people
 * whose matricule changed, then the ways out. It computes nothing about the import itself and
 * works only from the result it is given. Finishing and a successful undo both end in the same
 * exit, which first has the caller drop the list and then goes back to the import page.
 */
import { Alert, Button, Group, Stack, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { useNavigate } from 'react-router';
import { formatMatricule, shownMatricule } from '#shared/patients/matricule.ts';
import { Refusal } from '../../data/bridge.ts';
import { errorText } from '../../data/refusals.ts';
import { colon } from '../../data/text.ts';
import { SettingsPage } from '../../ui/pages/layouts.tsx';
import type { Result } from './review-page.tsx';
import { useUndoList } from './use-undo-list.ts';

/** What the import of a list has done, and the way back. */
export function ListResult({ result, onClose }: { result: Result; onClose(): void }) {
  const { t } = useTranslation();
  const navigate = useNavigate();
  // Used by the button and, through useUndoList, after a successful undo. The caller's onClose
  // comes first, so the result is given up before the page changes.
  const leave = () => {
    onClose();
    void navigate('/misc/import');
  };
  const undo = useUndoList(leave);
  const { id, created, updated, unchanged, skipped, unplaced, errors, changedMatricules } = result;
  // Skipped and unplaced rows share one figure: 3 skipped and 2 unplaced read as 5 left aside.
  // Errors are not in these counts; they turn the alert yellow and get their own list below.
  const counts = [
    t('patientsPerfactiveImport.resultCreated', 'Créés : {{count}}', { count: created }),
    t('patientsPerfactiveImport.resultUpdated', 'Modifiés : {{count}}', { count: updated }),
    t('patientsPerfactiveImport.resultUnchanged', 'Inchangés : {{count}}', { count: unchanged }),
    t('patientsPerfactiveImport.resultSkipped', 'Laissés de côté : {{count}}', { count: skipped + unplaced }),
  ];
  // The undo button appears only when the result carries an id, since that id is what names the
  // import to take back.
  return (
    <SettingsPage>
      <Stack maw="60rem">
        <Alert
          color={errors.length ? 'yellow' : 'green'}
          title={t('patientsPerfactiveImport.resultTitle', 'La liste est importée')}
        >
          {counts.join(' · ')}
        </Alert>
        {errors.length > 0 && (
          <Alert
            color="red"
            title={t('patientsPerfactiveImport.resultErrorsTitle', 'N’ont pas pu être importés : {{count}}', {
              count: errors.length,
            })}
          >
            {errors.map(({ patientName, message }, index) => (
              <Text key={index}>{`${patientName}${colon()} ${errorText(new Refusal(message))}`}</Text>
            ))}
          </Alert>
        )}
        {changedMatricules.length > 0 && (
          <Alert
            color="yellow"
            title={t('personLists.changedMatricules', 'Ont reçu un autre matricule : {{count}}', {
              count: changedMatricules.length,
            })}
          >
            {changedMatricules.map(({ patientName, from, to }) => (
              <Text
                key={to}
              >{`${patientName}${colon()} ${shownMatricule(from)} → ${formatMatricule(to)}`}</Text>
            ))}
          </Alert>
        )}
        <Group>
          <Button autoFocus onClick={leave}>
            {t('patientsPerfactiveImport.newImportBtn', 'Terminer')}
          </Button>
          {id && (
            <Button variant="default" loading={undo.isPending} onClick={() => undo.ask(id)}>
              {t('imports.undo', 'Annuler l’import')}
            </Button>
          )}
        </Group>
      </Stack>
    </SettingsPage>
  );
}
