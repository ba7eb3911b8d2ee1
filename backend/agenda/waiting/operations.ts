/*
 * Declares the operations around booking requests that wait for a decision: listing and counting
 * them, approving or rejecting them, and opening their attachments. The plain ones concern the
 * doctor of the call. The `shown-` ones wrap the first two and, through `askShownDoctors`, put the
 * same question to one doctor or to the whole practice. Those that go online themselves get the
 * longer time limit of `ONLINE_SECONDS`.
 */
import { filled, rowId } from '../../core/calls/fields.ts';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import { type Call, type Operation, operation } from '../../core/operation.ts';
import { Refusal } from '../../core/refusal.ts';
import { ONLINE_SECONDS } from '../../online/online.ts';
import { loadAppointmentAttachment } from './attachment.ts';
import { decideWaitingAppointment, getWaitingAppointments, getWaitingCounts } from './requests.ts';

/**
 * Shared by the plain operation and its `shown-` form, so that both are read again after the same
 * changes.
 */
const ofRequests = ['waitingRoom', 'appointments', 'agendaMode', 'patients'] as const;
const ofCounts = ['waitingRoom', 'agendaMode'] as const;

const waitingAppointments = operation('GET calendar/waiting-appointments', {
  needs: 'user',
  seconds: ONLINE_SECONDS,
  reads: ofRequests,
  run: (_, call) => getWaitingAppointments(call),
});
const counts = operation('GET calendar/waiting-counts', {
  needs: 'user',
  seconds: ONLINE_SECONDS,
  reads: ofCounts,
  run: (_, call) => getWaitingCounts(call),
});

export const waitingOperations = {
  'waiting-appointments': waitingAppointments,
  'waiting-counts': counts,
  /** What a window shows: of the doctor whose account is open, or else of the whole practice. */
  'shown-waiting-appointments': operation('desktop', {
    needs: 'delegated',
    others: true,
    reads: ofRequests,
    // The operation itself is handed over, not its result, so each doctor is asked through it
    // under its own conditions.
    run: (_, call) => askShownDoctors(waitingAppointments, call),
  }),
  'shown-waiting-counts': operation('desktop', {
    needs: 'delegated',
    others: true,
    reads: ofCounts,
    run: (_, call) => askShownDoctors(counts, call),
  }),
  'practice-waiting-counts': operation('GET calendar/waiting-counts/practice/:practiceId', {
    needs: 'user',
    seconds: ONLINE_SECONDS,
    reads: ofCounts,
    input: { practiceId: rowId },
    // Counts for the practice named in the path, where the plain operation leaves the practice
    // out.
    run: ({ practiceId }, call) => getWaitingCounts(call, practiceId),
  }),
  'approve-waiting-appointment': operation('POST calendar/waiting-appointments/:id/approve', {
    needs: 'user',
    seconds: ONLINE_SECONDS,
    input: { id: rowId },
    run: ({ id }, call) => decideWaitingAppointment(call, id, 'approve'),
  }),
  'reject-waiting-appointment': operation('POST calendar/waiting-appointments/:id/reject', {
    needs: 'user',
    seconds: ONLINE_SECONDS,
    input: { id: rowId },
    run: ({ id }, call) => decideWaitingAppointment(call, id, 'reject'),
  }),
  'load-appointment-attachment': operation('POST files/appointment-attachment', {
    needs: 'patients.profile',
    seconds: ONLINE_SECONDS,
    input: { patientSecretPubKeyHash: filled, storageFileId: rowId, keyWrappedForDoctor: filled.nullish() },
    refusals: {
      invalid_input: [400, { error: 'Invalid parameters' }],
      appointment_attachment_unavailable: [404, { success: false }],
    },
    // The key may be missing or null in the input, and both arrive as null. The loader refuses
    // such a file, and the caller gets the 404 declared above.
    run: ({ keyWrappedForDoctor = null, ...file }, call) =>
      loadAppointmentAttachment(call, { ...file, keyWrappedForDoctor }),
  }),
};

/** `failed` names the doctors who have not answered. Those to whom the user has no access aren't among them. */
async function askShownDoctors<Answer>(
  asked: Operation<Record<never, never>, Answer>,
  call: Call,
): Promise<{ answers: { doctor: DoctorCode; answer: Answer; askedAt: string }[]; failed: DoctorCode[] }> {
  // Taken before the question goes out, so the time is never later than the state it describes.
  // All answers of one call carry the same time.
  const askedAt = new Date().toISOString();
  const { doctorIfAny: own } = call;
  // Without an open account the question goes to the whole practice, and one doctor's failure
  // leaves the others' answers intact.
  if (!own) {
    const { answers, failed } = await call.ofPractice(asked, {});
    // A code that ends in '_user_password' means that the user has no access to that doctor, which
    // is no failure to report. With three failures, one of them of this kind, `failed` names two
    // doctors.
    const away = failed.filter(({ code }) => !code.endsWith('_user_password'));
    return {
      answers: answers.map((one) => ({ ...one, askedAt })),
      failed: away.map(({ doctor }) => doctor),
    };
  }
  try {
    // The single answer gets the same shape as those of a practice, so the window needs to handle
    // only one form.
    return { answers: [{ doctor: own, answer: await call.ask(asked, {}, own), askedAt }], failed: [] };
  } catch (error) {
    // A refusal counts as a doctor who hasn't answered. Any other error is passed on, so that a
    // fault in the program isn't shown as an absent doctor.
    if (!(error instanceof Refusal)) throw error;
    return { answers: [], failed: [own] };
  }
}
