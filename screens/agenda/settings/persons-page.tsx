/*
 * Lists the agenda's persons as cards and lets the user add, edit or delete them. The page asks
 * for the list once and passes it down, sorted by name for the cards and as it came for the form.
 * One piece of state decides whether the form is open and for whom, while deletion is handled
 * inside each card after a confirmation.
 */
import { Card, Group, Stack, Text, Title } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { byName, type CalendarPerson } from '#shared/agenda/persons.ts';
import { useAction, useAnswer } from '../../data/operations.ts';
import { confirm } from '../../ui/pages/confirm.tsx';
import { WorkspacePage } from '../../ui/pages/layouts.tsx';
import { Answered } from '../../ui/pages/states.tsx';
import { RegistrationGate } from '../page/agenda-gate.tsx';
import { CardGrid } from './card-grid.tsx';
import { HoursExceptions } from './hours-exceptions.tsx';
import { OnlinePersonFacts } from './online-person-fields.tsx';
import { PersonForm } from './person-form.tsx';
import { RowButtons } from './row-buttons.tsx';
import { WeeklyHours } from './weekly-hours.tsx';

/** The doctor's columns of the agenda, each with its weekly hours and their exceptions. */
export function CalendarPersonSettingsPage() {
  // The list is a component of its own so that its data is requested only when the gate renders
  // its children.
  return (
    <WorkspacePage>
      <RegistrationGate>
        <Persons />
      </RegistrationGate>
    </WorkspacePage>
  );
}

function Persons() {
  const { t } = useTranslation();
  const persons = useAnswer('agenda-persons', {});
  // Null means that no form is open, 'new' opens an empty one, and a person opens the form filled
  // with that person. A separate 'new' is needed because null already stands for closed.
  const [editing, setEditing] = useState<CalendarPerson | 'new' | null>(null);
  // `toSorted` returns a copy, so the answer's own array keeps its order; an in-place `sort` would
  // reorder data that belongs to the query. The form is mounted only while `editing` is set, so
  // each opening starts with fresh state. Its `others` is the whole list, which includes the
  // person being edited.
  return (
    <Answered by={persons}>
      {(listed) => (
        <CardGrid
          add={t('calendarPersonSettings.persons.add', 'Ajouter une personne')}
          onAdd={() => setEditing('new')}
        >
          {listed.toSorted(byName).map((person) => (
            <PersonCard
              key={person.id}
              person={person}
              total={listed.length}
              onEdit={() => setEditing(person)}
            />
          ))}
          {editing && (
            <PersonForm
              person={editing === 'new' ? null : editing}
              others={listed}
              onClose={() => setEditing(null)}
            />
          )}
        </CardGrid>
      )}
    </Answered>
  );
}

function PersonCard({ person, total, onEdit }: { person: CalendarPerson; total: number; onEdit(): void }) {
  const { t } = useTranslation();
  const { id, name } = person;
  // The count in the message is worked out from the list as it was before the deletion: with 3
  // persons listed, it says 2.
  const remove = useAction('delete-agenda-person', {
    done: t('calendarPersonSettings.feedback.personDeleted', 'Personne supprimée · {{total}} au total', {
      total: total - 1,
    }),
  });
  // Waits for the answer in the dialog before anything is sent. The message names the person and
  // warns that the hours go too.
  const askAndRemove = async () => {
    const isConfirmed = await confirm({
      title: t('calendarPersonSettings.confirm.deletePersonTitle', 'Confirmez la suppression'),
      message: t('calendarPersonSettings.confirm.deletePerson', 'Supprimer {{name}} et ses horaires ?', {
        name,
      }),
      yes: t('commonButtons.delete', 'Supprimer'),
    });
    if (isConfirmed) remove.mutate({ id });
  };
  // Role 1 is shown as doctor and every other value as assistant. The online facts appear only for
  // a person with a `practiceId`.
  return (
    <Card data-person-card={name}>
      <Stack gap="md">
        <div>
          <Group justify="space-between" wrap="nowrap">
            <Title order={2} lineClamp={1} title={name}>
              {name}
            </Title>
            <RowButtons name={name} onEdit={onEdit} onDelete={askAndRemove} />
          </Group>
          <Text c="dimmed">
            {person.role === 1
              ? t('calendar.role.doctor', 'Médecin')
              : t('calendar.role.assistant', 'Assistant')}
            {' · '}
            {person.showSchoolHolidays
              ? t('calendarPersonSettings.persons.holidaysShown', 'Vacances scolaires affichées')
              : t('calendarPersonSettings.persons.holidaysHidden', 'Vacances scolaires masquées')}
          </Text>
          {person.practiceId && <OnlinePersonFacts person={person} />}
        </div>
        <WeeklyHours person={person} />
        <HoursExceptions person={person} />
      </Stack>
    </Card>
  );
}
