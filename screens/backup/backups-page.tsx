/*
 * Shows the state of each backup destination, starts a backup on demand and leads to the pages for
 * setup and restoring. The overview query feeds the table, the main button and the notice about
 * later additions by colleagues, while the manual backup returns its own list of statuses, from
 * which the closing notification is chosen. Each table row pairs a destination's link with a
 * status text that ranks errors above incomplete backups, and those above success.
 */
import { Anchor, Button, Group, Table, Text } from '@mantine/core';
import { IconAlertTriangle, IconCircleCheck } from '@tabler/icons-react';
import { useTranslation } from 'react-i18next';
import { Link } from 'react-router';
import { Refusal } from '../data/bridge.ts';
import { notifySuccess, notifyWarning } from '../data/notifications.ts';
import { type AnswerOf, useAction, useAnswer } from '../data/operations.ts';
import { errorText } from '../data/refusals.ts';
import { text } from '../data/text.ts';
import { SettingsPage } from '../ui/pages/layouts.tsx';
import { Section } from '../ui/pages/section.tsx';
import { Answered } from '../ui/pages/states.tsx';
import { backupTime } from './backup-table.tsx';
import { RecoveryPhraseSection } from './recovery-phrase.tsx';

/**
 * Taken from the overview's answer, so a change to its fields shows up here as a type error.
 */
type Status = AnswerOf<'get-backup-overview'>['destinations'][number];

/**
 * Keyed by the destination code in the answer. Each code the answer can hold needs an entry,
 * because the table destructures the result without a check. The folder and the drives share one
 * settings page. Names are kept as key and French text and translated during rendering, so they
 * follow the current language.
 */
const destinations = {
  folder: {
    path: '/settings/local-backups',
    name: text('backup.folder', 'Dossier de l’ordinateur qui garde les données'),
  },
  drives: { path: '/settings/local-backups', name: text('backup.drives', 'Clés et disques USB') },
  remote: { path: '/settings/backup-v2', name: text('backupV2.title', 'Sauvegarde à distance') },
  password: {
    path: '/settings/backup',
    name: text('backup.title', 'Sauvegarde à distance par mot de passe'),
  },
};

/** For each destination, when the last backup succeeded or why it failed. */
export function BackupsPage() {
  const { t } = useTranslation();
  const overview = useAnswer('get-backup-overview', {});
  // The action can succeed as a whole while single destinations fail, so the statuses are examined
  // before anything is called done. Destinations that are off are ignored in both checks.
  const backUp = useAction('back-up-now', {
    onSuccess(statuses) {
      // Errors are tested first: with one destination in error and another missing 3 documents,
      // only the notice about the failure appears. The table still gives the details of both.
      if (statuses.some(({ isOn, error }) => isOn && error))
        notifyWarning(
          t('backup.partlyFailed', 'La sauvegarde n’a pas abouti partout. Le tableau dit pourquoi.'),
        );
      else if (
        statuses.some(
          ({ isOn, missingDocuments, silentDocuments, pendingDocuments }) =>
            isOn && (missingDocuments || silentDocuments || pendingDocuments),
        )
      )
        notifyWarning(
          t('backup.incomplete', 'Des documents ne sont pas sauvegardés. Le tableau dit pourquoi.'),
        );
      else notifySuccess(t('backup.done', 'La sauvegarde est faite.'));
    },
  });
  // The button stays disabled until the overview has loaded and at least one destination is on, as
  // there would be nowhere to back up to.
  return (
    <SettingsPage
      mainAction={
        <Button
          disabled={!overview.data?.destinations.some(({ isOn }) => isOn)}
          loading={backUp.isPending}
          onClick={() => backUp.mutate({})}
        >
          {t('backup.now', 'Sauvegarder maintenant')}
        </Button>
      }
    >
      {overview.data?.laterTexts && <LaterTexts {...overview.data.laterTexts} />}
      <Section wide title={t('backup.destinations', 'Destinations')}>
        <Answered by={overview}>
          {({ destinations: statuses }) => (
            <Table>
              <Table.Tbody>
                {statuses.map((status) => {
                  // The status carries only a code, and the route and the name come from the map
                  // above.
                  const { path, name } = destinations[status.destination];
                  return (
                    <Table.Tr key={status.destination} data-destination={status.destination}>
                      <Table.Td w="45%">
                        <Anchor component={Link} to={path}>
                          {t(name.key, name.french)}
                        </Anchor>
                      </Table.Td>
                      <Table.Td>
                        <StatusText status={status} />
                      </Table.Td>
                    </Table.Tr>
                  );
                })}
              </Table.Tbody>
            </Table>
          )}
        </Answered>
        <Text c="dimmed" size="sm">
          {t(
            'backup.schedule',
            'Tant que Vuzo est ouvert, les données sont sauvegardées toutes les heures, et les nouveaux documents toutes les dix minutes.',
          )}
        </Text>
      </Section>
      <RecoveryPhraseSection />
      <Section title={t('backup.restoring', 'Restauration')}>
        <Group>
          <Button variant="default" component={Link} to="/settings/restore-from-backup">
            {t('restoreFromSeed.title', 'Restaurer une sauvegarde')}
          </Button>
        </Group>
      </Section>
    </SettingsPage>
  );
}

/** What became of the fixed texts and chronic lists that colleagues wrote after the backup that was restored. */
function LaterTexts({ patients, isIncomplete }: NonNullable<AnswerOf<'get-backup-overview'>['laterTexts']>) {
  const { t } = useTranslation();
  const close = useAction('close-later-texts');
  // An incomplete reading takes precedence over the list of patients, because a list of names
  // would suggest that nothing else is missing. The height is limited and the text scrolls, so a
  // long list doesn't push the rest of the page down.
  return (
    <Section title={t('laterTexts.title', 'Ajouts de confrères depuis la sauvegarde')}>
      <Text mah="12rem" style={{ overflow: 'auto' }}>
        {isIncomplete
          ? t(
              'laterTexts.incomplete',
              'Une base de données n’a pas pu être lue. Ce que des confrères ont ajouté depuis, comme une allergie ou un traitement chronique, manque peut-être.',
            )
          : t(
              'laterTexts.kept',
              'Ce que des confrères ont ajouté après la sauvegarde, comme une allergie ou un traitement chronique, a été gardé pour : {{patients}}.',
              { patients: patients.join(', ') },
            )}
      </Text>
      <Group>
        <Button variant="default" loading={close.isPending} onClick={() => close.mutate({})}>
          {t('laterTexts.close', 'C’est lu')}
        </Button>
      </Group>
    </Section>
  );
}

/**
 * Turns one status into an icon, the time of the last success and a line for each kind of document
 * left out. A destination that is off returns early, so its old errors and counts are not shown.
 */
function StatusText({
  status: { isOn, error, succeededAt, missingDocuments, silentDocuments, pendingDocuments },
}: {
  status: Status;
}) {
  const { t } = useTranslation();
  if (!isOn) return <Text c="dimmed">{t('backup.off', 'Désactivée')}</Text>;
  // The last success is shown even beside an error, dimmed, so the user can tell how old the
  // newest usable backup is.
  const last = succeededAt
    ? t('backup.last', 'Dernière réussite : {{time}}', { time: backupTime(succeededAt) })
    : t('backup.never', 'Aucune sauvegarde encore');
  // The counts are used as conditions: 0 or an absent value means that nothing is lacking, any
  // other number makes the backup incomplete.
  const isIncomplete = missingDocuments || silentDocuments || pendingDocuments;
  // The check mark needs all three: no error, no document left out and at least one success. A
  // destination that was just turned on therefore gets the triangle.
  const Icon = error || isIncomplete || !succeededAt ? IconAlertTriangle : IconCircleCheck;
  // Red is kept for errors. Without an error, 2 pending documents give the yellow triangle, and so
  // does a destination without any success; only the check mark is green.
  const colour = error ? 'red' : Icon === IconCircleCheck ? 'green' : 'yellow';
  // The double negation matters in the lines below: a bare count of 0 would be rendered by React
  // as the character 0.
  return (
    <Group gap="xs" wrap="nowrap" align="start">
      <Icon size={18} color={`var(--mantine-color-${colour}-filled)`} style={{ flex: 'none' }} />
      <div>
        {error && <Text>{errorText(new Refusal(error))}</Text>}
        <Text c={error ? 'dimmed' : undefined}>{last}</Text>
        {!!pendingDocuments && (
          <Text>
            {t('backup.pendingDocuments', 'Documents qui partiront aux prochaines sauvegardes : {{total}}', {
              total: pendingDocuments,
            })}
          </Text>
        )}
        {!!silentDocuments && (
          <Text>
            {t(
              'backup.silentDocuments',
              'Documents dont le disque ne répond pas, donc non sauvegardés : {{total}}',
              { total: silentDocuments },
            )}
          </Text>
        )}
        {!!missingDocuments && (
          <Text>
            {t(
              'backup.missingDocuments',
              'Documents illisibles sur l’ordinateur qui garde les données, donc non sauvegardés : {{total}}',
              { total: missingDocuments },
            )}
          </Text>
        )}
      </div>
    </Group>
  );
}
