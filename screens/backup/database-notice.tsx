/*
 * Watches for a database problem and, while there is one, shows a red button that opens an
 * explanation. The problem is announced by a notification as well. Its code comes from the query's
 * answer or from the refusal of the query itself, and damage outranks any other code.
 */
import { Button, Group, Text } from '@mantine/core';
import { IconAlertTriangle } from '@tabler/icons-react';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Link } from 'react-router';
import { Refusal } from '../data/bridge.ts';
import { notifyWarning } from '../data/notifications.ts';
import { useAnswer } from '../data/operations.ts';
import { refusalText } from '../data/refusals.ts';
import { useInstallation } from '../shell/context.ts';
import { holdsData } from '../shell/page.ts';
import { Dialog } from '../ui/pages/dialog.tsx';

/** Says in every window that nothing can be saved for now, or that the database is damaged, and what to do. */
export function DatabaseNotice() {
  const { t } = useTranslation();
  const isHere = holdsData(useInstallation());
  const [isOpen, setOpen] = useState(false);
  // Both sources are searched, because a refused call may leave no data to read the code from.
  const { data, error } = useAnswer('get-database-problem', {});
  // The damage may be where the users are, and then no call is answered.
  const isDamaged = [data?.code, error instanceof Refusal && error.code].includes('database_damaged');
  const code = isDamaged ? 'database_damaged' : data?.code;
  const reason = code && refusalText(code);
  // Depends on the text alone, so renders with the same reason don't notify again, while a changed
  // reason does.
  useEffect(() => (reason ? notifyWarning(reason) : undefined), [reason]);

  // Must stay below the hooks, which React requires to run in the same order on each render.
  if (!reason) return null;
  const title = isDamaged
    ? t('database.damaged', 'Données endommagées')
    : t('database.readOnly', 'Lecture seule');
  // The link to restoring needs a saved copy or actual damage, and appears only on the computer
  // that holds the data. Following it closes the dialog too.
  return (
    <>
      <Button
        size="compact-sm"
        color="red"
        leftSection={<IconAlertTriangle size={16} />}
        onClick={() => setOpen(true)}
      >
        {title}
      </Button>
      <Dialog opened={isOpen} title={title} onClose={() => setOpen(false)}>
        <Text>{reason}</Text>
        {data?.savedAs && (
          <Text mt="sm" style={{ overflowWrap: 'anywhere' }}>
            {t('database.savedAs', 'Tout ce qui était enregistré est gardé dans {{savedAs}}', data)}
          </Text>
        )}
        {(data?.savedAs || isDamaged) && isHere && (
          <Group justify="end" mt="lg">
            <Button
              variant="default"
              component={Link}
              to="/settings/restore-from-backup"
              onClick={() => setOpen(false)}
            >
              {t('restoreFromSeed.title', 'Restaurer une sauvegarde')}
            </Button>
          </Group>
        )}
      </Dialog>
    </>
  );
}
