/*
 * Turns what the user does on the invitations page into requests, each action inside `run`.
 * Sending first checks for newer invitations, then sends the wave in parts and reloads, whether or
 * not that worked. Saving a contact writes to all cards of a person at once and patches the loaded
 * data from the answers, without a reload. Campaign actions send one request, sometimes followed
 * by a second that starts the SMS, then reload. Errors of sending and of campaigns are caught
 * within `run`, so the reload still follows.
 */
import { useRef } from 'react';
import { useTranslation } from 'react-i18next';
import type { InviteMarks, InviteWave } from '#shared/invitations/audience.ts';
import { type CampaignAction, type Channel, channelOf } from '#shared/invitations/campaigns.ts';
import {
  type ContactField,
  copyId,
  holdsContact,
  type InviteCopy,
  type InvitePatient,
  withCorrection,
} from '#shared/invitations/people.ts';
import { notifyError, notifySuccess, notifyWarning } from '../../data/notifications.ts';
import { type AnswerOf, type InputOf, makeRequest } from '../../data/operations.ts';
import { ExplainedError } from '../../data/refusals.ts';
import { useDoctorName } from '../../shell/context.ts';
import { presentRecordOf } from '../../ui/edit/use-record-edit.ts';
import { nobodySends, noSmsAccount } from './invite-texts.ts';
import type { InvitationsProps } from './invite-view.tsx';
import { hasNewerInvites, type PageCampaign } from './load.ts';
import { sendInParts } from './send-in-parts.ts';

/** What the composer sends, without the recipients. */
export type InviteMessage = Omit<InputOf<'send-practice-invites'>['wave'], 'invites' | 'requestKey'>;

/**
 * Indexed by the action, so a new `CampaignAction` needs an entry here. The literal types let
 * `makeRequest` check each operation name.
 */
const actionOperations = {
  stop: 'stop-invite-campaign',
  continue: 'continue-invite-campaign',
  send: 'send-invite-campaign',
  'resend-failed': 'resend-failed-invites',
} as const;

interface Page extends InvitationsProps {
  channel: Channel;
  marks: InviteMarks;
  setChannel(channel: Channel): void;
  mark(changes: Partial<InviteMarks>): void;
}

/** What the page does to waves, contacts and campaigns. Failures are told, and leave everything as it was typed. */
export function useInviteActions(page: Page) {
  const { scope, data, change, channel, run, reload } = page;
  const { t } = useTranslation();
  const nameOf = useDoctorName();
  /** A wave that failed keeps its keys, so that trying again can't invite anybody twice. */
  const failedWave = useRef<{ content: string; keys: string[] } | null>(null);
  // Serves both as the key of the contact in requests and as the property read from patients and
  // their cards.
  const field: ContactField = channel === 'email' ? 'email' : 'phone';

  const send = (message: InviteMessage, wave: InviteWave, account: string) =>
    run('send', async () => {
      // Message and recipients together identify a wave. Changing either one makes the next
      // attempt a new wave with fresh keys.
      const content = JSON.stringify([message, wave.recipients]);
      const keys = failedWave.current?.content === content ? failedWave.current.keys : [];
      try {
        // Must come before the first request, because the user chose the recipients from a list
        // that is now out of date. The throw skips the sending, and the reload below fetches the
        // new list.
        if (await hasNewerInvites(data)) {
          const problem = t(
            'inviteWave.sentMeanwhile',
            'D’autres invitations sont parties entre-temps. Vérifiez la liste mise à jour, puis envoyez.',
          );
          throw new ExplainedError(problem);
        }
        // Set before sending, so that a throw halfway leaves the keys in place. The ref and
        // `sendInParts` share one array, so whatever is added to it during sending is there for
        // the next attempt.
        failedWave.current = { content, keys };
        if (scope.isPractice) await sendForPractice(message, wave, account, keys);
        else
          await sendInParts(ownInvites(wave), keys, (invites, requestKey) =>
            makeRequest('send-patient-invites', { ...message, requestKey, invites }, scope.doctor),
          );
        // Reached only when all parts went through. The same text to the same people then counts
        // as a new wave.
        failedWave.current = null;
        notifySuccess(t('inviteWave.submitted', 'Invitations transmises à l’agenda en ligne'));
      } catch (error) {
        notifyError(error);
      }
      await reload();
    });

  // For an id such as "x:42" the colon is at 1, so the slice starts at 2 and gives 42. An id
  // without a colon is parsed whole, as `indexOf` gives -1 and the slice starts at 0.
  function ownInvites({ recipients }: InviteWave) {
    // A doctor's own patients have one card each, and its number ends their id.
    return recipients.map(({ patient, contact }) => ({
      patientId: Number(patient.slice(patient.indexOf(':') + 1)),
      [field]: contact,
    }));
  }

  /** One invitation for each card of a person, so that every doctor can link the new app account. */
  async function sendForPractice(message: InviteMessage, wave: InviteWave, account: string, keys: string[]) {
    const able = data.doctors.filter(({ canSend }) => canSend);
    // An SMS wave goes out from the chosen account, which must also be able to send. For e-mail
    // the first doctor who can send will do.
    const sender = channel === 'sms' ? able.find(({ code }) => code === account) : able[0];
    if (!sender) throw new ExplainedError(t(nobodySends.account.key, nobodySends.account.french));
    const others = data.doctors.flatMap(({ code }) => (code === sender.code ? [] : { code }));
    // Invitations name their doctor by position, with the sender at 0 and the others following.
    // With doctors A, B, C and sender B, `others` is A, C and the positions are B 0, A 1, C 2. The
    // order of `others` in the request must therefore match this map.
    const order = new Map([sender, ...others].map(({ code }, index) => [code, index]));
    const copies = new Map(data.patients.map((patient) => [patient.id, patient.copies]));
    // A person with cards at two doctors yields two invitations with the same contact. Recipients
    // must be among `data.patients`, and the doctors of their cards among `data.doctors`, or the
    // lookups fail.
    const invites = wave.recipients.flatMap(({ patient, contact }) =>
      copies.get(patient)!.map((copy) => ({
        patientId: copy.id,
        doctor: order.get(copy.doctor)!,
        [field]: contact,
      })),
    );
    // Each part repeats the full `others`, so the positions hold in whichever part an invitation
    // lands.
    await sendInParts(invites, keys, (part, requestKey) => {
      const whole = { ...message, requestKey, invites: part };
      return makeRequest('send-practice-invites', { others, wave: whole }, sender.code);
    });
  }

  /** Writes a corrected contact into every card of the person. Returns whether all have it. */
  async function saveContact(patient: InvitePatient, value: string): Promise<boolean> {
    // An empty value passes, which lets the user clear a contact.
    if (value && !holdsContact(field, value)) {
      const problem =
        field === 'email'
          ? t('invitePatients.emailWithoutAddress', 'Ce texte ne contient pas d’adresse e-mail utilisable.')
          : t('invitePatients.phoneWithoutNumber', 'Ce texte ne contient pas de numéro utilisable.');
      notifyError(new ExplainedError(problem));
      return false;
    }
    // Stays false on each early return below, and turns true only after all cards were written.
    let isSaved = false;
    await run('save', async () => {
      // One refused card must not hide what happened to the others, so all outcomes are awaited.
      // They keep the order of `patient.copies`, and the code below pairs them by index.
      const outcomes = await Promise.allSettled(
        patient.copies.map((copy) => writeContact(copy, value, patient[field])),
      );
      const written = outcomes.flatMap((outcome) => (outcome.status === 'fulfilled' ? [outcome.value] : []));
      // A card that never had the wrong contact isn't named.
      const names = (status: 'fulfilled' | 'rejected') =>
        patient.copies.flatMap(({ doctor }, at) => {
          const outcome = outcomes[at]!;
          // A rejected card is named in any case, a written one only when the answer says it was
          // meant.
          const isNamed = outcome.status === 'rejected' || outcome.value.isMeant;
          return outcome.status === status && isNamed ? nameOf(doctor) : [];
        });
      // Some refusals carry the contact that the card holds now. Those cards count as known,
      // though nothing was written to them.
      const present = outcomes.flatMap((outcome, at) => {
        const now = outcome.status === 'rejected' && presentRecordOf<{ contact: string }>(outcome.reason);
        return now ? { copy: patient.copies[at]!, contact: now.contact } : [];
      });
      // Done before any failure is told, because even a partial save changes what the page must
      // show. Cards with an unexplained failure keep their loaded contact.
      if (written.length || present.length) {
        const corrected = new Map(
          [...written, ...present].map(({ copy, contact }) => [copyId(copy), { [field]: contact }]),
        );
        change(({ patients }) => ({
          patients: patients.map((each) => (each.id === patient.id ? withCorrection(each, corrected) : each)),
        }));
      }
      // A changed card comes first among the problems, even if other cards were saved, since the
      // user has to look at its new contact before trying again. An empty contact shows as a dash.
      if (present.length) {
        const contacts = present.map(({ contact }) => contact || '—').join(' · ');
        const problem = t(
          'inviteWave.changedMeanwhile',
          'La fiche a changé entre-temps et dit maintenant : {{contacts}}. Vérifiez, puis enregistrez de nouveau.',
          { contacts },
        );
        return notifyError(new ExplainedError(problem));
      }
      const failed = outcomes.find((outcome) => outcome.status === 'rejected');
      // Nothing was saved anywhere, so the first refusal speaks for itself and no doctors need to
      // be listed.
      if (failed && !written.length) return notifyError(failed.reason);
      if (failed) {
        const [saved, missing] = [names('fulfilled').join(', '), names('rejected').join(', ')];
        const problem = t(
          'inviteWave.partialSave',
          'Enregistré chez {{saved}}, mais pas chez {{failed}}. Réessayez.',
          { saved, failed: missing },
        );
        return notifyError(new ExplainedError(problem));
      }
      // A new set rather than an addition to the old one, so that React sees a change.
      page.mark({ corrected: new Set([...page.marks.corrected, patient.id]) });
      isSaved = true;
      if (scope.isPractice) {
        const doctors = names('fulfilled').join(', ');
        notifySuccess(t('inviteWave.savedAt', 'Enregistré chez {{doctors}}', { doctors }));
      }
    });
    return isSaved;
  }

  // Sends both the contact shown for the person and the one loaded from this card, since the two
  // can differ between cards. The returned contact is the one in the answer, not the typed value,
  // and goes into the page's data.
  async function writeContact(
    copy: InviteCopy,
    value: string,
    shown: string,
  ): Promise<{ copy: InviteCopy; contact: string; isMeant: boolean }> {
    const { id, doctor } = copy;
    const input = { id, shown, loaded: copy[field] };
    if (field === 'email') {
      const { email, isMeant } = await makeRequest('set-patient-email', { ...input, email: value }, doctor);
      return { copy, contact: email, isMeant };
    }
    const { phone, isMeant } = await makeRequest('set-patient-phone', { ...input, phone: value }, doctor);
    return { copy, contact: phone, isMeant };
  }

  async function act(action: CampaignAction, campaign: PageCampaign): Promise<void> {
    const isSms = channelOf(campaign) === 'sms';
    // A campaign whose doctor isn't in the list counts as having no SMS account.
    const isConfigured = data.doctors.find(({ code }) => code === campaign.doctor)?.configured ?? false;
    // Checked before any request. The user is taken to the SMS composer, and the campaign stays as
    // it is.
    if (action === 'resend-failed' && isSms && !isConfigured) {
      page.setChannel('sms');
      page.setTab('invite');
      return notifyError(new ExplainedError(t(noSmsAccount.key, noSmsAccount.french)));
    }
    // All four operations are read through the answer type of one, so fields that an answer may
    // lack get defaults where they are used.
    const ask = (asked: CampaignAction): Promise<AnswerOf<'stop-invite-campaign'>> =>
      makeRequest(actionOperations[asked], { campaignId: campaign.id }, campaign.doctor);
    await run('campaign', async () => {
      try {
        const { status, skippedPermanent = 0, reset = 0 } = await ask(action);
        if (skippedPermanent > 0)
          notifyWarning(
            t('inviteWave.permanentSkipped', 'Renvoyés : {{reset}}. Contacts à corriger d’abord : {{n}}.', {
              n: skippedPermanent,
              reset,
            }),
          );
        // Resending always goes on, and continuing does unless the campaign is still
        // "pending_review". Stopping never does, and "send" is left out because it has just made
        // that very request.
        const goesOn = action === 'resend-failed' || (action === 'continue' && status !== 'pending_review');
        // Runs after the first request has succeeded. If this one fails, the first stays in effect
        // and the reload shows the result.
        if (isSms && isConfigured && goesOn) await ask('send');
      } catch (error) {
        notifyError(error);
      }
      await reload();
    });
  }

  return { send, saveContact, act };
}
