import { memo, type Ref, useEffect, useLayoutEffect, useState } from 'react';
import { createPortal } from 'react-dom';
import { useTranslation } from 'react-i18next';
import { useLocation, useNavigate, useNavigationType } from 'react-router';
import type { CalendarPerson } from '#shared/agenda/persons.ts';
import type { InvoiceStepState } from '#shared/billing/invoices/invoice-steps.ts';
import { SlotContent, Slots } from '../../shell/extensions.tsx';
import { WorkspacePage } from '../../ui/pages/layouts.tsx';
import { Loading } from '../../ui/pages/states.tsx';
import { useToday } from '../../ui/today.ts';
import type { ChosenPatient } from '../editor/editor-values.ts';
import { calendarOverlays } from '../extension-points.ts';
import { AgendaCalendar } from '../grid/agenda-calendar.tsx';
import { OwnAgendaOffer, useQueueMode } from '../ics/queue-mode.tsx';
import { useShownPersons } from '../persons.ts';
import { useAgendaView, useViewSlice } from '../view-store.ts';
import { AgendaGate } from './agenda-gate.tsx';
import { CalendarHeader } from './calendar-header.tsx';
import classes from './page.module.css';
import { ReadOnlyEventModal, useReadOnlyAgendas } from './read-only.tsx';
import { useSavedView } from './saved-view.ts';
import { Sidebar } from './sidebar.tsx';

const dayList = {
  load: async () => (await import('../print/day-agenda-print-modal.tsx')).DayAgendaPrintModal,
};
const editor = { load: async () => (await import('../editor/appointment-editor.tsx')).AppointmentEditor };
const queue = { load: async () => (await import('../queue/queue-view.tsx')).CalendarQueueView };
const icsQueue = { load: async () => (await import('../ics/ics-queue.tsx')).IcsQueue };
const visits = { load: async () => (await import('./visit-history-panel.tsx')).PatientVisitHistoryPanel };

/** The agenda: the header, the sidebar, and the calendars of the shown persons. */
export function CalendarPage() {
  const { t } = useTranslation();
  const isRestored = useSavedView();
  const { shows, modeSwitch } = useQueueMode();
  const [foot, setFoot] = useState<HTMLElement | null>(null);
  useCalendarReturn();
  useReturnToToday();
  return (
    <WorkspacePage isCompact title={t('pages.calendar', 'Agenda')}>
      {shows === 'lite' && <SlotContent slot={icsQueue} props={{}} />}
      {shows === 'offer' && <OwnAgendaOffer />}
      {shows === 'full' && (
        <AgendaGate>
          {(persons) => (isRestored ? <Agenda persons={persons} sidebarFoot={setFoot} /> : <Loading />)}
        </AgendaGate>
      )}
      <Slots point={calendarOverlays} props={{}} />
      {/* In the same corner without the sidebar, which may be hidden or wait for a sign-in. */}
      {foot ? createPortal(modeSwitch, foot) : modeSwitch}
    </WorkspacePage>
  );
}

/** After an invoice from the queue, shows that queue again, even if the window was reloaded in between. */
function useCalendarReturn(): void {
  const agenda = useAgendaView();
  const calendarReturn = (useLocation().state as InvoiceStepState | null)?.calendarReturn;
  useLayoutEffect(() => {
    if (!calendarReturn) return;
    if (agenda.state.panel !== 'queue') agenda.showQueue();
    agenda.set({ selectedPersonId: Number(calendarReturn.selectedPersonId), isRestored: true });
  }, [agenda, calendarReturn]);
}

/** "Agenda" on the rail shows today again after a look at a past day, and so does a window that stays open overnight. */
function useReturnToToday(): void {
  const agenda = useAgendaView();
  const today = useToday();
  const { key, state } = useLocation();
  const isWayBack = useNavigationType() === 'POP' || !!state?.calendarReturn;
  useLayoutEffect(() => agenda.leavePast(isWayBack), [agenda, key, today]);
}

/** Opens the editor for the patient whose record led here, once. */
function useBookingFromRecord(person: CalendarPerson): void {
  const agenda = useAgendaView();
  const navigate = useNavigate();
  const patient: ChosenPatient | undefined = useLocation().state?.bookedPatient;
  useEffect(() => {
    if (!patient) return;
    void navigate('/calendar', { replace: true });
    agenda.book(person, { patient });
  }, [patient]);
}

interface AgendaProps {
  persons: readonly CalendarPerson[];
  sidebarFoot: Ref<HTMLDivElement>;
}

/** Not drawn again when the page learns where the sidebar's foot is. */
const Agenda = memo(function Agenda({ persons, sidebarFoot }: AgendaProps) {
  const { shown, selected } = useShownPersons(persons);
  const isSidebarShown = useViewSlice((state) => state.isSidebarShown);
  const isQueue = useViewSlice((state) => state.panel === 'queue');
  const printing = useViewSlice((state) => state.printing);
  const history = useViewSlice((state) => state.history);
  useReadOnlyAgendas(persons);
  useBookingFromRecord(selected);
  return (
    <>
      <CalendarHeader {...{ shown, selected }} />
      <div className={classes.body}>
        {isSidebarShown && <Sidebar persons={persons} selected={selected} foot={sidebarFoot} />}
        {isQueue ? (
          <SlotContent slot={queue} props={{ persons: shown }} />
        ) : (
          <AgendaCalendar persons={shown} />
        )}
        {history && <SlotContent slot={visits} props={{ patient: history, persons }} />}
      </div>
      {/* Loaded right after the page, so that the first letters of a caller's name aren't lost. */}
      <SlotContent slot={editor} props={{ persons }} />
      <ReadOnlyEventModal />
      {printing && <SlotContent slot={dayList} props={printing} />}
    </>
  );
});
