/*
 * Mounts the same invitation view for one doctor or for the whole practice, with the doctor taken
 * from the window's context.
 */
import { use } from 'react';
import { WindowDoctor } from '../../data/operations.ts';
import { OnlineAgendaOnly } from '../online-agenda-only.tsx';
import { InvitePatientsView } from './invite-view.tsx';

export function InvitePatientsPage() {
  const doctor = use(WindowDoctor);
  // Another doctor means another key, so React starts the view afresh and no marks or filters
  // carry over.
  return (
    <OnlineAgendaOnly>
      <InvitePatientsView key={doctor} isPractice={false} doctor={doctor} />
    </OnlineAgendaOnly>
  );
}

export const PracticeInvitePatientsPage = () => <InvitePatientsView isPractice doctor={use(WindowDoctor)} />;
