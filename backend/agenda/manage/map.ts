import { file } from '../../core/calls/bytes.ts';
import { shortText, whole } from '../../core/calls/fields.ts';
import { operation } from '../../core/operation.ts';
import { callService, textOf } from '../../network/services.ts';

const line = shortText.default('');

export const mapOperations = {
  /** Finds an address on the map, or returns null. The answer only moves a marker, so a failure is no more than that. */
  'geocode-practice-address': operation('GET calendar/manage/geocode', {
    needs: 'settings.access',
    input: { street: line, houseNumber: line, postalCode: line, city: line, country: line },
    async run({ street, houseNumber, postalCode, city, country }) {
      const query = Object.entries({
        street: street && `${houseNumber} ${street}`.trim(),
        // The service doesn't find "L-1234".
        postalcode: /^\d+$/.test(postalCode) ? postalCode : '',
        city,
        country,
      }).filter(([, value]) => value);
      if (!query.length) return null;
      try {
        const found = await callService('geocoder', {
          path: 'search',
          query: { format: 'json', limit: '1', ...Object.fromEntries(query) },
          headers: { 'User-Agent': 'ZUVApp/1.0' },
        });
        const [place] = JSON.parse(textOf(found));
        const [lat, lng] = [Number.parseFloat(place?.lat), Number.parseFloat(place?.lon)];
        return Number.isFinite(lat) && Number.isFinite(lng) ? { lat, lng } : null;
      } catch (error) {
        console.warn('Geocoding error:', error instanceof Error ? error.message : 'unknown');
        return null;
      }
    },
  }),

  /** A square of the map. The window itself sends nothing to the tile server. */
  'map-tile': operation('GET calendar/manage/map-tiles/:z/:x/:y', {
    needs: 'settings.access',
    input: { z: whole, x: whole, y: whole },
    async run({ z, x, y }) {
      const tile = await callService('mapTiles', {
        path: `${z}/${x}/${y}.png`,
        headers: { 'User-Agent': 'ZUVApp/1.0' },
      });
      textOf(tile);
      return file(tile.body, { type: tile.headers['content-type'] ?? 'image/png' });
    },
  }),
};
