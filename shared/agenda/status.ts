/** "offline" is the agenda kept in the doctors' databases; the last two are the stages of its move online. */
export const calendarModes = ['none', 'offline', 'transferring', 'transferred'] as const;
export type CalendarMode = (typeof calendarModes)[number];

/** How far the offline agenda's move online has come, in appointments. */
export interface CalendarTransferProgress {
  state: 'idle' | 'running' | 'done' | 'interrupted';
  done: number;
  total: number;
}

export interface CalendarPracticeStatus {
  mode: CalendarMode;
  doctorMode: CalendarMode;
  isServer: boolean;
  transfer: CalendarTransferProgress;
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
