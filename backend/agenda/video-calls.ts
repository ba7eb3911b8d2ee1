/*
 * Offers the video consultation of an appointment as operations, each with an offline side that
 * refuses and an online side that asks the service. Operations that alter a session go through
 * `change`, which asks first and then announces, so that windows read again what they show.
 * Reading and joining announce nothing. Inviting guests first compares the wish with the session
 * as it stands.
 */
import { z } from 'zod';
import { isSameAddress } from '#shared/email.ts';
import { filled, listOf, rowId, shortText } from '../core/calls/fields.ts';
import { announce } from '../core/events.ts';
import type { Call } from '../core/operation.ts';
import { refuse } from '../core/refusal.ts';
import { agendaCall } from './agenda-call.ts';
import { askVideoSession, joinVideoSession } from './online/video-sessions.ts';

const id = rowId;
/**
 * The service names its guests by text, unlike appointments, which have row ids.
 */
const guestId = filled.max(100);
const guest = z.object({ email: filled.max(320), name: shortText });

const offline = () => refuse('video_needs_online_agenda');

/**
 * Builds the online side of an operation for one kind of request. The fields asked for are passed
 * on as they are.
 */
const change =
  (request: Parameters<typeof askVideoSession>[1]) =>
  async (asked: Parameters<typeof askVideoSession>[2], call: Call) => {
    // If the service refuses, the error leaves here and nothing is announced, as nothing is known
    // to have changed.
    const session = await askVideoSession(call, request, asked);
    announce('videoSessions', call.doctor, { id: asked.id });
    // The queue shows which visits are by video.
    if (request === 'create' || request === 'cancel') announce('appointments', call.doctor);
    return session;
  };

/** The video consultation of an appointment, which only the online agenda can hold. */
export const videoCalls = {
  'get-video-session': agendaCall('GET calendar/appointments/:id/video-session', {
    reads: ['videoSessions', 'videoPatientJoined', 'appointments'],
    input: { id },
    offline,
    // Doesn't go through `change`: an announcement here would make the windows that read
    // 'videoSessions' ask again, and so on without end.
    online: ({ id }, call) => askVideoSession(call, 'get', { id }),
  }),
  'create-video-session': agendaCall('POST calendar/appointments/:id/video-session', {
    input: { id },
    offline,
    online: change('create'),
  }),
  'cancel-video-session': agendaCall('DELETE calendar/appointments/:id/video-session', {
    input: { id },
    offline,
    online: change('cancel'),
  }),
  'resend-video-email': agendaCall('POST calendar/appointments/:id/video-session/resend', {
    input: { id },
    offline,
    online: change('resend'),
  }),
  /** For the back end that opens the call. No screen asks for the token. */
  'join-video-session': agendaCall('POST calendar/appointments/:id/video-session/join', {
    input: { id },
    offline,
    online: ({ id }, call) => joinVideoSession(call, id),
  }),
  'invite-video-guests': agendaCall('POST calendar/appointments/:id/video-session/guests', {
    input: { id, guests: listOf(guest, 50) },
    offline,
    // May be repeated with the same guests: whoever is in the session already is left out, so he
    // isn't invited a second time.
    async online({ id, guests }, call) {
      // An answer may have been lost, or another window was quicker.
      const session = await askVideoSession(call, 'get', { id });
      const isInvited = (email: string) => session.guests.some((known) => isSameAddress(known.email, email));
      // With one guest known and two asked for, of whom one is the known guest, a single
      // invitation goes out.
      const missing = guests.filter(({ email }) => !isInvited(email));
      // When nobody is missing, the session just read is the answer, with no second request and no
      // announcement.
      return missing.length ? change('inviteGuests')({ id, guests: missing }, call) : session;
    },
  }),
  'cancel-video-guest': agendaCall('DELETE calendar/appointments/:id/video-session/guests/:guestId', {
    input: { id, guestId },
    offline,
    online: change('cancelGuest'),
  }),
  'resend-video-guest': agendaCall('POST calendar/appointments/:id/video-session/guests/:guestId/resend', {
    input: { id, guestId },
    offline,
    online: change('resendGuest'),
  }),
};
