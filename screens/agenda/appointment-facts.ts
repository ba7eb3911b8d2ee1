/*
 * Turns an appointment or a note into the words, colours and icon that the agenda's views draw. A
 * table holds the look of each status, and `appointmentFacts` joins it with the entry's own
 * fields, where blank texts become null. Labels stay untranslated in the module and are translated
 * on use, through a cache shared by all entries.
 */
import {
  type Icon,
  IconCash,
  IconCheck,
  IconHourglass,
  IconStethoscope,
  IconUserX,
} from '@tabler/icons-react';
import i18next from 'i18next';
import { type AppointmentStatus, agendaEventTitle } from '#shared/agenda/appointment.ts';
import { reasonDisplayText } from '#shared/agenda/reasons.ts';
import { joined } from '#shared/documents/people.ts';
import { type Text, text } from '../data/text.ts';
import type { MarkedAppointment } from './appointments.ts';

/** Each status's name and colour. Those with an icon stand out in the grid. */
export const statusLooks: Record<AppointmentStatus, { label: Text; colour: string; icon?: Icon }> = {
  approved: { label: text('calendar.status.approved', 'Confirmé'), colour: 'petrol' },
  waiting: { label: text('calendar.status.waiting', 'À confirmer'), colour: 'yellow', icon: IconHourglass },
  in_progress: {
    label: text('calendar.status.inProgress', 'En consultation'),
    colour: 'blue',
    icon: IconStethoscope,
  },
  paying: { label: text('calendar.status.paying', 'Au paiement'), colour: 'orange', icon: IconCash },
  finished: { label: text('calendar.status.finished', 'Terminé'), colour: 'green', icon: IconCheck },
  no_show: { label: text('calendar.status.noShow', 'Pas venu'), colour: 'red', icon: IconUserX },
  cancelled: { label: text('calendar.status.cancelled', 'Annulé'), colour: 'gray' },
  rejected: { label: text('calendar.status.rejected', 'Annulé'), colour: 'gray' },
  busy: { label: text('calendar.status.busy', 'Occupé'), colour: 'gray' },
};

/** What every view says of an appointment or a note, in the user's language. What is blank is null. */
export function appointmentFacts(entry: MarkedAppointment) {
  // Read anew at each call, so facts that were kept from before a change of language stay in the
  // old one.
  const { language } = i18next;
  const isNote = entry.appointmentType === 'note';
  const isDoctena = entry.appointmentType === 'doctena';
  // A status that the table lacks at run time looks like an approved one, though `status` still
  // returns it unchanged.
  const { label, colour, icon } = statusLooks[entry.appointmentStatus] ?? statusLooks.approved;
  // Spaces join the parts of each half, and a comma joins the halves. An empty result becomes null
  // below.
  const address = joined(
    ', ',
    joined(' ', entry.patientStreet, entry.patientHouseNumber),
    joined(' ', entry.patientPostalCode, entry.patientCity),
  );
  // A Doctena entry falls back to the ordinary reason if its own is blank, but its patient note
  // has no such fallback. A note never gets a first-visit badge, whatever its marks say.
  return {
    isNote,
    title: agendaEventTitle(entry, language),
    reason:
      (isDoctena && trimmed(entry.doctenaReasonName)) ||
      reasonDisplayText(entry.reasonName, language) ||
      null,
    /** Safe to put into a style. */
    colour: entry.eventColor?.trim().match(safeColour)?.[0] ?? null,
    status: entry.appointmentStatus,
    statusLabel: said(label),
    statusColour: colour,
    StatusIcon: icon,
    firstVisit: isNote ? null : firstVisitOf(entry),
    phone: trimmed(entry.patientPhone),
    address: address || null,
    doctorNote: trimmed(entry.doctorNote),
    patientNote: trimmed(isDoctena ? entry.doctenaPatientNote : entry.patientNote),
    noteText: trimmed(entry.noteText),
    noteType: trimmed(entry.noteTypeName),
  };
}

/**
 * Kept as key and French text, since the language may change after the module has loaded.
 */
const newPatient = text('calendar.newPatient.badge', 'Nouveau patient');
const newToDoctor = text('calendar.newPatient.newToDoctor', 'Première visite chez ce médecin');

/**
 * One badge at most: with both marks set, the new patient wins. Marks that are null or haven't
 * arrived give none.
 */
export function firstVisitOf({
  isNewPatient,
  isNewToDoctor,
}: {
  isNewPatient?: boolean | null;
  isNewToDoctor?: boolean | null;
}) {
  if (isNewPatient) return { label: said(newPatient), colour: 'grape' };
  return isNewToDoctor ? { label: said(newToDoctor), colour: 'orange' } : null;
}

const translated = new Map<string, string>();

/** Cached, because translating a label takes longer than drawing its entry. */
function said({ key, french }: Text): string {
  // The language is part of the id, so after a switch the same key is translated again instead of
  // returning the old words.
  const id = i18next.language + key;
  if (!translated.has(id)) translated.set(id, i18next.t(key, french));
  return translated.get(id)!;
}

/**
 * Anchored at both ends, so the whole value must fit: "#1e90ff", "rgb(0, 0, 0)" and "teal" pass,
 * while "red;top:0" gives null. A plain word passes even if it names no colour.
 */
const safeColour = /^(#[\da-f]{3,8}|rgba?\([\d\s.,%]+\)|[a-z]+)$/i;
const trimmed = (value: string | null) => value?.trim() || null;
