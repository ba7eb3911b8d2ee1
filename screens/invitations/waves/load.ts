import type { SentInvite } from '#shared/invitations/audience.ts';
import { mergeInviteStatuses } from '#shared/invitations/audience.ts';
import type { InviteCampaign } from '#shared/invitations/campaigns.ts';
import {
  defaultInviteComposerValues,
  type InviteComposerDraft,
  type InviteSenderDoctor,
} from '#shared/invitations/composer.ts';
import { type InvitePatient, mergeInvitePeople, patientsOf } from '#shared/invitations/people.ts';
import { isSmsConfigured, smsProviderOf } from '#shared/invitations/sms-provider.ts';
import { Refusal } from '../../data/bridge.ts';
import { type AnswerOf, makeRequest } from '../../data/operations.ts';

type Sender = AnswerOf<'get-invite-sender'>;
export type PageCampaign = InviteCampaign & { doctor: string; doctorName: string };

/** A page invites the patients of one doctor, or those of the whole practice. */
export interface InviteScope {
  isPractice: boolean;
  /** Whose account the window has open. */
  doctor: string | undefined;
}

interface PatientList {
  patients: readonly InvitePatient[];
  /** How many persons only go to doctors without an account. */
  withoutAccount: number;
  /** The doctors whose patients couldn't be read. */
  unread: readonly string[];
  /** Who was read. The list serves until that changes. */
  source: string;
}

export interface InviteData extends PatientList {
  doctors: readonly [InviteSenderDoctor, ...InviteSenderDoctor[]];
  /** Newest first. */
  invites: readonly SentInvite[];
  /** Without all invitations, nobody can tell who would be invited twice. */
  hasAllInvites: boolean;
  /** The highest number of an invitation. Later ones have higher numbers. */
  newestInvite: number;
  /** The codes of the doctors whose invitations count. */
  accounts: readonly string[];
  /** Who uses the patient app. */
  registered: ReadonlySet<string>;
  isRegisteredKnown: boolean;
  /** Newest first. */
  campaigns: readonly PageCampaign[];
  hasAllCampaigns: boolean;
  /** The doctors who are missing on a practice's page. */
  excluded: readonly string[];
  /** Why nobody can send. */
  issue: Sender['issue'];
  defaults: InviteComposerDraft;
}

/** Reads everything anew, except for the patients that `previous` has already. */
export async function loadInvitations(scope: InviteScope, previous?: InviteData): Promise<InviteData> {
  const { isPractice } = scope;
  const { senders, failed } = await readSenders(scope);
  const list = await readPatients(senders, isPractice, previous);
  const present = senders.filter(({ code }) => !list.unread.includes(code));
  const withAccount = present.filter(({ hasAccount }) => hasAccount);
  const [services, found] = await Promise.all([
    Promise.all(withAccount.map((sender) => readService(sender, isPractice))),
    findRegistered(list.patients, withAccount, isPractice).catch(() => null),
  ]);

  const doctors = present.map(({ code, name, profile, issue }): InviteSenderDoctor => {
    const settings = services.find((service) => service.code === code)?.settings ?? null;
    return {
      ...{ code, name, profile, canSend: !isPractice || !issue },
      configured: isSmsConfigured(settings),
      provider: smsProviderOf(settings ?? {}),
      sender: settings?.twilio_sms_sender?.replace(/\s/g, '') ?? '',
    };
  }) as [InviteSenderDoctor, ...InviteSenderDoctor[]];
  const hasAllInvites = services.every(({ invites }) => invites !== null);
  const issues = withAccount.map(({ issue }) => issue);
  const hasAllCampaigns = services.every((service) => service.campaigns !== null);
  const campaigns =
    !hasAllCampaigns && previous
      ? previous.campaigns
      : services.flatMap((service) => service.campaigns ?? []).sort((one, other) => other.id - one.id);
  return {
    ...list,
    doctors,
    // Old ones are better than none, though not good enough to send by.
    invites:
      !hasAllInvites && previous
        ? previous.invites
        : mergeInviteStatuses(
            list.patients,
            services.flatMap(({ invites }) => invites ?? []),
          ),
    hasAllInvites,
    newestInvite: newestOf(services.flatMap(({ invites }) => invites ?? [])),
    accounts: withAccount.map(({ code }) => code),
    registered: found ?? previous?.registered ?? new Set(),
    isRegisteredKnown: found !== null,
    campaigns,
    hasAllCampaigns,
    excluded: [...failed, ...list.unread],
    issue: issues.includes(null) ? null : issues.includes('agreement') ? 'agreement' : 'account',
    defaults: defaultInviteComposerValues(
      doctors,
      campaigns.length ? campaigns : services.flatMap(({ current }) => current ?? []),
      isPractice ? present[0]!.practiceName : null,
    ),
  };
}

const newestOf = (invites: readonly { id: number }[]): number =>
  invites.reduce((newest, { id }) => Math.max(newest, id), 0);

/** Whether somebody else has sent invitations since the page was read. */
export async function hasNewerInvites({ accounts, newestInvite }: InviteData): Promise<boolean> {
  const read = accounts.map((code) => makeRequest('get-patient-invites', {}, code));
  return newestOf((await Promise.all(read)).flat()) > newestInvite;
}

async function readSenders({ isPractice, doctor }: InviteScope) {
  if (!isPractice) return { senders: [await makeRequest('get-invite-sender', {}, doctor)], failed: [] };
  const { answers, failed } = await makeRequest('get-practice-invite-senders', {}, doctor);
  if (!answers.length) throw new Refusal(failed[0]?.code ?? 'no_doctor');
  const senders = answers.map(({ answer }) => answer).sort((one, other) => (one.code < other.code ? -1 : 1));
  return { senders, failed: failed.map((each) => each.doctor as string) };
}

async function readPatients(
  senders: readonly Sender[],
  isPractice: boolean,
  previous?: PatientList,
): Promise<PatientList> {
  const source = senders.map(({ code, hasAccount }) => `${code} ${hasAccount}`).join();
  if (previous?.source === source && !previous.unread.length) {
    const { patients, withoutAccount, unread } = previous;
    return { patients, withoutAccount, unread, source };
  }
  const read = senders.map(async ({ code }) => {
    await makeRequest('normalize-patient-phones', {}, code);
    return (await makeRequest('get-patients-for-invite', {}, code)).map((card) => ({
      ...card,
      doctor: code,
    }));
  });
  if (!isPractice)
    return { patients: patientsOf(senders[0]!.code, await read[0]!), withoutAccount: 0, unread: [], source };
  const cards = await Promise.allSettled(read);
  const unread = senders.flatMap(({ code }, index) => (cards[index]!.status === 'rejected' ? code : []));
  // Without a single doctor there is no page: say why.
  if (unread.length === senders.length) await Promise.all(read);
  const accounts = senders.flatMap(({ code, hasAccount }) => (hasAccount ? code : []));
  const copies = cards.flatMap((card) => (card.status === 'fulfilled' ? card.value : []));
  return { ...mergeInvitePeople(copies, new Set(accounts)), unread, source };
}

/** What the online agenda knows of a doctor. Only the invitations are needed to go on. */
async function readService({ code, name }: Sender, isPractice: boolean) {
  const [invites, campaigns, settings] = await Promise.all([
    makeRequest('get-patient-invites', {}, code).catch(() => null),
    makeRequest('get-invite-campaigns', {}, code).catch(() => null),
    makeRequest('get-notification-settings', {}, code).catch(() => null),
  ]);
  const shown =
    campaigns
      ?.filter(({ is_practice }) => Boolean(is_practice) === isPractice)
      .map((campaign): PageCampaign => ({ ...campaign, doctor: code, doctorName: name })) ?? null;
  // A doctor without waves of his own starts from the texts of the one that is under way.
  const current =
    isPractice || shown?.length
      ? null
      : await makeRequest('get-current-invite-campaign', {}, code).catch(() => null);
  return {
    ...{ code, settings, campaigns: shown },
    invites: invites?.map((invite) => ({ ...invite, doctor: code })) ?? null,
    current: current && { ...current, doctor: code },
  };
}

/** The service takes no more contacts at once. */
const SLICE = 5000;

async function findRegistered(
  patients: readonly InvitePatient[],
  withAccount: readonly Sender[],
  isPractice: boolean,
): Promise<ReadonlySet<string>> {
  const asked = withAccount.find(({ issue }) => !issue) ?? withAccount[0];
  // Several doctors' cards can have one number, so a practice counts its persons.
  const ids = new Map(
    patients.map((patient, index) => [isPractice ? index + 1 : patient.copies[0]!.id, patient.id]),
  );
  const contacts = [...ids.keys()].flatMap((patientId, index) => [
    ...patients[index]!.phones.map((phone) => ({ patientId, phone })),
    ...patients[index]!.addresses.map((email) => ({ patientId, email })),
  ]);
  const registered = new Set<string>();
  for (let start = 0; asked && start < contacts.length; start += SLICE) {
    const slice = contacts.slice(start, start + SLICE);
    const answer = await makeRequest('find-registered-patients', { contacts: slice }, asked.code);
    for (const found of answer.registeredPatientIds) registered.add(ids.get(Number(found)) ?? '');
  }
  return registered;
}
