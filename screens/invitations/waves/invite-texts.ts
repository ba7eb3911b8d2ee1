/*
 * Turns the codes of campaigns and invitations into labels and colours for the screen. The tables
 * are plain lookups, and each function that reads them has a fallback, so a code without an entry
 * still gets a label. `outcomeOf` combines the tables: skipped invitations come first, then those
 * held by a review, then the plain status.
 */
import type { InviteAudience } from '#shared/invitations/audience.ts';
import type { InviteCampaign, PatientInvite } from '#shared/invitations/campaigns.ts';
import { type Text, text } from '../../data/text.ts';

/**
 * Taken from the lists of the audience, so a list added there fails to compile until `views` has a
 * label for it.
 */
export type View = keyof InviteAudience['lists'];
export const views: Record<View, Text> = {
  fix: text('inviteWave.fix', 'À corriger'),
  receive: text('inviteWave.receive', 'À inviter'),
  skipped: text('invitePatients.skipped', 'Mis de côté'),
  invited: text('invitePatients.statusSkippedAlreadyInvited', 'Déjà invités'),
  app: text('inviteWave.onApp', 'Ont l’application'),
};

interface State {
  label: Text;
  color: string;
}

const finished: State = { label: text('invitePatients.statusCompleted', 'Terminée'), color: 'green' };
const states: Record<string, State> = {
  pending_review: { label: text('invitePatients.statusPendingReview', 'En relecture'), color: 'yellow' },
  in_progress: { label: text('invitePatients.statusInProgress', 'En cours d’envoi'), color: 'blue' },
  stopped: { label: text('invitePatients.statusStopped', 'En pause'), color: 'orange' },
  rejected: { label: text('invitePatients.statusRejected', 'Refusée'), color: 'red' },
  cancelled: { label: text('invitePatients.statusCancelled', 'Annulée'), color: 'gray' },
};
/**
 * A status without an entry above counts as finished. A new status that isn't an end must
 * therefore be added to `states`, or it appears green.
 */
export const stateOf = ({ status }: InviteCampaign): State => states[status] ?? finished;

/**
 * Keyed by `skip_reason`. Two reasons share one text on purpose of display: `duplicate_contact`
 * and `practice_copy` read the same to the user.
 */
const skipped: Record<string, Text> = {
  already_registered: text('invitePatients.statusSkipped', 'A déjà l’application'),
  no_appointment: text('invitePatients.statusSkippedNoAppointment', 'Sans rendez-vous'),
  duplicate_contact: text('invitePatients.statusSkippedDuplicate', 'Contact déjà dans l’envoi'),
  practice_copy: text('invitePatients.statusSkippedDuplicate', 'Contact déjà dans l’envoi'),
  already_invited: text('invitePatients.statusAlreadyInvited', 'Déjà invité'),
  unsubscribed: text('invitePatients.statusSkippedUnsubscribed', 'Ne veut plus de messages'),
  campaign_rejected: text('invitePatients.statusSkippedCampaignRejected', 'Campagne refusée'),
  campaign_cancelled: text('invitePatients.statusSkippedCampaignCancelled', 'Campagne annulée'),
};
const skippedOtherwise = text('invitePatients.statusSkippedUnknown', 'Non envoyé');

const outcomes: Record<string, State> = {
  sent: { label: text('inviteWave.sent', 'Envoyé'), color: 'green' },
  pending: { label: text('inviteWave.pending', 'En attente'), color: 'blue' },
  failed: { label: text('inviteWave.failed', 'Échec'), color: 'red' },
  bounced: { label: text('inviteWave.bounced', 'Adresse refusée'), color: 'red' },
};
const unknown: State = { label: text('inviteWave.unknown', 'Inconnu'), color: 'blue' };

/** What became of an invitation. `inReview` are the campaigns that wait for their review. */
export function outcomeOf(invite: PatientInvite, inReview: ReadonlySet<number>): State {
  const { status, skip_reason, campaign_id, campaign_status } = invite;
  // Comes first, so a skipped invitation shows its reason even while its campaign is in review. A
  // null or unlisted reason gives 'Non envoyé'.
  if (status === 'skipped') return { label: skipped[skip_reason ?? ''] ?? skippedOtherwise, color: 'gray' };
  // Either source is enough: the campaign status that the invitation carries, or the set made from
  // the list of campaigns.
  const isInReview = campaign_status === 'pending_review' || inReview.has(campaign_id ?? 0);
  // Borrows only the label of the campaign state; the colour is the blue of a pending invitation,
  // not the campaign's yellow.
  if (status === 'pending' && isInReview) return { label: states.pending_review!.label, color: 'blue' };
  // A pending invitation outside a review ends here as 'En attente', and a status without an entry
  // as 'Inconnu'.
  return outcomes[status] ?? unknown;
}

export const noSmsAccount = text(
  'invitePatients.noSmsCredentials',
  'Il faut d’abord indiquer le compte SMS de ce médecin.',
);
/** Why no doctor of a practice can send. */
export const nobodySends = {
  account: text(
    'inviteWave.senderUnavailable.account',
    'Aucun médecin du cabinet n’utilise encore l’agenda en ligne.',
  ),
  agreement: text(
    'inviteWave.senderUnavailable.agreement',
    'Il faut d’abord signer les documents de l’agenda en ligne.',
  ),
  sms: text('inviteWave.senderUnavailable.sms', 'Aucun médecin du cabinet n’a encore de compte SMS.'),
};
