/*
 * Leads from a folder to imported images in two steps: a scan that only reports what is there,
 * then a run that takes it over. The scan's answer opens the rest of the page: the summary, the
 * people still to be linked, and the options of the run. Decisions about those people are held
 * here and go out with the run, reduced to ids. The run uses the folder that was scanned, so a
 * scan has to succeed before it. Once a run has an answer, its report takes the place of the
 * choices until it is reset.
 */
import { Alert, Badge, Button, Checkbox, Group, Text } from '@mantine/core';
import { IconAlertTriangle } from '@tabler/icons-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { printedDay } from '#shared/dates.ts';
import { type AnswerOf, useAction } from '../../data/operations.ts';
import { useInstallation } from '../../shell/context.ts';
import { holdsData } from '../../shell/page.ts';
import { formatSize } from '../../ui/file-size.ts';
import { SettingsPage } from '../../ui/pages/layouts.tsx';
import { MainAction } from '../../ui/pages/main-action.tsx';
import { Section } from '../../ui/pages/section.tsx';
import { useUnsaved } from '../../ui/pages/unsaved.ts';
import { useRefusedWork, WorkProgress } from '../../ui/pages/work-progress.tsx';
import { DocumentsDisk } from '../documents-disk.tsx';
import { runSteps } from '../names.ts';
import { OnServer } from '../on-server.tsx';
import { PathField } from '../path-field.tsx';
import { FileList, ImageReport } from './image-report.tsx';
import { type Decisions, OwnersToLink } from './owners-to-link.tsx';

/** Takes in the X-rays and photos of DS-Win's folders, each for the patient whom it names. */
export function DbswinImportPage() {
  const installation = useInstallation();
  const { doctor } = installation;
  return (
    <SettingsPage>
      {!holdsData(installation) || !doctor ? <OnServer /> : <Images key={doctor} doctor={doctor} />}
    </SettingsPage>
  );
}

/**
 * The parent gives it the doctor as key, so another doctor mounts it anew: folder, decisions and
 * answers of one doctor do not carry over to the next.
 */
function Images({ doctor }: { doctor: string }) {
  const { t } = useTranslation();
  const [folder, setFolder] = useState('');
  // Holds the whole candidate and not just the id, because the picker needs name, birth date and
  // matricule to show who was chosen. Only when the run starts is it cut down to the id or 'skip'.
  const [decisions, setDecisions] = useState<Decisions>({});
  // Also decides which count enables the import button: with 40 images of which 0 are pending,
  // there is nothing to do while this is ticked, but all 40 can be imported again once it is not.
  const [skipsKnown, setSkipsKnown] = useState(true);
  const [documentsDisk, setDocumentsDisk] = useState<string | null>(null);
  const scan = useAction('scan-dbswin-folder', {
    onError: useRefusedWork('dbswin-scan'),
    // A new scan keeps the decisions whose owner is still there and drops the others. With
    // decisions for a and b, and a scan that finds b and c, only b remains. Otherwise decisions
    // for people no longer on the page would still count as unsaved and be sent with the run.
    onSuccess: ({ owners }) =>
      setDecisions((before) =>
        Object.fromEntries(
          Object.entries(before).filter(([key]) => owners.some((owner) => owner.key === key)),
        ),
      ),
  });
  const run = useAction('import-dbswin-folder', { onError: useRefusedWork('import-run') });
  // The decisions exist only in this component until a run takes them. They count as unsaved
  // before a run and after a failed one, but not while it is under way or once it has succeeded.
  useUnsaved(Object.keys(decisions).length > 0 && (run.isIdle || run.isError));
  const isBusy = scan.isPending || run.isPending;
  const found = scan.data;
  const start = () => {
    // The Enter key in the path field calls this too and passes by the disabled state of the
    // buttons, so the same conditions are checked here.
    if (!folder.trim() || isBusy) return;
    // The answer of an earlier run hides the table of owners and disables the import button. It
    // has to go before a new scan can be acted on.
    run.reset();
    scan.mutate({ folder: folder.trim() });
  };
  // Owners with a patientId are already matched and need no answer; null marks those about whom
  // the user is asked.
  const toLink = found?.owners.filter(({ patientId }) => patientId === null) ?? [];
  // A 'skip' is a decision as well. Of 5 owners with 2 linked and 1 skipped, 2 are undecided, and
  // the text above the import button gives that number.
  const undecided = toLink.filter(({ key }) => !decisions[key]).length;
  return (
    <>
      <Section title={t('dbswinImport.images', 'Images')}>
        <PathField
          autoFocus
          label={t('dbswinImport.folder', 'Dossier de DS-Win')}
          description={t(
            'dbswinImport.folderHint',
            'Le dossier « pr1 », ou ses dossiers d’images « XrayImg » et « VidImg ».',
          )}
          placeholder={String.raw`\\serveur\DBS\DBSData\pr1`}
          value={folder}
          onChange={setFolder}
          onChosen={(path) => {
            // A path handed over through onChosen drops the results of the former folder at once.
            // Plain typing leaves them in place, which is why the run reads scan.variables.folder,
            // the folder really scanned, and not the text in the field.
            setFolder(path);
            scan.reset();
            run.reset();
          }}
          onKeyDown={(event) => event.key === 'Enter' && start()}
        />
        {(scan.isPending || scan.isError) && <WorkProgress work="dbswin-scan" />}
        {found && <Summary found={found} isOver={!!run.data} />}
        {found ? (
          <Group>
            <Button variant="default" disabled={!folder.trim() || isBusy} onClick={start}>
              {t('dbswinImport.scanAgain', 'Analyser de nouveau')}
            </Button>
          </Group>
        ) : (
          <MainAction>
            <Button disabled={!folder.trim()} loading={scan.isPending} onClick={start}>
              {t('dbswinImport.scan', 'Analyser le dossier')}
            </Button>
          </MainAction>
        )}
      </Section>
      {toLink.length > 0 && !run.data && (
        <OwnersToLink owners={toLink} decisions={decisions} onChange={setDecisions} />
      )}
      {found && (
        <Section title={t('dbswinImport.import', 'Import')}>
          <Checkbox
            label={t('dbswinImport.skip', 'Laisser de côté les images déjà importées')}
            checked={skipsKnown}
            onChange={(event) => setSkipsKnown(event.currentTarget.checked)}
          />
          <DocumentsDisk doctor={doctor} value={documentsDisk} onChange={setDocumentsDisk} />
          {(run.isPending || run.isError) && <WorkProgress work="import-run" steps={runSteps} />}
          {run.data ? (
            <ImageReport report={run.data} />
          ) : (
            undecided > 0 && (
              <Text>
                {t(
                  'dbswinImport.undecided',
                  'Sans choix : {{count}}. Leurs images iront parmi les documents reçus.',
                  {
                    count: undecided,
                  },
                )}
              </Text>
            )
          )}
          <MainAction>
            <Button
              disabled={!(skipsKnown ? found.pending : found.total) || !!run.data}
              loading={run.isPending}
              onClick={() =>
                run.mutate({
                  folder: scan.variables.folder,
                  skipsKnown,
                  decisions: Object.fromEntries(
                    Object.entries(decisions).map(([key, decision]) => [
                      key,
                      decision === 'skip' ? decision : decision.id,
                    ]),
                  ),
                  documentsDisk,
                })
              }
            >
              {t('dbswinImport.run', 'Importer les images')}
            </Button>
          </MainAction>
        </Section>
      )}
    </>
  );
}

/**
 * Shows the figures of the last scan. They were counted before the run, so with isOver the badges
 * for pending and already imported images disappear, while total and unreadable files remain.
 */
function Summary({ found, isOver }: { found: AnswerOf<'scan-dbswin-folder'>; isOver: boolean }) {
  const { t } = useTranslation();
  const { total, pending, unreadable, patients, first, last, bytes, folders } = found;
  // The scan gives no such number itself: 40 images with 30 pending make 10 known ones. Below, a
  // missing first date leaves out the whole date range, and the filter keeps the separator from
  // standing alone.
  const known = total - pending;
  return (
    <>
      <Group gap="sm">
        <Badge variant="default">{t('dbswinImport.total', 'Images : {{count}}', { count: total })}</Badge>
        {!isOver && <Badge>{t('dbswinImport.pending', 'À importer : {{count}}', { count: pending })}</Badge>}
        {!isOver && known > 0 && (
          <Badge variant="default">
            {t('dbswinImport.already', 'Déjà importées : {{count}}', { count: known })}
          </Badge>
        )}
        {unreadable.length > 0 && (
          <Badge color="yellow">
            {t('dbswinImport.unreadable', 'Illisibles : {{count}}', { count: unreadable.length })}
          </Badge>
        )}
      </Group>
      <Text>
        {[
          t('dbswinImport.patients', 'Patients : {{count}}', { count: patients }),
          first && `${printedDay(first)} – ${printedDay(last)}`,
          formatSize(bytes),
        ]
          .filter(Boolean)
          .join(' · ')}
      </Text>
      <Text c="dimmed" style={{ overflowWrap: 'anywhere' }}>
        {folders.join('  ·  ')}
      </Text>
      {unreadable.length > 0 && (
        <Alert
          color="yellow"
          icon={<IconAlertTriangle />}
          title={t('dbswinImport.unreadableHint', 'Ces fichiers ne sont pas des images que Vuzo sait lire')}
        >
          <FileList files={unreadable} />
        </Alert>
      )}
    </>
  );
}
