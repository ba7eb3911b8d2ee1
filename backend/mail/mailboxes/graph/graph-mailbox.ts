/*
 * Serves one Outlook account through Microsoft Graph requests and turns the answers into the
 * shapes that the mailbox interface asks for. Reads pass through the paging and summary helpers of
 * messages.ts, while flag changes, moves and removals share one loop that announces the change to
 * the account state. Outgoing mail takes two steps: a draft is created with its Bcc and large
 * files, then it is submitted or left as a draft. Between calls the object keeps the folder roles,
 * the last inbox counts and a polling timer, which runs until close().
 */
import {
  ALL_FOLDERS,
  type FolderRole,
  folderRoles,
  type MailFolder,
  type MessageRef,
  mailLimits,
} from '#shared/mail/mail.ts';
import { fail, failedWith, logFailure } from '../../mail-error.ts';
import type { AccountState } from '../account-state.ts';
import {
  type FlagChange,
  folderNames,
  type Mailbox,
  type MailFile,
  messageIdsIn,
  type OutgoingMail,
  type PageRequest,
  type ReadOptions,
  type StoredAttachment,
  segmentOf,
  TEXT_BYTES,
} from '../mailbox.ts';
import { buildRawMessage } from '../raw-message.ts';
import { GraphClient, type GraphRequest, idInPath, uploadSlice } from './graph-client.ts';
import {
  addressesOf,
  type GraphList,
  type GraphMessage,
  nextCursor,
  pageQuery,
  SUMMARY_FIELDS,
  summaryOf,
} from './messages.ts';

/**
 * Fields are optional because an answer carries just what the request's $select names.
 */
interface GraphFolder {
  id: string;
  displayName?: string;
  unreadItemCount?: number;
  totalItemCount?: number;
  childFolderCount?: number;
}

interface GraphAttachment extends Partial<Omit<StoredAttachment, 'partId'>> {
  id: string;
  '@odata.type'?: string;
}

/**
 * "hidden" is no role for the user: it keeps a folder out of folders() and its messages out of the
 * listing across folders.
 */
type Role = FolderRole | 'hidden';
/**
 * The keys are Graph's fixed folder names, which work in a path in place of an id whatever the
 * display language. #folderRoles uses them to learn the real ids.
 */
const wellKnownFolders: Record<string, Role> = {
  inbox: 'inbox',
  drafts: 'drafts',
  sentitems: 'sent',
  archive: 'archive',
  junkemail: 'junk',
  deleteditems: 'trash',
  outbox: 'hidden',
  conversationhistory: 'hidden',
  syncissues: 'hidden',
};

const ROLES_LIFETIME_MS = 10 * 60_000;
const INBOX_CHECK_MS = 60_000;
/** Graph takes 4 MB in one request, and a file in a MIME message is in Base64 twice. */
const ONE_MESSAGE_BYTES = 2 * 1024 * 1024;
/**
 * Also the limit below which #upload sends a file in a single request.
 */
const UPLOAD_SLICE_BYTES = 3 * 1024 * 1024;
const slow = { timeoutMs: 120_000 };

/** An Outlook mailbox. A message keeps its id when it moves. */
export class GraphMailbox implements Mailbox {
  readonly #graph: GraphClient;
  #roles: { at: number; byId: Map<string, Role> } | undefined;
  #watch: NodeJS.Timeout | undefined;
  /**
   * Empty until the first reading, so that this reading sets the baseline and isn't announced as a
   * change.
   */
  #inboxCounts = '';

  constructor(private readonly state: AccountState) {
    this.#graph = new GraphClient(state);
  }

  async check() {
    return `Inbox: ${(await this.#inbox()).totalItemCount ?? 0} messages`;
  }

  /**
   * Repeated calls keep the one timer, and unref() lets the process exit while it runs. A failed
   * check is dropped because the next tick asks again, whereas the direct call below passes its
   * error on.
   */
  async unread() {
    // Graph sends its notices only to a public web address.
    this.#watch ??= setInterval(() => this.#inbox().catch(() => {}), INBOX_CHECK_MS).unref();
    return (await this.#inbox()).unreadItemCount ?? 0;
  }

  async folders() {
    const roles = await this.#folderRoles();
    /** A folder that was made for a role isn't one of Outlook's own. */
    const roleOfName = (name: string) =>
      folderRoles.find((role) => folderNames[role] === name && ![...roles.values()].includes(role));
    // Goes at most three levels deep (0 to 2) and doesn't open folders that have a role. Children
    // are pushed right after their parent, so the flat list reads as a tree by its depth values.
    const walk = async (path: string, depth: number): Promise<MailFolder[]> => {
      const query = { $top: '100', $select: 'id,displayName,unreadItemCount,childFolderCount' };
      const folders: MailFolder[] = [];
      for (const folder of (await this.#graph.json<GraphList<GraphFolder>>(path, { query })).value ?? []) {
        const { id, displayName: name = '', unreadItemCount: unread = 0 } = folder;
        // The id decides first. The name counts just at the top level, and only for a role that no
        // well-known folder holds, so a folder made by createFolder gets its role back here.
        const role = roles.get(id) ?? (depth ? null : (roleOfName(name) ?? null));
        if (role === 'hidden') continue;
        folders.push({ id, role, name, depth, unread });
        if (!role && folder.childFolderCount && depth < 2)
          folders.push(...(await walk(`mailFolders/${idInPath(id)}/childFolders`, depth + 1)));
      }
      return folders;
    };
    // Folders without a role share the last rank. As the sort is stable, they keep the walk's
    // order and children stay behind their parent.
    const rank = ({ role }: MailFolder) => (role ? folderRoles.indexOf(role) : folderRoles.length);
    return (await walk('mailFolders', 0)).sort((one, other) => rank(one) - rank(other));
  }

  /**
   * The name must come from folderNames, since folders() recognizes the new folder by it.
   */
  async createFolder(role: FolderRole) {
    const json = { displayName: folderNames[role] };
    return (await this.#graph.json<GraphFolder>('mailFolders', { method: 'POST', json, ifLost: 'tell' })).id;
  }

  async page(request: PageRequest) {
    // Roles are needed only across folders. Within one folder the map is null, so the filter on
    // hidden, trash and junk lets its messages through, and the trash itself can be listed.
    const roles = request.folder === ALL_FOLDERS ? await this.#folderRoles() : null;
    const path = roles ? 'messages' : `mailFolders/${idInPath(request.folder)}/messages`;
    const page = await this.#graph.json<GraphList<GraphMessage>>(path, { query: pageQuery(request) });
    const items = (page.value ?? [])
      .map((one) =>
        summaryOf(this.state.account.id, roles ? (one.parentFolderId ?? '') : request.folder, one),
      )
      .filter(({ ref }) => ref.folder && !['hidden', 'trash', 'junk'].includes(roles?.get(ref.folder) ?? ''))
      // Graph can't filter a search.
      .filter(({ seen, flagged }) => !(request.unread && seen) && !(request.flagged && !flagged));
    // The cursor comes from the unfiltered page. A page can therefore hold few items or none and
    // still have a next one.
    return { items, cursor: nextCursor(request, page) };
  }

  async previews(folder: string, ids: string[]) {
    return Object.fromEntries(
      (await this.#summaries(folder, ids)).map(({ ref, preview }) => [ref.id, preview]),
    );
  }

  /**
   * An id that has left the folder is missing from the result instead of being marked, so
   * "deleted" stays false.
   */
  async flags(folder: string, ids: string[]) {
    const found = await this.#summaries(folder, ids);
    return Object.fromEntries(
      found.map(({ ref, seen, flagged }) => [ref.id, { seen, flagged, deleted: false }]),
    );
  }

  async read({ accountId, folder, id }: MessageRef, { withText, markSeen }: ReadOptions = {}) {
    const $select = `${SUMMARY_FIELDS},bccRecipients,replyTo,internetMessageId,internetMessageHeaders${withText ? ',body' : ''}`;
    // Both requests run at once. Without the text, the attachment list stays empty and costs no
    // request.
    const [message, attachments] = await Promise.all([
      this.#graph.json<GraphMessage>(pathOf(id), { query: { $select } }),
      withText ? this.#attachments(id) : [],
    ]);
    // Marking comes before the envelope is built, so that it shows the new state. If marking
    // fails, the message is still returned as unread, except when the account needs a new sign-in.
    if (markSeen && !message.isRead) {
      message.isRead = await this.setFlags(folder, [id], { seen: true }).then(
        () => true,
        (error) => (failedWith(error, 'reauthorize') ? Promise.reject(error) : false),
      );
    }
    // Header names are compared without case, and a header can occur several times. The threading
    // headers take the first value, the authentication results keep the whole list.
    const named = (wanted: string) =>
      (message.internetMessageHeaders ?? []).flatMap(({ name, value }) =>
        name.toLowerCase() === wanted ? value : [],
      );
    const text = message.body?.content?.slice(0, TEXT_BYTES);
    return {
      envelope: summaryOf(accountId, folder, message),
      bcc: addressesOf(message.bccRecipients),
      replyTo: addressesOf(message.replyTo),
      attachments,
      segments: text ? [segmentOf(text, /^html$/i.test(message.body?.contentType ?? ''))] : [],
      messageId: message.internetMessageId ?? null,
      inReplyTo: named('in-reply-to')[0] ?? null,
      references: messageIdsIn(named('references')[0]),
      authResults: named('authentication-results'),
    };
  }

  async attachment({ id }: MessageRef, partId: string) {
    // The listing supplies the name, type and size, so a file over the limit is refused before its
    // download starts.
    const listed = (await this.#attachments(id)).find((one) => one.partId === partId) ?? fail('not_found');
    if (listed.size > mailLimits.attachment) fail('too_large');
    const content = await this.#graph.bytes(`${pathOf(id)}/attachments/${idInPath(partId)}/$value`, slow);
    return { filename: listed.name, contentType: listed.contentType, content };
  }

  /**
   * The limit cuts the result after the full download. A message of exactly that length doesn't
   * count as truncated.
   */
  async source({ id }: MessageRef, limit: number) {
    const bytes = await this.#graph.bytes(`${pathOf(id)}/$value`, slow);
    return { bytes: bytes.subarray(0, limit), truncated: bytes.length > limit };
  }

  /**
   * An undefined field drops out of the JSON body, so the other flag keeps its value: { seen: true
   * } sends just isRead.
   */
  setFlags(_: string, ids: string[], { seen, flagged }: FlagChange) {
    const flag = flagged === undefined ? undefined : { flagStatus: flagged ? 'flagged' : 'notFlagged' };
    return this.#changeEach('flags', ids, '', { method: 'PATCH', json: { isRead: seen, flag } });
  }

  move(_: string, ids: string[], destinationId: string) {
    return this.#changeEach('content', ids, '/move', {
      method: 'POST',
      json: { destinationId },
      ifLost: 'tell',
    });
  }

  /**
   * Deletes for good, without a stop in the trash.
   */
  remove(_: string, ids: string[]) {
    return this.#changeEach('content', ids, '/permanentDelete', { method: 'POST', ifLost: 'tell' });
  }

  async send(mail: OutgoingMail) {
    const { id } = await this.#create(mail);
    try {
      await this.#graph.bytes(`${pathOf(id)}/send`, {
        method: 'POST',
        isSubmission: true,
        ifLost: 'tell',
        ...slow,
      });
    } catch (error) {
      // With an unconfirmed outcome the message may already be sent. It keeps its id in the sent
      // folder, so withdrawing it would delete the sent copy.
      if (!failedWith(error, 'unconfirmed')) await this.#withdraw(id);
      throw error;
    }
    this.state.changed('content');
    return { rejected: [], rejectedReason: null };
  }

  async saveDraft(mail: OutgoingMail) {
    // Graph takes the name "drafts" wherever a folder id is expected, so the fallback still makes
    // a usable reference.
    const { id, parentFolderId = 'drafts' } = await this.#create(mail);
    this.state.changed('content');
    return { accountId: this.state.account.id, folder: parentFolderId, id };
  }

  close() {
    clearInterval(this.#watch);
  }

  /** Creates a draft. Graph's MIME import drops the Bcc header, and large attachments must follow one by one. */
  async #create(mail: OutgoingMail): Promise<GraphMessage> {
    const size = mail.attachments.reduce((sum, { content }) => sum + content.length, 0);
    // It is all or nothing: over the limit, small files go separately too. Base64 twice makes 2
    // MiB about 3.6 MiB, which leaves room for the text.
    const apart = size > ONE_MESSAGE_BYTES ? mail.attachments : [];
    const raw = await buildRawMessage(apart.length ? { ...mail, attachments: [] } : mail, { keepBcc: true });
    // This content type tells Graph that the body is a MIME message in Base64, not JSON.
    const headers = { 'content-type': 'text/plain' };
    const body = raw.toString('base64');
    const created = await this.#graph.json<GraphMessage>('messages', {
      ...{ headers, body, ...slow },
      ifLost: 'tell',
    });
    // The draft exists from here on, so a failed Bcc or upload must remove it, or an incomplete
    // message would stay among the drafts.
    try {
      const bccRecipients = mail.bcc?.map((address) => ({ emailAddress: { address } }));
      if (bccRecipients?.length)
        await this.#graph.bytes(pathOf(created.id), { method: 'PATCH', json: { bccRecipients } });
      for (const file of apart) await this.#upload(created.id, file);
    } catch (error) {
      await this.#withdraw(created.id);
      throw error;
    }
    return created;
  }

  /**
   * Its own failure is logged and swallowed, so callers can rethrow the error that made them
   * withdraw.
   */
  #withdraw = (id: string) => this.remove('', [id]).catch(logFailure('unsent message not removed'));

  async #upload(id: string, { filename: name, contentType, content }: MailFile): Promise<void> {
    const path = `${pathOf(id)}/attachments`;
    const size = content.length;
    // An empty file also takes this way, as the slice loop would send nothing for it.
    if (size < UPLOAD_SLICE_BYTES) {
      const contentBytes = content.toString('base64');
      const json = { '@odata.type': '#microsoft.graph.fileAttachment', name, contentType, contentBytes };
      return void (await this.#graph.bytes(path, { method: 'POST', json, ifLost: 'tell', ...slow }));
    }
    const { uploadUrl } = await this.#graph.json<{ uploadUrl?: string }>(`${path}/createUploadSession`, {
      method: 'POST',
      json: { AttachmentItem: { attachmentType: 'file', name, size, contentType } },
      ifLost: 'repeat',
    });
    if (!uploadUrl?.startsWith('https://')) fail('mailbox', 'Microsoft Graph: no upload session');
    // The range's end is inclusive and slices go in order. 5,000,000 bytes become "bytes
    // 0-3145727/5000000" and "bytes 3145728-4999999/5000000".
    for (let start = 0; start < size; start += UPLOAD_SLICE_BYTES) {
      const slice = content.subarray(start, start + UPLOAD_SLICE_BYTES);
      await uploadSlice(uploadUrl, slice, `bytes ${start}-${start + slice.length - 1}/${size}`);
    }
  }

  /**
   * Works one by one and stops at the first failure. The change is announced even then, because
   * earlier ids may already be changed.
   */
  async #changeEach(what: 'content' | 'flags', ids: string[], action: string, request: GraphRequest) {
    try {
      for (const id of ids) await this.#graph.bytes(pathOf(id) + action, request);
    } finally {
      this.state.changed(what);
    }
  }

  async #inbox(): Promise<GraphFolder> {
    const query = { $select: 'totalItemCount,unreadItemCount' };
    const inbox = await this.#graph.json<GraphFolder>('mailFolders/inbox', { query });
    const counts = `${inbox.totalItemCount} ${inbox.unreadItemCount}`;
    // Counts such as "60 3" stand for the inbox's state. Callers of check() and unread() share
    // this comparison with the timer, so whichever sees a difference first announces it.
    if (this.#inboxCounts && counts !== this.#inboxCounts) this.state.changed('content');
    this.#inboxCounts = counts;
    return inbox;
  }

  async #folderRoles(): Promise<Map<string, Role>> {
    if (this.#roles && Date.now() - this.#roles.at < ROLES_LIFETIME_MS) return this.#roles.byId;
    const byId = new Map<string, Role>();
    await Promise.all(
      Object.entries(wellKnownFolders).map(([name, role]) =>
        this.#graph.json<GraphFolder>(`mailFolders/${name}`, { query: { $select: 'id' } }).then(
          ({ id }) => byId.set(id, role),
          (error) => role === 'hidden' || failedWith(error, 'not_found') || Promise.reject(error),
        ),
      ),
    );
    this.#roles = { at: Date.now(), byId };
    return byId;
  }

  /** Leaves out the messages that are no longer in this folder. */
  async #summaries(folder: string, ids: string[]) {
    // One request covers the newest messages, which are the ones mostly asked for.
    const newest = (await this.page({ folder })).items.filter(({ ref }) => ids.includes(ref.id));
    const older = ids.filter((id) => !newest.some(({ ref }) => ref.id === id));
    // A message that is gone becomes null and is left out below, while another error fails the
    // whole call.
    const found = await Promise.all(
      older.map((id) =>
        this.#graph
          .json<GraphMessage>(pathOf(id), { query: { $select: SUMMARY_FIELDS } })
          .catch((error) => (failedWith(error, 'not_found') ? null : Promise.reject(error))),
      ),
    );
    return newest.concat(
      found.flatMap((one) =>
        one?.parentFolderId === folder ? summaryOf(this.state.account.id, folder, one) : [],
      ),
    );
  }

  async #attachments(id: string): Promise<StoredAttachment[]> {
    const query = { $select: 'id,name,contentType,size,isInline' };
    const { value = [] } = await this.#graph.json<GraphList<GraphAttachment>>(`${pathOf(id)}/attachments`, {
      query,
    });
    // A reference attachment is a link with no content of its own, so it isn't listed, and
    // attachment() then answers "not_found" for it.
    return value.flatMap(({ id: partId, '@odata.type': type = '', size = 0, ...attachment }) => {
      if (type.endsWith('referenceAttachment')) return [];
      const name = attachment.name?.trim() || 'attachment';
      if (!type.endsWith('itemAttachment'))
        return { partId, name, size, contentType: attachment.contentType ?? 'application/octet-stream' };
      // An attached Outlook item is downloaded as a MIME message, so "Minutes" is listed as
      // "Minutes.eml".
      return {
        partId,
        name: /\.eml$/i.test(name) ? name : `${name}.eml`,
        size,
        contentType: 'message/rfc822',
      };
    });
  }
}

/**
 * The path names no folder, which is why it still holds after a move.
 */
const pathOf = (id: string) => `messages/${idInPath(id)}`;
