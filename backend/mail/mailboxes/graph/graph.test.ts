import { expect, test, vi } from 'vitest';
import { ALL_FOLDERS } from '#shared/mail/mail.ts';
import { graphMailbox } from '#stand-ins/mail/graph.ts';
import { oauthProvider } from '#stand-ins/mail/oauth.ts';
import { testStandIn } from '#stand-ins/testing.ts';
import { identity, mailPractice } from '../../testing.ts';

/**
 * Builds a fresh practice and servers for a test. The variables must be set before connect() runs,
 * and passing an id to connect() signs in again to that existing account.
 */
async function outlook() {
  const practice = await mailPractice();
  const provider = oauthProvider('anna@example.org');
  const graph = graphMailbox(provider.accessTokens);
  const signIn = await testStandIn('VUZO_OUTLOOK_SIGN_IN', provider.handler);
  vi.stubEnv('VUZO_OUTLOOK_SIGN_IN', `${signIn.address}/authorize`);
  vi.stubEnv('VUZO_OUTLOOK_TOKEN', `${signIn.address}/token`);
  vi.stubEnv('VUZO_OUTLOOK_CLIENT_ID', 'client');
  await testStandIn('VUZO_GRAPH', graph.handler, { key: identity.key, cert: identity.cert });
  const connect = (id?: number) => practice.ask('connect-oauth-email-account', { provider: 'outlook', id });
  return { ...practice, provider, graph, signIn, connect };
}

test('only a callback with the state counts, and its error text is shown as text', async () => {
  const { openAddress, connect } = await outlook();
  // Catches the address that would open in a browser. It is set up before connect() so that the
  // call isn't missed.
  const opened = new Promise<string>((resolve) =>
    openAddress.mockImplementationOnce(async (url) => resolve(url)),
  );
  // The handler is attached at once, because the rejection comes while the test is still waiting
  // for the callback page.
  const outcome = connect().catch((error) => error.code);
  const query = new URL(await opened).searchParams;
  const callBack = (rest: string) => fetch(`${query.get('redirect_uri')}/?${rest}`);
  expect((await callBack('icon')).status).toBe(404);
  // A wrong state is refused without ending the sign-in, so the next callback, with the right
  // state, can still decide the outcome.
  expect((await callBack('error=access_denied&state=guess')).status).toBe(400);
  const page = await (await callBack(`error=<script>&state=${query.get('state')}`)).text();
  expect(page).toContain('&#60;script&#62;');
  expect(await outcome).toBe('oauth_failed');
});

test('an expired token is renewed once, and a revoked grant asks for a new sign-in', async () => {
  const { ask, provider, signIn, connect } = await outlook();
  const { id: accountId, ...account } = await connect();
  expect(account).toMatchObject({ email: 'anna@example.org', last_status_message: 'Inbox: 0 messages' });
  // The server forgets its access tokens while the account still holds one. Emptying the request
  // log leaves just the renewal to count.
  provider.accessTokens.clear();
  signIn.requests.length = 0;
  const { folders } = await ask('mail-folders', { accountId });
  // Archive and junk don't exist here, which shows that a missing well-known folder doesn't fail
  // the list.
  expect(folders.map(({ role }) => role)).toEqual(['inbox', 'drafts', 'sent', 'trash']);
  // Role lookups go out in parallel and may be refused together, yet they must share one renewal.
  expect(signIn.requests).toHaveLength(1);

  // Without refresh tokens no renewal can succeed, so the account counts as broken until the user
  // signs in again.
  provider.accessTokens.clear();
  provider.refreshTokens.clear();
  await expect(ask('mail-folders', { accountId })).rejects.toThrow('mail_reauthorize');
  expect((await ask('mail-unread')).accounts).toMatchObject([{ broken: true }]);
  await connect(accountId);
  expect((await ask('mail-unread')).accounts).toMatchObject([{ broken: false }]);
});

test('paging ends even when many messages have the same time, and a search leaves out the trash', async () => {
  const { ask, graph, connect } = await outlook();
  const { id: accountId } = await connect();
  const body = { contentType: 'HTML', content: '<b>Oui</b>' };
  const common = { parentFolderId: 'inbox', files: [], body };
  // More messages of one moment than fit a page. The first cursor, "d", includes that moment and
  // brings the same page again; the second, "l", goes below it and reaches "Old".
  for (let index = 0; index < 60; index++)
    graph.items.push({
      ...common,
      id: `m${index}`,
      subject: 'Same',
      receivedDateTime: '2025-02-01T08:00:00Z',
    });
  graph.items.push({ ...common, id: 'old', subject: 'Old', receivedDateTime: '2025-01-01T08:00:00Z' });
  const list = (request: object) => ask('mail-messages', { accountId, folder: 'inbox', ...request });
  let page = await list({});
  // The cap on turns makes endless paging fail the expectation below instead of hanging the test.
  for (let turns = 0; page.cursor && turns < 5; turns++) page = await list({ cursor: page.cursor });
  expect(page).toMatchObject({ items: [{ subject: 'Old' }], cursor: null });

  const { ref } = page.items[0]!;
  expect((await ask('mail-message', { ref })).message).toMatchObject({ body: '<b>Oui</b>', seen: true });
  expect((await list({ folder: ALL_FOLDERS, query: 'Old' })).items).toHaveLength(1);
  // "gone" matches no message, so it must be absent from the answer. "old" lies beyond the newest
  // page and is looked up by its id.
  const { flags } = await ask('mail-list-flags', { accountId, folder: 'inbox', ids: ['m0', 'old', 'gone'] });
  expect(Object.entries(flags).map(([id, { seen }]) => `${id} ${seen}`)).toEqual(['m0 false', 'old true']);
  await ask('mail-move', { refs: [ref], toRole: 'archive' });
  const { folders } = await ask('mail-folders', { accountId });
  // There was no archive before, so the move had to create one, and its role is then recognized by
  // name.
  expect(folders.filter(({ role }) => role === 'archive')).toHaveLength(1);
  await ask('mail-delete', { refs: [{ ...ref, folder: 'Archive' }] });
  expect((await list({ folder: ALL_FOLDERS, query: 'Old' })).items).toEqual([]);
});

test('a large attachment is uploaded in slices, and a lost answer is not taken for a send', async () => {
  const { ask, graph, connect } = await outlook();
  const request = { accountId: (await connect()).id, to: 'a@example.org', bcc: 'b@example.org' };
  // Large enough for both limits: over 2 MiB it leaves the MIME message, and over 3 MiB it is
  // uploaded in two slices.
  const content = Buffer.alloc(5_000_000, 'scan');
  await ask('mail-send', { ...request, files: [{ name: 'scan.txt', data: content.toString('base64') }] });
  const { files, parentFolderId, bccRecipients } = graph.items[0]!;
  expect([parentFolderId, files[0]!.content.equals(content)]).toEqual(['sentitems', true]);
  // The MIME import loses the Bcc, so its presence proves the separate PATCH.
  expect(bccRecipients).toEqual([{ emailAddress: { address: 'b@example.org' } }]);
  graph.options.cutsSend = true;
  await expect(ask('mail-send', request)).rejects.toThrow('mail_unconfirmed');
});
