import i18next from 'i18next';
import { useEffect, useLayoutEffect, useRef } from 'react';
import type { CnsCodeLine } from '#shared/billing/act-line.ts';
import { changeLine, type Pricing } from '#shared/billing/pricing.ts';
import {
  awaitsDistance,
  isKilometreCode,
  lookupOf,
  type OfficialDistance,
  type OfficialDistanceLookup,
} from '#shared/billing/travel.ts';
import { useAnswer } from '../../../data/operations.ts';
import { type Text, text } from '../../../data/text.ts';
import type { Patient } from '../../../patients/current-patient.ts';
import type { ChangeLines } from '../acts/act-lines.ts';

/** The quantities written here, by line. They tell a looked-up quantity from one that the user typed. */
const officialDistanceCache = new Map<string, { number: string; placesKey: string }>();

/** The lines whose quantity the user has typed. Otherwise, a single kilometre of his would count as free. */
const typedQuantities = new Set<string>();

/** Fills the kilometres of travel lines whose quantity is still free. */
export function useOfficialDistanceLines(
  lines: readonly CnsCodeLine[],
  change: ChangeLines,
  pricing: Pricing | undefined,
  card: Patient | null | undefined,
) {
  const { data: doctor, isFetched } = useAnswer('get-doctor', {});
  const places = {
    cabinet: { locality: doctor?.localite, postalCode: doctor?.codePostal, country: doctor?.codePays },
    patient: { locality: card?.city, postalCode: card?.postal_code, country: card?.country },
  };
  const placesKey = JSON.stringify(places);
  const enabled = !!doctor && !!card && lines.some(({ code }) => isKilometreCode(code));
  const { data, error, isFetching } = useAnswer('get-official-distance', places, {
    enabled,
    // A service that failed for the patient before may answer again.
    staleTime: ({ state }) => (hasFailed(state.data) ? 0 : 30_000),
  });
  const lookup = lookupOf(data ?? { status: 'unavailable' });
  const billed = lookup.status === 'ok' ? String(lookup.billedKm) : '';
  const isFree = (line: CnsCodeLine) => awaitsDistance(line) && !typedQuantities.has(line.uuid);
  const isWritten = ({ uuid }: CnsCodeLine) => officialDistanceCache.get(uuid)?.placesKey === placesKey;

  const wasFilled = useRef(false);
  useEffect(() => {
    if (!pricing || !doctor || !card) return;
    for (const line of lines) {
      const { uuid } = line;
      const written = officialDistanceCache.get(uuid);
      if (!isKilometreCode(line.code)) {
        officialDistanceCache.delete(uuid);
        typedQuantities.delete(uuid);
        continue;
      }
      const isOutdated = written?.number === line.number;
      if (isWritten(line) || (!isOutdated && !(billed && isFree(line)))) continue;
      wasFilled.current = true;
      if (billed) officialDistanceCache.set(uuid, { number: billed, placesKey });
      else officialDistanceCache.delete(uuid);
      change((all) =>
        all.map((each) =>
          each.uuid === uuid && each.number === line.number
            ? changeLine(each, { number: billed }, pricing)
            : each,
        ),
      );
    }
  }, [lines, billed, placesKey, pricing]);

  // The editor waits in the quantity's field: what the user types next must replace the number.
  const filled = lines.filter(
    ({ uuid, number }) => officialDistanceCache.get(uuid)?.number === number,
  ).length;
  useLayoutEffect(() => {
    if (filled && wasFilled.current)
      document.querySelector<HTMLInputElement>('[data-field=number]:focus')?.select();
    wasFilled.current = false;
  }, [filled]);

  const isAskedAnew = isFetching && hasFailed(data);
  const isAnswered = !isAskedAnew && !!(data || error || (isFetched && !doctor));
  const isOfService =
    error || hasFailed(data) || (lookup.status === 'failed' && lookup.reason === 'overLimit');
  return {
    /** The editor's `noteOf`. */
    noteOf(line: CnsCodeLine): string | undefined {
      if (!isKilometreCode(line.code) || !isAnswered) return;
      return awaitsDistance(line) || line.number === billed ? wordsOf(lookup) : undefined;
    },
    // Both are read when they are needed: a 1 that is typed over the 1 there doesn't render anything.
    /** Whether a line's kilometres may still come. */
    get isAsked() {
      return lines.some((line) => isFree(line) && !isWritten(line)) && (!isAnswered || !!billed);
    },
    /** The first line for which the service was asked in vain, or -1. */
    get missing() {
      return isAnswered && isOfService ? lines.findIndex(isFree) : -1;
    },
    /** Call it on every input: what the user types as a quantity stays. Once emptied, it is the official one again. */
    keepTyped(field: EventTarget): void {
      if (!(field instanceof HTMLInputElement) || field.dataset.field !== 'number') return;
      const { uuid } = lines[Number(field.closest('tr')?.dataset.row)]!;
      if (field.value) typedQuantities.add(uuid);
      else {
        typedQuantities.delete(uuid);
        officialDistanceCache.delete(uuid);
      }
    },
  };
}

const hasFailed = (answer: OfficialDistance | undefined): boolean =>
  answer?.status === 'unavailable' && !answer.hasNoService;

function wordsOf(lookup: OfficialDistanceLookup): string {
  const { key, french } = words[lookup.status === 'ok' ? 'ok' : lookup.reason];
  return i18next.t(key, french, { ...lookup });
}

const words: Record<'ok' | Extract<OfficialDistanceLookup, { status: 'failed' }>['reason'], Text> = {
  ok: text('officialKm.ok', '{{from}} – {{to}} : {{billedKm}} km aller et retour, distance officielle.'),
  overLimit: text(
    'officialKm.overLimit',
    '{{from}} – {{to}} : {{billedKm}} km, plus que les 99 facturables.',
  ),
  sameLocality: text('officialKm.sameLocality', 'Le patient habite la localité du cabinet.'),
  missingCabinet: text(
    'officialKm.missingCabinet',
    'La localité du cabinet manque : saisissez les kilomètres.',
  ),
  missingPatient: text(
    'officialKm.missingPatient',
    'La localité du patient manque : saisissez les kilomètres.',
  ),
  abroadCabinet: text(
    'officialKm.abroad',
    'Pas de distance officielle pour l’étranger : saisissez les kilomètres.',
  ),
  abroadPatient: text(
    'officialKm.abroad',
    'Pas de distance officielle pour l’étranger : saisissez les kilomètres.',
  ),
  unknownPlace: text(
    'officialKm.unknownPlace',
    '« {{locality}} » n’est pas sur la carte officielle : saisissez les kilomètres.',
  ),
  unavailable: text(
    'officialKm.unavailable',
    'La distance officielle n’est pas disponible : saisissez les kilomètres.',
  ),
};
