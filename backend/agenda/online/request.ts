import type { DoctorData } from '../../core/database.ts';
import type { ServiceRequest } from '../../network/services.ts';
import { sendBackendRequest } from '../../online/online.ts';

type Method = 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE';

/**
 * Sends a request to the online agenda in a doctor's name: `askOnlineAgenda(call, 'GET appointments/person/7', …)`.
 */
export function askOnlineAgenda(
  here: DoctorData,
  route: `${Method} ${string}`,
  request: Pick<ServiceRequest, 'query' | 'json' | 'timeoutMs' | 'headers'> = {},
): Promise<unknown> {
  const [method, path] = route.split(' ', 2) as [Method, string];
  return sendBackendRequest(here, { ...request, method, path: `/${path}` });
}
