/*
 * Lists the backups that were found, one page at a time, and lets the user choose one to restore.
 * The table starts no restore itself: after a confirmation it hands the backup's id and root to
 * the parent, which also owns the page number and the restoring state. Places that could not be
 * read are reported above the rows. A separate notice tells the user what happens once a backup is
 * ready to be put in place.
 */
import { Alert, Button, Pagination, Table, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { Refusal } from '../data/bridge.ts';
import { dateInWords } from '../data/date-words.ts';
import type { AnswerOf } from '../data/operations.ts';
import { errorText } from '../data/refusals.ts';
import { colon } from '../data/text.ts';
import { useInstallation } from '../shell/context.ts';
import { holdsData } from '../shell/page.ts';
import { formatSize } from '../ui/file-size.ts';
import { confirm } from '../ui/pages/confirm.tsx';
import { Empty } from '../ui/pages/states.tsx';

const PAGE_SIZE = 10;
/**
 * Pages count from 1, offsets from 0: page 1 asks for offset 0 and page 3 for offset 20, each with
 * a limit of 10. The parent should build its query with this, so that the rows agree with the page
 * count below.
 */
export const pageInput = (page: number) => ({ offset: (page - 1) * PAGE_SIZE, limit: PAGE_SIZE });

/**
 * A moment that can't be parsed is returned as it came, so a row with an odd date still shows
 * something and formatting never gets an invalid date.
 */
export function backupTime(moment: string): string {
  const date = new Date(moment);
  return Number.isNaN(date.getTime())
    ? moment
    : dateInWords(date, { dateStyle: 'medium', timeStyle: 'short' });
}

/**
 * A backup is identified by id and root together, the same pair that forms the row key. Comparing
 * the id alone could mark two rows as being restored if two places use the same id.
 */
interface Chosen {
  id: string;
  root?: string | null;
}

export function BackupTable({
  list: { items, total, failed },
  page,
  onPage,
  disabled,
  restoring,
  onRestore,
}: {
  list: AnswerOf<'list-own-backups'>;
  page: number;
  onPage(page: number): void;
  disabled?: boolean;
  restoring?: Chosen;
  onRestore(chosen: Chosen): void;
}) {
  const { t } = useTranslation();
  const installation = useInstallation();
  // Restoring is offered only where this holds. Elsewhere each row shows a text that points to the
  // server instead of a button.
  const isHere = holdsData(installation);
  // A null root means the remote backup; otherwise the root itself is shown as the place.
  const placeOf = (root: string | null) => root ?? t('backupV2.title', 'Sauvegarde à distance');
  const unknown = t('backupV2.remote.unknown', 'inconnu');
  const restoreLabel = t('restoreFromSeed.buttons.restore', 'Restaurer');

  // Builds the warning for the chosen row, with the time of that backup, and adds the sentence
  // about the other workstations only on a server installation.
  async function restore({ id, root, createdAt }: (typeof items)[number]) {
    const message = (
      <>
        <Text>
          {t(
            'restoreFromSeed.confirmation',
            'Les données de ce médecin seront remplacées par celles du {{time}}. Ce qui a été saisi depuis n’y sera plus.',
            { time: backupTime(createdAt) },
          )}
        </Text>
        <Text>{t('backupV2.modal.restart', 'Vuzo redémarrera ensuite.')}</Text>
        {installation.isServer && (
          <Text>
            {t(
              'backupV2.modal.otherWorkstations',
              'Pendant ce temps, personne ne peut travailler sur les autres postes du cabinet.',
            )}
          </Text>
        )}
      </>
    );
    // Nothing happens if the user declines. Only id and root are passed on, since they are enough
    // to find the backup again.
    if (
      await confirm({
        title: t('restoreFromSeed.title', 'Restaurer une sauvegarde'),
        message,
        yes: restoreLabel,
      })
    )
      onRestore({ id, root });
  }

  // The empty text needs both a total of 0 and no failed place, because a place that couldn't be
  // read may still hold backups. Rows from the other places are shown even when one has failed.
  // While one restore runs, all the buttons are disabled and only the row matching both id and
  // root shows the loader. Pagination appears from 11 backups on: a total of 23 gives 23 / 10 =
  // 2.3, rounded up to 3 pages.
  return (
    <>
      {failed.map(({ root, code }) => (
        <Alert key={root} color="red" p="xs" title={placeOf(root)}>
          {errorText(new Refusal(code, { status: '?' }))}
        </Alert>
      ))}
      {total === 0 && failed.length === 0 && (
        <Empty>
          {t(
            'restoreFromSeed.notifications.noBackupsMessage',
            'Aucune sauvegarde n’a été trouvée pour cette phrase, ni à distance ni sur les disques branchés.',
          )}
        </Empty>
      )}
      {total > 0 && (
        <Table>
          <Table.Thead>
            <Table.Tr>
              <Table.Th>{t('restoreFromSeed.table.date', 'Date')}</Table.Th>
              <Table.Th ta="right">{t('restoreFromSeed.table.size', 'Taille')}</Table.Th>
              <Table.Th>{t('restoreFromSeed.table.file', 'Fichier')}</Table.Th>
              <Table.Th>{t('restoreFromSeed.table.device', 'Appareil')}</Table.Th>
              <Table.Th ta="right">{t('restoreFromSeed.table.actions', 'Actions')}</Table.Th>
            </Table.Tr>
          </Table.Thead>
          <Table.Tbody>
            {items.map((item) => (
              <Table.Tr key={`${item.root} ${item.id}`} data-testid="seed-backup-row">
                <Table.Td style={{ whiteSpace: 'nowrap' }}>{backupTime(item.createdAt)}</Table.Td>
                <Table.Td ta="right" style={{ whiteSpace: 'nowrap' }}>
                  {item.size ? formatSize(item.size) : '—'}
                </Table.Td>
                <Table.Td style={{ overflowWrap: 'anywhere' }}>
                  {placeOf(item.root)}
                  <Text size="xs" c="dimmed">
                    {item.fileName}
                  </Text>
                </Table.Td>
                <Table.Td>
                  <Text size="xs">
                    {t('backupV2.remote.hashLabel', 'Ordinateur')}
                    {colon()} {item.machineHashPrefix?.toUpperCase() || unknown}
                  </Text>
                  <Text size="xs">
                    {t('backupV2.remote.userLabel', 'Compte')}
                    {colon()} {item.machineUserName || unknown}
                  </Text>
                </Table.Td>
                <Table.Td ta="right">
                  {!isHere ? (
                    <Text c="dimmed" size="sm" data-testid="seed-restore-server-only">
                      {t('restoreFromSeed.serverOnly', 'À restaurer sur le poste serveur')}
                    </Text>
                  ) : (
                    <Button
                      variant="default"
                      disabled={disabled || !!restoring}
                      loading={restoring?.id === item.id && restoring.root === item.root}
                      onClick={() => restore(item)}
                    >
                      {restoreLabel}
                    </Button>
                  )}
                </Table.Td>
              </Table.Tr>
            ))}
          </Table.Tbody>
        </Table>
      )}
      {total > PAGE_SIZE && (
        <Pagination
          data-testid="seed-backups-pagination"
          withControls={false}
          total={Math.ceil(total / PAGE_SIZE)}
          value={page}
          onChange={onPage}
        />
      )}
    </>
  );
}

/**
 * The caller says whether the restart happens by itself. If it doesn't, the text asks the user to
 * restart, since the backup is only prepared at this point.
 */
export function RestoreStaged({ isRestarting }: { isRestarting: boolean }) {
  const { t } = useTranslation();
  return (
    <Alert
      color="green"
      role="status"
      title={t('restoreFromSeed.staged', 'La sauvegarde est vérifiée et prête')}
    >
      {isRestarting
        ? t(
            'restoreFromSeed.restarting',
            'Vuzo redémarre. Les documents reviendront ensuite, pendant que vous travaillez.',
          )
        : t('restoreFromSeed.restartYourself', 'Redémarrez Vuzo maintenant pour la mettre en place.')}
    </Alert>
  );
}
