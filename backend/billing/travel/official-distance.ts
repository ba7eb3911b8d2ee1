/*
 * Works out the official distance in kilometres between the cabinet's and the patient's locality.
 * The cheap answers come first: a missing locality, a place abroad, or no service set up. Only
 * then are both places resolved to stop names of a local map, and the service is asked with these
 * names. Each outcome is returned as a status, and a failure while reading the map or asking the
 * service ends as 'unavailable'.
 */
import { z } from 'zod';
import type { OfficialDistance } from '#shared/billing/travel.ts';
import { isLuxembourgCountry } from '#shared/countries.ts';
import { fold } from '#shared/text.ts';
import { shortText } from '../../core/calls/fields.ts';
import { userDataFile } from '../../core/data/installation.ts';
import { readJson } from '../../core/files/files.ts';
import { readResource } from '../../core/files/resources.ts';
import { operation } from '../../core/operation.ts';
import { callService, isServiceSetUp, textOf } from '../../network/services.ts';

const place = z.object({
  locality: shortText.nullish(),
  postalCode: shortText.nullish(),
  country: shortText.nullish(),
});
type Place = z.output<typeof place>;

export const distanceOperations = {
  'get-official-distance': operation('desktop', {
    needs: 'user',
    input: { cabinet: place, patient: place },
    run: (places) => getOfficialDistance(places),
  }),
};

/**
 * The order matters twice: the cabinet is reported first if both sides fail, and `from` and `to`
 * are taken from it by position.
 */
const sides = ['cabinet', 'patient'] as const;

async function getOfficialDistance(places: Record<'cabinet' | 'patient', Place>): Promise<OfficialDistance> {
  for (const side of sides) {
    const { locality, country } = places[side];
    if (!locality?.trim()) return { status: 'missing', side };
    if (country?.trim() && !isLuxembourgCountry(country)) return { status: 'abroad', side };
  }
  if (!isServiceSetUp('officialDistances')) return { status: 'unavailable', hasNoService: true };
  try {
    const map = readMap();
    const [from, to] = sides.map((side) => resolveStop(places[side], map));
    if (!from || !to) {
      const side = from ? 'patient' : 'cabinet';
      return { status: 'unknown', side, locality: places[side].locality!.trim() };
    }
    // Two different stops also count as one locality if the map lists both in `oneLocality`. The
    // service isn't asked then.
    if (from === to || [from, to].every((stop) => map.oneLocality.includes(stop)))
      return { status: 'sameLocality' };
    const path = `/webservice/${encodeURIComponent(from)}:${encodeURIComponent(to)}`;
    const answer = JSON.parse(textOf(await callService('officialDistances', { path, timeoutMs: 2800 })));
    const km = Number(answer.calculated);
    // A missing `calculated` becomes NaN and null becomes 0. Both fail `km > 0`, so they end as
    // 'unavailable' instead of as a distance.
    if (!answer.error && km > 0 && Number.isFinite(km)) return { status: 'ok', from, to, km };
    console.warn('[official-distance] no distance', from, to, answer);
  } catch (error) {
    console.warn('[official-distance] request failed', (error as Error).message);
  }
  return { status: 'unavailable' };
}

/** Described in `resources/distances/README.md`. */
const placesOfMap = z.object({
  city: z.string(),
  aliases: z.array(z.string()),
  stops: z.array(z.string()),
  byPostalCode: z.record(z.string(), z.string()),
  oneLocality: z.array(z.string()),
});

/**
 * The file in the user's data replaces the bundled map as a whole; the two aren't merged. A map of
 * the wrong shape throws here, which getOfficialDistance catches.
 */
const readMap = () =>
  placesOfMap.parse(
    readJson(userDataFile('distance-places.json')) ?? JSON.parse(readResource('distances/places.json')),
  );

const normalised = (name: string) =>
  fold(name)
    .replace(/[^a-z\d]+/g, ' ')
    .trim();

/**
 * Tries the most certain match first: name with postal code, then the exact name, then the name
 * without city prefix and brackets.
 */
function resolveStop({ locality, postalCode }: Place, map: z.output<typeof placesOfMap>): string | undefined {
  const city = normalised(map.city);
  const typed = normalised(locality ?? '');
  const name = map.aliases.some((alias) => normalised(alias) === typed) ? city : typed;
  // Keys of `byPostalCode` have to be written as the normalised name, a bar and digits alone:
  // "L-1234" is looked up as "1234".
  const explicit = map.byPostalCode[`${name}|${postalCode?.replace(/\D/g, '')}`];
  const exact = explicit ?? map.stops.find((stop) => normalised(stop) === name);
  if (exact) return exact;
  const withoutCity = (text: string) => (text.startsWith(`${city} `) ? text.slice(city.length + 1) : text);
  // If the city is "x", a stop "X Y (Z)" is reduced to "y", so a typed "Y" finds it.
  const baseOf = (stop: string) => withoutCity(normalised(stop.replace(/\(.*\)/, '')));
  const namesakes = map.stops.filter((stop) => baseOf(stop) === withoutCity(name));
  // Several namesakes give no stop: the caller then answers 'unknown' rather than the distance of
  // a wrong one.
  return namesakes.length === 1 ? namesakes[0] : undefined;
}
