import { Alert, Button, Group, Stack, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { useNavigate } from 'react-router';
import { Refusal } from '../../data/bridge.ts';
import { notifySuccess } from '../../data/notifications.ts';
import { useAction } from '../../data/operations.ts';
import { errorText } from '../../data/refusals.ts';
import { confirm } from '../../ui/confirm.tsx';
import { SettingsPage } from '../../ui/layouts.tsx';
import type { Result } from './review-page.tsx';

/** What the import of a list has done, and the way back. */
export function ListResult({ result, onClose }: { result: Result; onClose(): void }) {
  const { t } = useTranslation();
  const navigate = useNavigate();
  const leave = () => {
    onClose();
    void navigate('/misc/import');
  };
  const undo = useAction('undo-person-list', {
    onSuccess() {
      notifySuccess(t('imports.undone', 'L’import est annulé.'));
      leave();
    },
  });
  const { id, created, updated, unchanged, skipped, errors } = result;
  const counts = [
    t('patientsPerfactiveImport.resultCreated', 'Créés : {{count}}', { count: created }),
    t('patientsPerfactiveImport.resultUpdated', 'Modifiés : {{count}}', { count: updated }),
    t('patientsPerfactiveImport.resultUnchanged', 'Inchangés : {{count}}', { count: unchanged }),
    t('patientsPerfactiveImport.resultSkipped', 'Laissés de côté : {{count}}', { count: skipped }),
  ];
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
              <Text key={index}>{`${patientName} : ${errorText(new Refusal(message))}`}</Text>
            ))}
          </Alert>
        )}
        <Group>
          <Button autoFocus onClick={leave}>
            {t('patientsPerfactiveImport.newImportBtn', 'Terminer')}
          </Button>
          {id && (
            <Button
              variant="default"
              loading={undo.isPending}
              onClick={async () => {
                const question = {
                  title: t('personLists.undoTitle', 'Annuler cet import ?'),
                  message: t('personLists.undoHint', 'Ce que quelqu’un a modifié depuis reste tel quel.'),
                  yes: t('imports.undo', 'Annuler l’import'),
                  no: t('personLists.keep', 'Le garder'),
                };
                if (await confirm(question)) undo.mutate({ id });
              }}
            >
              {t('imports.undo', 'Annuler l’import')}
            </Button>
          )}
        </Group>
      </Stack>
    </SettingsPage>
  );
}
