/*
 * Registers the task boards with the rest of the program: their pages, what they add to the
 * agenda, the patients, the record and the incoming files, and the French texts for refusal codes.
 * Page components and larger pieces stand behind dynamic imports, so their code is fetched when
 * `load` is called and not together with this module. The hooks and read-ahead functions from the
 * board state are imported directly, because they are handed over as plain values. The count on
 * the rail comes from a query that sets its own next refetch from the time named in its last
 * answer.
 */
import { IconLayoutKanban } from '@tabler/icons-react';
import { calendarOverlays } from '../agenda/extension-points.ts';
import { useAnswer } from '../data/operations.ts';
import { text } from '../data/text.ts';
import { incomingPageNotices, incomingReplacements } from '../files/extension-points.ts';
import { patientActions, recordReads } from '../patients/extension-points.ts';
import { consultationNotes, historyKinds } from '../record/extension-points.ts';
import { demoSteps, readsAhead } from '../shell/extension-points.ts';
import { defineFeature } from '../shell/feature.ts';
import { hubGroups } from '../shell/pages/hub-groups.ts';
import {
  readBoardAhead,
  readPatientTasksAhead,
  TASKS,
  useIsBoardOn,
  usePatientTasks,
} from './board-state.ts';

/**
 * `useTaskBadge` can be used here although it stands further down: function declarations are
 * hoisted. Turning it into a `const` arrow function would make this call fail when the module
 * loads.
 */
export const tasks = defineFeature({
  pages: [
    {
      path: '/tasks',
      title: text('tasks.board.navTasks', 'Tâches'),
      icon: IconLayoutKanban,
      rail: { useCount: useTaskBadge, useIsShown: useIsBoardOn },
      order: 59,
      // Both boards come out of the same module. It is loaded once, so whoever opens the second
      // board after the first doesn't wait for another download.
      load: async () => (await import('./board/board-page.tsx')).TaskBoardPage,
    },
    {
      path: '/practice/tasks',
      title: text('tasks.board.navPractice', 'Tâches du cabinet'),
      icon: IconLayoutKanban,
      rail: { label: text('tasks.board.navTasks', 'Tâches'), onlyAtStart: true },
      // With an empty list of doctors there is no practice board to show. A single doctor is
      // enough.
      shownTo: ({ doctors }) => doctors.length > 0,
      atStart: { hasData: true },
      order: 59,
      load: async () => (await import('./board/board-page.tsx')).PracticeTaskBoardPage,
    },
    {
      path: '/practice/tasks/settings',
      title: text('tasks.board.navSettings', 'Tableau des tâches'),
      about: text('about.taskBoard', 'Tableaux, colonnes, étiquettes, et où vont les nouveaux résultats'),
      icon: IconLayoutKanban,
      group: hubGroups.practice,
      under: '/practice',
      atStart: { hasData: true, isShared: true },
      order: 145,
      load: async () => (await import('./settings/settings-page.tsx')).BoardSettingsPage,
    },
  ],
  extensions: [
    recordReads.add(readPatientTasksAhead),
    readsAhead.add(readBoardAhead),
    calendarOverlays.add({ load: async () => (await import('./booking/task-booking.tsx')).TaskBooking }),
    historyKinds.add({
      categories: [{ key: TASKS, label: text('historyColumn.tasks', 'Tâches') }],
      useAddition: usePatientTasks,
      addition: text('historyColumn.parts.tasks', 'les tâches'),
      load: async () => (await import('./record/task-rows.tsx')).taskRows,
    }),
    consultationNotes.add({
      load: async () => (await import('./record/patient-tasks.tsx')).ConsultationTask,
    }),
    patientActions.add({ load: async () => (await import('./record/patient-tasks.tsx')).NewPatientTask }),
    demoSteps.add({ step: 'tasks', label: text('demo.tasks', 'Leurs tâches') }),
    incomingReplacements.add({ useIsOn: useIsBoardOn }),
    incomingPageNotices.add({
      load: async () => (await import('./settings/switch-banner.tsx')).OldListSwitchBanner,
    }),
  ],
  refusals: {
    comment_empty: text('tasks.commentEmpty', 'Écrivez un commentaire, ou joignez un fichier.'),
    pages_filed: text('tasks.pagesFiled', 'Ces pages sont déjà classées, ou n’existent pas.'),
    scan_filed: text(
      'tasks.scanFiled',
      'Ce document est déjà dans un dossier : ses pages ne se répartissent plus.',
    ),
    scan_unreadable: text(
      'tasks.scanUnreadable',
      'Les pages de ce document ne peuvent pas être séparées : ce n’est pas un PDF, ou il est protégé.',
    ),
    task_gone: text('tasks.gone', 'Cette tâche n’existe plus.'),
    task_moving: text(
      'tasks.moving',
      'Cette tâche est en train de passer à un autre médecin. Réessayez dans un instant.',
    ),
    task_not_claimable: text(
      'tasks.notClaimable',
      'L’IA ne peut pas prendre cette tâche : elle est terminée, prévue pour plus tard, ou déjà en cours.',
    ),
    task_part_gone: text(
      'tasks.partGone',
      'Ce tableau, cette colonne ou cette personne n’existe plus. Choisissez de nouveau.',
    ),
    task_scan_partly_filed: text(
      'tasks.scanPartlyFiled',
      'Des pages de ce document sont déjà classées. Classez les autres une à une.',
    ),
    task_settings_changed: text(
      'tasks.settingsChanged',
      'Quelqu’un a modifié ces réglages entre-temps. Réessayez.',
    ),
    task_title_missing: text('tasks.titleMissing', 'Donnez un titre à la tâche.'),
    task_without_patient: text('tasks.withoutPatient', 'Choisissez d’abord le patient de la tâche.'),
  },
});

/**
 * The number on the rail. It has to follow the clock as well as changes: a task that was put off
 * begins to count when its time comes, without anybody touching it.
 */
function useTaskBadge(): number {
  const counts = useAnswer(
    'count-open-tasks',
    {},
    {
      // Worked out anew from the newest answer, so each answer sets the wait for the next one.
      // Without a `nextShowAt` the result is `false`, and no timer runs. The timer also has to run
      // in the background, or the count would stand still while another window is in front.
      refetchInterval: ({ state }) => delayUntil(state.data?.nextShowAt),
      refetchIntervalInBackground: true,
    },
  );
  // Until the first answer is there, or if it fails, the badge shows 0 and not an error.
  return counts.data?.badge ?? 0;
}

/** A task is put off, and nothing is announced when its time has come. */
function delayUntil(at: string | null | undefined): number | false {
  // In milliseconds. A time ten minutes ahead gives 601,000. One that passed a minute ago would
  // give -59,000 and is raised to 15,000, so that an answer which still names a past time doesn't
  // lead to one request after the other. One three days ahead is cut to an hour; the answer then
  // names the time again, and the wait goes on in hourly steps.
  const HOUR = 3_600_000;
  // This computer's clock may be a little ahead, and a timer can't wait for a month.
  return at ? Math.min(Math.max(Date.parse(at) - Date.now() + 1000, 15_000), HOUR) : false;
}
