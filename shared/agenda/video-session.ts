/** An appointment's video consultation in the online agenda. */
export interface VideoSession {
  /** Null while the appointment has none. */
  status: 'scheduled' | null;
  patientInvited: boolean;
  /** Where the patient's invitation went. */
  email: string | null;
  /** Whether the last e-mail to the patient left. */
  emailSent: boolean;
  link: string | null;
  patientOnline: boolean;
  guests: VideoGuest[];
  maxGuests: number;
}

/** Somebody whom the practice invited to the consultation beside the patient. */
export interface VideoGuest {
  id: string;
  email: string;
  name: string | null;
  online: boolean;
  emailSent: boolean;
  link: string | null;
}

/** A server by which the participants of a call find each other, as a browser takes it. */
export interface IceServer {
  urls: string | string[];
  username?: string;
  credential?: string;
}

/** What the doctor needs to take part in a consultation. The token never leaves the back end. */
export interface VideoSessionAccess {
  selfId: string;
  iceServers: IceServer[];
  signalUrls: string[];
  signalToken: string;
  startAt: string | null;
  patientName: string | null;
}

export const videoSessionRefusals = ['no_email', 'no_session', 'invalid_email', 'guest_limit'] as const;
