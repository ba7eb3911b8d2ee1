import { type MailAddress, type MessageSummary, mailLimits } from '#shared/mail/mail.ts';
import type { PageRequest } from '../mailbox.ts';

interface Recipient {
  emailAddress?: { name?: string; address?: string };
}

export interface GraphMessage {
  id: string;
  parentFolderId?: string;
  receivedDateTime?: string;
  subject?: string;
  bodyPreview?: string;
  from?: Recipient;
  toRecipients?: Recipient[];
  ccRecipients?: Recipient[];
  bccRecipients?: Recipient[];
  replyTo?: Recipient[];
  isRead?: boolean;
  isDraft?: boolean;
  hasAttachments?: boolean;
  flag?: { flagStatus?: string };
  body?: { contentType?: string; content?: string };
  internetMessageId?: string;
  internetMessageHeaders?: { name: string; value: string }[];
}

export interface GraphList<Item> {
  value?: Item[];
  '@odata.nextLink'?: string;
}

export const SUMMARY_FIELDS =
  'id,parentFolderId,receivedDateTime,subject,bodyPreview,from,toRecipients,ccRecipients,isRead,isDraft,hasAttachments,flag';

export const addressesOf = (recipients: (Recipient | undefined)[] = []): MailAddress[] =>
  recipients.flatMap((recipient) => {
    const { name, address } = recipient?.emailAddress ?? {};
    return address ? { name: name ?? '', address } : [];
  });

export const summaryOf = (accountId: number, folder: string, message: GraphMessage): MessageSummary => ({
  ref: { accountId, folder, id: message.id },
  date: message.receivedDateTime ?? null,
  subject: (message.subject ?? '').trim().slice(0, mailLimits.subject),
  from: addressesOf([message.from])[0] ?? null,
  to: addressesOf(message.toRecipients),
  cc: addressesOf(message.ccRecipients),
  seen: message.isRead === true,
  flagged: message.flag?.flagStatus === 'flagged',
  draft: message.isDraft === true,
  hasAttachments: message.hasAttachments === true,
  preview: (message.bodyPreview ?? '').replace(/\s+/g, ' ').trim().slice(0, 200),
});

/**
 * A cursor is a letter and a value. A search goes on by Graph's skip token ("t") or skip count ("s"). A list goes on by
 * time, so that new mail doesn't shift its pages: from that time down ("d"), or from just before it ("l").
 */
export function pageQuery({
  cursor,
  query,
  contacts = [],
  unread,
  flagged,
}: PageRequest): Record<string, string> {
  const [, kind, value = ''] = /^(\w):(.*)$/.exec(cursor ?? '') ?? [];
  const common = { $top: String(mailLimits.pageSize), $select: SUMMARY_FIELDS };
  if (query) {
    const terms = [query, ...contacts.map((address) => `participants:${address}`)];
    const $search = terms.map((term) => `"${term.replace(/["\\]/g, ' ')}"`).join(' OR ');
    return {
      ...common,
      $search,
      ...(kind === 't' && { $skiptoken: value }),
      ...(kind === 's' && { $skip: value }),
    };
  }
  // Graph sorts only by a property that the filter starts with.
  const time = /^[\dT:.Z+-]+$/.test(value)
    ? `${kind === 'l' ? 'lt' : 'le'} ${value}`
    : 'ge 1900-01-01T00:00:00Z';
  const filter = [
    `receivedDateTime ${time}`,
    unread && 'isRead eq false',
    flagged && "flag/flagStatus eq 'flagged'",
  ];
  return { ...common, $orderby: 'receivedDateTime desc', $filter: filter.filter(Boolean).join(' and ') };
}

export function nextCursor({ cursor, query }: PageRequest, page: GraphList<GraphMessage>): string | null {
  const link = page['@odata.nextLink'];
  if (!link) return null;
  if (query) {
    const next = new URL(link).searchParams;
    if (next.has('$skiptoken')) return `t:${next.get('$skiptoken')}`;
    return next.has('$skip') ? `s:${next.get('$skip')}` : null;
  }
  const last = page.value?.at(-1)?.receivedDateTime;
  // A whole page of one moment would otherwise come again for ever.
  return last ? `${cursor === `d:${last}` ? 'l' : 'd'}:${last}` : null;
}
