/*
 * Declares the desktop operations for video calls and hands their work to the functions of
 * video-call.ts. Opening is the exception with two steps: it first asks the agenda for access to
 * the session. The last four serve the call's own page, need no user, and are told apart by the
 * calling window.
 */
import { z } from 'zod';
import { agendaOperations } from '../agenda/operations.ts';
import { rowId, shortText } from '../core/calls/fields.ts';
import { operation } from '../core/operation.ts';
import {
  closeVideoCall,
  connectVideoCall,
  focusVideoCall,
  getVideoCallStart,
  getVideoCallState,
  hangUp,
  openVideoCallWindow,
  sendVideoSignals,
} from './video-call.ts';

export const videoOperations = {
  /** Joins an appointment's consultation, and opens the call. */
  'open-video-call': operation('desktop', {
    needs: 'delegated',
    input: { appointmentId: rowId, patientName: shortText, patientId: rowId.nullable() },
    async run(appointment, call) {
      // Comes first, so that no window opens when joining fails.
      const access = await call.ask(agendaOperations['join-video-session'], {
        id: appointment.appointmentId,
      });
      await openVideoCallWindow(access, appointment, call);
      // The access holds the signalling token, so the caller only learns that the call was opened.
      return true;
    },
  }),
  'get-video-call-state': operation('desktop', {
    needs: 'user',
    reads: 'videoCall',
    run: getVideoCallState,
  }),
  'focus-video-call': operation('desktop', { needs: 'user', run: focusVideoCall }),
  /** With an appointment, only its own call. */
  'close-video-call': operation('desktop', {
    needs: 'user',
    input: { appointmentId: rowId.optional() },
    run: ({ appointmentId }) => closeVideoCall(appointmentId),
  }),

  // The page of the call. For any other window they do nothing.
  'get-video-call': operation('desktop', {
    needs: 'nothing',
    // The window is taken from the call and not from the input, so a page can't name another one.
    run: (_, { window }) => getVideoCallStart(window),
  }),
  'connect-video-call': operation('desktop', {
    needs: 'nothing',
    run: (_, { window }) => connectVideoCall(window),
  }),
  'send-video-signals': operation('desktop', {
    needs: 'nothing',
    input: { messages: z.array(z.looseObject({ t: shortText })).max(100) },
    // The loose objects keep their fields besides t, which the other participants need for the
    // negotiation.
    run: ({ messages }, { window }) => sendVideoSignals(window, messages),
  }),
  'hang-up-video-call': operation('desktop', {
    needs: 'nothing',
    run: (_, { window }) => hangUp(window),
  }),
};
