/*
 * Lists the patient's courses as cards and lets the user pick the one for which today's visit
 * counts. The patient's answer supplies the prescriptions, and the configuration, fetched
 * separately, supplies the rules by which the state of each is worked out against today's date.
 * Clicking a card's summary opens the prescription, and a newly created one opens at once in the
 * same dialog. The choice for the visit is held by the hook behind the select, not here.
 */
import { ActionIcon, Group, Select, Stack, Text, UnstyledButton } from '@mantine/core';
import { IconPlus } from '@tabler/icons-react';
import { useTranslation } from 'react-i18next';
import { courseState, sessionsOn } from '#shared/healthnet/course-state.ts';
import type { OrdonnanceRecord } from '#shared/healthnet/records.ts';
import { useAction, useAnswer } from '../../data/operations.ts';
import type { BlockProps } from '../../record/extension-points.ts';
import { Block } from '../../record/page/block.tsx';
import { Answered } from '../../ui/pages/states.tsx';
import { useToday } from '../../ui/today.ts';
import {
  NextStepButton,
  PlanSummary,
  SessionsCount,
  SessionsNote,
  StatusNote,
} from '../course/course-summary.tsx';
import { openHealthNetModal } from '../modals.ts';
import { StatusBadge } from '../status-badge.tsx';
import { useVisitCourse } from './courses.ts';
import classes from './courses-block.module.css';

/** The patient's open courses, and the one for which today's visit counts. */
export function CoursesBlock({ patientId }: BlockProps) {
  const { t } = useTranslation();
  const data = useAnswer('get-healthnet-patient', { patientId });
  // The new id is known only from the answer, so the dialog opens on success and not on the click.
  // It gets isNew because the patient's data may not hold the prescription yet.
  const create = useAction('create-healthnet-ordonnance', {
    onSuccess: ({ id }) => openHealthNetModal('ordonnance', { patientId, ordonnanceId: id, isNew: true }),
  });
  const label = t('healthNet.list.newOrdonnance', 'Nouvelle ordonnance');
  return (
    <Block
      title={t('healthNet.course.blockTitle', 'Traitements prescrits')}
      actions={
        <ActionIcon
          size="sm"
          aria-label={label}
          title={label}
          loading={create.isPending}
          onClick={() => create.mutate({ patientId })}
        >
          <IconPlus size={16} />
        </ActionIcon>
      }
    >
      <Answered by={data}>
        {({ ordonnances, patient }) => (
          <Courses courses={ordonnances} patientId={patientId} matricule={patient?.matricule ?? ''} />
        )}
      </Answered>
    </Block>
  );
}

interface Props {
  courses: readonly OrdonnanceRecord[];
  patientId: number;
  matricule: string;
}

function Courses({ courses, patientId, matricule }: Props) {
  const { t } = useTranslation();
  const today = useToday();
  const config = useAnswer('get-healthnet-config', {}).data?.config;
  // The state of a course can't be worked out without the configuration, so nothing is drawn until
  // it has come, not even the text for an empty list.
  if (!config) return null;
  const isOpen = ({ status }: OrdonnanceRecord) => status !== 'done' && status !== 'closed';
  // A finished course stays of interest while something is left to bill, be it in the billable
  // list or in the one for the patient.
  const isToBill = (course: OrdonnanceRecord) => {
    const { billable, toPatient } = courseState(course, today, config);
    return billable.length > 0 || toPatient.length > 0;
  };
  // Open courses come first, then finished ones with something left to bill. The second filter
  // leaves out the open ones, as a course that is both open and billable would otherwise be shown
  // twice under the same React key.
  const shown = [...courses.filter(isOpen), ...courses.filter((each) => !isOpen(each) && isToBill(each))];
  if (!shown.length) return <Text c="dimmed">{t('healthNet.course.none', 'Aucun traitement en cours')}</Text>;
  return (
    <Stack gap="sm">
      <VisitCourseSelect patientId={patientId} />
      {shown.map((course) => (
        <div key={course.id} className={classes.card}>
          <UnstyledButton
            className={classes.summary}
            onClick={() => openHealthNetModal('ordonnance', { patientId, ordonnanceId: course.id })}
          >
            <span>
              <PlanSummary course={course} />
            </span>
            <SessionsCount course={course} />
          </UnstyledButton>
          <Group gap="xs">
            {course.status !== 'ok' && <StatusBadge course={course} />}
            <StatusNote course={course} />
            <SessionsNote course={course} isOnCard />
            <span className={classes.next}>
              <NextStepButton course={course} matricule={matricule} />
            </span>
          </Group>
        </div>
      ))}
    </Stack>
  );
}

/** Only a patient with several open courses needs it. */
function VisitCourseSelect({ patientId }: { patientId: number }) {
  const { t } = useTranslation();
  const today = useToday();
  const config = useAnswer('get-healthnet-config', {}).data?.config;
  const { open, courseId, choose } = useVisitCourse(patientId);
  // With one open course or none there is nothing to choose, and the hook settles the course by
  // itself. The hooks stand above this return because React needs them to run in the same order on
  // each render.
  if (open.length < 2 || !config) return null;
  const labelOf = (course: OrdonnanceRecord) => {
    const { done, allowed } = courseState(course, today, config);
    // The label shows the place that today's visit takes. With 2 of 6 sessions done and none today
    // it reads "3 / 6". Once a session of today exists, the number done is shown as it is, so that
    // the visit isn't counted a second time.
    const next = sessionsOn([course], today).length ? done : done + 1;
    // A pathology without a label in the configuration is shown by its code.
    const treats = course.pathologies.map((code) => config.labels.pathologies[code] ?? code).join(', ');
    return `${treats} ${next} / ${allowed}`;
  };
  // The options hold strings, so ids are turned into text and back into numbers. The value "none"
  // stands for null, a deliberate choice of no course, and deselecting is barred so that the
  // handler gets one of the listed values.
  return (
    <Select
      label={t('healthNet.course.noteTarget', 'La consultation compte pour')}
      allowDeselect={false}
      data={[
        ...open.map((course) => ({ value: String(course.id), label: labelOf(course) })),
        { value: 'none', label: t('healthNet.course.noteWithout', 'Aucun traitement') },
      ]}
      value={String(courseId ?? 'none')}
      onChange={(chosen) => choose(chosen === 'none' ? null : Number(chosen))}
    />
  );
}
