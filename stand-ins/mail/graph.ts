/*
 * Answers Graph mail requests from an array of messages and a list of folder names, both in
 * memory. A request passes the size limit, then the upload addresses, then the token check, and
 * only then goes to folders, lists or a single message. The caller holds the same `items` and
 * `options` objects, so a test can add messages or switch behaviour between requests. Handlers
 * change the messages in place, and an unknown path gives undefined.
 */
import { randomUUID } from 'node:crypto';
import { type Handler, json, type StandInRequest, type StandInResponse } from '../harness.ts';

export interface GraphItem {
  id: string;
  parentFolderId: string;
  receivedDateTime: string;
  subject: string;
  isRead?: boolean;
  isDraft?: boolean;
  files: { id: string; name: string; content: Buffer }[];
  [property: string]: unknown;
}

/**
 * 4,194,304 bytes, counted on the body as sent. Base64 adds a third, so an attachment of about 3
 * MB already needs an upload session.
 */
const MOST_REQUEST_BYTES = 4 * 1024 * 1024;
/**
 * The status comes after the spread so that it wins over one that `json` may set.
 */
const refused = (status: number, message: string) => ({ ...json({ error: { message } }), status });

/** The mail part of Microsoft Graph for one user. A folder's id is its well-known name. Serve it over HTTPS. */
export function graphMailbox(accessTokens: Set<string>) {
  const items: GraphItem[] = [];
  const folders = ['outbox', 'deleteditems', 'drafts', 'inbox', 'sentitems'];
  /** Set `cutsSend` to drop the connection after sending. */
  const options = { cutsSend: false };
  // Leaves out the attachments' bytes and derives the flag from them, so it can't go stale.
  const shown = ({ files, ...item }: GraphItem) => ({ ...item, hasAttachments: files.length > 0 });
  // The counts are worked out on each call. A message without `isRead` counts as unread.
  const folderOf = (id: string) => {
    const inside = items.filter(({ parentFolderId }) => parentFolderId === id);
    const unreadItemCount = inside.filter(({ isRead }) => !isRead).length;
    return { id, displayName: id, totalItemCount: inside.length, unreadItemCount };
  };

  function list(url: URL, folder?: string): StandInResponse {
    const [search, filter] = [url.searchParams.get('$search'), url.searchParams.get('$filter')];
    if (search && filter) return refused(400, 'A search can’t be filtered');
    // "receivedDateTime le 2026-03-05T10:00:00Z" gives the relation "le" and the time after it.
    // Without a match the relation is undefined, and no message is left out by time.
    const [, relation, time = ''] = /^receivedDateTime (\w+) (\S+)/.exec(filter ?? '') ?? [];
    if (url.searchParams.has('$orderby') && !relation) return refused(400, 'The sort order is too complex');
    // The times are compared as text, which agrees with their order only while all are ISO strings
    // of the same form and zone. The search term is what stands between the first pair of double
    // quotes, and its case matters. `filter` makes a new array, so sorting newest first leaves
    // `items` in its own order.
    const found = items
      .filter((item) => !folder || item.parentFolderId === folder)
      .filter(({ subject }) => !search || subject.includes(search.split('"')[1]!))
      .filter(({ receivedDateTime: at }) => (relation === 'lt' ? at < time : relation !== 'le' || at <= time))
      .sort((one, other) => other.receivedDateTime.localeCompare(one.receivedDateTime));
    const skip = Number(url.searchParams.get('$skip'));
    const end = skip + Number(url.searchParams.get('$top'));
    // On the last page this is false, and spreading false adds no property, so the link is absent.
    // With 25 found, skip 10 and top 10, `end` is 20 and a link follows; at skip 20 there is none.
    const next = end < found.length && { '@odata.nextLink': `${url.origin}${url.pathname}?$skip=${end}` };
    return json({ value: found.slice(skip, end).map(shown), ...next });
  }

  function onMessage(item: GraphItem, action: string, { method, body, url }: StandInRequest) {
    // A GET has no body and so gives an empty object, which lets it share the PATCH branch below
    // without changing anything.
    const given = body.length ? JSON.parse(body.toString()) : {};
    const addFile = (name: string, content: Buffer) => {
      item.files.push({ id: randomUUID(), name, content });
      return item.files.at(-1)!.id;
    };
    switch (`${method} ${action}`) {
      case 'GET ':
      case 'PATCH ':
        return json(shown(Object.assign(item, given)));
      case 'GET attachments':
        return json({ value: item.files.map(({ content, ...file }) => ({ ...file, size: content.length })) });
      case 'POST attachments':
        return json({ id: addFile(given.name, Buffer.from(given.contentBytes, 'base64')) });
      // The attachment is listed at once, with no bytes. Its id alone makes up the upload address,
      // and the slices sent there fill it.
      case 'POST attachments/createUploadSession':
        return json({
          uploadUrl: `${url.origin}/upload/${addFile(given.AttachmentItem.name, Buffer.alloc(0))}`,
        });
      case 'POST move':
        return json(shown(Object.assign(item, { parentFolderId: given.destinationId })));
      case 'POST permanentDelete':
        items.splice(items.indexOf(item), 1);
        return { status: 204 };
      case 'POST send':
        // The message is moved before the connection is cut, so the client gets an error for
        // something that was in fact sent.
        Object.assign(item, { parentFolderId: 'sentitems', isDraft: false });
        return { status: 202, cut: options.cutsSend };
      default: {
        // Compares the whole action with each file's own address, so an unknown attachment gives
        // undefined.
        const file = item.files.find(({ id }) => action === `attachments/${id}/$value`);
        return file && { body: file.content };
      }
    }
  }

  const handler: Handler = (request) => {
    const { method, url, headers, body } = request;
    if (body.length > MOST_REQUEST_BYTES) return refused(413, 'The request is too large');
    // Looked up before the token check, because an upload address works without a token and even
    // refuses a request that brings one.
    const uploaded = items.flatMap(({ files }) => files).find(({ id }) => url.pathname === `/upload/${id}`);
    if (uploaded) {
      // A slice must begin where the stored content ends: with 100 bytes held, only "bytes 100-"
      // is taken. A repeated slice or a gap is therefore refused.
      if (headers.authorization || !headers['content-range']?.startsWith(`bytes ${uploaded.content.length}-`))
        return refused(400, 'Invalid slice');
      uploaded.content = Buffer.concat([uploaded.content, body]);
      return json({});
    }
    // Cuts off the seven characters of "Bearer ". The set belongs to the caller, so a token
    // removed from it fails from the next request on.
    if (!accessTokens.has(headers.authorization?.slice(7) ?? ''))
      return refused(401, 'The token has expired');

    // "/v1.0/me/mailFolders/inbox/messages" splits into mailFolders, inbox and ["messages"].
    const [collection, id, ...rest] = url.pathname.replace('/v1.0/me/', '').split('/');
    if (collection === 'mailFolders') {
      if (!id && method === 'POST') {
        const name: string = JSON.parse(body.toString()).displayName;
        if (folders.includes(name)) return refused(409, 'A folder with the specified name already exists');
        folders.push(name);
        return json(folderOf(name));
      }
      if (!id) return json({ value: folders.map(folderOf) });
      if (!folders.includes(id)) return;
      return rest[0] === 'messages' ? list(url, id) : json(folderOf(id));
    }
    if (!id && method === 'GET') return list(url);
    if (!id) {
      // A new draft arrives as base64 of the raw message. Only the first Subject line is read,
      // undecoded, and an absent one gives an empty subject.
      const subject = /^Subject: (.*)/m.exec(Buffer.from(body.toString(), 'base64').toString())?.[1] ?? '';
      const receivedDateTime = new Date().toISOString();
      items.push({
        id: randomUUID(),
        parentFolderId: 'drafts',
        isDraft: true,
        receivedDateTime,
        subject,
        files: [],
      });
      return json(shown(items.at(-1)!));
    }
    const item = items.find((one) => one.id === id);
    return item && onMessage(item, rest.join('/'), request);
  };
  return { handler, items, options };
}
