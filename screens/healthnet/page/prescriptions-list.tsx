/*
 * Lists the prescriptions in a table, at first without those that are over, and offers to start a
 * new one. The outer component fetches the data and holds whether the creation dialog is open; the
 * inner one gets the answer and holds the filter. A record has only a patientId, so names and the
 * matricule are looked up in the patients that come with the same answer. Opening a row shows its
 * prescription, and the action column offers its next step.
 */
import { Button } from '@mantine/core';
import { IconPlus } from '@tabler/icons-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { printedDay } from '#shared/dates.ts';
import { fullName } from '#shared/documents/people.ts';
import type { OrdonnanceRecord } from '#shared/healthnet/records.ts';
import { type AnswerOf, useAnswer } from '../../data/operations.ts';
import { PatientName } from '../../patients/search/patient-name.tsx';
import { SegmentedControl } from '../../ui/forms/segmented-control.tsx';
import { DataTable } from '../../ui/lists/data-table.tsx';
import { MainAction } from '../../ui/pages/main-action.tsx';
import { Answered, Empty } from '../../ui/pages/states.tsx';
import {
  NextStepButton,
  PlanSummary,
  SessionsCount,
  SessionsNote,
  StatusNote,
} from '../course/course-summary.tsx';
import { openHealthNetModal } from '../modals.ts';
import { StatusBadge } from '../status-badge.tsx';
import { NewPrescriptionDialog } from './new-prescription-dialog.tsx';

/**
 * Derived from the operation's answer, which is spread into the props of List, so a change to that
 * answer shows up here as a type error.
 */
type Courses = AnswerOf<'get-healthnet-courses'>;

export function PrescriptionsList() {
  const { t } = useTranslation();
  // The dialog is mounted only while this is true, so each opening starts afresh with no patient
  // chosen.
  const [isCreating, setCreating] = useState(false);
  return (
    <>
      <MainAction>
        <Button leftSection={<IconPlus size={16} />} onClick={() => setCreating(true)}>
          {t('healthNet.list.newOrdonnance', 'Nouvelle ordonnance')}
        </Button>
      </MainAction>
      <Answered by={useAnswer('get-healthnet-courses', {})}>{(courses) => <List {...courses} />}</Answered>
      {isCreating && <NewPrescriptionDialog onClose={() => setCreating(false)} />}
    </>
  );
}

/**
 * Any other status counts as open, including a refusal ('ko'), which can still be replaced or sent
 * again.
 */
const isOver = ({ status }: OrdonnanceRecord) => status === 'done' || status === 'closed';

function List({ ordonnances, patients }: Courses) {
  const { t } = useTranslation();
  const [showsAll, setShowsAll] = useState(false);
  // Filters what is already loaded, so switching the view needs no new request.
  const rows = showsAll ? ordonnances : ordonnances.filter((course) => !isOver(course));
  // Falls back to an empty text if the answer has no such patient, as both the column's value and
  // its filter use this function.
  const nameOf = ({ patientId }: OrdonnanceRecord) =>
    patients[patientId] ? fullName(patients[patientId]) : '';
  return (
    <>
      <SegmentedControl
        aria-label={t('healthNet.list.which', 'Ordonnances affichées')}
        style={{ alignSelf: 'start' }}
        mb="sm"
        data={[
          { value: 'open', label: t('healthNet.list.open', 'En cours') },
          { value: 'all', label: t('healthNet.list.all', 'Toutes') },
        ]}
        value={showsAll ? 'all' : 'open'}
        onChange={(which) => setShowsAll(which === 'all')}
      />
      <DataTable
        label={t('healthNet.tabs.ordonnances', 'Ordonnances')}
        rows={{ data: rows, error: null, isFetching: false, refetch: () => {} }}
        keyOf={({ id }) => id}
        onOpen={({ id, patientId }) => openHealthNetModal('ordonnance', { patientId, ordonnanceId: id })}
        empty={<Empty>{t('healthNet.list.noOrdonnance', 'Aucune ordonnance en cours.')}</Empty>}
        columns={[
          {
            title: t('healthNet.list.patient', 'Patient'),
            value: nameOf,
            // The optional chaining matters for the same case: the cell then gets undefined name
            // parts instead of failing the whole table.
            show: (course) => (
              <PatientName
                surname={patients[course.patientId]?.surname}
                fullName={nameOf(course)}
                firstName={patients[course.patientId]?.name}
              />
            ),
            filterBy: nameOf,
          },
          {
            title: t('healthNet.sessions.date', 'Date'),
            room: 'some',
            width: '6.5rem',
            // The value stays the raw date and only the cell is formatted, so the order doesn't
            // depend on how a day is printed.
            value: ({ date }) => date,
            show: ({ date }) => printedDay(date),
          },
          {
            title: t('healthNet.ordonnance.type', 'Traitement'),
            room: 'medium',
            width: '8.75rem',
            value: ({ type }) => type,
            show: (course) => <PlanSummary course={course} isShort />,
          },
          {
            title: t('healthNet.files.state', 'État'),
            width: '7.5rem',
            // This is the status code, not the text that the badge shows.
            value: ({ status }) => status,
            show: (course) => <StatusBadge course={course} />,
          },
          {
            title: t('healthNet.list.note', 'À savoir'),
            room: 'medium',
            isUnsorted: true,
            // The notes are two components without one comparable value, hence null here and
            // isUnsorted above.
            value: () => null,
            show: (course) => (
              <>
                <SessionsNote course={course} />
                <StatusNote course={course} />
              </>
            ),
          },
          {
            title: t('healthNet.sessions.title', 'Séances'),
            room: 'some',
            width: '5.75rem',
            align: 'end',
            // A number rather than the displayed text, so that 10 sessions rank above 9.
            value: ({ sessions }) => sessions.length,
            show: (course) => <SessionsCount course={course} />,
          },
        ]}
        actions={(course) => (
          <NextStepButton course={course} matricule={patients[course.patientId]?.matricule ?? ''} />
        )}
        actionsWidth="11rem"
      />
    </>
  );
}
