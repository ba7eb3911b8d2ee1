/*
 * Plays a messaging service from memory: one handler tells by the path whether a request wants the
 * socket, an upload, the JSON interface or the web page. The interface finds its user through the
 * session cookie and a socket through its auth frame, and both use the same token lookup. An
 * attachment needs three calls in order: a ticket reserves an id, the upload fills it, and a
 * message refers to it. Sent messages and invitations stay readable in public collections, while
 * `receive` and `endSessions` reach the sockets that have authenticated.
 */
import type { WebSocket } from 'ws';
import { type Handler, json, type StandInRequest } from './harness.ts';

/**
 * `id` is the sender's own `client_message_id`. `file` is an empty buffer when the upload id is
 * unknown or its file hasn't arrived.
 */
export interface SentMessage {
  chat: number;
  id: string;
  text: string;
  file: Buffer;
}

/**
 * The settings, the handler's pattern and the page's script all take the name from here, so that
 * they agree on one cookie.
 */
const COOKIE = 'messaging_session';

/**
 * The doctors' messaging service: its website, its interface and its WebSocket, at one address. `sessions` gives each
 * token its user, beside those who register on the website; whoever isn't among `registered` must be invited.
 */
export class Messaging {
  /**
   * The key is the `client_message_id`, so a message sent again under the same id replaces the
   * first instead of counting twice.
   */
  readonly sent = new Map<string, SentMessage>();
  readonly invited = new Set<number>();
  readonly chats: { peer_user_id: number; unread_count: number; mute_mode?: string; muted_until?: string }[] =
    [];
  /**
   * Holds only sockets that have authenticated, so frames don't go to a connection that has yet to
   * say who it is.
   */
  readonly #sockets = new Set<WebSocket>();
  /**
   * An empty buffer marks a ticket that still waits for its file. New ids come from the size of
   * this map, so removing entries would hand out an id twice.
   */
  readonly #uploads = new Map<string, Buffer>();
  readonly #sessions: Readonly<Record<string, { id: number; isAnonymous?: boolean }>>;
  readonly #registered: readonly number[];

  constructor(
    sessions: Readonly<Record<string, { id: number; isAnonymous?: boolean }>>,
    registered: number[],
  ) {
    // Both are kept by reference: whoever changes them after construction changes the answers too.
    this.#sessions = sessions;
    this.#registered = registered;
  }

  /** The variables that point the application here. */
  static settings(address: string): Record<string, string> {
    // The socket's address replaces only the leading "http", so "https" becomes "wss" because its
    // "s" stays.
    return {
      VUZO_MESSAGING: address,
      VUZO_MESSAGING_API: `${address}/api`,
      VUZO_MESSAGING_SOCKET: `${address.replace(/^http/, 'ws')}/socket`,
      VUZO_MESSAGING_COOKIE: COOKIE,
    };
  }

  /** A message from somebody else arrives in a chat. */
  receive(chat: Messaging['chats'][number]): void {
    // The chat is stored before the sockets are told, so a client that reloads its chats on the
    // frame finds it there. The frame itself carries only the sender.
    this.chats.push(chat);
    this.#tell({ type: 'message_created', data: { sender_id: chat.peer_user_id } });
  }

  #userOf(token = ''): { id: number; isAnonymous?: boolean } | undefined {
    // The page's register button makes tokens with this prefix. They all lead to user 100, and the
    // prefix counts before `sessions` is looked at.
    if (token.startsWith('registered-')) return { id: 100 };
    // What every doctor is given before he registers.
    return (
      this.#sessions[token] ?? (/^[0-9a-f]{64}$/.test(token) ? { id: 101, isAnonymous: true } : undefined)
    );
  }

  #tell(frame: object): void {
    for (const socket of this.#sockets) socket.send(JSON.stringify(frame));
  }

  /**
   * An arrow function in a field keeps its `this` when it is handed over on its own. The socket,
   * the uploads and the page come before the user lookup and need no cookie.
   */
  readonly handler: Handler = (request) => {
    const { method, url, headers, body } = request;
    const path = url.pathname;
    if (path === '/socket') return { accept: (socket) => this.#accept(socket) };
    if (path === '/upload/attachment') {
      // The token is the upload id behind a prefix, so "token-3" leads back to ticket 3. An id
      // that no ticket has reserved gets 403.
      const id = String(headers['x-upload-token'] ?? '').replace('token-', '');
      if (!this.#uploads.has(id)) return { status: 403 };
      this.#uploads.set(id, fileOf(request));
      return json({ upload_id: id });
    }
    if (!path.startsWith('/api/'))
      return { headers: { 'content-type': 'text/html; charset=utf-8' }, body: website };

    const user = this.#userOf(new RegExp(`${COOKIE}=([^;]*)`).exec(headers.cookie ?? '')?.[1]);
    if (!user) return { status: 401 };
    // A request without a body yields an empty object, so the routes below can read fields from it
    // either way.
    const given = body.length ? JSON.parse(String(body)) : {};
    const route = `${method} ${path.slice('/api'.length)}`;
    if (route === 'GET /auth/me') return json({ id: user.id, is_anonymous: user.isAnonymous ?? false });
    if (route === 'GET /chats') return json(this.chats);
    if (route === 'PUT /privacy-settings') return json({});
    if (route === 'POST /chats/private') {
      const id = given.peer_user_id;
      // The chat's id follows from the peer, so peer 42 has chat 1042 however often it is opened.
      return json({ chat_id: 1000 + id, peer_is_registered: this.#registered.includes(id) });
    }
    const invited = /^POST \/users\/(\d+)\/invite$/.exec(route);
    if (invited) {
      this.invited.add(Number(invited[1]));
      return json({ invite_code: `INVITE${invited[1]}` });
    }
    if (route === 'POST /uploads/message-ticket') {
      // With two tickets given out, the next is "3". The empty buffer stored under it is what lets
      // the upload through later.
      const id = String(this.#uploads.size + 1);
      this.#uploads.set(id, Buffer.alloc(0));
      return json({ upload_token: `token-${id}`, upload_id: id });
    }
    const chat = /^POST \/chats\/(\d+)\/messages$/.exec(route);
    // Unknown routes end here as well, since they don't match the pattern. The id must be 32
    // lower-case hexadecimal digits.
    if (!chat || !/^[0-9a-f]{32}$/.test(given.client_message_id)) return { status: 400 };
    // Only the first upload is kept with the message, and `upload_ids` must be a list.
    const file = this.#uploads.get(String(given.upload_ids[0])) ?? Buffer.alloc(0);
    this.sent.set(given.client_message_id, {
      chat: Number(chat[1]),
      id: given.client_message_id,
      text: given.text,
      file,
    });
    return json({});
  };

  /** Whoever is connected learns that his session is no longer valid. */
  endSessions(): void {
    // The close handler set in `#accept` takes each socket out of the set, so nothing is removed
    // here.
    for (const socket of this.#sockets) socket.close(4003, 'session ended');
  }

  /**
   * Every message is read as an auth frame. One of another type, or with an unknown token, closes
   * the connection, even after an earlier one succeeded.
   */
  #accept(socket: WebSocket): void {
    socket.on('message', (text) => {
      const { type, data } = JSON.parse(String(text));
      const user = type === 'auth' && this.#userOf(data.session_token);
      if (!user) return socket.close(4003, 'unknown session');
      // The socket joins before `auth_ok` goes out, so a client that has read the answer already
      // receives the frames for everyone.
      this.#sockets.add(socket);
      socket.send(JSON.stringify({ type: 'auth_ok', data: { user_id: user.id } }));
    });
    socket.on('close', () => this.#sockets.delete(socket));
  }
}

/** The file part of a form. */
function fileOf({ headers, body }: StandInRequest): Buffer {
  const boundary = /boundary=(.+)$/.exec(headers['content-type'] ?? '')?.[1] ?? '';
  // The blank line that ends the part's headers is four bytes long: found at 100, it puts the
  // file's start at 104. The search takes the first such line, so the file must be the form's
  // first part.
  const begin = body.indexOf('\r\n\r\n') + 4;
  return body.subarray(begin, body.indexOf(`\r\n--${boundary}`, begin));
}

/** A page that shows what the application gives it, and asks for what it offers. */
const website = `<!doctype html><meta charset="utf-8"><title>Tessaly</title>
<style>body { font: 16px/1.5 system-ui; margin: 3rem; color-scheme: light dark }</style>
<h1>Tessaly</h1><p id="who"></p><p id="session"></p><p id="language"></p>
<button id="register">S’inscrire</button> <button id="leave">Se déconnecter</button>
<script>
  const show = async () => {
    const doctor = await window.__TESSALY_GET_DOCTOR_DATA__?.();
    who.textContent = doctor ? [doctor.title, doctor.name, doctor.surname].join(' ').trim() : '';
    session.textContent = /${COOKIE}=/.test(document.cookie) ? 'Session ouverte' : 'Aucune session';
    language.textContent = (window.__TESSALY_APP_LANGUAGE__ ?? '') + ' ' + (window.__TESSALY_COLOR_SCHEME__ ?? '');
  };
  register.onclick = async () => { await __TESSALY_SET_SESSION_TOKEN__('registered-' + Date.now(), true); show(); };
  leave.onclick = async () => { await __TESSALY_CLEAR_SESSION_TOKEN__(); __TESSALY_NOTIFY_VIEW_STATE__({ showAnonymousReturnButton: true }); show(); };
  addEventListener('tessaly:desktop-app-language', show);
  addEventListener('tessaly:host-color-scheme', show);
  show();
</script>`;
