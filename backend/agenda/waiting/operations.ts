import { filled, rowId } from '../../core/fields.ts';
import { operation } from '../../core/operation.ts';
import { loadAppointmentAttachment } from './attachment.ts';
import { decideWaitingAppointment, getWaitingAppointments, getWaitingCounts } from './requests.ts';

export const waitingOperations = {
  'waiting-appointments': operation('GET calendar/waiting-appointments', {
    needs: 'user',
    reads: ['waitingRoom', 'appointments', 'agendaMode', 'patients'],
    run: (_, call) => getWaitingAppointments(call),
  }),
  'waiting-counts': operation('GET calendar/waiting-counts', {
    needs: 'user',
    reads: ['waitingRoom', 'agendaMode'],
    run: (_, call) => getWaitingCounts(call),
  }),
  'practice-waiting-counts': operation('GET calendar/waiting-counts/practice/:practiceId', {
    needs: 'user',
    reads: ['waitingRoom', 'agendaMode'],
    input: { practiceId: rowId },
    run: ({ practiceId }, call) => getWaitingCounts(call, practiceId),
  }),
  'approve-waiting-appointment': operation('POST calendar/waiting-appointments/:id/approve', {
    needs: 'user',
    input: { id: rowId },
    run: ({ id }, call) => decideWaitingAppointment(call, id, 'approve'),
  }),
  'reject-waiting-appointment': operation('POST calendar/waiting-appointments/:id/reject', {
    needs: 'user',
    input: { id: rowId },
    run: ({ id }, call) => decideWaitingAppointment(call, id, 'reject'),
  }),
  'load-appointment-attachment': operation('POST files/appointment-attachment', {
    needs: 'patients.profile',
    input: { patientSecretPubKeyHash: filled, storageFileId: rowId, keyWrappedForDoctor: filled.nullish() },
    refusals: {
      invalid_input: [400, { error: 'Invalid parameters' }],
      appointment_attachment_unavailable: [404, { success: false }],
    },
    run: ({ keyWrappedForDoctor = null, ...file }, call) =>
      loadAppointmentAttachment(call, { ...file, keyWrappedForDoctor }),
  }),
};
