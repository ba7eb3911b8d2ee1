import { readDecimal } from './codes/cns-codes.ts';

/** Kilometres that one travel line may bill. */
const MAX_KILOMETRES = 99;

/** Travel codes are billed per kilometre. */
export const isKilometreCode = (code: string): boolean => ['K1', 'DK1'].includes(code.trim().toUpperCase());

/** There and back, in whole kilometres. */
export const billedKilometres = (km: number): number => Math.max(Math.round(km * 2), 1);

/** A travel line whose quantity nobody has typed yet waits for the official distance. */
export const awaitsDistance = (line: { code: string; number: string }): boolean =>
  isKilometreCode(line.code) && (!line.number.trim() || readDecimal(line.number) === 1);

/** The official distance between the practice and the patient's home, or why there is none. */
export type OfficialDistance =
  | { status: 'ok'; from: string; to: string; km: number }
  | { status: 'sameLocality' }
  // Without a service, the user always types the kilometres.
  | { status: 'unavailable'; hasNoService?: true }
  | { status: 'missing' | 'abroad'; side: 'cabinet' | 'patient' }
  | { status: 'unknown'; side: 'cabinet' | 'patient'; locality: string };

/** What a travel line shows of its distance. */
export type OfficialDistanceLookup =
  | { status: 'ok'; from: string; to: string; km: number; billedKm: number }
  | { status: 'failed'; reason: 'overLimit'; from: string; to: string; billedKm: number }
  | { status: 'failed'; reason: 'unknownPlace'; locality: string }
  | { status: 'failed'; reason: DistanceFailure };

type DistanceFailure =
  'sameLocality' | 'unavailable' | 'missingCabinet' | 'missingPatient' | 'abroadCabinet' | 'abroadPatient';

export function lookupOf(distance: OfficialDistance): OfficialDistanceLookup {
  switch (distance.status) {
    case 'ok': {
      const { from, to, km } = distance;
      const billedKm = billedKilometres(km);
      if (billedKm > MAX_KILOMETRES) return { status: 'failed', reason: 'overLimit', from, to, billedKm };
      return { status: 'ok', from, to, km, billedKm };
    }
    case 'unknown':
      return { status: 'failed', reason: 'unknownPlace', locality: distance.locality };
    case 'missing':
    case 'abroad':
      return {
        status: 'failed',
        reason: `${distance.status}${distance.side === 'cabinet' ? 'Cabinet' : 'Patient'}`,
      };
    default:
      return { status: 'failed', reason: distance.status };
  }
}
