/*
 * Shows one prescription of a patient in a sheet dialog, with tabs for the paper, the reply, the
 * sessions and two reports. The outer component waits for the patient's data and the
 * configuration, then mounts the inner one, whose hooks can thus take both as given. The inner one
 * holds the chosen tab and the editing object, and hands that same object to the notices, the tab
 * bar, the form and the actions, so that they agree on what is editable and which errors stand.
 * The record itself is looked up in the patient's data, while typed values come from the draft.
 */
import { Alert, Button, Grid, Group, Stack, Tabs } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { fullName, joined } from '#shared/documents/people.ts';
import type { HealthNetConfig } from '#shared/healthnet/config.ts';
import { courseState } from '#shared/healthnet/course-state.ts';
import type { HealthNetPatientData, OrdonnanceRecord } from '#shared/healthnet/records.ts';
import { titleConsistencyWarnings } from '#shared/healthnet/title-warnings.ts';
import { isMatricule } from '#shared/healthnet/validation.ts';
import { formatMatricule } from '#shared/patients/matricule.ts';
import { useAnswer } from '../../data/operations.ts';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { Answered } from '../../ui/pages/states.tsx';
import { useToday } from '../../ui/today.ts';
import type { CourseTab } from '../modals.ts';
import { SampleNotice } from '../sample-notice.tsx';
import { StatusBadge } from '../status-badge.tsx';
import { usePatientWith } from '../use-course.ts';
import { AnomalyList } from './anomaly-list.tsx';
import { fieldsOfDraft } from './draft.ts';
import { PrescriptionActions } from './prescription-actions.tsx';
import { PrescriptionForm } from './prescription-form.tsx';
import { deadlineText, problemText, sendErrorText } from './prescription-texts.ts';
import { CnsReplyView } from './reply-view.tsx';
import { DieteticReportForm } from './report-form.tsx';
import { ScanPanel } from './scan-panel.tsx';
import { SentPrescription } from './sent-prescription.tsx';
import { SessionsGrid } from './sessions-grid.tsx';
import { TitleFields } from './title-fields.tsx';
import { type Editing, usePrescriptionEditing } from './use-prescription-editing.ts';

interface Props {
  patientId: number;
  ordonnanceId: number;
  tab?: CourseTab;
  isNew?: boolean;
  onClose(): void;
}

/** A prescription through its whole life: typed, scanned and sent, answered by the CNS, held and finished. */
export function PrescriptionDialog({ patientId, ordonnanceId, tab, isNew = false, onClose }: Props) {
  // Gives undefined when the patient has no prescription with this id. The same search serves the
  // test passed to the hook and the record used below, so the two can't disagree.
  const find = ({ ordonnances }: HealthNetPatientData) => ordonnances.find(({ id }) => id === ordonnanceId);
  const answer = usePatientWith(patientId, (found) => !!find(found), onClose);
  const { data } = answer;
  // Undefined both while the data is loading and when the id isn't found.
  const course = data && find(data);
  const config = useAnswer('get-healthnet-config', {});
  // Opened calls its hooks with the course and the configuration, and a hook can't be skipped on
  // some renders. So it is a component of its own, mounted when all three are there.
  if (data && course && config.data)
    return <Opened {...{ data, course, isNew, onClose }} config={config.data.config} firstTab={tab} />;
  // Stands in until the branch above can be taken. The innermost function gives null because the
  // content is drawn up there, not here.
  return (
    <Dialog size="sheet" onClose={onClose}>
      <Answered by={answer}>{() => <Answered by={config}>{() => null}</Answered>}</Answered>
    </Dialog>
  );
}

interface OpenedProps {
  data: HealthNetPatientData;
  course: OrdonnanceRecord;
  config: HealthNetConfig;
  isNew: boolean;
  firstTab?: CourseTab;
  onClose(): void;
}

function Opened({ data, course, config, isNew, firstTab = 'ordonnance', onClose }: OpenedProps) {
  // The prop gives just the first value: changing it later doesn't move the user to another tab
  // while the dialog stays mounted.
  const [tab, setTab] = useState<CourseTab>(firstTab);
  const matricule = data.patient?.matricule ?? '';
  // The hook gets setTab and onClose, so it can switch tabs or close by itself. The dialog below
  // closes through editing.close; calling onClose there would bypass the hook.
  const editing = usePrescriptionEditing({ course, config, matricule, isNew, setTab, onClose });
  // True for the sessions and both reports, which then take the full width without the scan beside
  // them.
  const isWide = !['ordonnance', 'reponse'].includes(tab);
  // The scan has a column if a file is there, or if one can still be added: the prescription is
  // editable and its source is 'cns'. With source 'titre' and no file, the content gets 12 columns
  // instead of 8.
  const hasScan = !isWide && (!!course.scanFileId || (editing.isEditable && course.source === 'cns'));
  // Functions rather than elements, so that just the chosen tab is built. The Record type makes
  // the compiler demand a view for each CourseTab.
  const views: Record<CourseTab, () => React.ReactNode> = {
    ordonnance: () => <Prescription {...{ data, course, config, editing }} />,
    reponse: () => <CnsReplyView course={course} config={config} />,
    seances: () => (
      <SessionsGrid patient={data.patient} {...{ course, config }} coursesOfPatient={data.ordonnances} />
    ),
    rap1: () => <Report kind="rap1" {...{ data, course, config }} />,
    rap2: () => <Report kind="rap2" {...{ data, course, config }} />,
  };
  // A new prescription has neither badge nor tab bar. The scan error is passed on while no file is
  // attached; once there is one, the error is withheld whatever editing.errors still holds.
  return (
    <Dialog
      size="sheet"
      title={
        <Group gap="sm" component="span">
          {joined(
            ' · ',
            data.patient && fullName(data.patient),
            isMatricule(matricule) ? formatMatricule(matricule) : null,
          )}
          {!isNew && <StatusBadge course={course} />}
        </Group>
      }
      isChanged={editing.isTitleTyped}
      isBusy={editing.isBusy}
      onClose={editing.close}
    >
      <Stack gap="lg">
        <Grid gap="xl">
          {hasScan && (
            <Grid.Col span={4}>
              <ScanPanel
                ordonnanceId={course.id}
                scanFileId={course.scanFileId}
                isEditable={editing.isEditable && course.source === 'cns'}
                error={course.scanFileId ? undefined : problemText(editing.errors.scan)}
              />
            </Grid.Col>
          )}
          <Grid.Col span={hasScan ? 8 : 12}>
            <Stack gap="lg">
              <Notices {...{ course, editing, isNew }} />
              {!isNew && <CourseTabs {...{ course, config, tab, setTab, editing }} />}
              {views[tab]()}
            </Stack>
          </Grid.Col>
        </Grid>
        <PrescriptionActions {...{ course, config, isNew, tab, editing, onClose }} patient={data.patient} />
      </Stack>
    </Dialog>
  );
}

/**
 * Both reports are drawn by the same component in the same place, so React would carry the typed
 * values from one over to the other. The key gives each kind a fresh state.
 */
const Report = ({
  data,
  ...report
}: Pick<OpenedProps, 'data' | 'course' | 'config'> & { kind: 'rap1' | 'rap2' }) => (
  <DieteticReportForm
    key={report.kind}
    {...report}
    coursesOfPatient={data.ordonnances}
    problems={data.problems}
  />
);

function Prescription({
  data,
  course,
  config,
  editing,
}: Pick<OpenedProps, 'data' | 'course' | 'config'> & { editing: Editing }) {
  // Must stay above the early return: isEditable can change between renders, and the order of
  // hooks may not.
  const today = useToday();
  const { draft, change, errors, isEditable, titleEntry, changeTitle } = editing;
  if (!isEditable) return <SentPrescription course={course} config={config} />;
  // The draft is laid over the stored record, so the warnings follow what is being typed and not
  // what was last stored.
  const edited = { ...course, ...fieldsOfDraft(draft) };
  return (
    <>
      <PrescriptionForm
        {...{ draft, errors, config }}
        onChange={change}
        warnings={titleConsistencyWarnings(edited, data.ordonnances, today, config)}
        hasTitle={!!titleEntry}
        onOpen={editing.setOpen}
      />
      {titleEntry && <TitleFields entry={titleEntry} onChange={changeTitle} {...{ errors, config }} />}
    </>
  );
}

/** What the user should know before he reads on. */
function Notices({ course, editing, isNew }: { course: OrdonnanceRecord; editing: Editing; isNew: boolean }) {
  const { t } = useTranslation();
  const { errors, isEditable, changeSource } = editing;
  // A stored error counts while the course is 'tosend' or 'queued'; in another status an old
  // message stays hidden.
  const sendError = ['tosend', 'queued'].includes(course.status) && sendErrorText(course.sendError);
  // The error can have several lines, and pre-line keeps their breaks, which the browser would
  // otherwise fold into spaces. The button to change the source is offered for a new draft alone.
  return (
    <>
      {isEditable && <SampleNotice />}
      {isNew && course.status === 'draft' && (
        <Button variant="default" style={{ alignSelf: 'start' }} onClick={changeSource}>
          {course.source === 'titre'
            ? t('healthNet.ordonnance.sourceCns', 'Demander le titre à la CNS')
            : t('healthNet.ordonnance.sourceTitre', 'Le patient a déjà un titre')}
        </Button>
      )}
      {sendError && (
        <Alert color="red" style={{ whiteSpace: 'pre-line' }}>
          {sendError}
        </Alert>
      )}
      {errors.patient && (
        <Alert color="red" role="alert">
          {problemText(errors.patient)}
        </Alert>
      )}
    </>
  );
}

function CourseTabs({
  course,
  config,
  tab,
  setTab,
  editing,
}: Pick<OpenedProps, 'course' | 'config'> & {
  tab: CourseTab;
  setTab(tab: CourseTab): void;
  editing: Editing;
}) {
  const { t } = useTranslation();
  const state = courseState(course, useToday(), config);
  // A closed course keeps its session and report tabs if it has sessions: closed with 0 hides
  // them, closed with 3 shows them. While a title is being entered they are hidden in any case.
  const isHeld = (course.status !== 'closed' || course.sessions.length > 0) && !editing.titleEntry;
  // The count must be more than zero as well, so an act ZD12 set to 0 brings no first report. A
  // course of type 'TP' has none, whatever its acts.
  const hasFirstReport =
    course.type !== 'TP' && course.actes.some(({ code, count }) => code === 'ZD12' && count);
  // The cast holds as long as the tab values below are CourseTab names. For a 'ko' course the
  // anomalies are repeated on the first tab, with the deadline if it is near, so they are seen
  // without opening the reply.
  return (
    <>
      <Tabs value={tab} onChange={(chosen) => setTab(chosen as CourseTab)}>
        <Tabs.List>
          <Tabs.Tab value="ordonnance">{t('healthNet.tabs.ordonnance', 'Ordonnance')}</Tabs.Tab>
          <Tabs.Tab value="reponse">{t('healthNet.tabs.reponse', 'Réponse de la CNS')}</Tabs.Tab>
          {isHeld && (
            <>
              <Tabs.Tab value="seances">
                {t('healthNet.tabs.seances', 'Séances {{count}} / {{total}}', {
                  count: state.done,
                  total: state.allowed,
                })}
              </Tabs.Tab>
              {hasFirstReport && (
                <Tabs.Tab value="rap1">{t('healthNet.tabs.rap1', 'Rapport initial')}</Tabs.Tab>
              )}
              <Tabs.Tab value="rap2">{t('healthNet.tabs.rap2', 'Rapport final')}</Tabs.Tab>
            </>
          )}
        </Tabs.List>
      </Tabs>
      {tab === 'ordonnance' && course.status === 'ko' && course.reply && (
        <Alert color="red">
          <AnomalyList anomalies={course.reply.anomalies} />
          {deadlineText(state)}
        </Alert>
      )}
    </>
  );
}
