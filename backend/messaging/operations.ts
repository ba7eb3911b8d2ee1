/*
 * Offers messaging to the screens and to other programs of the practice, in two groups: operations
 * on the session in a doctor's database, and operations that open and steer the service's website
 * in a window. The second group gets its session from sessionOf, which hides whether it lies with
 * the doctor or with the installation. In the other direction the website calls back through
 * callsOf, so that a token it reports is stored and put into its cookie. What belongs to a window,
 * such as its language and colours, is kept in memory under the window's key.
 */
import { z } from 'zod';
import { asObject } from '#shared/json.ts';
import { languages } from '#shared/languages.ts';
import { filled, flag, oneOf, text } from '../core/calls/fields.ts';
import { openPageSite, pageSite } from '../core/calls/page-sites.ts';
import type { DoctorCode } from '../core/data/doctor-code.ts';
import { announce } from '../core/events.ts';
import { type Call, operation } from '../core/operation.ts';
import { desktop } from '../core/processes/desktop.ts';
import { Refusal, refuse } from '../core/refusal.ts';
import { writeSetting } from '../db/settings.ts';
import { getDoctorRow } from '../doctors/doctors.ts';
import { serviceAddress } from '../network/services.ts';
import { letterInput, sendLetters } from './letters.ts';
import { isMessagingSetUp, sessionCookie } from './service.ts';
import {
  activeToken,
  endRegisteredSession,
  type MessagingSettings,
  nativeLanguage,
  readMessagingSettings,
  startSession,
  storeSession,
} from './sessions.ts';
import { recountUnread, unreadOf } from './unread.ts';
import { type Host, hostChange, startData, type WebsiteCalls, websiteOptions } from './website.ts';

/** The name of the website among those of a window. */
const SITE = 'messaging';

/**
 * For example, badRequest('messaging_token_missing', 'sessionToken is required') gives {
 * messaging_token_missing: [400, { error: 'sessionToken is required' }] }.
 */
const badRequest = (code: string, error: string) => ({ [code]: [400, { error }] as const });
const language = z
  .string()
  .trim()
  .refine((code) => nativeLanguage.test(code));

/** The doctor's letters with colleagues can be read with a token, and are sent under this right too. */
const needs = 'patients.profile';

/** A doctor's session, for workstations and other programs of the practice. No screen asks for its tokens. */
const sessionOperations = {
  'get-messaging-settings': operation('GET tessaly/chat-settings', {
    needs,
    input: { registeredOnly: flag.default(false) },
    run: ({ registeredOnly }, { db }): MessagingSettings => {
      const settings = readMessagingSettings(db);
      // Blanks the anonymous token alone; language, registered token and chat_not_anonim stay as
      // they are.
      return registeredOnly ? { ...settings, chat_anon_token: null } : settings;
    },
  }),
  'get-messaging-anon-token': operation('GET tessaly/anon-token', {
    needs,
    run: (_, { db }) => ({ anonToken: readMessagingSettings(db).chat_anon_token }),
  }),
  'get-messaging-session': operation('GET tessaly/session', {
    needs,
    run: (_, { db }) => ({ sessionToken: activeToken(readMessagingSettings(db)) }),
  }),
  'set-messaging-session': operation('POST tessaly/session', {
    needs,
    refusals: badRequest('messaging_token_missing', 'sessionToken is required'),
    input: { sessionToken: text().catch(''), isRegistered: flag.default(false) },
    run: ({ sessionToken, isRegistered }, { db, doctor }) => {
      // A value of the wrong type has become '' through catch, and one of mere spaces does so
      // through trim. Both are refused while the arguments are worked out, before storeSession
      // writes anything.
      storeSession(db, doctor, sessionToken.trim() || refuse('messaging_token_missing'), isRegistered);
      return { ok: true };
    },
  }),
  'end-messaging-session': operation('DELETE tessaly/session', {
    needs,
    run: (_, { db, doctor }) => {
      // The anonymous token isn't deleted. It is just no longer taken up by itself, until
      // return-to-anonymous-messaging stores it again.
      endRegisteredSession(db, doctor);
      return { ok: true };
    },
  }),
  'get-messaging-language': operation('GET tessaly/native-language', {
    needs: 'user',
    run: (_, { db }) => ({ nativeLanguage: readMessagingSettings(db).chat_native_lang }),
  }),
  'set-messaging-language': operation('POST tessaly/native-language', {
    needs: 'user',
    refusals: badRequest('messaging_language_invalid', 'Invalid language code'),
    input: { lang: text().catch('') },
    run: ({ lang }, { db, doctor }) => {
      // The trimmed code is what gets stored: ' fr ' becomes 'fr', while 'FR' or 'fr-LU' is
      // refused, since the pattern takes two or three small letters and nothing else.
      const { success, data } = language.safeParse(lang);
      writeSetting(db, doctor, 'chat_native_lang', success ? data : refuse('messaging_language_invalid'));
      return { ok: true };
    },
  }),
  'get-messaging-doctor': operation('GET tessaly/doctor-data', {
    needs: 'user',
    run: (_, { db }) => {
      const doctor = getDoctorRow(db);
      // Before a doctor is set up there is no row, and the answer is null rather than an object of
      // empty fields.
      if (!doctor) return null;
      const { title, name, surname, telephone, email } = doctor;
      const { chat_native_lang } = readMessagingSettings(db);
      return { title, name, surname, phone: telephone, email, nativeLanguage: chat_native_lang ?? '' };
    },
  }),
  'get-messaging-state': operation('GET tessaly/state', {
    needs: 'user',
    reads: ['messaging', 'settings'],
    run: (_, { db }) => {
      const { chat_native_lang: language, chat_session_token } = readMessagingSettings(db);
      const isSetUp = isMessagingSetUp();
      // The address is looked up only if the service is set up, because new URL throws on anything
      // that isn't a full address.
      const website = isSetUp ? new URL(serviceAddress('messaging')).host : '';
      return { isSetUp, website, isRegistered: chat_session_token !== null, language };
    },
  }),
  'count-messaging-unread': operation('GET tessaly/unread-count', {
    needs: 'user',
    reads: 'messaging',
    run: (_, { doctor }) => unreadOf(doctor),
  }),
  'recount-messaging-unread': operation('POST tessaly/unread-count', {
    needs: 'user',
    // Answers at once, before anything is counted. The new number arrives later through the
    // 'messaging' change, and only if it differs from the old one.
    run: (_, { doctor }) => recountUnread(doctor),
  }),
  'send-messaging-letters': operation('POST tessaly/letters', {
    needs,
    largeInput: true,
    // A minute for each colleague, and there may be several.
    seconds: 600,
    input: letterInput,
    run: (input, call) => sendLetters(call, input),
  }),
};

const host = { language: oneOf(...languages), colorScheme: oneOf('dark', 'light') };
const start = { isStart: flag.default(false) };

type Session = Awaited<ReturnType<typeof sessionOf>>;

/**
 * Where the session of a window lies: with its doctor, or with the installation before there is one. It is there too for
 * somebody who may not have the doctor's.
 */
async function sessionOf(call: Call, isStart: boolean) {
  const { ask } = call;
  // At the start page the right isn't even asked for; the installation's session is used straight
  // away.
  if (isStart || !(await mayHaveDoctors(call))) {
    return {
      owner: null,
      read: async (): Promise<MessagingSettings> => startSession.read(),
      store: async (token: string, isRegistered: boolean) => void startSession.store(token, isRegistered),
      // Storing null as registered matches what endRegisteredSession does for a doctor: no token,
      // and chat_not_anonim true. The installation has room for one token, so a registered session
      // there replaces the anonymous one, and no way back to that remains.
      end: async () => void startSession.store(null, true),
      doctorData: async () => {
        const { name, chat_native_lang } = startSession.read();
        const empty = { title: '', surname: '', phone: '', email: '' };
        // Until somebody has introduced himself the name is '', and the website gets null.
        return name ? { ...empty, name, nativeLanguage: chat_native_lang ?? '' } : null;
      },
      recount: async () => recountUnread(null),
    };
  }
  return {
    owner: call.doctor as DoctorCode | null,
    // These go through ask, not straight to the functions of sessions.ts, so that the right of
    // each operation is checked for whoever uses the window.
    read: (): Promise<MessagingSettings> => ask(sessionOperations['get-messaging-settings'], {}),
    store: async (sessionToken: string, isRegistered: boolean) =>
      void (await ask(sessionOperations['set-messaging-session'], { sessionToken, isRegistered })),
    end: async () => void (await ask(sessionOperations['end-messaging-session'], {})),
    doctorData: (): Promise<unknown> => ask(sessionOperations['get-messaging-doctor'], {}),
    recount: () => ask(sessionOperations['recount-messaging-unread'], {}),
  };
}

/**
 * Tries the reading itself instead of looking at a list of rights. Only a denied permission means
 * no; another error is passed on, or a passing failure would put a doctor's session into the
 * installation.
 */
const mayHaveDoctors = ({ ask }: Call): Promise<boolean> =>
  ask(sessionOperations['get-messaging-settings'], {}).then(
    () => true,
    (error) => {
      if (error instanceof Refusal && error.code === 'permission_denied') return false;
      throw error;
    },
  );

/** By window: the website shows a page from which only we lead back to the anonymous session. */
const offersReturn = new Set<string | null>();
/**
 * The last language and colours by window. return-to-anonymous-messaging isn't given them and
 * takes them from here.
 */
const hosts = new Map<string | null, Host>();

/**
 * The arguments come from a web page, so their types are checked while running, whatever
 * WebsiteCalls declares.
 */
function callsOf({ window }: Call, session: Session): WebsiteCalls {
  // Does nothing if the window has no website open.
  const putCookie = async (token: string | null) =>
    (await pageSite(window, SITE))?.setCookies([sessionCookie(token)]);
  return {
    async setSession(token, isRegistered) {
      if (typeof token !== 'string' || !token.trim()) return false;
      // Stored before the cookie is set: if storing fails, the website keeps its former session.
      // Anything but a plain true counts as anonymous, which for a doctor also removes the
      // registered token.
      await session.store(token.trim(), isRegistered === true);
      await putCookie(token.trim());
      return true;
    },
    async clearSession() {
      await session.end();
      await putCookie(null);
      return true;
    },
    doctorData: session.doctorData,
    // The page doesn't wait for the recount and doesn't learn of its failure; the last number then
    // stays.
    unreadChanged: () => void session.recount().catch(() => {}),
    viewChanged(state) {
      if (asObject(state).showAnonymousReturnButton === true) offersReturn.add(window);
      else offersReturn.delete(window);
      // get-messaging-view reads 'page-sites', so this is how a screen learns that the button's
      // state has changed.
      announce('page-sites', null, { name: SITE });
    },
    navigate(path) {
      // Takes a path such as '/patients' but no full address, and needs a window to send it to.
      if (typeof path === 'string' && path.startsWith('/') && window)
        desktop().send(window, 'messaging-navigate', path);
    },
    openOutside(address) {
      // Other schemes, such as file: or mailto:, are dropped without a word.
      if (/^https?:\/\//i.test(String(address))) void desktop().shell.openAddress(String(address));
    },
  };
}

/** The website itself, in a window beside the one that asks. */
const websiteOperations = {
  'get-messaging-start': operation('desktop', {
    needs: 'start-page',
    reads: ['messaging', 'installation'],
    run: () => {
      const { chat_native_lang: language, name } = startSession.read();
      return { isSetUp: isMessagingSetUp(), language, name, unread: unreadOf(null) };
    },
  }),
  'introduce-to-messaging': operation('desktop', {
    needs: 'start-page',
    input: { name: filled, language },
    run: ({ name, language }) => void startSession.introduce(name, language),
  }),
  'open-messaging': operation('desktop', {
    needs: 'start-page',
    input: { ...host, ...start, register: flag.default(false) },
    run: async ({ isStart, register, ...host }, call) => {
      if (!isMessagingSetUp()) refuse('service_not_set_up', { service: 'messaging' });
      hosts.set(call.window, host);
      // The website must report anew that it shows such a page; a mark left from an earlier
      // opening would offer the return too soon.
      offersReturn.delete(call.window);
      const session = await sessionOf(call, isStart);
      const calls = callsOf(call, session);
      // The settings are read inside the callback, so the options are built from the session as it
      // is at that moment.
      await openPageSite(call.window, SITE, async () =>
        websiteOptions(session.owner, await session.read(), host, { register, calls }),
      );
    },
  }),
  /** The application's language or colours have changed. */
  'follow-in-messaging': operation('desktop', {
    needs: 'start-page',
    input: { ...host, ...start },
    run: async ({ isStart, ...host }, call) => {
      // Noted even if no website is open, in which case the operation ends two lines further on.
      hosts.set(call.window, host);
      const site = await pageSite(call.window, SITE);
      if (!site) return;
      const { read } = await sessionOf(call, isStart);
      await site.startWith(startData(await read(), host));
      // A page of another site has no use for it.
      await site.run(hostChange(host)).catch(() => {});
    },
  }),
  'get-messaging-view': operation('desktop', {
    needs: 'nothing',
    reads: 'page-sites',
    run: (_, { window }) => ({ offersReturn: offersReturn.has(window) }),
  }),
  'return-to-anonymous-messaging': operation('desktop', {
    needs: 'start-page',
    input: start,
    run: async ({ isStart }, call) => {
      const { read, store } = await sessionOf(call, isStart);
      const { chat_anon_token: token } = await read();
      if (!token) refuse('messaging_no_anonymous_session');
      // Stored as not registered. For a doctor this also deletes the registered token and sets
      // chat_not_anonim back to '0', after which activeToken gives the anonymous one.
      await store(token, false);
      offersReturn.delete(call.window);
      const site = await pageSite(call.window, SITE);
      if (!site) return;
      // Cookie and start data have to be in place before the reload, or the page would come up
      // again with the session just left.
      await site.setCookies([sessionCookie(token)]);
      const host = hosts.get(call.window);
      // Read a second time, because store has changed the settings since the first.
      if (host) await site.startWith(startData(await read(), host));
      await site.reload();
    },
  }),
};

export const messagingOperations = { ...sessionOperations, ...websiteOperations };
