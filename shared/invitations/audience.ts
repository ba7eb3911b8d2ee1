import { compareText } from '../text.ts';
import { type Channel, isPermanentInviteFailure, isVoidedInvite, type PatientInvite } from './campaigns.ts';
import { copyId, type InvitePatient } from './people.ts';

/** An invitation, and which patient of the page it went to, if he is still there. */
export interface SentInvite extends PatientInvite {
  patient: string | null;
  doctor: string;
}

/**
 * Joins the doctors' invitations, the newest first. A practice's wave lists a patient at each of his doctors: what was
 * only noted there as a copy goes, if the invitation itself is known.
 */
export function mergeInviteStatuses(
  patients: readonly InvitePatient[],
  invites: readonly (PatientInvite & { doctor: string })[],
): SentInvite[] {
  const owners = new Map(patients.flatMap(({ id, copies }) => copies.map((copy) => [copyId(copy), id])));
  const known = invites.map((invite): SentInvite => {
    const card = copyId({ doctor: invite.doctor, id: invite.local_patient_id ?? 0 });
    return { ...invite, patient: owners.get(card) ?? null };
  });
  const waveOf = ({ patient, campaign_id }: SentInvite) => `${patient} ${campaign_id}`;
  const isCopy = ({ skip_reason }: SentInvite) => skip_reason === 'practice_copy';
  const invited = new Set(known.filter((invite) => !isCopy(invite)).map(waveOf));
  return known
    .filter((invite) => !isCopy(invite) || !invite.patient || !invited.has(waveOf(invite)))
    .sort((one, other) => compareText(other.created_at, one.created_at) || other.id - one.id);
}

/** The invitations of one channel. */
export interface InviteIndex {
  /** The contacts that were used already, whoever's they were. */
  contacts: ReadonlySet<string>;
  /** The newest invitation at each contact of a patient, the newest first. */
  byId: ReadonlyMap<string, readonly [SentInvite, ...SentInvite[]]>;
  /** On a doctor's page: the newest invitation that the practice sent. */
  practiceById: ReadonlyMap<string, SentInvite>;
}

/** The user's choices for a channel, while the page is open. */
export interface InviteMarks {
  skipped: ReadonlySet<string>;
  corrected: ReadonlySet<string>;
  /** Also invite those who have the app. */
  app: boolean;
  /** Also invite those who were invited, at contacts that weren't used yet. */
  extra: boolean;
}

export type LastVisitWindow = 'all' | 1 | 2 | 3 | 4 | 5 | 6 | 7;
export const lastVisitWindows: readonly LastVisitWindow[] = ['all', 1, 2, 3, 4, 5, 6, 7];
export type Cutoffs = Readonly<Record<LastVisitWindow, string>>;

/** The day from which a visit counts, for each window. */
export function lastVisitCutoffs(today: string): Cutoffs {
  const [year, monthAndDay] = [Number(today.slice(0, 4)), today.slice(4)];
  const cutoffs = lastVisitWindows.map((window) => {
    if (window === 'all') return [window, ''];
    const isLeap = new Date(Date.UTC(year - window, 1, 29)).getUTCMonth() === 1;
    return [window, `${year - window}${monthAndDay === '-02-29' && !isLeap ? '-03-01' : monthAndDay}`];
  });
  return Object.fromEntries(cutoffs);
}

/** Two spellings of one contact have one key. */
export const contactKey = (contact: string): string => contact.replace(/\s/g, '').toLowerCase();

const contactsOf = (patient: InvitePatient, channel: Channel): readonly string[] =>
  channel === 'email' ? patient.addresses : patient.phones;

const hasContact = (patient: InvitePatient, channel: Channel): boolean =>
  channel === 'email' ? patient.email !== '' : patient.numbers.length > 0;

export const inviteContactOf = ({ email, phone }: PatientInvite): string => email || phone || '';

/** `invites` come newest first. A doctor's own page keeps the practice's waves apart. */
export function indexInvitesByPatient(
  invites: readonly SentInvite[],
  channel: Channel,
  isPractice: boolean,
): InviteIndex {
  const contacts = new Set<string>();
  const byId = new Map<string, [SentInvite, ...SentInvite[]]>();
  const practiceById = new Map<string, SentInvite>();
  for (const invite of invites) {
    const { patient } = invite;
    if ((invite.email ? 'email' : 'sms') !== channel) continue;
    if (!isPractice && (invite.campaign_is_practice || invite.skip_reason === 'practice_copy')) {
      if (patient && !isVoidedInvite(invite) && !practiceById.has(patient)) practiceById.set(patient, invite);
      continue;
    }
    const key = contactKey(inviteContactOf(invite));
    if (!isVoidedInvite(invite)) contacts.add(key);
    if (!patient) continue;
    const earlier = byId.get(patient);
    if (!earlier) byId.set(patient, [invite]);
    else if (!earlier.some((each) => !isVoidedInvite(each) && contactKey(inviteContactOf(each)) === key))
      earlier.push(invite);
  }
  return { contacts, byId, practiceById };
}

/** The patient's newest invitation that wasn't called off. */
export const latestInvite = ({ byId }: InviteIndex, patient: string): SentInvite | null =>
  byId.get(patient)?.find((invite) => !isVoidedInvite(invite)) ?? null;

export interface InviteAudience {
  lists: Record<'fix' | 'receive' | 'skipped' | 'invited' | 'app', InvitePatient[]>;
  /** How many patients each window and each country would leave. */
  visits: Record<LastVisitWindow, number>;
  places: ReadonlyMap<string, number>;
  /** The contacts at which invited patients weren't invited yet. */
  fresh: ReadonlyMap<string, readonly string[]>;
  newContacts: number;
  /** Where each patient of the wave receives it. */
  destinations: ReadonlyMap<string, readonly string[]>;
  total: number;
}

export interface AudienceChoice {
  marks: InviteMarks;
  window: LastVisitWindow;
  /** None for all. */
  countries: readonly string[];
  /** The patients to whom the user narrowed the wave. */
  only: ReadonlySet<string> | null;
}

/** Sorts the patients into the lists of one channel. */
export function buildInviteAudience(
  patients: readonly InvitePatient[],
  channel: Channel,
  { index, registered, cutoffs }: { index: InviteIndex; registered: ReadonlySet<string>; cutoffs: Cutoffs },
  { marks, window, countries, only }: AudienceChoice,
): InviteAudience {
  const lists: InviteAudience['lists'] = { fix: [], receive: [], skipped: [], invited: [], app: [] };
  const visits = Object.fromEntries(lastVisitWindows.map((each) => [each, 0])) as InviteAudience['visits'];
  const places = new Map<string, number>();
  const fresh = new Map<string, readonly string[]>();
  const newContacts = new Set<string>();
  const destinations = new Map<string, readonly string[]>();

  for (const patient of patients) {
    const { id, country } = patient;
    if ((only && !only.has(id)) || !hasContact(patient, channel)) continue;
    const visited = patient.lastVisit.slice(0, 10);
    const isWithin = visited >= cutoffs[window];
    const isPlaced = channel === 'email' || !countries.length || countries.includes(country);
    const isShown = isWithin && isPlaced;
    const latest = latestInvite(index, id);
    if (isShown && latest) lists.invited.push(patient);
    if (registered.has(id)) {
      if (isShown) lists.app.push(patient);
      if (!marks.app) continue;
    }

    let contacts = contactsOf(patient, channel);
    if (latest) {
      contacts = contacts.filter((contact) => !index.contacts.has(contactKey(contact)));
      if (isShown && contacts.length) fresh.set(id, contacts);
      const needsRepair =
        isPermanentInviteFailure(latest) && (marks.corrected.has(id) || contacts.length === 0);
      if (!needsRepair) {
        if (!contacts.length) continue;
        if (isShown && !marks.skipped.has(id))
          for (const contact of contacts) newContacts.add(contactKey(contact));
        if (!marks.extra) continue;
      }
    }

    if (isPlaced) for (const each of lastVisitWindows) if (visited >= cutoffs[each]) visits[each]++;
    if (!isWithin) continue;
    places.set(country, (places.get(country) ?? 0) + 1);
    if (!isPlaced) continue;
    if (marks.skipped.has(id)) lists.skipped.push(patient);
    else if (contacts.length) {
      lists.receive.push(patient);
      destinations.set(id, contacts);
    } else lists.fix.push(patient);
  }
  const total = lists.fix.length + lists.receive.length + lists.skipped.length;
  return { lists, visits, places, fresh, newContacts: newContacts.size, destinations, total };
}

/** How far the practice has got, whatever the channel and the filters. */
export function countInviteStats(
  patients: readonly InvitePatient[],
  registered: ReadonlySet<string>,
  indexes: readonly InviteIndex[],
): Record<'app' | 'invited' | 'never', number> {
  const stats = { app: 0, invited: 0, never: 0 };
  for (const patient of patients) {
    const { id } = patient;
    if (!hasContact(patient, 'email') && !hasContact(patient, 'sms')) continue;
    const wasInvited = () =>
      indexes.some((index) => index.practiceById.has(id) || latestInvite(index, id) !== null);
    stats[registered.has(id) ? 'app' : wasInvited() ? 'invited' : 'never']++;
  }
  return stats;
}

export interface InviteWave {
  recipients: { patient: string; contact: string }[];
  ids: ReadonlySet<string>;
  /** How many messages leave: a family with one telephone gets one. */
  count: number;
}

/** Takes patients until a further one would exceed the limit. The first is always taken, with all his contacts. */
export function pickInviteRecipients(
  destinations: InviteAudience['destinations'],
  limit = Infinity,
): InviteWave {
  const ids = new Set<string>();
  const taken = new Set<string>();
  const recipients: InviteWave['recipients'] = [];
  for (const [patient, contacts] of destinations) {
    const added = new Set(contacts.map(contactKey).filter((key) => !taken.has(key)));
    if (limit <= 0 || (ids.size && added.size && taken.size + added.size > limit)) break;
    ids.add(patient);
    for (const key of added) taken.add(key);
    for (const contact of contacts) recipients.push({ patient, contact });
  }
  return { recipients, ids, count: taken.size };
}
