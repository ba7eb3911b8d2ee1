import { json, type StandInRequest, type StandInResponse } from '../harness.ts';
import type { RegisteredDoctor } from './backend.ts';

export interface BackendRequest extends StandInRequest {
  /** The named segments of the path. */
  params: Record<string, string>;
}

/** Routes by "METHOD /path/:name". `doctor` is the one whose key the request carries. */
export type Routes = Record<
  string,
  (
    request: BackendRequest,
    doctor: RegisteredDoctor | undefined,
  ) => StandInResponse | undefined | Promise<StandInResponse | undefined>
>;

export const bodyOf = (request: StandInRequest) => JSON.parse(String(request.body) || 'null');
export const refusal = (status: number, error: string, code?: string): StandInResponse => ({
  ...json({ error, code }),
  status,
});

/** Lets only doctors in who have signed the online agenda's agreements. */
export const forSignedDoctors = (routes: Routes): Routes =>
  Object.fromEntries(
    Object.entries(routes).map(([route, answer]) => [
      route,
      (request, doctor) => {
        if (!doctor) return refusal(401, 'A doctor key is required');
        if (!doctor.signed?.includes('agenda'))
          return refusal(403, 'Agreements missing', 'agreements_required');
        return answer(request, doctor);
      },
    ]),
  );
