import type { TranslatedText } from './reasons.ts';

/** What the online agenda adds to a person. An offline agenda has none of these fields. */
export interface OnlinePerson {
  practiceId: number;
  practiceName: string | null;
  /** Whether patients find the person in the patient app, with which reason, and until which day they may book. */
  isSearchable: boolean;
  searchReasonId: number | null;
  bookingAllowedUntilDate: string | null;
  message: TranslatedText;
  doctenaPracticeId: number | null;
  doctenaCalendarId: number | null;
  /** The key itself never leaves the back end. */
  hasDoctenaKey: boolean;
}

/** A column of the agenda: a doctor, an assistant or a room. */
export interface CalendarPerson extends Partial<OnlinePerson> {
  /** Unique in the whole practice. */
  id: number;
  /** The id that the person had before the agenda moved online. */
  formerId?: number;
  name: string;
  /** The doctor whose agenda holds the person. Every call about the person must go to this doctor. */
  doctorCode: string;
  /** 1 is a doctor, 2 an assistant. */
  role: 1 | 2;
  /** Whether the person can hold the first, or the second, of two linked appointments. */
  isSelectableAsParent: boolean;
  isSelectableAsChild: boolean;
  showSchoolHolidays: boolean;
}

/** Whether appointments of the person can also be booked at Doctena, the outside booking platform. */
export const hasDoctenaCalendar = (person: CalendarPerson): boolean =>
  Boolean(person.hasDoctenaKey && person.doctenaPracticeId && person.doctenaCalendarId);

export interface WorkingHours {
  id: number;
  /** 1 is Monday, 7 is Sunday. */
  dayOfWeek: number;
  /** Wall-clock times, as "HH:MM:SS". */
  startTime: string;
  endTime: string;
}

/** A leave or an extra duty, between two ISO 8601 instants. */
export interface WorkingHoursException {
  id: number;
  status: 'available' | 'unavailable';
  startAt: string;
  endAt: string;
}

const collator = new Intl.Collator('fr', { sensitivity: 'base' });
export const byName = (one: { name: string }, other: { name: string }): number =>
  collator.compare(one.name, other.name);
