import { Group, Loader, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { useAnswer } from '../data/operations.ts';
import { Dialog } from '../ui/pages/dialog.tsx';

/** Covers the window between its last save and the restart: what is typed then would be lost. */
export function RestartNotice() {
  const { t } = useTranslation();
  const { data: state } = useAnswer('get-update-state', {});
  if (state?.status !== 'installing' || !state.isRestarting) return null;
  return (
    <Dialog title={t('alerts.restartingTitle', 'Vuzo redémarre')}>
      <Group wrap="nowrap">
        <Loader size="sm" />
        <Text>
          {t(
            'alerts.restarting',
            'Tout est enregistré. La version {{version}} s’ouvre dans quelques instants.',
            { version: state.version },
          )}
        </Text>
      </Group>
    </Dialog>
  );
}
