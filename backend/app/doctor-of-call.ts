import { DoctorCode } from '../core/doctor-code.ts';
import { getIsServer } from '../core/installation.ts';
import { refuse } from '../core/refusal.ts';
import { getMultiPorts, isMultiServerPort } from '../network/ports.ts';

/**
 * Whose data a call is about: the window's doctor, or another one whom the page names by his code or, as a number, by
 * the port at which this computer serves him.
 */
export function resolveDoctorOfCall(own: DoctorCode | null, target: unknown): DoctorCode | null {
  if (target === undefined || target === null || target === '') return own;
  if (typeof target === 'number' && getIsServer() && isMultiServerPort(target)) {
    const served = getMultiPorts().find(({ port }) => port === target);
    return served?.codePrestataire ?? refuse('Database is not initialized');
  }
  return DoctorCode.parse(target) ?? refuse('Invalid doctor code');
}
