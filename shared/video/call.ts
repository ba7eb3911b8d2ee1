import type { IceServer } from '../agenda/video-session.ts';

/** What the page of a call needs to start. */
export interface VideoCallStart {
  selfId: string;
  iceServers: IceServer[];
  startAt: string | null;
  patientName: string;
  appointmentId: number;
  patientId: number | null;
}

/** A message between the participants of a call, or from the signalling server. `t` is its type. */
export interface SignalMessage {
  t: string;
  [field: string]: unknown;
}
