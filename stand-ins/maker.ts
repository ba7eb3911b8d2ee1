import { type Handler, json, type StandInRequest, type StandInResponse } from './harness.ts';

/** The maker's file host: JSON files by name, such as "doctors.json". */
export function fileHost(files: Record<string, unknown>): Handler {
  const byPath = new Map(Object.entries(files).map(([name, content]) => [`/${name}`, json(content)]));
  return ({ url }) => byPath.get(url.pathname);
}

/** The maker's site: the alert for all practices, and the request for set-up instructions. It mails nothing. */
export function makerSite(alert = ''): Handler {
  return (request) => {
    if (request.url.pathname === '/api/alert-message') return json({ message: alert });
    if (request.url.pathname === '/api/send-instruction') return accept(request, ['email']);
    return undefined;
  };
}

export const errorService: Handler = (request) => {
  if (request.url.pathname === '/api/report') return accept(request, ['data', 'type', 'version']);
  if (request.url.pathname === '/api/debug') return accept(request, ['data', 'machine_hash', 'version']);
  return undefined;
};

/** Accepts a JSON POST that has these fields. */
function accept({ method, headers, body }: StandInRequest, fields: string[]): StandInResponse {
  if (method !== 'POST' || headers['content-type'] !== 'application/json') return { status: 400 };
  const sent = JSON.parse(String(body));
  return fields.every((field) => sent[field]) ? json({}) : { status: 400 };
}
