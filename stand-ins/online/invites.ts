/*
 * Keeps patient invitations and the campaigns that group them in memory, and answers the routes
 * that create, list, steer and resend them. A posted wave is checked and stored by `start`, then
 * waits. No timer runs: each reading through `list` answers first and then moves the doctor's
 * campaigns one step, so messages go out only as clients poll. Both arrays are searched from the
 * front, and a doctor's newest campaign must stand before his older ones there. The SMS settings
 * saved through the notification routes decide whether an SMS wave is accepted.
 */
import { json } from '../harness.ts';
import type { Backend, RegisteredDoctor } from './backend.ts';
import { Notifications, notificationRoutes } from './notifications.ts';
import { bodyOf, forSignedDoctors, type Routes, refusal } from './routes.ts';
import { hoursAgo, samplePatients } from './sample-history.ts';

interface Invite {
  id: number;
  /**
   * The doctor whose patient is invited. In a practice wave he can differ from the campaign's
   * `doctorId`, which is the sender.
   */
  doctorId: number;
  campaign_id: number;
  local_patient_id: number;
  email: string | null;
  phone: string | null;
  status: 'pending' | 'sent' | 'failed' | 'bounced' | 'skipped';
  skip_reason: string | null;
  error_code: number | null;
  error_message: string | null;
  price: string | null;
  sent_at: string | null;
  created_at: string;
}

interface Campaign {
  id: number;
  doctorId: number;
  status: 'pending_review' | 'in_progress' | 'stopped' | 'completed' | 'rejected' | 'cancelled';
  /**
   * Chosen by the client. Posting a wave again with the same key returns the stored campaign
   * instead of a second one.
   */
  requestKey: string;
  channel: 'email' | 'sms';
  created_at: string;
  message_template: string;
  email_subject?: string;
  email_reply_to?: string;
  sender_name?: string;
  sms_sender?: string;
  is_practice: 0 | 1;
}

/** What an address or a number that can't be reached looks like here. */
const isDead = (contact: string) => /^bounce|0000$/.test(contact);

/**
 * Waves of invitations. A wave waits for its review until the campaigns are read, then each reading finds a fifth more
 * of its messages sent.
 */
export function inviteRoutes(backend: Backend): Routes {
  // One instance serves both `start` and the notification routes below, so a provider saved there
  // counts at once here.
  const notifications = new Notifications();
  const campaigns: Campaign[] = [];
  const invites: Invite[] = [];
  const ofCampaign = ({ id }: Campaign) => invites.filter(({ campaign_id }) => campaign_id === id);
  const waiting = (campaign: Campaign) => ofCampaign(campaign).filter(({ status }) => status === 'pending');

  function deliver(invite: Invite): void {
    // The e-mail address wins if both are present. `start` has made sure that the contact for the
    // channel exists, hence the `!`.
    const contact = invite.email ?? invite.phone!;
    invite.sent_at = new Date().toISOString();
    // An address that begins with "bounce" ends as `bounced`, a phone number that ends in 0000 as
    // `failed`.
    invite.status = isDead(contact) ? (invite.email ? 'bounced' : 'failed') : 'sent';
    // The code set here is the one that `resend-failed` takes as permanent, so the two must stay
    // equal. A failed message gets no price.
    if (invite.status === 'failed') {
      invite.error_code = 21614;
      invite.error_message = 'This number cannot receive SMS';
    } else if (invite.phone) invite.price = '0.079';
  }

  function advance(campaign: Campaign): void {
    // The first reading only opens the wave. With 10 pending invites, readings 2 to 6 deliver two
    // each, and the seventh is the first to show `completed`.
    if (campaign.status === 'pending_review') campaign.status = 'in_progress';
    else if (campaign.status === 'in_progress') {
      // Counted from all invites, skipped ones included, so the share stays the same from reading
      // to reading. Rounding up sends at least one: 7 invites give 2 per reading.
      const share = Math.ceil(ofCampaign(campaign).length / 5);
      for (const invite of waiting(campaign).slice(0, share)) deliver(invite);
      // Skipped invites don't hold a campaign open, as only pending ones count.
      if (!waiting(campaign).length) campaign.status = 'completed';
    }
  }

  function shown(campaign: Campaign) {
    const own = ofCampaign(campaign);
    const count = (...wanted: Invite['status'][]) =>
      own.filter(({ status }) => wanted.includes(status)).length;
    // The owner and the request key stay on the server. The rest is copied, so later changes to
    // the campaign don't reach an answer already built.
    const { doctorId: _, requestKey: __, ...row } = campaign;
    const progress = {
      total: own.length,
      sent: count('sent'),
      failed: count('failed', 'bounced'),
      skipped: count('skipped'),
      pending: count('pending'),
    };
    return { ...row, progress };
  }

  /** `doctors` are the sender and those whose patients are invited with his. */
  function start(doctors: RegisteredDoctor[], sent: ReturnType<typeof bodyOf>, isPractice: boolean) {
    // An empty body parses to null. The channel is then undefined, which fails the check below
    // before `sent` itself is read.
    const { channel, emailSubject, emailReplyTo, requestKey, messageTemplate, language } = sent ?? {};
    const isEmail = channel === 'email';
    const [sender] = doctors as [RegisteredDoctor];
    // E-mail needs a subject and a reply address. A practice wave also needs a sender name and,
    // for SMS, an SMS sender. Its invites must each name a doctor by his index in `doctors`: 0 is
    // the sender, 1 the first colleague.
    const isWhole =
      (isEmail ? emailSubject && /^\S+@\S+\.\S+$/.test(emailReplyTo) : channel === 'sms') &&
      requestKey &&
      language &&
      messageTemplate?.trim() &&
      (!isPractice || (sent.senderName && (isEmail || sent.smsSender))) &&
      sent.invites?.length > 0 &&
      sent.invites.every(
        (invite: Record<string, unknown>) =>
          invite.patientId &&
          invite[isEmail ? 'email' : 'phone'] &&
          (!isPractice || doctors[Number(invite.doctor)]),
      );
    if (!isWhole) return refusal(400, 'Invalid wave');
    // Stands before the provider check and the creation, so a repeated request gets its campaign
    // even if the SMS settings have changed since.
    const known = campaigns.find((campaign) => campaign.requestKey === requestKey);
    if (known) return json({ success: true, campaign: shown(known) });
    if (!isEmail && !notifications.canSendSms(sender.id)) return refusal(409, 'No SMS provider');
    const campaign: Campaign = {
      id: backend.nextId(),
      doctorId: sender.id,
      status: 'pending_review',
      requestKey,
      channel,
      created_at: new Date().toISOString(),
      message_template: messageTemplate,
      email_subject: emailSubject,
      email_reply_to: emailReplyTo,
      sender_name: sent.senderName,
      sms_sender: sent.smsSender,
      is_practice: isPractice ? 1 : 0,
    };
    // Goes to the front, because `action` and the single-campaign route take a doctor's first
    // campaign as his latest.
    campaigns.unshift(campaign);
    const reached = new Set<string>();
    for (const { patientId, email = null, phone = null, doctor = 0 } of sent.invites) {
      // Must pick the contact in the same order as `deliver`, or the copies would be judged by
      // another contact than the one used.
      const contact = email ?? phone;
      // The first invite to a contact is sent and later ones are stored as skipped. Contacts A, B,
      // A give a total of 3, with 2 pending and 1 skipped.
      const isCopy = reached.has(contact);
      reached.add(contact);
      invites.unshift({
        id: backend.nextId(),
        doctorId: doctors[doctor]!.id,
        campaign_id: campaign.id,
        local_patient_id: patientId,
        email,
        phone,
        status: isCopy ? 'skipped' : 'pending',
        skip_reason: isCopy ? (isPractice ? 'practice_copy' : 'duplicate_contact') : null,
        error_code: null,
        error_message: null,
        price: null,
        sent_at: null,
        created_at: campaign.created_at,
      });
    }
    return json({ success: true, campaign: shown(campaign) });
  }

  /** In the demo, everybody has sent a wave before. */
  function recall({ id: doctorId }: RegisteredDoctor): void {
    // Any campaign of the doctor stops this, including the one made here, so it can run before
    // every reading without adding twice.
    if (!backend.hasHistory || campaigns.some((campaign) => campaign.doctorId === doctorId)) return;
    // Already `completed`, so `advance` leaves it as it is.
    const campaign: Campaign = {
      id: backend.nextId(),
      doctorId,
      status: 'completed',
      requestKey: `history ${doctorId}`,
      channel: 'email',
      created_at: hoursAgo(24 * 40),
      message_template: 'Bonjour,\n\nvous pouvez désormais prendre rendez-vous en ligne.',
      email_subject: 'Rendez-vous en ligne',
      is_practice: 0,
    };
    campaigns.push(campaign);
    for (const [index, [card, , email]] of samplePatients.entries()) {
      // One of the ten samples bounces, so that the history shows 9 sent and 1 failed.
      const hasBounced = index === 3;
      invites.push({
        id: backend.nextId(),
        doctorId,
        campaign_id: campaign.id,
        local_patient_id: card,
        email,
        phone: null,
        status: hasBounced ? 'bounced' : 'sent',
        skip_reason: null,
        error_code: null,
        error_message: hasBounced ? 'Mailbox unknown' : null,
        price: null,
        sent_at: campaign.created_at,
        created_at: campaign.created_at,
      });
    }
  }

  const list = (doctor: RegisteredDoctor) => {
    recall(doctor);
    const own = campaigns.filter(({ doctorId }) => doctorId === doctor.id);
    // Taken before the step below. The other way round, a client would never see a new wave as
    // `pending_review`.
    const answer = own.map(shown);
    for (const campaign of own) advance(campaign);
    return answer;
  };

  /** Finds the doctor's campaign and changes it. */
  const action =
    (change: (campaign: Campaign) => object | undefined): Routes[string] =>
    (request, doctor) => {
      const { campaignId } = bodyOf(request) ?? {};
      const own = campaigns.filter(({ doctorId }) => doctorId === doctor!.id);
      // Without an id, the doctor's newest campaign is meant. The comparison is strict, so an id
      // sent as text finds nothing.
      const campaign = campaignId ? own.find(({ id }) => id === campaignId) : own[0];
      if (!campaign) return refusal(404, 'Campaign not found');
      // `change` returns undefined to refuse, which gives 409. An empty object is a success, and
      // the fields of any other are added to the campaign as it stands after the change.
      const answer = change(campaign);
      return answer ? json({ ...shown(campaign), ...answer }) : refusal(409, 'Not possible now');
    };

  return {
    ...notificationRoutes(backend, notifications),
    ...forSignedDoctors({
      'POST /patient-invites': (request, doctor) => start([doctor!], bodyOf(request), false),
      'POST /patient-invites/practice'(request, doctor) {
        // A missing header gives one empty key, which the filter drops, so the sender is then
        // alone.
        const keys = String(request.headers['x-practice-doctor-secret-pubkeys'] ?? '').split(',');
        const others = keys
          .filter(Boolean)
          .map((key) => backend.doctors.find(({ secretPublicKey }) => secretPublicKey === key));
        // One unknown key refuses the whole wave, since dropping it would shift the indexes by
        // which the invites name their doctors.
        if (others.includes(undefined)) return refusal(401, 'Unknown doctor key');
        return start([doctor!, ...(others as RegisteredDoctor[])], bodyOf(request), true);
      },
      'GET /patient-invites'(_, doctor) {
        recall(doctor!);
        // Selected by the invite's own doctor, so he also sees patients of his whom a colleague's
        // practice wave invited. That is why the campaign is then looked up among those of all
        // doctors.
        const own = invites.filter(({ doctorId }) => doctorId === doctor!.id);
        return json(
          own.map(({ doctorId: _, ...invite }) => {
            const { status, is_practice } = campaigns.find(({ id }) => id === invite.campaign_id)!;
            return { ...invite, campaign_status: status, campaign_is_practice: is_practice };
          }),
        );
      },
      'POST /patient-invites/registered-check'(request) {
        const { contacts } = bodyOf(request) ?? {};
        if (!Array.isArray(contacts) || contacts.length > 5000) return refusal(400, 'Too many contacts');
        const known = new Set(
          backend.accounts.flatMap(({ email, phone }) => [email, phone?.replace(/\s/g, '')]),
        );
        const found = contacts.filter(({ email, phone }) => known.has(email ?? phone));
        // A patient can be sent with several contacts. The set names him once.
        return json({ registeredPatientIds: [...new Set(found.map(({ patientId }) => patientId))] });
      },
      'GET /patient-invites/campaigns': (_, doctor) => json(list(doctor!)),
      'GET /patient-invites/campaign': (_, doctor) => json(list(doctor!)[0] ?? null),
      'POST /patient-invites/campaign/stop': action((campaign) => {
        const { status } = campaign;
        if (status !== 'pending_review' && status !== 'in_progress') return;
        campaign.status = status === 'pending_review' ? 'cancelled' : 'stopped';
        // A cancelled wave gives up its pending invites. A stopped one keeps them, so that
        // `continue` can go on with the rest.
        if (campaign.status === 'cancelled')
          for (const invite of waiting(campaign))
            Object.assign(invite, { status: 'skipped', skip_reason: 'campaign_cancelled' });
        return {};
      }),
      'POST /patient-invites/campaign/continue': action((campaign) => {
        if (campaign.status !== 'stopped') return;
        campaign.status = 'in_progress';
        return {};
      }),
      'POST /patient-invites/campaign/send': action((campaign) => {
        if (campaign.status === 'pending_review') return;
        // With nothing left to send, it goes straight to `completed`.
        campaign.status = waiting(campaign).length ? 'in_progress' : 'completed';
        return {};
      }),
      'POST /patient-invites/campaign/resend-failed': action((campaign) => {
        const failed = ofCampaign(campaign).filter(
          ({ status }) => status === 'failed' || status === 'bounced',
        );
        // Bounces and numbers with this code are permanent. Two bounces and one such number give
        // `skippedPermanent: 3, reset: 0`, and the status stays.
        const again = failed.filter(({ status, error_code }) => status === 'failed' && error_code !== 21614);
        for (const invite of again) invite.status = 'pending';
        if (again.length) campaign.status = 'in_progress';
        return { skippedPermanent: failed.length - again.length, reset: again.length };
      }),
    }),
  };
}
