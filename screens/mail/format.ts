/*
 * Words mail data for the reader: folder names, subjects, addresses, list dates, and the part of a
 * link that matters. The functions change nothing, but their results depend on the current
 * language and, for dates, on today.
 */
import i18next from 'i18next';
import { daysBetween, localDay, printedDay } from '#shared/dates.ts';
import type { FolderRole, GmailCategory, MailAddress, MailFolder } from '#shared/mail/mail.ts';
import { dateInWords } from '../data/date-words.ts';
import { type Text, text } from '../data/text.ts';

const folderNames: Record<FolderRole | GmailCategory, Text> = {
  inbox: text('mail.folders.inbox', 'Réception'),
  drafts: text('mail.folders.drafts', 'Brouillons'),
  sent: text('mail.folders.sent', 'Envoyés'),
  archive: text('mail.folders.archive', 'Archives'),
  junk: text('mail.folders.junk', 'Indésirables'),
  trash: text('mail.folders.trash', 'Corbeille'),
  primary: text('mail.folders.primary', 'Principale'),
  social: text('mail.folders.social', 'Réseaux sociaux'),
  promotions: text('mail.folders.promotions', 'Promotions'),
  updates: text('mail.folders.updates', 'Notifications'),
  forums: text('mail.folders.forums', 'Forums'),
};

export function folderLabel({ gmailCategory, role, name }: MailFolder): string {
  // The category goes first, or a folder that has both would bear the name of its role. A folder
  // with neither keeps its own name.
  const known = gmailCategory ?? role;
  return known ? i18next.t(folderNames[known].key, folderNames[known].french) : name;
}

export const subjectOf = ({ subject }: { subject: string }): string =>
  subject.trim() || i18next.t('mail.noSubject', '(sans objet)');

/** The address always shows: a sender chooses the name freely. */
export const fullAddress = ({ name, address }: MailAddress): string =>
  name && name !== address ? `${name} <${address}>` : address;

export const addressList = (list: readonly MailAddress[]): string => list.map(fullAddress).join(', ');

export function formatMailListDate(date: string | null): string {
  // Null becomes an empty string, which makes an invalid date, so missing and unreadable dates
  // both end as an empty text.
  const moment = new Date(date ?? '');
  if (Number.isNaN(moment.getTime())) return '';
  const [day, today] = [localDay(moment), localDay()];
  // Counts calendar days, not hours: at 00:10, a mail from 23:50 is already yesterday's. A date in
  // the future gives a negative age and shows its time.
  const age = daysBetween(day, today);
  if (age <= 0) return moment.toTimeString().slice(0, 5);
  if (age === 1) return i18next.t('mail.yesterday', 'Hier');
  if (age < 7) return dateInWords(moment, { weekday: 'short' });
  // An undefined end keeps the whole string, so a day of another year is printed in full.
  return printedDay(day).slice(0, day.slice(0, 4) === today.slice(0, 4) ? 5 : undefined);
}

/**
 * Endings under which names are registered one level deeper: bank.co.uk takes three labels,
 * evil.example two.
 */
const registries = /\.(co|com|org|net|gov|gouv|ac|edu|asso)\.[a-z]{2}$/;

/** Splits a link around the domain that somebody registered, which is what tells whose site it is. */
export function splitLinkDomain(link: string): { before: string; domain: string; after: string } {
  if (!URL.canParse(link)) return { before: link, domain: '', after: '' };
  const { href, hostname, protocol, username, password } = new URL(link);
  // A mailto link parses but has no host.
  if (!hostname) return { before: href, domain: '', after: '' };
  const labels = registries.test(hostname) ? 3 : 2;
  // A numeric or bracketed address stays whole, since its last parts alone would name nothing. A
  // final dot adds an empty label, hence one more to take.
  const domain = /^(\[|[\d.]+$)/.test(hostname)
    ? hostname
    : hostname
        .split('.')
        .slice(hostname.endsWith('.') ? -labels - 1 : -labels)
        .join('.');
  // A user name before the host can spell a trusted one.
  const hostAt = username || password ? href.indexOf('@') + 1 : protocol.length + 2;
  const end = hostAt + hostname.length;
  return { before: href.slice(0, end - domain.length), domain, after: href.slice(end) };
}
