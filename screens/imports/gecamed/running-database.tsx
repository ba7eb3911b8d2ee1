/*
 * Shows a button that loads Gecamed's database straight from its server, and shows nothing unless
 * the saved settings suffice for it.
 */
import { Button, Group, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { useAction, useAnswer } from '../../data/operations.ts';
import { useRefusedWork } from '../../ui/pages/work-progress.tsx';

/** Offers to read the running database in place of an export, once its connection is filled in under "Système". */
export function RunningDatabase() {
  const { t } = useTranslation();
  const system = useAnswer('get-external-system', {}).data;
  const load = useAction('load-gecamed-database', { onError: useRefusedWork('import-load') });
  const { host, user } = system?.settings ?? {};
  // Host, user and a stored password must be there, and the system must be Gecamed. While the
  // answer is on its way system is undefined, so the offer does not flash up.
  if (system?.name !== 'gecamed' || !host || !user || !system.hasPassword) return null;
  return (
    <Group gap="sm">
      <Text>
        {t('gecamedDatabase.offer', 'Ou sans export, depuis le serveur de Gecamed ({{host}}) :', { host })}
      </Text>
      <Button variant="default" loading={load.isPending} onClick={() => load.mutate({})}>
        {t('gecamedDatabase.load', 'Lire la base de données')}
      </Button>
    </Group>
  );
}
