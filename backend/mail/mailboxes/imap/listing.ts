/*
 * Builds pages of message summaries, newest first, from one folder or from several at once.
 * `listFolderPage` pages a single folder by UID, and `searchAllFolders` merges the hits of several
 * by date, with a position for each folder in its cursor. Both choose the messages first, then
 * fetch their summary fields and hand them to `summaries`, which drops those marked as deleted and
 * adds the previews. Cursors are built from message ids rather than page numbers, so mail that
 * arrives between two requests does not shift the pages.
 */
import type { FetchMessageObject, ImapFlow, MessageAddressObject, SearchObject } from 'imapflow';
import { z } from 'zod';
import { type MailAddress, type MessagePage, type MessageSummary, mailLimits } from '#shared/mail/mail.ts';
import { fail, failedWith } from '../../mail-error.ts';
import { previewOf } from '../../reading/decode.ts';
import type { PageRequest } from '../mailbox.ts';
import { BY_UID, completed, inFolder, type OpenFolder } from './connections.ts';
import { partIdOf, planMessageParts, textPartOf } from './parts.ts';

export interface Listing {
  accountId: number;
  /**
   * If absent, only the `\Draft` flag tells that a message is a draft.
   */
  draftsFolder?: string;
}

const { pageSize } = mailLimits;
const PREVIEW_BYTES = 2048;
const MOST_TEXTS_TRIED = 4;
export const summaryFields = {
  uid: true,
  flags: true,
  envelope: true,
  internalDate: true,
  bodyStructure: true,
};

/** The cursor is the id of the previous page's oldest message. */
export async function listFolderPage(
  listing: Listing,
  folder: OpenFolder,
  request: PageRequest,
): Promise<MessagePage> {
  const { client } = folder;
  const before = request.cursor ? folder.uidOf(request.cursor) : undefined;
  // UIDs begin at 1, so nothing can lie below it.
  if (before !== undefined && before <= 1) return { items: [], cursor: null };
  let fetched: FetchMessageObject[] = [];
  let hasMore: boolean;
  if (request.query || request.gmailCategory || request.unread || request.flagged) {
    const uids = await search(client, request, before);
    // The UIDs rise, so the last ones are the newest. Of 54 hits with a page size of 50, the upper
    // 50 are fetched and more remain.
    hasMore = uids.length > pageSize;
    fetched = await fetchByUid(client, uids.slice(-pageSize), summaryFields);
  } else {
    // By sequence number, so that the size of the folder costs nothing.
    const last = await countBefore(client, before);
    // With 54 messages and a page size of 50 this gives 5, so `5:54` is fetched. The next page
    // then has `last` at 4 and fetches `1:4`, which ends the list.
    const first = Math.max(1, last - pageSize + 1);
    hasMore = first > 1;
    if (last)
      fetched = (await client.fetchAll(`${first}:${last}`, summaryFields)).filter((one) => one.envelope);
  }
  fetched.sort((one, other) => other.uid - one.uid);
  // Taken before `summaries` drops the deleted messages, so a page that consists only of those
  // still leads on to the next.
  const oldest = fetched.at(-1);
  return {
    items: await summaries(listing, folder, fetched, request.previews),
    cursor: hasMore && oldest ? folder.idOf(oldest.uid) : null,
    previewsPending: request.previews === false,
  };
}

async function countBefore(client: ImapFlow, uid?: number): Promise<number> {
  // Brings the folder's count up to date.
  await client.noop();
  if (uid === undefined) return completed(client.mailbox).exists;
  // The sequence number less one is the count of older messages. If the cursor's message has been
  // removed, the remaining lower UIDs are counted, including those marked as deleted, since they
  // have sequence numbers too. The first `BY_UID` is the list of fields, the second says that the
  // number is a UID.
  const message = await client.fetchOne(String(uid), BY_UID, BY_UID);
  return message ? message.seq - 1 : (await search(client, { folder: '' }, uid, true)).length;
}

/** Servers also report other messages whose flags have changed. */
export async function fetchByUid(
  client: ImapFlow,
  uids: number[],
  fields: Parameters<ImapFlow['fetchAll']>[1],
) {
  if (!uids.length) return [];
  // One message may be reported in several pieces, which are joined here, with later fields
  // replacing earlier ones. The result is in order of arrival, not in that of `uids`.
  const merged = new Map<number, FetchMessageObject>();
  for (const one of await client.fetchAll(uids, { ...fields, uid: true }, BY_UID))
    if (uids.includes(one.uid)) merged.set(one.uid, { ...merged.get(one.uid), ...one });
  return [...merged.values()];
}

/** Returns UIDs, the lowest first. */
async function search(client: ImapFlow, request: PageRequest, before?: number, withDeleted = false) {
  // All criteria must hold together. `before` is exclusive: 120 gives the range `1:119`.
  const criteria: SearchObject = {
    ...(!withDeleted && { deleted: false }),
    ...(request.unread && { seen: false }),
    ...(request.flagged && { flagged: true }),
    ...(before && { uid: `1:${before - 1}` }),
    ...buildImapSearch(request, client.capabilities.has('X-GM-EXT-1')),
  };
  return completed(await client.search(criteria, BY_UID)).sort((one, other) => one - other);
}

function buildImapSearch(
  { query, contacts = [], gmailCategory }: PageRequest,
  isGmail: boolean,
): SearchObject {
  if (isGmail) {
    const terms = [
      `"${query?.replace(/["\\]/g, ' ')}"`,
      ...contacts.map((one) => `from:${one} OR to:${one}`),
    ];
    const gmraw = [gmailCategory && `category:${gmailCategory}`, query && `(${terms.join(' OR ')})`].filter(
      Boolean,
    );
    return gmraw.length ? { gmraw: gmraw.join(' ') } : {};
  }
  // Without Gmail's extension nothing is sorted into tabs, so `primary` adds no filter and the
  // other categories are not found.
  if (gmailCategory && gmailCategory !== 'primary') fail('not_found');
  if (!query) return {};
  const fields = ['subject', 'from', 'to', 'cc', 'body'].map((field) => ({ [field]: query }));
  return { or: [...fields, ...contacts.flatMap((address) => [{ from: address }, { to: address }])] };
}

const CURSOR_PREFIX = 'all:';
/** For each folder, the id below which the search goes on; null once it is exhausted. */
const searchCursor = z.array(z.tuple([z.string(), z.string().nullable()]));

/**
 * A cursor without the prefix, one that is too long and one that cannot be decoded all end in the
 * same `invalid`.
 */
function parseSearchCursor(cursor: string) {
  if (!cursor.startsWith(CURSOR_PREFIX) || cursor.length > 256 * 1024) fail('invalid');
  try {
    return searchCursor.parse(
      JSON.parse(Buffer.from(cursor.slice(CURSOR_PREFIX.length), 'base64url').toString()),
    );
  } catch {
    return fail('invalid');
  }
}

/** Merges the folders' hits by date. Only the dates are fetched until the page is chosen. */
export async function searchAllFolders(
  listing: Listing,
  client: ImapFlow,
  paths: string[],
  request: PageRequest,
): Promise<MessagePage> {
  // A folder without an entry has not been started, a string says below which id to go on, and
  // null means that nothing is left.
  const cursor = new Map(request.cursor ? parseSearchCursor(request.cursor) : []);
  const hits: { path: string; id: string; date: number; isLast: boolean }[] = [];
  for (const path of paths.filter((one) => cursor.get(one) !== null)) {
    const below = cursor.get(path);
    await inFolder(client, path, async (folder) => {
      const uids = await search(client, request, below ? folder.uidOf(below) : undefined);
      if (!uids.length) cursor.set(path, null);
      const dated = await fetchByUid(client, uids.slice(-pageSize), { internalDate: true });
      // The dates may not grow as the UIDs fall, or the cursor would skip a message.
      let date = Number.MAX_SAFE_INTEGER;
      // UIDs 9, 8 and 7 dated 10:00, 12:00 and 9:00 count as 10:00, 10:00 and 9:00. Otherwise 8
      // could be taken before 9, and the next page, which starts below 8, would never show 9.
      for (const { uid, internalDate } of dated.sort((one, other) => other.uid - one.uid)) {
        date = Math.min(date, new Date(internalDate ?? 0).getTime() || 0);
        hits.push({ path, id: folder.idOf(uid), date, isLast: uid === uids[0] });
      }
    }).catch((error) => {
      // A folder that has disappeared counts as exhausted. Any other error ends the whole search
      // rather than leaving out hits unnoticed.
      if (!error.mailboxMissing && !failedWith(error, 'not_found')) throw error;
      cursor.set(path, null);
    });
  }

  // The sort is stable, so hits of one folder with equal dates keep their falling UIDs. What is
  // taken from a folder is therefore its newest run without gaps.
  const taken = hits.sort((one, other) => other.date - one.date).slice(0, pageSize);
  // Goes from new to old, so the last entry written for a folder is the oldest one taken. A folder
  // with nothing on this page keeps its earlier position.
  for (const { path, id, isLast } of taken) cursor.set(path, isLast ? null : id);
  const items: MessageSummary[] = [];
  for (const path of new Set(taken.map((hit) => hit.path))) {
    await inFolder(client, path, async (folder) => {
      const uids = taken.filter((hit) => hit.path === path).map(({ id }) => folder.uidOf(id));
      items.push(...(await summaries(listing, folder, await fetchByUid(client, uids, summaryFields), true)));
    });
  }
  const hasMore = paths.some((path) => cursor.get(path) !== null);
  // The items were collected folder by folder, so they are sorted again, now by their real dates.
  // ISO dates in UTC sort correctly as text, and a missing date comes last.
  return {
    items: items.sort((one, other) => (other.date ?? '').localeCompare(one.date ?? '')),
    cursor: hasMore ? CURSOR_PREFIX + Buffer.from(JSON.stringify([...cursor])).toString('base64url') : null,
  };
}

async function summaries(
  listing: Listing,
  folder: OpenFolder,
  messages: FetchMessageObject[],
  withPreviews = true,
) {
  // A search has left these out already, but a page fetched by sequence number still holds them.
  const live = messages.filter(({ flags }) => !flags?.has('\\Deleted'));
  const previews = withPreviews ? await fetchPreviews(folder, live) : {};
  return live.map((message) => ({
    ...messageSummary(listing, folder, message),
    preview: previews[folder.idOf(message.uid)] ?? '',
  }));
}

export function messageSummary(
  listing: Listing,
  folder: OpenFolder,
  message: FetchMessageObject,
): MessageSummary {
  const { envelope = {}, flags = new Set() } = message;
  const date = new Date(message.internalDate ?? envelope.date ?? Number.NaN);
  return {
    ref: { accountId: listing.accountId, folder: folder.path, id: folder.idOf(message.uid) },
    date: Number.isNaN(date.getTime()) ? null : date.toISOString(),
    subject: (envelope.subject ?? '').trim().slice(0, mailLimits.subject),
    from: addressesOf(envelope.from)[0] ?? null,
    to: addressesOf(envelope.to),
    cc: addressesOf(envelope.cc),
    seen: flags.has('\\Seen'),
    flagged: flags.has('\\Flagged'),
    draft: folder.path === listing.draftsFolder || flags.has('\\Draft'),
    hasAttachments: planMessageParts(message.bodyStructure).attachments.length > 0,
    preview: '',
  };
}

export const addressesOf = (list: MessageAddressObject[] = []): MailAddress[] =>
  list
    .slice(0, mailLimits.recipients)
    .flatMap(({ name = '', address }) =>
      address ? { name: name.slice(0, 200), address: address.slice(0, 320) } : [],
    );

/** Fetches the first bytes of each message's text, with one command for each part number. */
export async function fetchPreviews(folder: OpenFolder, messages: FetchMessageObject[]) {
  const previews: Record<string, string> = {};
  let wanted = messages.map(({ uid, bodyStructure }) => ({
    uid,
    texts: planMessageParts(bodyStructure).segments.flatMap(({ text = [], html = [] }) => [...text, ...html]),
  }));
  // The first text is empty if a letter begins with a photo, or has no plain form.
  for (let tried = 0; tried < MOST_TEXTS_TRIED; tried++) {
    // A message drops out once it has a preview or no further text to try.
    wanted = wanted.filter(({ uid, texts }) => texts[tried] && !previews[folder.idOf(uid)]);
    // If two messages keep their text in part `1` and a third in `1.1`, this takes two commands
    // instead of three.
    for (const key of new Set(wanted.map(({ texts }) => partIdOf(texts[tried]!)))) {
      const nodes = new Map(
        wanted.flatMap(({ uid, texts }) => (partIdOf(texts[tried]!) === key ? [[uid, texts[tried]!]] : [])),
      );
      const fields = { bodyParts: [{ key, start: 0, maxLength: PREVIEW_BYTES }] };
      for (const { uid, bodyParts } of await fetchByUid(folder.client, [...nodes.keys()], fields))
        previews[folder.idOf(uid)] = previewOf(textPartOf(nodes.get(uid)!, bodyParts?.get(key)));
    }
  }
  return previews;
}
