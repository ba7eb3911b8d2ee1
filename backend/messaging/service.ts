import { callService, isServiceSetUp, type ServiceRequest, serviceAddress } from '../network/services.ts';

/** The name of the cookie that holds a session. Without it, nobody can be signed in. */
const cookieName = () => process.env.VUZO_MESSAGING_COOKIE ?? '';

export const isMessagingSetUp = (): boolean =>
  Boolean(cookieName()) &&
  (['messaging', 'messagingApi', 'messagingSocket'] as const).every((name) => isServiceSetUp(name));

/** For the service's website in a window of its own. A missing session takes the former one away. */
export const sessionCookie = (token: string | null) => ({
  url: serviceAddress('messaging'),
  name: cookieName(),
  value: token,
});

/** Calls the service in the name of a session, and returns its JSON answer. Any status but success throws. */
export async function callMessaging(
  token: string,
  path: string,
  request: ServiceRequest = {},
): Promise<Record<string, unknown> | unknown[]> {
  const address = `${serviceAddress('messagingApi').replace(/\/+$/, '')}/`;
  const headers = { ...request.headers, cookie: `${cookieName()}=${token}` };
  const response = await callService('messagingApi', { ...request, address, path, headers });
  if (!response.ok) throw new Error(`HTTP ${response.status}`);
  return JSON.parse(response.body.toString() || '{}');
}
