/*
 * Draws the bar above the agenda and turns its controls into changes of the view store: the day,
 * the view, the zoom, the sidebar, the queue and new appointments. It keeps almost nothing itself;
 * what it shows is derived from the store on each render. Keyboard shortcuts have no table of
 * their own: a control declares its key in `aria-keyshortcuts`, and one listener finds and clicks
 * it. A control that isn't drawn therefore has no shortcut either.
 */
import { ActionIcon, Button, Menu, Tooltip } from '@mantine/core';
import {
  type Icon,
  IconChevronLeft,
  IconChevronRight,
  IconHistory,
  IconLayoutSidebar,
  IconPlus,
  IconZoomIn,
  IconZoomOut,
} from '@tabler/icons-react';
import { use, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { visibleDays } from '#shared/agenda/grid/periods.ts';
import type { CalendarPerson } from '#shared/agenda/persons.ts';
import { WindowDoctor } from '../../data/operations.ts';
import { text } from '../../data/text.ts';
import { SegmentedControl } from '../../ui/forms/segmented-control.tsx';
import { daysText, monthText, shortDay } from '../day-texts.ts';
import { useAgendaView, useShownDay, useViewSlice, zoomLevels } from '../view-store.ts';
import { WaitingRoomButton } from '../waiting/waiting-room-button.tsx';
import classes from './page.module.css';
import { PatientSearch } from './patient-search.tsx';
import { ReadOnlyChip } from './read-only.tsx';
import { RecentPatientsModal } from './recent-patients-modal.tsx';

/** Each choice of view, and what it sets in the view store. */
const viewChoices = [
  { value: 'day', label: text('calendar.viewSelector.day', 'Jour'), sets: { view: 'day' } },
  {
    value: 'week',
    label: text('calendar.viewSelector.week', 'Semaine'),
    sets: { view: 'week', showWeekends: false },
  },
  {
    value: 'week-with-weekends',
    label: text('calendar.viewSelector.weekWithWeekends', '7 jours'),
    sets: { view: 'week', showWeekends: true },
  },
  { value: 'month', label: text('calendar.viewSelector.month', 'Mois'), sets: { view: 'month' } },
  { value: 'queue', label: text('calendar.viewSelector.queue', 'File'), sets: {} },
] as const;

/**
 * The shown persons decide what can be searched and booked; the selected one is only the starting
 * point in the menu for a new appointment.
 */
interface Props {
  shown: readonly CalendarPerson[];
  selected: CalendarPerson;
}

/** Navigation, the choice of view, the patient search and the new appointment. */
export function CalendarHeader({ shown, selected }: Props) {
  const { t } = useTranslation();
  const agenda = useAgendaView();
  const {
    panel,
    showWeekends,
    zoom,
    isSidebarShown,
    readOnly,
    view: calendarView,
  } = useViewSlice((state) => state);
  const day = useShownDay();
  const isQueue = panel === 'queue';
  // The queue counts as a day view, whatever view the store holds. With 'month' in the store and
  // the queue open, the period is still written as a single day.
  const view = isQueue ? 'day' : calendarView;
  // Must give one of the values in viewChoices. The store keeps the week and its weekends apart,
  // so 'week' with showWeekends true becomes 'week-with-weekends'; showWeekends has no effect on
  // the other views.
  const calendarChoice = view === 'week' && showWeekends ? 'week-with-weekends' : view;
  // readOnly has an entry just for doctors whose agenda can't be changed, so a missing entry means
  // writable. If nobody is left, the button for a new appointment disappears, and the N key with
  // it.
  const writable = shown.filter(({ doctorCode }) => !readOnly[doctorCode]);
  const [isRecentOpen, setRecentOpen] = useState(false);
  const header = useRef<HTMLDivElement>(null);
  // The ref limits the search for a shortcut's control to this header, so an `aria-keyshortcuts`
  // elsewhere on the page is not pressed.
  useShortcuts(header);

  // Used for the week alone, whose first and last day make up the period. Whether that range
  // reaches into the weekend depends on showWeekends.
  const days = visibleDays(view, day, showWeekends);
  const period =
    view === 'week'
      ? daysText({ first: days[0]!, last: days.at(-1)! })
      : (view === 'day' ? shortDay : monthText)(day);
  return (
    <div ref={header} className={classes.header}>
      <IconButton
        icon={IconLayoutSidebar}
        label={
          isSidebarShown
            ? t('calendar.hideSidebar', 'Masquer le panneau')
            : t('calendar.showSidebar', 'Afficher le panneau')
        }
        onClick={() => agenda.set({ isSidebarShown: !isSidebarShown })}
      />
      <Button variant="default" aria-keyshortcuts="T" title="T" onClick={() => agenda.goToToday()}>
        {t('calendar.today', 'Aujourd’hui')}
      </Button>
      <ActionIcon.Group>
        <IconButton
          icon={IconChevronLeft}
          label={t('calendar.previous', 'Précédent')}
          hotkey="PageUp"
          onClick={() => agenda.step(-1)}
        />
        <IconButton
          icon={IconChevronRight}
          label={t('calendar.next', 'Suivant')}
          hotkey="PageDown"
          onClick={() => agenda.step(1)}
        />
      </ActionIcon.Group>
      <div className={classes.period} aria-live="polite" data-period>
        {period}
      </div>
      {view !== 'month' && !isQueue && (
        <ActionIcon.Group>
          <IconButton
            icon={IconZoomOut}
            label={t('calendar.zoomOut', 'Resserrer les heures')}
            disabled={zoom === 0}
            onClick={() => agenda.set({ zoom: zoom - 1 })}
          />
          <IconButton
            icon={IconZoomIn}
            label={t('calendar.zoomIn', 'Agrandir les heures')}
            disabled={zoom === zoomLevels.length - 1}
            onClick={() => agenda.set({ zoom: zoom + 1 })}
          />
        </ActionIcon.Group>
      )}
      <SegmentedControl
        className={classes.views}
        aria-label={t('calendar.viewSelector.label', 'Vue')}
        data={viewChoices.map(({ value, label }) => ({ value, label: t(label.key, label.french) }))}
        value={isQueue ? 'queue' : calendarChoice}
        onChange={(chosen) =>
          chosen === 'queue'
            ? agenda.showQueue()
            : agenda.set({ panel: 'schedule', ...viewChoices.find(({ value }) => value === chosen)!.sets })
        }
      />
      {/* Nobody can be answered while the service is away. */}
      <WaitingRoomButton
        isHidden={shown.every(({ doctorCode }) => readOnly[doctorCode]?.reason === 'copy')}
      />
      <PatientSearch shown={shown} />
      <IconButton
        icon={IconHistory}
        label={t('calendar.recentPatients.title', 'Patients récents')}
        onClick={() => setRecentOpen(true)}
      />
      <ReadOnlyChip shown={shown} />
      {writable.length > 0 && <NewAppointment persons={writable} selected={selected} />}
      {isRecentOpen && <RecentPatientsModal onClose={() => setRecentOpen(false)} />}
    </div>
  );
}

/** With several persons shown, it first asks for whom, starting with the selected one. */
function NewAppointment({
  persons,
  selected,
}: {
  persons: readonly CalendarPerson[];
  selected: CalendarPerson;
}) {
  const { t } = useTranslation();
  // A window without a doctor of its own stands for the whole practice. Only in a doctor's window
  // does the menu add the practice name to a person, where there is one.
  const isPractice = use(WindowDoctor) === undefined;
  const agenda = useAgendaView();
  // The handler is optional because the button has two uses: with one person it books directly,
  // and as the menu's target it gets its click handler from Menu.Target. Both carry the N
  // shortcut, so the key books or opens the menu accordingly.
  const button = (onClick?: () => void) => (
    <Button
      leftSection={<IconPlus size={16} />}
      aria-keyshortcuts="N"
      title="N"
      data-new-appointment
      onClick={onClick}
    >
      {t('calendar.newAppointment', 'Rendez-vous')}
    </Button>
  );
  // The list is never empty here, as the header draws this component only when someone is
  // writable.
  if (persons.length === 1) return button(() => agenda.book(persons[0]!));
  // The selected person gets the initial focus, so Enter is enough to book for them. The
  // comparison is by identity, and if the selected person is read-only and so not in the list, no
  // item is marked.
  return (
    <Menu position="bottom-end" withInitialFocusPlaceholder={false} returnFocus={false}>
      <Menu.Target>{button()}</Menu.Target>
      <Menu.Dropdown>
        {persons.map((person) => (
          <Menu.Item
            key={person.id}
            data-autofocus={person === selected || undefined}
            onClick={() => agenda.book(person)}
          >
            {person.name}
            {!isPractice && person.practiceName && ` (${person.practiceName})`}
          </Menu.Item>
        ))}
      </Menu.Dropdown>
    </Menu>
  );
}

/**
 * The label serves both as tooltip and as accessible name, since the button shows just an icon.
 * The hotkey becomes `aria-keyshortcuts`, which is all useShortcuts needs to find the button; the
 * remaining props go to the ActionIcon unchanged.
 */
function IconButton({
  icon: Sign,
  label,
  hotkey,
  ...button
}: {
  icon: Icon;
  label: string;
  hotkey?: string;
  disabled?: boolean;
  onClick(): void;
}) {
  return (
    <Tooltip label={label}>
      <ActionIcon aria-label={label} aria-keyshortcuts={hotkey} className={classes.iconButton} {...button}>
        <Sign size={18} />
      </ActionIcon>
    </Tooltip>
  );
}

/** A key presses the header's control that names it in `aria-keyshortcuts`, unless the user is typing or in a dialog. */
function useShortcuts(header: { current: HTMLElement | null }): void {
  useEffect(() => {
    const press = (event: KeyboardEvent) => {
      // Combinations such as Ctrl+N belong to the browser or the system, and a prevented event has
      // already been handled elsewhere. Shift is let through, because on some keyboard layouts "/"
      // can't be typed without it.
      if (event.ctrlKey || event.metaKey || event.altKey || event.defaultPrevented) return;
      // Radio inputs are exempt, as nobody types into them: shortcuts keep working while one has
      // the focus. Keys pressed inside an open menu are left to that menu.
      if (
        (event.target as Element).closest('input:not([type=radio]), textarea, [contenteditable], [role=menu]')
      )
        return;
      // Searches the whole document, because a dialog may be open while the focus is outside it.
      if (document.querySelector('[role=dialog]')) return;
      // The "i" flag ignores case: pressing n looks for `[aria-keyshortcuts="n" i]`, which matches
      // "N". CSS.escape is needed because a key such as the quotation mark would otherwise end the
      // attribute value and make the selector invalid.
      const control = header.current?.querySelector<HTMLElement>(
        `[aria-keyshortcuts="${CSS.escape(event.key)}" i]`,
      );
      if (!control) return;
      // Done only once a control is found, so other keys keep their normal effect. Without it, "/"
      // would also be typed into the search field that gets the focus below, and PageDown would
      // scroll as well.
      event.preventDefault();
      // A scripted click doesn't move the focus, and the search field needs it for typing.
      control.focus();
      control.click();
    };
    // Listens on the window, so that the keys work wherever the focus is on the page.
    window.addEventListener('keydown', press);
    return () => window.removeEventListener('keydown', press);
  }, [header]);
}
