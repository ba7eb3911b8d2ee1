export type Channel = 'email' | 'sms';

/** One invitation of one patient at one contact, as the online agenda keeps it. */
export interface PatientInvite {
  id: number;
  status: string;
  skip_reason?: string | null;
  campaign_id?: number | null;
  campaign_status?: string | null;
  campaign_is_practice?: number | boolean | null;
  /** The number of the patient's card at the doctor who sent it. */
  local_patient_id?: number | null;
  email?: string | null;
  phone?: string | null;
  error_code?: string | number | null;
  error_message?: string | null;
  price?: string | number | null;
  sent_at?: string | null;
  created_at: string;
}

/** A wave of invitations, as the online agenda keeps it. */
export interface InviteCampaign {
  id: number;
  channel?: string | null;
  status: string;
  progress?: Partial<Record<'sent' | 'total' | 'failed' | 'skipped' | 'pending', number>> | null;
  created_at: string;
  sender_name?: string | null;
  sms_sender?: string | null;
  email_reply_to?: string | null;
  email_subject?: string | null;
  message_template?: string | null;
  review_note?: string | null;
  is_practice?: number | boolean | null;
}

export type CampaignAction = 'stop' | 'continue' | 'send' | 'resend-failed';

export const channelOf = ({ channel }: InviteCampaign): Channel => (channel === 'email' ? 'email' : 'sms');

export const isActiveCampaign = ({ status }: InviteCampaign): boolean =>
  status === 'pending_review' || status === 'in_progress';

/** Its campaign was called off before the message left. */
export const isVoidedInvite = ({ status, skip_reason }: PatientInvite): boolean =>
  status === 'skipped' && (skip_reason === 'campaign_cancelled' || skip_reason === 'campaign_rejected');

/** What the providers answer for a contact that can't receive messages. */
const permanentErrors = [21211, 21610, 21614, 103, 106, 131];

/** The contact itself is wrong, so sending again is useless. */
export const isPermanentInviteFailure = ({ status, error_code }: PatientInvite): boolean =>
  status === 'bounced' || (status === 'failed' && permanentErrors.includes(Number(error_code)));
