/*
 * Turns the stored history of a task into readable lines in a collapsible block. Each entry holds
 * its event as JSON text, which `eventInWords` parses and puts into words according to its key.
 * Entries for which it returns `null` are dropped, and with none left the whole block disappears.
 */
import { Text } from '@mantine/core';
import type { TFunction } from 'i18next';
import { useTranslation } from 'react-i18next';
import { asObject, parseJson } from '#shared/json.ts';
import type { TaskComment, TaskEvent } from '#shared/tasks/task.ts';
import { relativeTime } from '../board/times.ts';
import type { SectionProps } from './task-panel.tsx';

/** What happened to the task: patients, doctors, pages, appointments. */
export function TaskHistory({ board, task, now }: SectionProps) {
  const { t } = useTranslation();
  const doctorName = (code: string) => board.doctorOf(code)?.doctorShortName ?? code;
  // `flatMap` maps and filters in one pass: an empty array adds nothing. In entries that stay, the
  // words replace the JSON in `text`.
  const events = task.history.flatMap((entry) => {
    const text = eventInWords(entry, doctorName, now, t);
    return text ? { ...entry, text } : [];
  });
  if (!events.length) return null;
  return (
    <details>
      <summary>{t('tasks.board.changeHistory', 'Historique')}</summary>
      {events.map(({ id, text, authorName, createdAt }) => (
        <Text key={id} size="sm">
          {[text, authorName].filter(Boolean).join(' · ')}{' '}
          <Text span size="xs" c="dimmed">
            {relativeTime(createdAt, now, t)}
          </Text>
        </Text>
      ))}
    </details>
  );
}

/** Nothing for an event that can't be read, or that a newer version has written. */
export function eventInWords(
  { text }: Pick<TaskComment, 'text'>,
  doctorName: (code: string) => string,
  now: number,
  t: TFunction,
): string | null {
  // The cast checks nothing, so `key` can hold anything here, and the `default` below catches what
  // isn't known.
  const event = asObject(parseJson(text)) as unknown as TaskEvent;
  switch (event.key) {
    case 'resultCompleted':
      return t('tasks.board.historyResultCompleted', 'Le résultat est complet.');
    case 'appointmentBooked': {
      const { at, with: doctor } = event.params;
      // An unreadable date would have no sensible relative time, so the event is left out of the
      // history.
      if (Number.isNaN(Date.parse(at))) return null;
      return t('tasks.board.cmtBooked', 'Rendez-vous pris : {{d}}, {{doctor}}', {
        d: relativeTime(at, now, t),
        doctor,
      });
    }
    case 'pagesFiled': {
      // `pages` is only counted, to choose singular or plural, while `p` is what is printed.
      // `3,4,7` gives 3 and so the plural; an empty text splits into one piece and gives the
      // singular.
      const { pages = '', p, who, toDoctor } = event.params;
      return t('tasks.board.splitCmt', {
        count: pages.split(',').length,
        p,
        who: who || '—',
        d: doctorName(toDoctor),
        defaultValue_one: 'Page {{p}} classée : {{who}} ({{d}})',
        defaultValue_other: 'Pages {{p}} classées : {{who}} ({{d}})',
      });
    }
    case 'patientChanged': {
      const { from = '', to = '', fromDoctor = '', toDoctor = '' } = event.params;
      // The same name at another doctor means that only the doctor changed. Two empty names count
      // as the same, so a task without a patient is told this way too.
      if (from === to && fromDoctor !== toDoctor)
        return t('tasks.board.cmtDoctorChanged', 'De {{from}} à {{to}}', {
          from: doctorName(fromDoctor),
          to: doctorName(toDoctor),
        });
      // The doctor is added in brackets only if the two sides differ in it. Within one doctor a
      // change reads "A → B", and a side without a patient becomes a dash.
      const shown = (name: string, doctor: string) =>
        name ? `${name}${doctor && fromDoctor !== toDoctor ? ` (${doctorName(doctor)})` : ''}` : '—';
      return t('tasks.board.cmtPatientChanged', 'Patient : {{from}} → {{to}}', {
        from: shown(from, fromDoctor),
        to: shown(to, toDoctor),
      });
    }
    default:
      return null;
  }
}
