import { execFileSync } from 'node:child_process';
import { expect, test } from 'vitest';
import { testStandIn } from '#stand-ins/testing.ts';
import { callService, type ServiceRequest, textOf } from './services.ts';

/**
 * Folds success and refusal into one string, so that a single comparison covers both.
 */
const outcome = (request: ServiceRequest) =>
  callService('makerSite', request)
    .then(textOf)
    .catch((error) => error.code);

test('a failure says whether the service may have acted', async () => {
  const order = { json: { order: 1 }, ifLost: 'tell' } as const;
  expect(await outcome(order)).toBe('service_not_set_up');
  let acted = 0;
  const site = await testStandIn('VUZO_MAKER_SITE', () => ({ body: `order ${++acted}` }));
  expect(await outcome(order)).toBe('order 1');
  site.next('refuse');
  // The array is filled from left to right, so `acted` is read after the call has ended.
  expect([await outcome(order), acted]).toEqual(['service_refused', 1]);
  site.next('cut');
  expect([await outcome(order), acted]).toEqual(['service_outcome_unknown', 2]);
  site.next('stall');
  expect([await outcome({ ...order, timeoutMs: 1000 }), acted]).toEqual(['service_outcome_unknown', 3]);
  await site.close();
  expect(await outcome(order)).toBe('service_not_sent');
  // Answered, refused, cut and stalled make four. The calls before the start and after the close
  // never arrived, and nothing was sent twice.
  expect(site.requests.map(({ body }) => String(body))).toEqual(Array(4).fill('{"order":1}'));
});

test('only a plain download follows a redirect', async () => {
  await testStandIn('VUZO_MAKER_SITE', ({ url }) =>
    url.pathname === '/new' ? { body: 'moved' } : { status: 307, headers: { location: '/new' } },
  );
  expect(await outcome({})).toBe('moved');
  expect(await outcome({ json: {}, ifLost: 'tell' })).toBe('service_refused');
  expect(await outcome({ headers: { authorization: 'secret' } })).toBe('service_refused');
});

test('the client certificate is presented, and a failed handshake counts as not sent', async () => {
  const selfSigned =
    'req -x509 -newkey rsa:2048 -nodes -keyout - -subj /CN=test -addext subjectAltName=IP:127.0.0.1';
  // The output holds both key and certificate, so one PEM serves as `key`, `cert` and, being
  // self-signed, `ca`.
  const pem = execFileSync('openssl', selfSigned.split(' '), { stdio: 'pipe' });
  const tls = { key: pem, cert: pem, ca: pem };
  const site = await testStandIn('VUZO_MAKER_SITE', () => ({ body: 'welcome' }), {
    ...tls,
    requestCert: true,
  });
  expect(await outcome({ tls })).toBe('welcome');
  expect(await outcome({ tls: { ca: pem } })).toBe('service_not_sent');
  // Here the client itself rejects the server, whose authority it doesn't know.
  expect(await outcome({ tls: { key: pem, cert: pem } })).toBe('service_not_sent');
  expect(site.requests).toHaveLength(1);
});
