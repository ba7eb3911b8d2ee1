/** "offline" is the agenda kept in the doctors' databases; the last two are the stages of its move online. */
export const calendarModes = ['none', 'offline', 'transferring', 'transferred'] as const;
export type CalendarMode = (typeof calendarModes)[number];

export interface CalendarPracticeStatus {
  mode: CalendarMode;
  doctorMode: CalendarMode;
  isServer: boolean;
}

/** Which agendas a doctor has, and can have. */
export interface DoctorRegistrationStatus {
  hasIcsLink: boolean;
  /** "full" keeps the application's own agenda beside the feed's. */
  icsLiteAndFull: string | null;
  practiceMode: CalendarMode;
  canChooseAgenda: boolean;
  offlineAgendaOpened: boolean;
  /** The doctor has an offline agenda, but the practice server is switched off. */
  offlineAgendaNeedsServer: boolean;
}
