/*
 * Builds the doctor's settings page in one of two shapes, depending on whether the agenda is
 * online. Offline, it is the reason cards alone behind the registration gate; online, the same
 * cards become the first section, followed by the profile, the practices and calendar sharing.
 * Reasons gets its store from a hook and Practices makes its own request, so each loads only once
 * it is mounted.
 */
import { Anchor, List } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { Link } from 'react-router';
import { useAnswer } from '../../data/operations.ts';
import { SettingsPage, WorkspacePage } from '../../ui/pages/layouts.tsx';
import { Section } from '../../ui/pages/section.tsx';
import { Answered, Empty } from '../../ui/pages/states.tsx';
import { RegistrationGate } from '../page/agenda-gate.tsx';
import { DoctorProfileSection } from './doctor-profile.tsx';
import { IcsSharingSection } from './ics-sharing.tsx';
import { useIsAgendaOnline } from './online.ts';
import { PracticeInformation } from './practice-page.tsx';
import { AppointmentReasonCards } from './reason-cards.tsx';
import { useDoctorReasons } from './reason-store.ts';

/** The doctor's appointment reasons, and who offers each. Online, also what patients learn about the doctor. */
export function CalendarDoctorSettingsPage() {
  const { t } = useTranslation();
  // Returning early is allowed here because no hook of this component follows; a hook added below
  // would run on some renders and not on others.
  if (!useIsAgendaOnline())
    return (
      <WorkspacePage>
        <RegistrationGate>
          <Reasons isOnline={false} />
        </RegistrationGate>
      </WorkspacePage>
    );
  return (
    <SettingsPage title={t('pages.agendaDoctor', 'Motifs, médecin et cabinet')}>
      <Section title={t('doctorSettings.appointmentReasons', 'Motifs de rendez-vous')} wide="full">
        <Reasons isOnline />
      </Section>
      <Section title={t('doctorSettings.profile', 'Votre profil')}>
        <DoctorProfileSection />
      </Section>
      <Section title={t('doctorSettings.practiceInfo', 'Informations du cabinet')} wide>
        <Practices />
      </Section>
      <Section title={t('calendar.icsSharing.title', 'Partager l’agenda')}>
        <IcsSharingSection />
      </Section>
    </SettingsPage>
  );
}

/**
 * The hook is called inside this component so that the store is used only where the cards are
 * rendered, in the offline case within RegistrationGate.
 */
const Reasons = ({ isOnline }: { isOnline: boolean }) => (
  <AppointmentReasonCards store={useDoctorReasons()} isOnline={isOnline} />
);

/** The first practice is edited here, every practice on its own page. */
function Practices() {
  const { t } = useTranslation();
  const practices = useAnswer('agenda-practices', {});
  const empty = <Empty>{t('doctorSettings.noPractice', 'Aucun cabinet n’est encore inscrit.')}</Empty>;
  // The marks on first count on the empty state being shown for an empty list. The first practice
  // is put back in front of the others, so it gets a link as well. One with id 12 and no name is
  // listed as "#12".
  return (
    <Answered by={practices} empty={empty}>
      {([first, ...others]) => (
        <>
          <PracticeInformation practice={first!} />
          <List listStyleType="none">
            {[first!, ...others].map(({ id, practiceName }) => (
              <List.Item key={id}>
                <Anchor component={Link} to={`/settings/practice-settings/${id}`}>
                  {t('doctorSettings.practicePage', 'Motifs et spécialités : {{name}}', {
                    name: practiceName || `#${id}`,
                  })}
                </Anchor>
              </List.Item>
            ))}
          </List>
        </>
      )}
    </Answered>
  );
}
