import { createServer, type Server } from 'node:http';

interface Doctor {
  id: number;
  t: string;
  n: string;
  s: string;
  sp?: string[];
  h_num?: string;
  st?: string;
  p?: string;
  c?: string;
  /** The id on the eHealth platform. */
  healthId?: string;
}

/**
 * The maker's file with the doctors of the country ("/doctors.json") and the name search of the eHealth portal
 * ("/search"), which answers a line for each person it finds.
 */
export function doctorDirectories(doctors: readonly Doctor[]): Server {
  const findIds = (query: URLSearchParams) => {
    const isSearch = query.get('component') === 'annuaire' && query.get('type') === 'personne_nom';
    if (!isSearch || query.get('action') !== 'search' || !query.get('timestamp')) return null;
    const words = (query.get('q') ?? '').toLowerCase().split(' ');
    const found = doctors.filter(({ n, s }) =>
      words.every((word) => `${n} ${s}`.toLowerCase().includes(word)),
    );
    return found.slice(0, Number(query.get('limit'))).map(({ healthId, n, s }) => `${healthId}|${s} ${n}|LU`);
  };
  return createServer((request, response) => {
    const { pathname, searchParams } = new URL(request.url ?? '/', 'http://directories');
    if (pathname === '/doctors.json') {
      response.setHeader('content-type', 'application/json');
      response.end(JSON.stringify(doctors.map(({ healthId, ...published }) => published)));
      return;
    }
    const lines = pathname === '/search' ? findIds(searchParams) : null;
    response.writeHead(lines ? 200 : 400, { 'content-type': 'text/plain; charset=utf-8' });
    response.end(lines ? ['personnes', ...lines, ''].join('\r\n') : 'unknown request');
  });
}
