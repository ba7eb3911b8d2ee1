import { channelOf, type InviteCampaign } from './campaigns.ts';
import { defaultSmsSender, normalizeSmsSender } from './sms-provider.ts';
import { inviteEmailSignature, inviteSmsFooter, inviteSubject, type SenderProfile } from './texts.ts';

/** A doctor in whose name a wave can be sent. */
export interface InviteSenderDoctor {
  code: string;
  name: string;
  profile: SenderProfile;
  canSend: boolean;
  /** Has an account with an SMS provider. */
  configured: boolean;
  provider: string;
  /** The SMS sender that is stored with that account. */
  sender: string;
}

/** What the user writes for the next wave. */
export interface InviteComposerDraft {
  /** Who invites. */
  name: string;
  replyTo: string;
  /** The code of the doctor whose SMS account is used; empty if there is none. */
  smsAccount: string;
  smsSender: string;
  smsText: string;
  smsFooter: string;
  emailText: string;
  subject: string;
}

/** The test that the online agenda makes. */
export const isReplyAddress = (text: string): boolean => /^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(text.trim());

type DoctorCampaign = InviteCampaign & { doctor: string };

/** `campaigns` come newest first. Give the practice's name on its page, and null on a doctor's own. */
export function defaultInviteComposerValues(
  doctors: readonly [InviteSenderDoctor, ...InviteSenderDoctor[]],
  campaigns: readonly DoctorCampaign[],
  practiceName: string | null,
): InviteComposerDraft {
  const [first] = doctors;
  const isPractice = practiceName !== null;
  const lastSms = campaigns.find((campaign) => channelOf(campaign) === 'sms');
  const lastEmail = campaigns.find((campaign) => channelOf(campaign) === 'email');
  const name = isPractice ? campaigns[0]?.sender_name?.trim() || practiceName : first.name;
  const ready = doctors.filter(({ canSend, configured }) => canSend && configured);
  const account =
    ready.find(({ code }) => code === lastSms?.doctor) ?? ready[0] ?? (isPractice ? undefined : first);
  const smsFooter = footerOf(name, first.profile, isPractice);
  return {
    name,
    replyTo: (isPractice && lastEmail?.email_reply_to) || first.profile.email?.trim() || '',
    smsAccount: account?.code ?? '',
    smsSender: isPractice
      ? lastSms?.sms_sender || normalizeSmsSender(name)
      : first.sender || defaultSmsSender(first.profile),
    smsFooter,
    smsText: lastSms?.message_template || (smsFooter && `\n${smsFooter}`),
    emailText: inviteEmailSignature(name, first.profile),
    subject: inviteSubject(),
  };
}

/** A practice signs with its name, not with a doctor's. */
const footerOf = (name: string, profile: SenderProfile, isPractice: boolean): string =>
  inviteSmsFooter(name, isPractice ? { ...profile, surname: '' } : profile);

/** Puts another sender's name wherever the texts still end as they were proposed. */
export function withSenderName(
  draft: InviteComposerDraft,
  name: string,
  profile: SenderProfile,
): Partial<InviteComposerDraft> {
  const smsFooter = footerOf(name, profile, true);
  const [oldSignature, signature] = [draft.name, name].map((each) =>
    inviteEmailSignature(each, profile).trimStart(),
  ) as [string, string];
  const smsText = draft.smsText.trim() ? draft.smsText : smsFooter && `\n${smsFooter}`;
  return {
    name,
    smsFooter,
    smsSender:
      draft.smsSender === normalizeSmsSender(draft.name) ? normalizeSmsSender(name) : draft.smsSender,
    smsText: draft.smsFooter ? withEnding(smsText, draft.smsFooter, smsFooter) : smsText,
    emailText: withEnding(draft.emailText, oldSignature, signature),
  };
}

const withEnding = (text: string, old: string, ending: string): string =>
  text.endsWith(old) ? text.slice(0, -old.length) + ending : text;
