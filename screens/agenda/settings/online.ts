import { isAgendaOffline } from '#shared/agenda/status.ts';
import { useAnswer } from '../../data/operations.ts';

/** Whether the online agenda holds the window's doctor's appointments. False until known. */
export function useIsAgendaOnline(): boolean {
  const registration = useAnswer('agenda-registration', {}).data;
  if (!registration) return false;
  const { doctorExternalId, hasSeed, practiceMode } = registration;
  return Boolean(doctorExternalId) && hasSeed && !isAgendaOffline(practiceMode);
}
