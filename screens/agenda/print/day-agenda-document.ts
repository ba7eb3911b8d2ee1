/*
 * Builds one person's day as an HTML page, returned as a string. The entries are cut to the day
 * and sorted, then feed a line of statistics and a table whose columns follow the print options.
 * Markup is composed from nested `html` templates; `raw` is kept for the stylesheet and fixed
 * tags, so an appointment's text goes in as a template value. The statistics, the gaps and the
 * time cells take an entry's end from the same helper and therefore agree.
 */
import i18next from 'i18next';
import type { Appointment } from '#shared/agenda/appointment.ts';
import { intervalOn, minutesBetween, timeOf, timeRangeOf, timesOn } from '#shared/agenda/grid/wall-clock.ts';
import { localDay, printedDay } from '#shared/dates.ts';
import { type Html, html, lines, raw } from '#shared/documents/html.ts';
import { joined } from '#shared/documents/people.ts';
import { shownIdentity } from '#shared/patients/card.ts';
import { isGeneratedMatricule, shownMatricule } from '#shared/patients/matricule.ts';
import { appointmentFacts } from '../appointment-facts.ts';
import { longDay } from '../day-texts.ts';
import { dayAgendaPrintStyles } from './day-agenda-styles.ts';
import type { DayAgendaPrintOptions as Options } from './print-options.ts';

/**
 * i18next binds its methods, so `t` works when taken off the object. It uses the language that is
 * current at each call.
 */
const { t } = i18next;

export interface DayList {
  /**
   * In the form YYYY-MM-DD: the age is worked out by cutting the year and the month with the day
   * out of it by position.
   */
  day: string;
  /** The day's appointments and notes. One of several days is printed with its part of this day. */
  entries: readonly Appointment[];
  personName: string;
  /** Only the online agenda names it. */
  practiceName: string | null | undefined;
  /** The practice's address and telephone, in one line. */
  practiceDetails: string;
  /** Says how old the list is, if the online agenda didn't answer. */
  copyNote: string | null;
  options: Options;
}

/** One person's day as an HTML page for A4. */
export function buildDayAgendaDocument(list: DayList): string {
  const { day, personName, practiceName, practiceDetails, options } = list;
  // The spread copies each entry, so the caller's objects keep their real times. Cutting comes
  // before sorting, and everything below relies on both: the statistics take the first entry's
  // start, and the gaps need rising starts.
  const entries = list.entries
    .map((entry) => ({ ...entry, ...timesOn(day, intervalOn(day, entry)) }))
    .sort((a, b) => Date.parse(a.startAt) - Date.parse(b.startAt));
  const title = t('calendar.printDay.documentTitle', 'Agenda');
  // The moment at which the page is built, which may be earlier than the moment it is printed.
  const printedAt = `${printedDay(localDay())} ${timeOf(new Date().toISOString())}`;
  return String(html`<!doctype html>
<html lang="${i18next.language}">
<head>
<meta charset="utf-8">
<title>${title} — ${longDay(day)}</title>
<style>${raw(dayAgendaPrintStyles(options.compact))}</style>
</head>
<body>
<header>
  <div><p class="kicker">${title}</p><h1>${longDay(day)}</h1></div>
  <div class="practice"><b>${personName}</b><p class="practice-name">${practiceName}</p><p>${practiceDetails}</p></div>
</header>
<p class="statistics">${statistics(entries.filter((entry) => !appointmentFacts(entry).isNote))}${list.copyNote && html`<b>${list.copyNote}</b>`}</p>
${entries.length ? buildDayAgendaTable(entries, list) : html`<p class="empty">${t('calendar.printDay.empty', 'Aucun rendez-vous')}</p>`}
<footer>
  <span>${t('calendar.printDay.printedAt', 'Imprimé le')} ${printedAt}</span>
  <span>${t('calendar.printDay.confidential', 'Document confidentiel — données de santé')}</span>
</footer>
</body>
</html>`);
}

/**
 * Expects appointments sorted by start, with the notes already taken out.
 */
function statistics(appointments: readonly Appointment[]): Html {
  const noun = t('calendar.printDay.appointmentsCount', {
    count: appointments.length,
    defaultValue_one: 'rendez-vous',
    defaultValue_other: 'rendez-vous',
  });
  const count = html`<span><b>${appointments.length}</b> ${noun}</span>`;
  // An empty day shows the count alone. The `reduce` below has no initial value and would throw on
  // an empty list.
  if (!appointments[0]) return count;
  // The latest end, which need not be that of the last appointment: 09:00–11:00 followed by
  // 09:30–10:00 ends at 11:00.
  const endAt = appointments.map(endOf).reduce(later);
  // Overlapping appointments count in full. The two above make 120 + 30 = 150 minutes, "2 h 30",
  // within a range of two hours.
  const minutes = appointments.reduce((sum, each) => sum + minutesBetween(each.startAt, endOf(each)), 0);
  return html`${count}<span><b>${timeRangeOf({ startAt: appointments[0].startAt, endAt })}</b></span>
    <span><b>${formatDurationText(minutes)}</b> ${t('calendar.printDay.bookedTime', 'planifiées')}</span>`;
}

interface Column {
  heading: string;
  /** Its share of the width that the box and the time leave. */
  share: number;
  /**
   * Gets the whole list too, since cells depend on the options and the age on the printed day.
   */
  cell(appointment: Appointment, list: DayList): Html;
}

function buildDayAgendaTable(entries: readonly Appointment[], list: DayList): Html {
  const { options } = list;
  const columns = [
    options.showPatient && {
      heading: t('calendar.printDay.columnPatient', 'Patient'),
      share: 4,
      cell: patientCell,
    },
    options.showReason && {
      heading: t('calendar.printDay.columnReason', 'Motif'),
      share: 3,
      cell: reasonCell,
    },
    (options.showInternalNotes || options.showPatientNotes) && {
      heading: t('calendar.printDay.columnNotes', 'Notes'),
      share: 4,
      cell: notesCell,
    },
  ].filter((column): column is Column => column !== false);
  // Widths in millimetres of the box, if it is shown, and of the time. They must stand in the
  // order in which the cells are written.
  const fixed = options.showCheckbox ? [7, 22] : [22];
  // With the box and all three columns, 190 − 29 = 161 mm are split into 11 shares of about 14.6
  // mm: 58.5 for the patient, 43.9 for the reason and 58.5 for the notes. Without columns the
  // division gives Infinity, but no width is then made from it.
  const perShare = (190 - sum(fixed)) / sum(columns.map(({ share }) => share));
  const widths = [...fixed, ...columns.map(({ share }) => share * perShare)];

  let busyUntil: string | undefined;
  const rows = entries.map((entry, index) => {
    // Must run before `busyUntil` takes in this entry, as the gap lies between the earlier entries
    // and this one. The first entry has nothing before it and gets no gap.
    const free = options.showGaps && busyUntil && gapRow(busyUntil, entry.startAt, widths.length);
    // The latest end so far: the time after a short appointment within a long one isn't free.
    busyUntil = later(busyUntil ?? entry.startAt, endOf(entry));
    const { isNote, noteType, noteText } = appointmentFacts(entry);
    // A note has no patient or reason, so one cell spans all the content columns. With none chosen
    // it still spans one, and the note keeps its place.
    const cells = isNote
      ? html`<td colspan="${columns.length || 1}"><b>${noteType ?? t('calendar.printDay.note', 'Note')}</b>
          ${options.showInternalNotes && html`<p>${lines(noteText)}</p>`}</td>`
      : columns.map(({ cell }) => html`<td>${cell(entry, list)}</td>`);
    // A note gets the cell without the box, so that its time stays under the right heading.
    const box = options.showCheckbox && html`<td>${!isNote && raw('<span class="box"></span>')}</td>`;
    return html`${free}<tr class="${index % 2 ? 'shaded' : ''}">${box}${timeCell(entry, options)}${cells}</tr>\n`;
  });
  return html`<table>
<colgroup>${widths.map((width) => html`<col style="width: ${width.toFixed(1)}mm">`)}</colgroup>
<thead><tr>${options.showCheckbox && raw('<th></th>')}<th>${t('calendar.printDay.columnTime', 'Heure')}</th>${columns.map(({ heading }) => html`<th>${heading}</th>`)}</tr></thead>
<tbody>${rows}</tbody>
</table>`;
}

/**
 * Overlapping entries give a negative length, so the limit of 10 minutes leaves them out along
 * with the short pauses. After 10:00, a start at 10:05 adds no row and one at 10:10 does.
 */
function gapRow(startAt: string, endAt: string, columns: number): Html | false {
  const minutes = minutesBetween(startAt, endAt);
  const text = `${t('calendar.printDay.free', 'Libre')} · ${timeRangeOf({ startAt, endAt })} (${formatDurationText(minutes)})`;
  return minutes >= 10 && html`<tr class="gap"><td colspan="${columns}">${text}</td></tr>`;
}

function timeCell(entry: Appointment, { compact }: Options): Html {
  const { colour, isNote } = appointmentFacts(entry);
  const length = formatDurationText(minutesBetween(entry.startAt, endOf(entry)));
  return html`<td class="time" style="border-left-color: ${colour ?? (isNote ? '#f59e0b' : '#94a3b8')}">
    <b>${timeOf(entry.startAt)}</b><p>${timeOf(endOf(entry))}</p>${!compact && html`<small>${length}</small>`}</td>`;
}

function patientCell(appointment: Appointment, { day, options }: DayList): Html {
  const facts = appointmentFacts(appointment);
  const { patientMatricule: matricule, patientBirthDate } = appointment;
  const { birth_date: birthDate } = shownIdentity({ matricule, birth_date: patientBirthDate });
  // A generated matricule is left out when the birth date option is on, and printed when it is
  // off.
  const details = joined(
    ' · ',
    options.showBirthDate ? birthText(birthDate, day) : null,
    options.showMatricule && !(options.showBirthDate && isGeneratedMatricule(matricule))
      ? shownMatricule(matricule)
      : null,
  );
  const phone = options.showPhone ? facts.phone : null;
  // The compact form puts the details and the phone on one line and leaves out the address, even
  // if that option is ticked.
  const below = options.compact
    ? html`<p>${joined(' · ', details, phone)}</p>`
    : html`<p>${details}</p><p class="phone">${phone}</p><p>${options.showAddress && facts.address}</p>`;
  return html`<b class="name">${facts.title}</b><div class="details">${below}</div>`;
}

function reasonCell(appointment: Appointment): Html {
  const badge = appointment.isInWaitingRoom && t('calendar.printDay.waitingRoom', 'Salle d’attente');
  return html`${appointmentFacts(appointment).reason}${badge && html` <span class="badge">${badge}</span>`}`;
}

function notesCell(appointment: Appointment, { options }: DayList): Html {
  const { doctorNote, patientNote } = appointmentFacts(appointment);
  // Gives back the empty value itself when there is no text, so that a label is never printed
  // alone.
  const note = (label: string, text: string | null) =>
    text && html`<p><small>${label}</small> ${lines(text)}</p>`;
  return html`${options.showInternalNotes && note(t('calendar.printDay.internalNote', 'Interne'), doctorNote)}
    ${options.showPatientNotes && note(t('calendar.printDay.patientNote', 'Patient'), patientNote)}`;
}

/** "15/03/1985 (41 ans)", on the printed day. */
function birthText(birthDate: string | null, day: string): string | null {
  // Only the date part counts, so a value with a time after it works too. One that `printedDay`
  // can't print gives no text at all.
  const born = birthDate?.slice(0, 10);
  if (!born || !printedDay(born)) return null;
  // Takes a year off before the birthday. For someone born on 1985-03-15, a page for 2026-03-14
  // gives 41 − 1 = 40, as '03-14' sorts before '03-15'; a day later it gives 41.
  const age = Number(day.slice(0, 4)) - Number(born.slice(0, 4)) - (day.slice(5) < born.slice(5) ? 1 : 0);
  const years = t('calendar.printDay.yearsSuffix', {
    count: age,
    defaultValue_one: 'an',
    defaultValue_other: 'ans',
  });
  return `${printedDay(born)} (${age} ${years})`;
}

/** "45 min", "1 h", "1 h 05" */
function formatDurationText(minutes: number): string {
  if (minutes < 60) return `${minutes} ${t('calendar.printDay.minutesShort', 'min')}`;
  // The minutes are padded to two digits and dropped at a full hour: 65 gives "1 h 05" and 60
  // gives "1 h".
  const rest = minutes % 60 ? String(minutes % 60).padStart(2, '0') : null;
  return joined(' ', Math.floor(minutes / 60), t('calendar.printDay.hoursShort', 'h'), rest);
}

/** An entry without a usable end counts as half an hour. */
const endOf = ({ startAt, endAt }: Appointment) =>
  minutesBetween(startAt, endAt) > 0 ? endAt : new Date(Date.parse(startAt) + 30 * 60_000).toISOString();

/**
 * Compares instants and not text, so differently written times are ordered correctly too.
 */
const later = (one: string, other: string) => (Date.parse(one) > Date.parse(other) ? one : other);
const sum = (values: readonly number[]) => values.reduce((all, value) => all + value, 0);
