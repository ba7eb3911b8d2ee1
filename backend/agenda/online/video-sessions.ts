/*
 * Manages the video consultation of an appointment and gives the doctor what is needed to join it.
 * A request name is looked up in a table, turned into a route and sent through askOnlineAgenda;
 * known refusals come back under their own code. The answer is then read either as the state of
 * the session or, for joining, as access data checked by a strict schema.
 */
import { z } from 'zod';
import {
  type VideoGuest,
  type VideoSession,
  type VideoSessionAccess,
  videoSessionRefusals,
} from '#shared/agenda/video-session.ts';
import type { DoctorData } from '../../core/database.ts';
import { Refusal } from '../../core/refusal.ts';
import { Fields, readList } from './fields.ts';
import { type AgendaRoute, askOnlineAgenda, unreadable } from './request.ts';

/**
 * Used only if the answer itself gives no maxGuests.
 */
const MAX_GUESTS = 8;

/** What can be asked about the video consultation of an appointment, by the method and the rest of its path. */
const requests = {
  get: 'GET',
  create: 'POST',
  cancel: 'DELETE',
  resend: 'POST /resend',
  join: 'POST /join',
  inviteGuests: 'POST /guests',
  cancelGuest: 'DELETE /guests/:guest',
  resendGuest: 'POST /guests/:guest/resend',
} as const;

/**
 * guestId fills the :guest part of a path, and guests becomes the body of an invitation.
 */
interface Asked {
  id: number;
  guestId?: string;
  guests?: { email: string; name: string }[];
}

export async function askVideoSession(
  here: DoctorData,
  request: Exclude<keyof typeof requests, 'join'>,
  asked: Asked,
): Promise<VideoSession> {
  try {
    return readVideoSession(await ask(here, request, asked));
  } catch (error) {
    // ask has already turned the service's wording into a refusal code, so comparing the code is
    // enough here.
    const isNone = error instanceof Refusal && error.code === 'no_session';
    // A cancellation whose answer was lost is tried again.
    if (isNone && (request === 'get' || request === 'cancel')) return noSession;
    throw error;
  }
}

export async function joinVideoSession(here: DoctorData, id: number): Promise<VideoSessionAccess> {
  const answer = new Fields(await ask(here, 'join', { id }));
  const single = answer.text('signalUrl');
  // A lone signalUrl is wrapped into a list of one, and missing iceServers become an empty list.
  // Without any signal address the list is empty, which the schema rejects, and the call ends in
  // unreadable().
  const read = access.safeParse({
    selfId: answer.value('selfId'),
    iceServers: answer.value('iceServers') ?? [],
    signalUrls: answer.value('signalUrls') ?? (single ? [single] : []),
    signalToken: answer.value('signalToken'),
    startAt: answer.instant('startAt'),
    patientName: answer.text('patientName'),
  });
  return read.success ? read.data : unreadable();
}

/**
 * Joining can't work with half of these values, so they are checked together. Signal addresses
 * must be ws or wss URLs, and there must be at least one; startAt and patientName may be null.
 */
const access = z.object({
  selfId: z.string().min(1),
  iceServers: z.array(
    z.object({
      urls: z.union([z.string(), z.array(z.string())]),
      username: z.string().optional(),
      credential: z.string().optional(),
    }),
  ),
  signalUrls: z.array(z.url({ protocol: /^wss?$/ })).min(1),
  signalToken: z.string().min(1),
  startAt: z.string().nullable(),
  patientName: z.string().nullable(),
});

async function ask(here: DoctorData, request: keyof typeof requests, { id, guestId, guests }: Asked) {
  // 'POST /guests/:guest/resend' splits at its space into the method and the rest, while 'GET' has
  // no rest. For appointment 7 and guest "a/b", the path becomes
  // appointments/7/video-session/guests/a%2Fb/resend: the encoding keeps the id within one
  // segment.
  const [method, rest = ''] = requests[request].split(' ');
  const path = rest.replace(':guest', encodeURIComponent(guestId ?? ''));
  const route = `${method} appointments/${id}/video-session${path}` as AgendaRoute;
  // All others send e-mails.
  const ifLost = request === 'get' || request === 'join' ? 'read' : 'tell';
  try {
    // The await is needed here: a promise returned as it is would reject outside this try, and the
    // refusal would keep the service's wording.
    return await askOnlineAgenda(here, route, { ifLost, ...(guests && { json: { guests } }) });
  } catch (error) {
    const { error: text, code } = error instanceof Refusal ? error.detail : {};
    // The service may name the reason in the code or somewhere within its error text, so both are
    // searched. An error that isn't a Refusal matches nothing and is thrown on unchanged.
    const known = videoSessionRefusals.find((each) => code === each || String(text).includes(each));
    throw known ? new Refusal(known) : error;
  }
}

function readVideoSession(answer: unknown): VideoSession {
  const from = new Fields(answer);
  return {
    status: from.text('status') === 'scheduled' ? 'scheduled' : null,
    patientInvited: from.flag('patientInvited'),
    email: from.text('email'),
    emailSent: from.flag('emailSent'),
    link: from.text('link'),
    patientOnline: from.flag('patientOnline'),
    guests: readList(from.value('guests'), readGuest),
    maxGuests: from.number('maxGuests') ?? MAX_GUESTS,
  };
}

/**
 * Reading null gives every field its default: status null, no guests, maxGuests 8. All callers
 * share this one object, so it must not be changed.
 */
const noSession = readVideoSession(null);

function readGuest(answer: unknown): VideoGuest | null {
  const from = new Fields(answer);
  const [id, email] = [from.value('id'), from.text('email')];
  // The id may come as a number or a string and is kept as a string, so 12 becomes "12", the form
  // that guestId takes.
  if (!email || (typeof id !== 'number' && typeof id !== 'string')) return null;
  return {
    id: String(id),
    email,
    name: from.text('name'),
    online: from.flag('online'),
    emailSent: from.flag('emailSent'),
    link: from.text('link'),
  };
}
