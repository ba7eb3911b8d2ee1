/*
 * Serves a town search and map tiles from one handler, without any network or image files. The
 * path decides: "/search" answers with a list of at most one position, and a tile address gets a
 * drawn SVG.
 */
import { type Handler, json } from './harness.ts';

/** Sample positions in Luxembourg. */
const towns: Record<string, [lat: number, lon: number]> = {
  luxembourg: [49.6117, 6.1319],
  'esch-sur-alzette': [49.4958, 5.9806],
  ettelbruck: [49.8475, 6.1042],
};

/** Finds towns by name, and draws empty map tiles with their coordinates on them. */
export const mapService: Handler = ({ url }) => {
  if (url.pathname === '/search') {
    // `city` wins over `q`. The match is exact after lowercasing, so the table's keys must be
    // lowercase.
    const asked = (url.searchParams.get('city') ?? url.searchParams.get('q') ?? '').toLowerCase();
    const found = towns[asked];
    return json(found ? [{ lat: String(found[0]), lon: String(found[1]) }] : []);
  }
  // "/8/132/87.png" gives z 8, x 132 and y 87; any other form leaves z undefined.
  const [, z, x, y] = /^\/(\d+)\/(\d+)\/(\d+)\.png$/.exec(url.pathname) ?? [];
  if (!z) return;
  // The remainders keep the line's ends inside the tile and vary them from tile to tile: x 132
  // starts it at 84, and y 87 ends it at 247.
  const drawing = `<svg xmlns="http://www.w3.org/2000/svg" width="256" height="256">
    <rect width="256" height="256" fill="#eef2e6" stroke="#cdd5c0"/>
    <path d="M0 ${(Number(x) * 53) % 256} L256 ${(Number(y) * 97) % 256}" stroke="#fff" stroke-width="10"/>
    <text x="12" y="24" font-family="sans-serif" font-size="12" fill="#8a9380">${z}/${x}/${y}</text></svg>`;
  return { headers: { 'content-type': 'image/svg+xml' }, body: drawing };
};
