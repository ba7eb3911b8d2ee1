/*
 * Reads an appointment's video consultation, polls it, and wraps what can be done with it as
 * ready-to-call actions. A button's action goes through act, which lets one run at a time and
 * notifies its failure. Inside it, change sends the request, puts the answered session into the
 * query cache and hands it on, so that the tell helpers can judge from that same answer whether
 * the e-mail left. Inviting a new guest is the exception: it runs outside act and lets its errors
 * reach the caller.
 */
import { use, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { VideoSession } from '#shared/agenda/video-session.ts';
import { isSameAddress } from '#shared/email.ts';
import { notifyError, notifySuccess, notifyWarning } from '../../data/notifications.ts';
import { type InputOf, queryClient, useAnswer, useRequest, WindowDoctor } from '../../data/operations.ts';
import { ExplainedError } from '../../data/refusals.ts';

const REFRESH = 10_000;

type Change =
  | 'create-video-session'
  | 'resend-video-email'
  | 'invite-video-guests'
  | 'cancel-video-guest'
  | 'resend-video-guest';

/** An appointment's consultation, kept current while it is shown, and what can be done with it. */
export function useVideoSession(id: number) {
  const { t } = useTranslation();
  const doctor = use(WindowDoctor);
  const request = useRequest();
  const session = useAnswer('get-video-session', { id }, { refetchInterval: REFRESH });
  // The lock is a ref because two clicks within one render would both still read the old isBusy;
  // the ref changes at once. The state beside it only serves the display.
  const isRunning = useRef(false);
  const [isBusy, setBusy] = useState(false);

  /** Runs one action at a time, and tells its failure. */
  async function act(work: () => Promise<unknown>): Promise<void> {
    if (isRunning.current) return;
    isRunning.current = true;
    setBusy(true);
    // The failure is caught here, so the two resets below run after a rejection too and the
    // actions don't stay locked.
    await work().catch(notifyError);
    isRunning.current = false;
    setBusy(false);
  }

  async function change<Of extends Change>(name: Of, input: InputOf<Of>): Promise<VideoSession> {
    // A failed request may still have changed the session on the server, so it is read again,
    // without waiting for that, and the error goes on to the caller.
    const after: VideoSession = await request(name, input).catch((error) => {
      // Only the answer may have been lost.
      void session.refetch();
      throw error;
    });
    // The answer replaces the cached session, so the change shows without waiting up to ten
    // seconds for the next poll. The key needs the operation, its input and the doctor, with null
    // when the window has none.
    queryClient.setQueryData(['get-video-session', { id }, doctor ?? null], after);
    return after;
  }

  function tellSent(isSent: boolean, email: string | null): void {
    if (isSent) notifySuccess(t('calendar.video.inviteSent', 'Invitation envoyée à {{email}}', { email }));
    else
      notifyWarning(
        t(
          'calendar.video.inviteSendFailed',
          'L’e-mail à {{email}} n’est pas parti. Copiez le lien et envoyez-le autrement.',
          { email },
        ),
      );
  }
  const tellPatient = ({ emailSent, email }: VideoSession) => tellSent(emailSent, email);
  // A guest counts as reached only if an entry with the same address has emailSent. When the
  // answer doesn't hold the address at all, the warning is shown as well.
  const tellGuest = ({ guests }: VideoSession, email: string) =>
    tellSent(
      guests.some((guest) => isSameAddress(guest.email, email) && guest.emailSent),
      email,
    );

  const inviteGuest = async (email: string, name: string) =>
    tellGuest(await change('invite-video-guests', { id, guests: [{ email, name }] }), email);

  return {
    session,
    isBusy,
    invitePatient: () => act(async () => tellPatient(await change('create-video-session', { id }))),
    resendToPatient: () => act(async () => tellPatient(await change('resend-video-email', { id }))),
    inviteGuest: (email: string, name: string) => act(() => inviteGuest(email, name)),
    /** Keeps the person among the patient's relatives first. A second attempt finds the same contact. */
    async inviteNewGuest(patientId: number, email: string, name: string): Promise<void> {
      // An empty answer means the address was not accepted, and it stops here, before a relation
      // or an invitation exists.
      const contact = await request('create-patient-contact', { email, name });
      if (!contact)
        throw new ExplainedError(t('calendar.video.invalidEmail', 'Cette adresse e-mail n’est pas valable.'));
      await request('add-patient-contact-relation', {
        id: patientId,
        contactId: contact.id,
        relationType: 'other',
      });
      // The invitation uses the address and name of the stored contact, which may differ from what
      // was typed. It calls the inner inviteGuest, so isBusy stays false meanwhile.
      await inviteGuest(contact.email, contact.name);
    },
    resendToGuest: (guestId: string, email: string) =>
      act(async () => tellGuest(await change('resend-video-guest', { id, guestId }), email)),
    removeGuest: (guestId: string, email: string) =>
      act(async () => {
        await change('cancel-video-guest', { id, guestId });
        notifySuccess(t('calendar.video.guestRemoved', '{{email}} n’est plus invité', { email }));
      }),
    copyLink: (link: string | null) =>
      act(async () => {
        // The throw lands in act, which shows it as a notification like a refused clipboard write.
        if (!link)
          throw new ExplainedError(t('calendar.video.noLink', 'Il n’y a pas encore de lien à copier.'));
        await navigator.clipboard.writeText(link);
        notifySuccess(t('calendar.video.linkCopied', 'Lien copié'));
      }),
  };
}

export type VideoSessionActions = ReturnType<typeof useVideoSession>;
