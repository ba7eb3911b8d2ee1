import i18next from 'i18next';
import { printedMoment } from '#shared/dates.ts';
import { normalizeAddress } from '#shared/mail/addresses.ts';
import {
  type MailAddress,
  type MailAttachment,
  type MessageDetail,
  mailLimits,
  type RecordMark,
} from '#shared/mail/mail.ts';
import type { MessagePlace } from '../bytes.ts';
import { fullAddress } from '../format.ts';
import type { MailSource } from '../scope.ts';

export type ComposeAttachment = { name: string } & (
  | { kind: 'file'; file: Blob }
  | { kind: 'carried'; message: MessagePlace; partId: string }
  | { kind: 'document'; doctor: string; mark: RecordMark }
);

/** A message that is being written. */
export interface Compose {
  id: string;
  sourceKey: string;
  to: string;
  cc: string;
  bcc: string;
  subject: string;
  text: string;
  /** The quoted message, with which the text started out ending. */
  quote: string;
  /** The signature that was inserted last. */
  signature: string;
  attachments: ComposeAttachment[];
  /** The blocked attachments of the original, which don't travel on. */
  leftOut: string[];
  /** Once it is sent, the attached invoices count as sent to their patients. */
  marksSent?: boolean;
  replyTo?: MessagePlace;
  draft?: MessagePlace;
  isChanged: boolean;
  /** Renewed with each change, so that only the same message counts as a repeated send. */
  sendId: string;
}

/** The files from this computer that can still be read. After a reload only their names are left. */
export const filesIn = (compose: Compose | null) =>
  (compose?.attachments ?? []).flatMap((item) =>
    item.kind === 'file' && item.file instanceof Blob ? { name: item.name, size: item.file.size } : [],
  );

export type ReplyMode = 'reply' | 'replyAll' | 'forward';

const blank = (source: MailSource): Compose => ({
  id: crypto.randomUUID(),
  sendId: crypto.randomUUID(),
  sourceKey: source.key,
  to: '',
  cc: '',
  bcc: '',
  subject: '',
  text: '',
  quote: '',
  signature: '',
  attachments: [],
  leftOut: [],
  isChanged: false,
});

export const newCompose = (source: MailSource): Compose => switchComposeSignature(blank(source), source);

/** Starts the message that a "mailto:" link asks for. */
export function composeTo(link: string, source: MailSource): Compose {
  // Unlike in other links, a plus sign is no space here.
  const [to, fields] = link.slice('mailto:'.length).replaceAll('+', '%2B').split('?');
  const given = new URLSearchParams(`to=${to}&${fields ?? ''}`);
  const of = (name: string) => given.getAll(name).filter(Boolean).join(', ');
  const text = of('body').slice(0, mailLimits.text / 2);
  const subject = of('subject').slice(0, mailLimits.subject);
  return switchComposeSignature({ ...blank(source), to: of('to'), cc: of('cc'), subject, text }, source);
}

/** Starts an answer or a forward, or takes a stored draft up again. */
export function composeFrom(mode: ReplyMode | 'draft', message: MessageDetail, source: MailSource): Compose {
  const place = { doctor: source.doctor, ref: message.ref };
  // What is in a draft, the user has put there himself.
  const isLeftOut = ({ kind }: MailAttachment) => kind === 'blocked' && mode !== 'draft';
  const carried = {
    attachments: message.attachments.flatMap((file): ComposeAttachment[] =>
      isLeftOut(file) ? [] : [{ kind: 'carried', name: file.name, partId: file.partId, message: place }],
    ),
    leftOut: message.attachments.filter(isLeftOut).map(({ name }) => name),
  };
  if (mode === 'draft') {
    const { to, cc, bcc, subject, text } = message;
    const signature = source.account.signature ?? '';
    return {
      ...blank(source),
      ...carried,
      to: typed(to),
      cc: typed(cc),
      bcc: typed(bcc),
      subject,
      text,
      signature,
      draft: place,
    };
  }
  const isForward = mode === 'forward';
  const isPrefixed = (isForward ? /^(fwd?|tr|wg)\s*:/i : /^(re|aw)\s*:/i).test(message.subject);
  const subject = `${isPrefixed ? '' : isForward ? 'Fwd: ' : 'Re: '}${message.subject}`.slice(
    0,
    mailLimits.subject,
  );
  const intro = i18next.t('mail.wrote', 'Le {{date}}, {{sender}} a écrit :', {
    date: printedMoment(message.date ?? ''),
    sender: message.from ? fullAddress(message.from) : '',
  });
  const quote = `\n\n${intro}\n${quoted(message.text)}`;
  const rest = isForward
    ? carried
    : { replyTo: place, ...recipientsOf(message, source.account.email, mode === 'replyAll') };
  return switchComposeSignature({ ...blank(source), ...rest, subject, quote, text: quote }, source);
}

/** A message may be longer than what can be sent. Its end is then left out, and room for an answer stays. */
function quoted(text: string): string {
  const whole = text.trimEnd().replace(/^/gm, '> ');
  const most = mailLimits.text / 2;
  return whole.length > most ? `${whole.slice(0, most)} […]` : whole;
}

const typed = (list: readonly MailAddress[]) => list.map(({ address }) => address).join(', ');

function recipientsOf({ from, replyTo, to, cc }: MessageDetail, own: string, isToAll: boolean) {
  const known = new Set([normalizeAddress(own)]);
  const others = (list: MailAddress[]) =>
    list.filter(
      ({ address }) => !known.has(normalizeAddress(address)) && known.add(normalizeAddress(address)),
    );
  const author = others(replyTo.length ? replyTo : from ? [from] : []);
  // An answer to one's own message goes to those who got it.
  const first = isToAll || author.length === 0 ? [...author, ...others(to)] : author;
  return { to: typed(first), cc: isToAll ? typed(others(cc)) : '' };
}

/** Chooses the sending mailbox, and puts its signature in place of the last one, or before the quoted message. */
export function switchComposeSignature(compose: Compose, source: MailSource): Compose {
  const signature = source.account.signature ?? '';
  const quote = compose.text.endsWith(compose.quote) ? compose.quote : '';
  const own = compose.text.slice(0, compose.text.length - quote.length);
  const old = compose.signature;
  const afterBlank = own.lastIndexOf(`\n\n${old}`);
  const at = !old ? -1 : afterBlank >= 0 ? afterBlank + 2 : own.indexOf(old);
  const added = signature ? `${own.trimEnd()}\n\n${signature}` : own;
  const text = (at < 0 ? added : own.slice(0, at) + signature + own.slice(at + old.length)) + quote;
  return { ...compose, sourceKey: source.key, signature, text };
}
