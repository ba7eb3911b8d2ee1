/** "offline" is the agenda kept in the doctors' databases; the last two are the stages of its move online. */
export const calendarModes = ['none', 'offline', 'transferring', 'transferred'] as const;
export type CalendarMode = (typeof calendarModes)[number];

/** Whether the doctors' databases hold the agenda, also while it is being copied online. */
export const isAgendaOffline = (mode: CalendarMode): boolean => mode === 'offline' || mode === 'transferring';

/** How far the offline agenda's move online has come, in appointments. */
export interface CalendarTransferProgress {
  state: 'idle' | 'running' | 'done' | 'interrupted';
  done: number;
  total: number;
}

/** Whether the online agenda answers, or the read-only copy that was last complete at `savedAt`. */
export interface CalendarConnection {
  state: 'online' | 'copy';
  savedAt: string | null;
}

export interface CalendarPracticeStatus {
  mode: CalendarMode;
  doctorMode: CalendarMode;
  isServer: boolean;
  /** Whether a doctor of this computer uses the online agenda while the practice has none, or an offline one. */
  hasOnlineDoctor: boolean;
  connection: CalendarConnection;
  transfer: CalendarTransferProgress;
  /** The online practice that took over the offline agenda. */
  practice: OnlinePractice | null;
}

/** The installation's practice at the online agenda. */
export interface OnlinePractice {
  practiceId: number;
  practiceName: string | null;
}

/** Which agendas a doctor has, and can have. */
export interface DoctorRegistrationStatus {
  /** The doctor's id at the online agenda. Without `hasSeed`, the activation must be repeated. */
  doctorExternalId: string | null;
  hasSeed: boolean;
  hasIcsLink: boolean;
  /** "full" keeps the application's own agenda beside the feed's. */
  icsLiteAndFull: string | null;
  practiceMode: CalendarMode;
  canChooseAgenda: boolean;
  offlineAgendaOpened: boolean;
  /** The doctor has an offline agenda, but the practice server is switched off. */
  offlineAgendaNeedsServer: boolean;
}
