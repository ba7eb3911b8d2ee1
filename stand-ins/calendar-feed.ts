import type { Handler, StandInResponse } from './harness.ts';

/**
 * Another agenda's ICS feed, at a secret address behind a redirect. Like such services it answers browsers only, and
 * only `allowed` times. Serve it over TLS. Each event is given as its content lines.
 */
export function calendarFeed(secret: string, events: string[][], allowed = Infinity): Handler {
  let served = 0;
  return ({ url, headers }): StandInResponse | undefined => {
    if (!/ Chrome\//.test(headers['user-agent'] ?? '')) return { status: 403 };
    if (url.pathname === '/login')
      return { headers: { 'content-type': 'text/html' }, body: '<h1>Login</h1>' };
    if (url.pathname === '/plain')
      return { status: 302, headers: { location: `http://${url.host}/${secret}` } };
    if (url.pathname === `/${secret}`) return { status: 302, headers: { location: `/${secret}/feed.ics` } };
    if (url.pathname !== `/${secret}/feed.ics`) return undefined;
    if (++served > allowed) return { status: 429, headers: { 'retry-after': '600' } };
    const lines = events.flatMap((event) => ['BEGIN:VEVENT', ...event, 'END:VEVENT']);
    return {
      headers: { 'content-type': 'text/calendar; charset=utf-8' },
      body: ['BEGIN:VCALENDAR', 'VERSION:2.0', ...lines, 'END:VCALENDAR', ''].join('\r\n'),
    };
  };
}
