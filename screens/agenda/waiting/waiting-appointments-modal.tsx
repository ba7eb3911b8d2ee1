/*
 * Lists the waiting booking requests of all doctors in a dialog, grouped by the person they
 * concern. The dialog first waits for the requests, then for the persons, and warns above the list
 * about doctors who didn't answer. The content joins the doctors' answers into one list, filters
 * it to the window and groups it. A choice in the navigation narrows the groups shown. Each group
 * then loads its patients' families with one call and renders a card per request.
 */
import { Alert, Badge, Button, Group, NavLink, Text, Title } from '@mantine/core';
import { use, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { CalendarPerson } from '#shared/agenda/persons.ts';
import { printedMoment } from '#shared/dates.ts';
import { groupBy } from '#shared/group-by.ts';
import { WindowDoctor } from '../../data/operations.ts';
import { useDoctorName } from '../../shell/context.ts';
import { moveFocus } from '../../ui/lists/arrow-keys.ts';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { Answered, Empty } from '../../ui/pages/states.tsx';
import { usePersons } from '../persons.ts';
import { useFamilies } from '../queue/family-section.tsx';
import classes from './waiting.module.css';
import { WaitingAppointmentCard, type WaitingRequest } from './waiting-appointment-card.tsx';
import { useIsShownRequest, useWaitingAppointments, type WaitingRooms } from './waiting-room.ts';

/** The booking requests that patients made online, each to be approved or rejected. */
export function WaitingAppointmentsModal({ onClose }: { onClose(): void }) {
  const { t } = useTranslation();
  // The requests are awaited outside the persons, so the warning about doctors who failed to
  // answer appears even while the persons are still loading.
  const rooms = useWaitingAppointments();
  const persons = usePersons();
  return (
    <Dialog
      title={t('calendar.waiting.title', 'Rendez-vous en attente')}
      size="85%"
      classNames={{ body: classes.body }}
      closeOnClickOutside
      onClose={onClose}
    >
      <Answered by={rooms}>
        {(answered) => (
          <>
            <NotAnswered rooms={answered} isAsking={rooms.isFetching} ask={rooms.refetch} />
            <Answered by={persons}>
              {(known) => <WaitingAppointmentsContent rooms={answered} persons={known} />}
            </Answered>
          </>
        )}
      </Answered>
    </Dialog>
  );
}

/**
 * Every list here is derived from the props on each render; only the chosen person is state. When
 * a request disappears from the answers, the counts, groups and navigation therefore follow by
 * themselves.
 */
function WaitingAppointmentsContent({
  rooms,
  persons,
}: {
  rooms: WaitingRooms;
  persons: readonly CalendarPerson[];
}) {
  const { t } = useTranslation();
  // Without a doctor of its own the window stands for the practice. It then lists persons without
  // requests too, and leaves out the practice names.
  const isPractice = use(WindowDoctor) === undefined;
  // Null means that no person is chosen and all groups are shown. A click on the chosen person
  // sets it back to null.
  const [chosen, setChosen] = useState<number | null>(null);
  const isShown = useIsShownRequest();
  // Flattening loses which answer a request came from, so the doctor is copied onto each one. The
  // cards and the family lookup need him to address the right agenda.
  const requests = rooms.answers.flatMap(({ doctor, answer }) =>
    answer.filter((request) => isShown(doctor, request)).map((request) => ({ ...request, doctor })),
  );
  const byPerson = groupBy(requests, ({ personId }) => personId);
  // The persons of a doctor who doesn't answer are known from his requests alone.
  const missing = [...byPerson]
    .filter(([id]) => !persons.some((person) => person.id === id))
    .map(([id, [request]]) => ({
      id,
      name: request!.personFullName ?? t('calendar.waiting.unknownDoctor', 'Médecin #{{id}}', { id }),
      practiceName: null,
    }));
  // Holds an entry for every key of byPerson, either from the persons or from the missing ones.
  // The lookup by id further down relies on that.
  const known = [...persons, ...missing];
  // With persons 1, 2 and 3 and requests only for 2, a practice window lists all three, and a
  // doctor's window lists 2 alone.
  const listed = known.filter(({ id }) => isPractice || byPerson.has(id));
  // The choice counts only while that person has requests. With groups 3 and 7 and 7 chosen, only
  // 7 is shown; once the last request of 7 is gone, group 3 appears instead of an empty pane.
  const shown = [...byPerson].filter(([id]) => chosen === null || id === chosen || !byPerson.has(chosen));
  // If a doctor failed to answer, the text doesn't claim that nothing waits, since his requests
  // may be unknown.
  if (!requests.length)
    return (
      <Empty>
        {rooms.failed.length
          ? t('calendar.waiting.noneKnown', 'Aucune autre demande n’est connue.')
          : t('calendar.waiting.empty', 'Aucune demande n’attend votre réponse.')}
      </Empty>
    );
  return (
    <div className={classes.panes}>
      <nav
        className={classes.persons}
        aria-label={t('calendar.waiting.doctors', 'Médecins')}
        onKeyDown={moveFocus}
      >
        <Title order={3} size="sm">
          {t('calendar.waiting.doctors', 'Médecins')}
        </Title>
        {listed.map(({ id, name, practiceName }) => (
          <NavLink
            key={id}
            component="button"
            label={name}
            description={!isPractice && practiceName}
            active={id === chosen}
            aria-pressed={id === chosen}
            rightSection={byPerson.has(id) && <Badge circle>{byPerson.get(id)!.length}</Badge>}
            onClick={() => setChosen(id === chosen ? null : id)}
          />
        ))}
      </nav>
      <div className={classes.requests}>
        {shown.map(([id, ofPerson]) => {
          // The assertion holds because known covers each group's id. Searching the persons alone
          // would break for a doctor whose persons couldn't be read.
          const { name, practiceName } = known.find((person) => person.id === id)!;
          return (
            <section key={id}>
              <Title order={3} size="sm" mb="xs">
                {name}
                {!isPractice && practiceName && (
                  <Text span c="dimmed" fz="inherit">
                    {' '}
                    · {practiceName}
                  </Text>
                )}
              </Title>
              <PersonRequests requests={ofPerson} />
            </section>
          );
        })}
      </div>
    </div>
  );
}

/** A person's requests are all made to one doctor. */
function PersonRequests({ requests }: { requests: readonly WaitingRequest[] }) {
  // One call covers the whole group. The first request always exists, as a group arises only from
  // a request, and its doctor stands for all of them.
  const families = useFamilies(
    requests.map(({ patientId }) => patientId),
    requests[0]!.doctor,
  );
  return (
    <ul className={classes.cards}>
      {requests.map((request) => (
        <WaitingAppointmentCard key={request.id} request={request} family={families?.[request.patientId]} />
      ))}
    </ul>
  );
}

/** Names each doctor whose requests may be out of date. */
function NotAnswered({ rooms, isAsking, ask }: { rooms: WaitingRooms; isAsking: boolean; ask(): unknown }) {
  // Both hooks come before the early return, because React needs the same hooks to run on every
  // render, whether or not a doctor failed.
  const { t } = useTranslation();
  const nameOf = useDoctorName();
  if (!rooms.failed.length) return null;
  return (
    <Alert color="red" role="alert" mb="md" flex="none">
      <Group justify="space-between" wrap="nowrap">
        <div>
          {rooms.failed.map((doctor) => {
            // A doctor can be both failed and answered: his last answer is kept when a later one
            // fails. If one is found, its time is shown; otherwise his requests can't be displayed
            // at all.
            const known = rooms.answers.find((one) => one.doctor === doctor);
            const name = nameOf(doctor);
            return (
              <Text key={doctor}>
                {known
                  ? t(
                      'calendar.waiting.outdated',
                      'Pas de réponse pour {{name}}. Ses demandes datent du {{time}}.',
                      {
                        name,
                        time: printedMoment(known.askedAt),
                      },
                    )
                  : t(
                      'calendar.waiting.unreachable',
                      'Pas de réponse pour {{name}}. Ses demandes ne peuvent pas être affichées.',
                      { name },
                    )}
              </Text>
            );
          })}
        </div>
        <Button variant="default" loading={isAsking} onClick={() => ask()}>
          {t('ui.retry', 'Réessayer')}
        </Button>
      </Group>
    </Alert>
  );
}
