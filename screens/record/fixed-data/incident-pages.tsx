/*
 * Two settings pages about one incident in which patients' fixed data were overwritten. The first
 * compares the day of the database's first migration with a fixed day, and either says that
 * nothing is known or links to the second. The second explains the incident, reads a report and
 * draws a card for each of its entries, with the texts replaced then and the changes made later.
 * Nothing is restored here: a card only opens the patient's record.
 */
import { Alert, Badge, Button, Card, Divider, Group, SimpleGrid, Stack, Text, Title } from '@mantine/core';
import { IconHistory } from '@tabler/icons-react';
import { useTranslation } from 'react-i18next';
import { Link } from 'react-router';
import { printedDay, printedMoment } from '#shared/dates.ts';
import { type AnswerOf, useAnswer } from '../../data/operations.ts';
import { colon } from '../../data/text.ts';
import { useOpenPatient } from '../../patients/current-patient.ts';
import { usePatientTabContextMenu } from '../../patients/open/tab-context-menu.tsx';
import { SettingsPage } from '../../ui/pages/layouts.tsx';
import { Answered, Empty, Loading } from '../../ui/pages/states.tsx';
import classes from './fixed-data.module.css';
import { linesOf } from './text-diff.tsx';

/** A database that was created from this day on never ran the faulty release. */
const FIRST_SAFE_DAY = '2026-02-22';

/** Lists the known incidents that can concern this database. */
export function IncidentsPage() {
  const { t } = useTranslation();
  const created = useAnswer('get-first-migration-date', {});
  // Waiting here keeps the incident from showing briefly before the day is known. Days are
  // compared as text, which works because the year comes first; the constant's own day already
  // counts as unaffected. If no day is known, the incident is listed rather than hidden.
  if (created.isPending) return <Loading />;
  return (
    <SettingsPage>
      {created.data && created.data >= FIRST_SAFE_DAY ? (
        <Empty>{t('incidentsPage.noIncidents', 'Aucun incident connu ne concerne vos données.')}</Empty>
      ) : (
        <SimpleGrid cols={3}>
          <Card component={Link} to="/misc/incidents/fixed-data" fw={600}>
            {t('incidentsPage.fixedDataIncident', 'Données fixes écrasées')}
          </Card>
        </SimpleGrid>
      )}
    </SettingsPage>
  );
}

/** The patients whose fixed data were overwritten, so that the doctor can restore them from each field's history. */
export function FixedDataIncidentPage() {
  // One patient can have several entries in the report, so a card's key joins patient and moment,
  // while the total counts distinct patients. Entries for patients 7, 7 and 9 give three cards and
  // a total of 2.
  const { t } = useTranslation();
  const report = useAnswer('get-fixed-data-incident-report', {});
  // Returning an empty array from `flatMap` drops a blank name, so " A " and "" leave only "A".
  const names = (useAnswer('get-fixed-data-types', {}).data ?? []).flatMap(({ name }) => name.trim() || []);
  // The leading space belongs to the value, so the sentences still read well when no names are
  // known and this is empty.
  const types = names.length > 0 ? ` (${names.join(', ')})` : '';
  const installedAt = report.data?.fixVersionInstalledAt;
  // The sentence is translated as a whole, so each language can place the icon where it fits. A
  // translation needs the marker exactly once: without it no text follows the icon, and text after
  // a second marker would be dropped.
  const [beforeIcon, afterIcon] = t(
    'fixedDataIncident.historyNote',
    'Rien n’est perdu : dans le dossier, le bouton [icon] des données fixes{{types}} permet de restaurer chaque ancien texte.',
    { types },
  ).split('[icon]');
  // The explanation is drawn at once. Only the part inside `Answered` and the installation day
  // depend on the report.
  return (
    <SettingsPage>
      <Stack>
        <Text>
          {t('fixedDataIncident.versionInfo', 'Cet incident concerne les versions antérieures à la 10.1.94.')}
        </Text>
        <Alert color="green">
          {t('fixedDataIncident.fixedInCurrentVersion', 'L’erreur est corrigée dans votre version.')}
          {installedAt && (
            <div>{`${t('fixedDataIncident.fixInstalledAt', 'Correction installée le')}${colon()} ${printedDay(installedAt)}`}</div>
          )}
        </Alert>
        <Card>
          <Text>
            {t(
              'fixedDataIncident.problemDescription',
              'Les données fixes{{types}} d’un patient ont pu être remplacées d’un seul coup par d’autres textes.',
              { types },
            )}
          </Text>
          <Text>
            {beforeIcon}
            <IconHistory size={16} style={{ verticalAlign: 'text-bottom' }} />
            {afterIcon}
          </Text>
        </Card>
        <Text c="dimmed">
          {t(
            'fixedDataIncident.affectedPatientsNote',
            'Ces dossiers ont pu être touchés. Vérifiez chacun d’eux.',
          )}
        </Text>
        <Answered by={report}>
          {({ incidents }) => (
            <>
              <Text fw={600}>
                {incidents.length === 0
                  ? t('fixedDataIncident.noAffectedPatients', 'Aucun patient n’est concerné.')
                  : `${t('fixedDataIncident.totalPatients', 'Patients concernés')}${colon()} ${new Set(incidents.map(({ patientId }) => patientId)).size}`}
              </Text>
              {incidents.map((incident) => (
                <Incident key={`${incident.patientId} ${incident.changedAt}`} {...incident} />
              ))}
            </>
          )}
        </Answered>
      </Stack>
    </SettingsPage>
  );
}

/**
 * Taken from the operation's answer, so the cards follow its shape without a second definition.
 */
type FixedDataIncident = AnswerOf<'get-fixed-data-incident-report'>['incidents'][number];

/**
 * Draws one entry of the report. The texts of the incident itself come as an array, those of each
 * later moment as an object, hence `Object.values`; both go through the same view. The later part
 * has a heading only when there is something under it.
 */
function Incident({ patientId, changedAt, changes, laterChanges, ...patient }: FixedDataIncident) {
  const { t } = useTranslation();
  const openPatient = useOpenPatient();
  // The hook also returns the menu's element, which has to be drawn in the card.
  const { contextMenuFor, menu } = usePatientTabContextMenu();
  return (
    <Card>
      <Stack gap="sm">
        <Group justify="space-between">
          <div>
            <Title order={2}>{`${patient.patientName} ${patient.patientSurname}`}</Title>
            <Text c="dimmed">{`Matricule: ${patient.matricule} | ID: ${patientId}`}</Text>
          </div>
          <Button
            variant="default"
            onClick={() => openPatient(patientId)}
            onContextMenu={contextMenuFor(() => openPatient(patientId, { inNewTab: true }))}
          >
            {t('fixedDataIncident.openPatient', 'Ouvrir le dossier')}
          </Button>
          {menu}
        </Group>
        <Badge color="red">{`${t('fixedDataIncident.incidentDate', 'Incident')}${colon()} ${printedMoment(changedAt)}`}</Badge>
        {changes.map((change) => (
          <IncidentTextChangeView key={change.fixedDataTypeId} {...change} />
        ))}
        {laterChanges.length > 0 && (
          <>
            <Divider />
            <Badge color="gray">{`${t('fixedDataIncident.laterChanges', 'Modifications ultérieures')} (${laterChanges.length})`}</Badge>
          </>
        )}
        {laterChanges.map((later) => (
          <Stack key={later.timestamp} gap="xs">
            <Text c="dimmed">{printedMoment(later.timestamp)}</Text>
            {Object.values(later.changes).map((change) => (
              <IncidentTextChangeView key={change.fixedDataTypeId} {...change} />
            ))}
          </Stack>
        ))}
      </Stack>
    </Card>
  );
}

/**
 * Shows the whole old text beside the whole new one, without matching their lines, so an unchanged
 * line appears on both sides with its sign.
 */
function IncidentTextChangeView({
  fixedDataTypeName,
  oldText,
  newText,
}: FixedDataIncident['changes'][number]) {
  const { t } = useTranslation();
  // A null or blank text gives the word for empty, without a sign. Otherwise each line gets its
  // own: "a" and "b" on two lines become "+ a" and "+ b". The result is one string with line
  // breaks, which HTML folds unless the style keeps them.
  const marked = (text: string | null, sign: string) =>
    text?.trim()
      ? linesOf(text)
          .map((line) => `${sign} ${line}`)
          .join('\n')
      : t('fixedDataIncident.empty', '(vide)');
  return (
    <div>
      <Title order={3}>{fixedDataTypeName}</Title>
      <div className={classes.diff}>
        <del>{marked(oldText, '−')}</del>
        <ins>{marked(newText, '+')}</ins>
      </div>
    </div>
  );
}
