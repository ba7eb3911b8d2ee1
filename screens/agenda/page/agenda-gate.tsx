/*
 * Decides whether the agenda can be drawn, and if not, offers the step that leads there: switching
 * the server on, setting the agenda up, signing in or asking again. In a window that belongs to a
 * doctor, the registration is checked first and the persons are loaded after it; a window without
 * a doctor goes straight to the persons. The calendar itself comes in as a function, which
 * receives the loaded persons.
 */
import { Alert, Button, Group } from '@mantine/core';
import { type ReactNode, use, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { CalendarPerson } from '#shared/agenda/persons.ts';
import { isAgendaOffline } from '#shared/agenda/status.ts';
import { useAction, useAnswer, WindowDoctor } from '../../data/operations.ts';
import { useDoctorName, useInstallation, usePermission } from '../../shell/context.ts';
import { Answered, Empty } from '../../ui/pages/states.tsx';
import { PasswordPrompt } from '../../users/password-prompt.tsx';
import { AgendaSetup } from '../online/agenda-setup.tsx';
import { usePersons } from '../persons.ts';
import { isLost } from '../practice-persons.ts';

interface Props {
  /** Gets at least one person. */
  children(persons: readonly CalendarPerson[]): ReactNode;
}

/** Shows the agenda once there is one, and otherwise the step that is missing. */
export function AgendaGate(props: Props) {
  // This only creates the element. WithPersons runs, and asks for the persons, once the gate below
  // returns it.
  const content = <WithPersons {...props} />;
  return use(WindowDoctor) ? <RegistrationGate>{content}</RegistrationGate> : content;
}

/** Shows its children once the window's doctor has an agenda. */
export function RegistrationGate({ children }: { children: ReactNode }) {
  const registration = useAnswer('agenda-registration', { openCalendar: true });
  const { isClient, isServer } = useInstallation();
  return (
    <Answered by={registration}>
      {({ offlineAgendaNeedsServer, canChooseAgenda, practiceMode, doctorExternalId, hasSeed }) => {
        // Must come before the check for an offline agenda: that one would let the children
        // through although the server they need is off.
        if (offlineAgendaNeedsServer) return <OfflineAgendaServerOffNotice />;
        // An offline agenda needs no registration. Any other needs both the doctor's external id
        // and the seed; with just one of them the setup is shown.
        if (isAgendaOffline(practiceMode) || (doctorExternalId && hasSeed)) return children;
        // The practice's own agenda can also be chosen by switching the server on.
        return (
          <AgendaSetup canChoose={canChooseAgenda || (practiceMode === 'none' && !isClient && !isServer)} />
        );
      }}
    </Answered>
  );
}

function WithPersons({ children }: Props) {
  const { t } = useTranslation();
  const persons = usePersons();
  const doctorName = useDoctorName();
  const [isSigningIn, setSigningIn] = useState(false);
  // Failures come in two kinds: those isLost recognises, which can be retried, and the rest, which
  // call for a sign-in. With three failures of which one is lost, 3 > 1 makes isStranger true.
  const lost = persons.failed.filter(isLost);
  const isStranger = persons.failed.length > lost.length;
  // What stands in for an empty list: the sign-in if some doctor needs one, else the plain "no
  // persons" text. If doctors were lost this is false, because the alert above already explains
  // the gap.
  const empty = isStranger ? (
    <Empty
      action={
        <Button onClick={() => setSigningIn(true)}>{t('multiDb.enterPassword', 'S’identifier')}</Button>
      }
    >
      {t('calendar.signInFirst', 'Identifiez-vous pour voir l’agenda du cabinet.')}
    </Empty>
  ) : (
    lost.length === 0 && <Empty>{t('calendar.noPersons', 'Personne n’a encore d’agenda ici.')}</Empty>
  );
  return (
    <>
      {lost.length > 0 && (
        <Alert color="red" role="alert" mb="sm" flex="none">
          <Group justify="space-between">
            {t('calendar.notAllAnswered', 'Pas de réponse pour l’agenda de {{doctors}}', {
              doctors: lost.map(({ doctor }) => doctorName(doctor)).join(', '),
            })}
            <Button variant="default" loading={persons.isFetching} onClick={() => persons.refetch()}>
              {t('ui.retry', 'Réessayer')}
            </Button>
          </Group>
        </Alert>
      )}
      <Answered by={persons} empty={empty}>
        {children}
      </Answered>
      {isSigningIn && (
        <PasswordPrompt
          onClose={() => setSigningIn(false)}
          onOpen={() => {
            // Once the prompt reports success, the persons are asked for again, as the failed
            // answers date from before the sign-in.
            setSigningIn(false);
            persons.refetch();
          }}
        />
      )}
    </>
  );
}

function OfflineAgendaServerOffNotice() {
  const { t } = useTranslation();
  const enable = useAction('set-is-server');
  // Without the permission this is false, so the notice stands without a button.
  const button = usePermission('settings.access') && (
    <Button
      data-testid="offline-agenda-enable-server"
      loading={enable.isPending}
      onClick={() => enable.mutate({ value: true })}
    >
      {t('systemPage.keepAgendaHere', 'Tenir l’agenda sur cet ordinateur')}
    </Button>
  );
  return (
    <div data-testid="offline-agenda-server-off">
      <Empty action={button}>
        {t(
          'systemPage.agendaOffline',
          'L’agenda est tenu sur le serveur du cabinet, qui n’est pas activé sur cet ordinateur.',
        )}
      </Empty>
    </div>
  );
}
